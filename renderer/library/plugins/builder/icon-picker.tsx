import { useRef, useState, type ReactNode } from 'react'
import type { DraftPluginSummary, PluginDraftFile } from '#shared/plugins/builder/draft.ts'
import { PLUGIN_ICON_MEDIA_TYPES } from '#shared/plugins/plugin-icon.ts'
import { PLUGIN_ICON_MAX_BYTES } from '#shared/plugins/plugin-package.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { UploadIcon } from '../../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../../ui/images/use-blob-url.ts'
import { Button, PlainButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { PluginIcon } from '../../../widgets/plugins/plugin-icon.tsx'
import './icon-picker.css'
import './texts.ts'
import type { IconChoice } from './use-builder.ts'

interface PluginIconPickerProps {
  plugin: DraftPluginSummary
  setupId: string
  files: readonly PluginDraftFile[]
  onSave: (choice: IconChoice) => Promise<void>
  onClose: () => void
}

interface UploadedPicture {
  name: string
  file: File
  image: { data: string; mediaType: string }
}

const PREVIEW_SIZE = 32

/** Chooses a draft's icon among its pictures, or uploads one. */
export function PluginIconPicker({ plugin, setupId, files, onSave, onClose }: PluginIconPickerProps) {
  const input = useRef<HTMLInputElement>(null)
  const [uploaded, setUploaded] = useState<UploadedPicture>()
  const [chosen, setChosen] = useState<UploadedPicture | string | undefined>(
    plugin.icon?.path.replace(/^\.\//, ''),
  )
  const uploadedUrl = useBlobUrl(uploaded?.file)
  const action = useAction()
  const { busy } = action

  const upload = (file: File) =>
    void action.run(async () => {
      const mediaType = pictureType(file.name)
      if (!mediaType || file.size === 0 || file.size > PLUGIN_ICON_MAX_BYTES)
        throw new Error(t('pluginIconPicker.invalidFile'))
      const bytes = await file.bytes().catch((cause: unknown) => {
        throw new Error(t('pluginIconPicker.readFailed'), { cause })
      })
      const picture = { name: file.name, file, image: { data: bytes.toBase64(), mediaType } }
      setUploaded(picture)
      setChosen(picture)
    })
  const save = (choice: IconChoice) =>
    void action.run(() => onSave(choice), 'save').then((saved) => saved && onClose())
  return (
    <Dialog
      open
      size="sm"
      title={t('pluginIconPicker.title')}
      description={plugin.displayName}
      closeDisabled={busy}
      onClose={onClose}
      footer={
        <>
          {plugin.adds.panels.length === 0 && ( // panels need an icon
            <Button
              variant="ghost"
              className="icon-picker-none"
              disabled={busy}
              onClick={() => save({ icon: null })}
            >
              {t('pluginIconPicker.useDefault')}
            </Button>
          )}
          <Button disabled={busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="primary"
            disabled={busy || chosen === undefined}
            onClick={() => save(iconChoice(chosen!))}
          >
            {t(action.running === 'save' ? 'common.saving' : 'pluginIconPicker.save')}
          </Button>
        </>
      }
    >
      <div className="icon-picker" role="group" aria-label={t('pluginIconPicker.source')}>
        <PlainButton className="icon-picker-tile" disabled={busy} onClick={() => input.current!.click()}>
          <UploadIcon size={20} />
          <span>{t('pluginIconPicker.upload')}</span>
        </PlainButton>
        {uploaded && (
          <IconTile
            name={uploaded.name}
            selected={chosen === uploaded}
            disabled={busy}
            onClick={() => setChosen(uploaded)}
          >
            <img
              className="plugin-icon"
              src={uploadedUrl}
              width={PREVIEW_SIZE}
              height={PREVIEW_SIZE}
              alt=""
            />
          </IconTile>
        )}
        {files
          .filter(({ path }) => pictureType(path))
          .map(({ path }) => (
            <IconTile
              key={path}
              name={path.slice(path.lastIndexOf('/') + 1)}
              selected={chosen === path}
              disabled={busy}
              onClick={() => setChosen(path)}
            >
              <PluginIcon
                plugin={{ id: plugin.id, icon: { type: 'asset', path: `./${path}` } }}
                setupId={setupId}
                previewAsset
                name={path}
                size={PREVIEW_SIZE}
              />
            </IconTile>
          ))}
      </div>
      <input
        ref={input}
        hidden
        type="file"
        accept="image/png,image/webp,image/svg+xml,.png,.webp,.svg"
        aria-label={t('pluginIconPicker.imageInput')}
        onChange={({ currentTarget }) => {
          const file = currentTarget.files?.[0]
          currentTarget.value = '' // so that the same file can be chosen again
          if (file) upload(file)
        }}
      />
      <p className="plugin-note">{t('pluginIconPicker.fileHelp')}</p>
      {action.error && <Alert tone="danger" title={action.error} />}
    </Dialog>
  )
}

interface IconTileProps {
  name: string
  selected: boolean
  disabled: boolean
  onClick: () => void
  children: ReactNode
}

function IconTile({ name, selected, disabled, onClick, children }: IconTileProps) {
  return (
    <PlainButton
      className={classes('icon-picker-tile', selected && 'is-selected')}
      title={name}
      aria-pressed={selected}
      disabled={disabled}
      onClick={onClick}
    >
      {children}
      <span>{name}</span>
    </PlainButton>
  )
}

function pictureType(name: string): string | undefined {
  return PLUGIN_ICON_MEDIA_TYPES[name.slice(name.lastIndexOf('.') + 1).toLowerCase()]
}

function iconChoice(chosen: UploadedPicture | string): IconChoice {
  return typeof chosen === 'string'
    ? { icon: { type: 'asset', path: `./${chosen}` } }
    : { image: chosen.image }
}
