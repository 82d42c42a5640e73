/*
 * Lets a project choose a model for each kind of media, or turn the kind off, in a popover opened
 * by a button. The panel combines the shared catalogs with the project's own choices and draws one
 * row per usage, with the audio kinds in a group. A choice goes from the row to `save`, which
 * sends the project's complete new settings and hands the returned record to `onSaved`. The panel
 * holds no copy of the choices, so the parent must pass the saved project back for the rows to
 * change.
 */
import { useRef, useState } from 'react'
import { MEDIA_MODEL_USAGES, type MediaModelUsage } from '#shared/core/contracts.ts'
import { AUDIO_KINDS, isAudioUsage } from '#shared/media/audio/audio-kinds.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { saveProjectGenerationModels } from '../../../client/requests/media-models.ts'
import { toModelRef } from '../../../client/requests/models.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { SlidersIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { Popover } from '../../../ui/overlays/popover.tsx'
import { MEDIA_USAGE_OFF } from '../media-choices.ts'
import './media-defaults.css'
import { ProjectMediaDefaultSelect, type MediaChoice } from './project-media-default-select.tsx'
import './texts.ts'
import { useMediaDefaultCatalogs } from './use-media-default-catalogs.ts'

interface ProjectMediaDefaultsProps {
  project: ProjectRecord
  onSaved: (project: ProjectRecord) => void
}

/** The button that opens a project's choice of media models. */
export function ProjectMediaDefaults({ project, onSaved }: ProjectMediaDefaultsProps) {
  // Anchors the popover to the button.
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  return (
    <>
      <IconButton
        ref={button}
        size="sm"
        className="pane-header-action"
        label={t('mediaDefaults.title')}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <SlidersIcon />
      </IconButton>
      <Popover
        open={open}
        onClose={() => setOpen(false)}
        anchor={button}
        placement="bottom-end"
        className="project-media-defaults"
        label={t('mediaDefaults.title')}
      >
        <ProjectMediaPanel project={project} onSaved={onSaved} />
      </Popover>
    </>
  )
}

function ProjectMediaPanel({ project, onSaved }: ProjectMediaDefaultsProps) {
  const { catalogs, off: globalOff, loading, error: loadError } = useMediaDefaultCatalogs()
  const { run, busy: saving, error: saveError } = useAction()
  // A project without choices of its own lacks these fields, hence the empty defaults.
  const { mediaModelDefaults: models = {}, mediaGenerationOff: off = [] } = project

  const save = (usage: MediaModelUsage, choice: MediaChoice) =>
    run(async () => {
      // The old entry is dropped first, so inheriting and off both leave no model behind. Turning
      // video off with models {video: V} and off [image] saves {} and [image, video].
      const { [usage]: _, ...others } = models
      const isModel = choice !== undefined && choice !== MEDIA_USAGE_OFF
      const nextModels = isModel ? { ...others, [usage]: toModelRef(choice) } : others
      // `filter` also makes a new array, so the `push` below leaves the project's own list
      // untouched, and a usage can't appear twice.
      const nextOff = off.filter((each) => each !== usage)
      if (choice === MEDIA_USAGE_OFF) nextOff.push(usage)
      // Reached only when the request succeeds, so a failed save leaves the parent's project as it
      // was.
      onSaved(await saveProjectGenerationModels(project.id, nextModels, nextOff))
    })
  // Every row is disabled during a save. Each save sends all choices as built from the current
  // `project`, so a second one started before the first came back would undo it.
  const row = (usage: MediaModelUsage) => (
    <ProjectMediaDefaultSelect
      key={usage}
      usage={usage}
      catalog={catalogs[usage]}
      selected={models[usage]}
      off={off.includes(usage)}
      globalOff={globalOff.includes(usage)}
      inherit
      loading={loading}
      disabled={saving || loading}
      onChange={(choice) => void save(usage, choice)}
    />
  )
  // There is one line for errors, and a failed save goes before a failed load.
  const error = saveError ?? loadError
  return (
    <div className="project-media-panel" data-native-preview-overlay>
      <h2>
        {t('mediaDefaults.title')}
        {saving && <Spinner size={12} label={t('mediaDefaults.saving')} />}
      </h2>
      {MEDIA_MODEL_USAGES.filter((usage) => !isAudioUsage(usage)).map(row)}
      <div role="group" aria-label={t('capability.audio')}>
        <h3>{t('capability.audio')}</h3>
        {AUDIO_KINDS.map(row)}
      </div>
      <p>{t('mediaDefaults.offHint')}</p>
      {error && (
        <p className="is-error" role="alert">
          {error}
        </p>
      )}
    </div>
  )
}
