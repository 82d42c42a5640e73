/*
 * Lets the person choose a default voice for Doubao speech and listen to samples of its speech and
 * audio services. Both the key note and the voice form read the settings under one key. The form
 * shows the saved voice until something is changed; from then on a draft takes over, until a save
 * succeeds. The speech sample uses the voice now in the form, saved or not, so a voice can be
 * heard before it is kept.
 */
import { useState } from 'react'
import { AUDIO_VOICE_ID_MAX_LENGTH, AUDIO_VOICE_ID_PATTERN } from '#shared/media/audio/audio.ts'
import { findVolcengineTtsVoice } from '#shared/media/audio/doubao-voices.ts'
import type { DoubaoSample } from '#shared/media/vendors-api.ts'
import { SEED_AUDIO_MODEL_ID } from '#shared/media/vendors.ts'
import {
  getDoubaoSpeechSettings,
  previewDoubaoSpeechVoice,
  saveDoubaoSpeechSettings,
} from '../../../client/requests/media-models.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../../ui/images/use-blob-url.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Field, TextInput } from '../../../ui/kit/fields.tsx'
import { ChipSelect } from '../../../widgets/media/choices/chip-select.tsx'
import { presetVoiceOptions } from '../../../widgets/media/choices/voice-options.ts'
import { SettingsError, SettingsGroup, SettingsNote, SettingsRow } from '../../parts/settings-layout.tsx'
import { FormError, submitWith } from '../form-parts.tsx'
import './texts.ts'

/**
 * Stands for "custom" among the select's options only. Choosing it is turned into an empty voice
 * with `custom` set, so this value itself is not sent as a voice id.
 */
const CUSTOM_VOICE = '__custom'
/** Browsers compile a field's pattern with the `v` flag, which wants a hyphen in a class escaped. */
const VOICE_ID_FIELD_PATTERN = AUDIO_VOICE_ID_PATTERN.replace('-]', '\\-]')

function useDoubaoSettings() {
  return useRead(['doubao-speech'], () => getDoubaoSpeechSettings())
}

/**
 * Also the place where a failed read of the settings is shown; the form below reports only
 * failures to save.
 */
export function DoubaoKeyNote() {
  const { data, error } = useDoubaoSettings()
  if (data?.distinctKeys) return <SettingsNote>{t('providers.doubaoDistinctKeys')}</SettingsNote>
  return <SettingsError error={error} />
}

/** The default voice, and samples of both of Doubao's services. */
export function DoubaoSpeechSettings({ enabled }: { enabled: boolean }) {
  const settings = useDoubaoSettings()
  const { run, busy, error } = useAction()
  // Undefined means that nothing was changed, which also keeps the save button disabled. `custom`
  // is stored beside the voice because an empty voice could mean either "none" or a custom id not
  // typed yet.
  const [draft, setDraft] = useState<{ voice: string; custom: boolean }>()
  const saved = settings.data?.defaultVoiceId ?? ''
  // Without a draft, the kind is derived from the saved id: an empty one is "none", a known preset
  // is selected as such, and an unknown one opens the text field. So a preset's id typed by hand
  // counts as custom while it is a draft, and as a preset once saved.
  const { voice, custom } = draft ?? { voice: saved, custom: saved !== '' && !findVolcengineTtsVoice(saved) }
  // Blank input becomes undefined, so saving with "none" selected, or with an empty custom field,
  // sends no voice.
  const voiceId = voice.trim() || undefined
  // The draft is dropped only after the request has succeeded. A failed save leaves the typed
  // voice in place for another try.
  const save = async () => {
    settings.set(await saveDoubaoSpeechSettings(voiceId))
    setDraft(undefined)
  }
  return (
    <>
      <form className="settings-card" onSubmit={submitWith(() => run(save))}>
        <SettingsRow title={t('providers.defaultVoiceId')}>
          <ChipSelect
            wide
            label={t('providers.defaultVoiceId')}
            value={custom ? CUSTOM_VOICE : voice}
            options={[
              { value: '', label: t('providers.voiceNone') },
              { value: CUSTOM_VOICE, label: t('providers.voiceSelectCustom') },
              ...presetVoiceOptions(),
            ]}
            disabled={busy}
            onChange={(value) =>
              setDraft(value === CUSTOM_VOICE ? { voice: '', custom: true } : { voice: value, custom: false })
            }
          />
          <Button size="sm" type="submit" disabled={busy || !draft}>
            {t(busy ? 'common.saving' : 'common.save')}
          </Button>
        </SettingsRow>
        {custom && (
          <div className="settings-fields">
            <TextInput
              aria-label={t('providers.voiceIdInputLabel')}
              placeholder={t('providers.defaultVoiceIdPlaceholder')}
              maxLength={AUDIO_VOICE_ID_MAX_LENGTH}
              pattern={VOICE_ID_FIELD_PATTERN}
              spellCheck={false}
              value={voice}
              disabled={busy}
              onChange={(event) => setDraft({ voice: event.target.value, custom })}
            />
          </div>
        )}
        <SettingsError error={error} />
      </form>
      <DoubaoPreview kind="speech" request={{ voiceId }} disabled={!enabled} />
      <DoubaoPreview kind="seed" request={{ model: SEED_AUDIO_MODEL_ID }} disabled={!enabled} />
    </>
  )
}

/**
 * Translation keys for the two samples. They are translated when a preview is drawn, and the keys
 * of this object are also the allowed values of `kind`.
 */
const PREVIEW_TEXTS = {
  speech: {
    title: 'providers.previewTitle',
    label: 'providers.previewTextLabel',
    sample: 'providers.previewSampleText',
    hint: 'providers.previewHint',
  },
  seed: {
    title: 'providers.seedPreviewTitle',
    label: 'providers.seedPreviewPromptLabel',
    sample: 'providers.seedPreviewSamplePrompt',
    hint: 'providers.seedPreviewHint',
  },
}

interface DoubaoPreviewProps {
  kind: keyof typeof PREVIEW_TEXTS
  /**
   * Everything a sample needs except the text, which the preview adds from its own field.
   */
  request: Omit<DoubaoSample, 'text'>
  disabled: boolean
}

/**
 * One field, button and player, used for both services. The button ignores clicks whose count is
 * above 1; a click made with the keyboard has a count of 0 and goes through.
 */
function DoubaoPreview({ kind, request, disabled }: DoubaoPreviewProps) {
  const texts = PREVIEW_TEXTS[kind]
  // The sample text is only the starting value, so what the person types is kept when the page is
  // drawn again.
  const [text, setText] = useState(t(texts.sample))
  // The last sample received. It is replaced only when a new one arrives, so a failed request
  // leaves the earlier one playable.
  const [clip, setClip] = useState<Blob>()
  const url = useBlobUrl(clip)
  const { run, busy, error } = useAction()
  // The text is trimmed here as well as in the button's test, so blank text cannot be sent and
  // outer spaces are not part of the request.
  const generate = async () => setClip(await previewDoubaoSpeechVoice({ ...request, text: text.trim() }))
  return (
    <SettingsGroup title={t(texts.title)}>
      <div className="settings-fields">
        <Field label={t(texts.label)}>
          {(control) => (
            <div className="provider-inline">
              <TextInput
                {...control}
                maxLength={500}
                value={text}
                disabled={busy}
                onChange={(event) => setText(event.target.value)}
              />
              <Button
                title={t(texts.hint)}
                icon={busy && <SpinnerIcon />}
                disabled={disabled || busy || !text.trim()}
                // The vendor bills each sample, and may answer before the second click of a double click.
                onClick={({ detail: clicks }) => clicks > 1 || void run(generate)}
              >
                {t(busy ? 'common.loading' : 'providers.previewAction')}
              </Button>
            </div>
          )}
        </Field>
        {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- its text stands in the field above */}
        {url && <audio className="provider-sample" src={url} controls autoPlay />}
        <FormError error={error} />
      </div>
    </SettingsGroup>
  )
}
