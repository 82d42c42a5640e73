import { useRef, useState, type RefObject } from 'react'
import { PROJECT_ICONS, PROJECT_TONES, projectSymbol } from '#shared/projects/project-appearance.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { t } from '../../i18n/translate.ts'
import { SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { Fieldset } from '../../ui/kit/fieldset.tsx'
import { RadioButtons } from '../../ui/kit/radio-buttons.tsx'
import { ProjectCoverPlaceholder, useProjectImage } from '../../widgets/project-list/project-cover.tsx'
import { PROJECT_PLACEHOLDER_ICON_MAP } from '../../widgets/project-list/project-icons.tsx'
import './texts.ts'
import { useAppearance } from './use-appearance.ts'

const SYMBOL_SIZE = 26

/** How a project looks wherever projects are listed. */
export function ProjectAppearanceSection({ project: opened }: { project: ProjectRecord }) {
  const look = useAppearance(opened)
  const { project, appearance, cover, isBusy, error } = look
  const logo = useProjectImage(project, appearance.logo ? 'logo' : undefined)
  const coverImage = useProjectImage(project, cover === 'template' ? undefined : 'cover')
  const logoPicker = useRef<HTMLInputElement>(null)
  const coverPicker = useRef<HTMLInputElement>(null)
  const [isLibraryOpen, setLibraryOpen] = useState(false)
  const canReset = appearance.logo || appearance.icon !== undefined || appearance.tone !== undefined
  const placeholder = (
    <ProjectCoverPlaceholder projectId={project.id} appearance={appearance} iconSize={SYMBOL_SIZE} />
  )
  return (
    <Fieldset className="project-appearance" disabled={isBusy}>
      <legend>{t('projectAppearance.title')}</legend>
      <div className="project-appearance-row">
        <span className="project-appearance-picture">
          {logo.url ? <img src={logo.url} alt="" onError={logo.onError} /> : placeholder}
        </span>
        <div>
          <strong>{t('projectAppearance.icon')}</strong>
          <small>{t('projectAppearance.iconHint')}</small>
        </div>
        {canReset && (
          <Button size="sm" variant="ghost" onClick={look.reset}>
            {t('projectAppearance.reset')}
          </Button>
        )}
        <Button size="sm" onClick={() => logoPicker.current!.click()}>
          {t('projectAppearance.upload')}
        </Button>
        <Button size="sm" aria-expanded={isLibraryOpen} onClick={() => setLibraryOpen(!isLibraryOpen)}>
          {t('projectAppearance.library')}
        </Button>
      </div>
      {isLibraryOpen && <IconLibrary look={look} />}
      <div className="project-appearance-row">
        <span className="project-appearance-picture is-wide">
          {coverImage.url ? <img src={coverImage.url} alt="" onError={coverImage.onError} /> : placeholder}
        </span>
        <div>
          <strong>{t('projectAppearance.cover')}</strong>
          <small>{t(`projectAppearance.coverHint.${cover}`)}</small>
        </div>
        {cover === 'custom' && (
          <Button size="sm" variant="ghost" onClick={() => coverPicker.current!.click()}>
            {t('projectAppearance.replace')}
          </Button>
        )}
        <SegmentedControl
          size="sm"
          label={t('projectAppearance.cover')}
          value={cover}
          options={[
            { value: 'auto', label: t('projectAppearance.coverAuto') },
            { value: 'template', label: t('projectAppearance.coverTemplate') },
            { value: 'custom', label: t('projectAppearance.coverCustom') },
          ]}
          onChange={(choice) => {
            if (choice === cover) return
            if (choice === 'custom' && !look.hasCustomCover) coverPicker.current!.click()
            else look.chooseCover(choice)
          }}
        />
      </div>
      <PicturePicker input={logoPicker} onPick={look.uploadLogo} />
      <PicturePicker input={coverPicker} onPick={look.uploadCover} />
      {isBusy && (
        <p className="project-appearance-note" role="status">
          <SpinnerIcon size="sm" />
          {t('common.saving')}
        </p>
      )}
      {error && (
        <p className="project-appearance-note is-error" role="alert">
          {error}
        </p>
      )}
    </Fieldset>
  )
}

function IconLibrary({ look }: { look: ReturnType<typeof useAppearance> }) {
  const { project, appearance } = look
  const shown = projectSymbol(project.id, appearance)
  return (
    <div className="project-icon-library">
      <RadioButtons label={t('projectAppearance.library')}>
        {PROJECT_ICONS.map((icon) => {
          const Symbol = PROJECT_PLACEHOLDER_ICON_MAP[icon]
          const label = t(`projectAppearance.icons.${icon}`)
          return (
            <button
              key={icon}
              type="button"
              role="radio"
              aria-checked={!appearance.logo && icon === shown.icon}
              aria-label={label}
              title={label}
              onClick={() => look.chooseIcon(icon)}
            >
              <Symbol size={18} />
            </button>
          )
        })}
      </RadioButtons>
      <RadioButtons label={t('projectAppearance.tone')}>
        {Array.from({ length: PROJECT_TONES }, (_, tone) => {
          const label = t('projectAppearance.toneOption', { number: tone + 1 })
          return (
            <button
              key={tone}
              type="button"
              role="radio"
              className="project-tone"
              style={{ background: `var(--project-cover-bg-${tone})` }}
              aria-checked={tone === shown.tone}
              aria-label={label}
              title={label}
              onClick={() => look.chooseTone(tone)}
            />
          )
        })}
      </RadioButtons>
    </div>
  )
}

interface PicturePickerProps {
  input: RefObject<HTMLInputElement | null>
  onPick: (file: File) => void
}

function PicturePicker({ input, onPick }: PicturePickerProps) {
  return (
    <input
      ref={input}
      type="file"
      accept="image/png,image/jpeg,image/webp"
      hidden
      onChange={({ currentTarget }) => {
        const [file] = currentTarget.files ?? []
        currentTarget.value = '' // the same file may be picked again
        if (file) onPick(file)
      }}
    />
  )
}
