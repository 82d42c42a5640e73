/*
 * Shows one row per media usage, where the default model for all projects is picked, left
 * automatic or turned off. The hook brings the catalogs, the usages that are off and any loading
 * error, and a choice travels back from the select through `save` to a request. One action serves
 * all rows, so while a choice is being saved each select is busy. Inside the select a model is
 * known by its string key, which is turned back into the model before it is handed on.
 */
import { MEDIA_MODEL_USAGES, type MediaModelUsage } from '#shared/core/contracts.ts'
import { isAudioUsage } from '#shared/media/audio/audio-kinds.ts'
import { setDefaultMediaModel, turnMediaUsageOff } from '../../../client/requests/media-models.ts'
import { toModelRef } from '../../../client/requests/models.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import type { Option } from '../../../ui/kit/choices.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Select } from '../../../ui/kit/select.tsx'
import type { MediaChoice } from '../../../widgets/media/defaults/project-media-default-select.tsx'
import {
  useMediaDefaultCatalogs,
  type MediaCatalog,
  type MediaModel,
} from '../../../widgets/media/defaults/use-media-default-catalogs.ts'
import { mediaUsageLabel, MEDIA_USAGE_OFF, modelKey } from '../../../widgets/media/media-choices.ts'
import '../../../widgets/media/defaults/media-defaults.css'
import { ProviderMark } from '../../../widgets/providers/provider-mark.tsx'
import '../../../widgets/media/defaults/texts.ts'
import { SettingsGroup, SettingsNote, SettingsRow } from '../../parts/settings-layout.tsx'

/** The default model for each kind of media, for all projects. Renders nothing while there is nothing to choose. */
export function GlobalMediaDefaults() {
  const { catalogs, off, loading, error: loadError } = useMediaDefaultCatalogs()
  const { run, busy: saving, error: saveError } = useAction()
  const error = saveError ?? loadError
  // A usage without models still gets a row if it has a stored default or is off. Otherwise there
  // would be no way left to turn it on again.
  const rows = MEDIA_MODEL_USAGES.filter(
    (usage) => catalogs[usage]?.models.length || catalogs[usage]?.defaultModel || off.includes(usage),
  )
  // An error is shown even without rows, as it may be the reason why there are none.
  if (rows.length === 0 && !error) return null

  const save = (usage: MediaModelUsage, choice: MediaChoice) =>
    run(async () => {
      // A choice is the off mark, a model or undefined. Undefined is passed on as it is and means
      // that no model is fixed, which is the automatic option.
      if (choice === MEDIA_USAGE_OFF) await turnMediaUsageOff(usage)
      else await setDefaultMediaModel(usage, choice && toModelRef(choice))
    })
  // Taken from the rows that are left, so the heading appears once above the first audio row,
  // whichever audio usage that happens to be.
  const firstAudio = rows.find(isAudioUsage)
  return (
    <SettingsGroup
      label={t('mediaDefaults.globalDefaults')}
      title={t('mediaDefaults.title')}
      description={t('mediaDefaults.offHint')}
    >
      {rows.map((usage) => (
        <div key={usage} className="media-default-setting">
          {usage === firstAudio && <h3>{t('capability.audio')}</h3>}
          <GlobalMediaDefaultSelect
            usage={usage}
            catalog={catalogs[usage]}
            off={off.includes(usage)}
            disabled={saving || loading}
            onChange={(choice) => void save(usage, choice)}
          />
        </div>
      ))}
      {error && <SettingsNote tone="danger">{error}</SettingsNote>}
    </SettingsGroup>
  )
}

interface GlobalMediaDefaultSelectProps {
  usage: MediaModelUsage
  /**
   * Undefined is treated as a catalog without models or a default.
   */
  catalog: MediaCatalog | undefined
  off: boolean
  disabled: boolean
  onChange: (choice: MediaChoice) => void
}

export function GlobalMediaDefaultSelect({
  usage,
  catalog = { models: [] },
  off,
  disabled,
  onChange,
}: GlobalMediaDefaultSelectProps) {
  const { models, defaultModel } = catalog
  // Off wins over a stored default, so a usage can be off while its catalog still names a model.
  const value = off ? MEDIA_USAGE_OFF : defaultModel ? modelKey(defaultModel) : ''
  const pick = (picked: string) => {
    // The select is only marked as busy and still reports picks, so they are dropped here. Picking
    // the current value again sends no request.
    if (disabled || picked === value) return
    if (picked === MEDIA_USAGE_OFF) onChange(picked)
    else onChange(models.find((model) => modelKey(model) === picked))
  }
  return (
    <SettingsRow className="is-compact" title={mediaUsageLabel(usage)}>
      <div className={classes(disabled && 'settings-select-busy')} aria-busy={disabled}>
        <Select
          size="sm"
          label={t('mediaDefaults.globalModel', { usage: mediaUsageLabel(usage) })}
          value={value}
          options={globalOptions(catalog)}
          onChange={pick}
        />
      </div>
    </SettingsRow>
  )
}

function globalOptions({ models, defaultModel }: MediaCatalog): Option[] {
  // The automatic option carries the name and mark of the first model in the catalog, or a text
  // for "no model" when the list is empty.
  const [first] = models
  // A default that the catalog no longer lists gets an option of its own, as the select would
  // otherwise have no option for its value. With models A and B and a default X, the options are
  // automatic, off, X as unavailable, A and B.
  const isMissing = defaultModel && !models.some((model) => modelKey(model) === modelKey(defaultModel))
  return [
    {
      value: '',
      label: t('mediaDefaults.automatic', { label: first?.name ?? t('mediaDefaults.noModel') }),
      icon: first && providerMark(first),
    },
    { value: MEDIA_USAGE_OFF, label: t('mediaDefaults.off') },
    ...(isMissing
      ? [
          {
            value: modelKey(defaultModel),
            label: t('mediaDefaults.modelUnavailable', { id: defaultModel.id }),
          },
        ]
      : []),
    ...models.map((model) => ({
      value: modelKey(model),
      label: model.name,
      description: model.providerName,
      icon: providerMark(model),
    })),
  ]
}

function providerMark({ provider, providerName }: MediaModel) {
  return <ProviderMark provider={provider} name={providerName} />
}
