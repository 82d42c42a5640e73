/*
 * Draws the connection of OpenAI's image generation in two forms: a summary with pencil buttons,
 * and the editable fields. Both show the draft held by the images object that they are given, and
 * the draft's mode decides which rows or controls appear. A pencil starts editing with the name of
 * a field, which the editable form then uses to find the control to focus. Edits go into the draft
 * through `change`; nothing is saved here.
 */
import { useEffect, useRef } from 'react'
import { OPENAI_DEFAULT_BASE_URL } from '#shared/media/openai-images.ts'
import { t } from '../../../i18n/translate.ts'
import { EditButton, SelectField, TextField, ValueRow } from '../form-parts.tsx'
import { ImageFormatField } from '../model-settings/setting-fields.tsx'
import type { ImageConnectionField, OpenAIImages } from './use-openai-images.ts'
import './texts.ts'
import '../texts.ts'
import '../model-settings/texts.ts'

/**
 * Keyed by the draft's mode, so a further mode needs a label here.
 */
const MODE_LABELS = {
  separate: 'openAIImages.separateKey',
  connection: 'openAIImages.chatConnection',
  disabled: 'common.disabled',
}

export function ImageConnectionSummary({
  images: { draft, settings, startEditing },
}: {
  images: OpenAIImages
}) {
  const { mode } = draft
  const pencil = (field: ImageConnectionField, label: string) => (
    <EditButton label={label} onClick={() => startEditing(field)} />
  )
  // In the 'connection' mode the address comes from the settings and has no pencil, because it is
  // the chat's; `draft.baseUrl` counts only for a separate key. The key's row has no value, so the
  // summary never shows a key.
  return (
    <>
      <ValueRow label={t('openAIImages.connection')} value={t(MODE_LABELS[mode])}>
        {pencil('mode', t('openAIImages.editConnection'))}
      </ValueRow>
      {mode === 'separate' && (
        <>
          <ValueRow label={t('providers.apiKey')}>{pencil('key', t('openAIImages.editKey'))}</ValueRow>
          <ValueRow label={t('providers.baseUrl')} value={draft.baseUrl}>
            {pencil('url', t('openAIImages.editUrl'))}
          </ValueRow>
        </>
      )}
      {mode === 'connection' && (
        <ValueRow
          label={t('providers.baseUrl')}
          value={settings.connectionBaseUrl ?? t('providers.unavailable')}
        />
      )}
      {mode !== 'disabled' && (
        <ValueRow
          label={t('modelUsage.imageOutputFormat')}
          value={t(`modelUsage.imageOutputFormats.${draft.outputFormat}`)}
        >
          {pencil('format', t('openAIImages.editOutputFormat'))}
        </ValueRow>
      )}
    </>
  )
}

export function ImageConnectionFields({
  images: { draft, settings, field, keepsKey, change },
}: {
  images: OpenAIImages
}) {
  // While `keepsKey` holds, the key may stay blank and the saved one goes on being used. It
  // depends on the draft's address, so editing the address can make the key required again.
  const { connectionAvailable, connectionBaseUrl } = settings
  const fields = useRef<HTMLDivElement>(null)
  // `field` doubles as the control's `name`: 'url' looks for `[name=url]`. If the current mode
  // doesn't draw that control, nothing is found and the focus stays put. Typing changes only the
  // draft, so it doesn't run this again.
  useEffect(() => fields.current!.querySelector<HTMLElement>(`[name=${field}]`)?.focus(), [field])
  return (
    <div ref={fields} className="settings-fields">
      <SelectField
        name="mode"
        label={t('openAIImages.imageConnection')}
        hint={
          draft.mode === 'connection'
            ? t('openAIImages.chatEndpoint', { baseUrl: connectionBaseUrl })
            : undefined
        }
        value={draft.mode}
        options={[
          { value: 'separate', label: t('openAIImages.separate') },
          {
            value: 'connection',
            label: t(connectionAvailable ? 'openAIImages.useChat' : 'openAIImages.chatKeyRequired'),
            disabled: !connectionAvailable,
          },
          { value: 'disabled', label: t('common.disabled') },
        ]}
        onChange={(mode) => change({ mode })}
      />
      {draft.mode === 'separate' && (
        <>
          <TextField
            name="key"
            type="password"
            autoComplete="new-password"
            label={t('openAIImages.imageKey') + (keepsKey ? ` · ${t('openAIImages.configured')}` : '')}
            placeholder={t(keepsKey ? 'openAIImages.keepKey' : 'openAIImages.keyPlaceholder')}
            maxLength={16_384}
            required={!keepsKey}
            value={draft.apiKey}
            onChange={(apiKey) => change({ apiKey })}
          />
          <TextField
            name="url"
            type="url"
            label={t('openAIImages.imageUrl')}
            placeholder={OPENAI_DEFAULT_BASE_URL}
            required
            value={draft.baseUrl}
            onChange={(baseUrl) => change({ baseUrl })}
          />
        </>
      )}
      {draft.mode !== 'disabled' && (
        <ImageFormatField value={draft.outputFormat} onChange={(outputFormat) => change({ outputFormat })} />
      )}
      <p className="settings-muted">{t('openAIImages.billingHint')}</p>
    </div>
  )
}
