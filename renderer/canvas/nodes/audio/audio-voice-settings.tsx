import { definedOnly } from '#shared/core/record.ts'
import {
  AUDIO_SAMPLE_RATES,
  AUDIO_VOICE_ID_MAX_LENGTH,
  DOUBAO_TTS_DIALECTS,
} from '#shared/media/audio/audio.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { ChevronRightIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { clamp } from '../../model/board-layout.ts'
import { ImeTextArea, ImeTextInput } from '../chrome/ime-text.tsx'
import { NumberInput, SettingField } from '../chrome/setting-field.tsx'
import {
  formatPronunciation,
  needsSpeechOptionsModel,
  parsePronunciation,
  presetVoiceOf,
  sampleRatesOf,
} from './audio-settings.ts'
import './audio.css'
import './texts.ts'
import { ProviderVoicePicker, withLibraryVoice, type VoiceProps } from './voice-choice.tsx'

const BIT_RATES = [16_000, 32_000, 64_000, 160_000] as const
const NO_SPEECH_OPTIONS = {
  ssml: undefined,
  pronunciation: undefined,
  autoLanguage: undefined,
  dialect: undefined,
  voiceModel: undefined,
  silenceMs: undefined,
  sectionId: undefined,
}

/** Every field keeps to the board format's limits: one value beyond them would keep the whole board from being saved. */
export function AudioVoiceSettings(props: VoiceProps) {
  const { value, model, listsVoices, disabled, onChange } = props
  const can = model.capabilities
  const output = value.output && definedOnly({ ...value.output, bitRate: undefined })
  return (
    <Fieldset
      className="canvas-settings canvas-audio-settings"
      aria-label={t('audioStudio.options')}
      disabled={disabled}
    >
      <header>
        {t('audioStudio.options')}
        {needsSpeechOptionsModel(value, can) && (
          <Button size="sm" onClick={() => onChange({ ...NO_SPEECH_OPTIONS, output })}>
            {t('audioStudio.clearUnsupported')}
          </Button>
        )}
      </header>
      {can.supportsSpeaker && listsVoices && (
        <ProviderVoicePicker
          provider={model.provider}
          value={value.voiceId}
          onChange={(id) => onChange(withLibraryVoice(id))}
        />
      )}
      {can.supportsSpeaker && !listsVoices && <OwnVoiceFields {...props} />}
      {can.supportsPitch && (
        <WholeNumberField
          label={t('audioStudio.pitch')}
          value={value.pitch}
          min={-12}
          max={12}
          onChange={(pitch) => onChange({ pitch })}
        />
      )}
      {can.supportsVolume && (
        <WholeNumberField
          label={t('audioStudio.volume')}
          value={value.volume}
          min={-50}
          max={100}
          onChange={(volume) => onChange({ volume })}
        />
      )}
      {can.supportsStyle && (!presetVoiceOf(value)?.noInstructions || value.style) && (
        <LongTextField
          label={t('audioStudio.style')}
          value={value.style}
          maxLength={2000}
          onChange={(style) => onChange({ style })}
        />
      )}
      {can.produces.includes('speech') && (
        <ChoiceField
          label={t('audioStudio.language')}
          value={value.language}
          values={[undefined, ...(can.languages ?? [])]}
          text={languageName}
          onChange={(language) => onChange({ language })}
        />
      )}
      <OutputFields {...props} />
      {can.supportsSpeechOptions && <SpeechOptions {...props} />}
    </Fieldset>
  )
}

/** For a voice of the person's own account, which is no preset. */
function OwnVoiceFields({ value, model, onChange }: VoiceProps) {
  const ownVoiceId = presetVoiceOf(value) ? undefined : value.voiceId
  return (
    <>
      <SettingField label={t('audioStudio.speakerId')}>
        <ImeTextInput
          value={ownVoiceId ?? ''}
          maxLength={AUDIO_VOICE_ID_MAX_LENGTH}
          spellCheck={false}
          onChange={(text) => onChange({ voiceId: text.replace(/[^\w-]/g, '') || undefined })}
        />
      </SettingField>
      {model.capabilities.supportsSpeechOptions && (
        <ChoiceField
          label={t('audioStudio.clonedVoice')}
          value={value.voiceKind === 'cloned' ? (value.voiceModel ?? 'standard') : 'none'}
          values={['none', 'standard', 'expressive'] as const}
          text={(voiceModel) => t(`audioStudio.clonedVoices.${voiceModel}`)}
          onChange={(voiceModel) =>
            onChange(
              voiceModel === 'none'
                ? { voiceKind: undefined, voiceModel: undefined }
                : { voiceId: ownVoiceId, voiceKind: 'cloned', voiceModel },
            )
          }
        />
      )}
    </>
  )
}

function OutputFields({ value: { output }, model: { capabilities }, onChange }: VoiceProps) {
  const change = (patch: typeof output) => onChange({ output: definedOnly({ ...output, ...patch }) })
  const rates = AUDIO_SAMPLE_RATES.filter((rate) =>
    sampleRatesOf(capabilities, output?.format).includes(rate),
  )
  return (
    <>
      <ChoiceField
        label={t('audioStudio.format')}
        value={output?.format ?? 'mp3'}
        values={capabilities.formats}
        text={(format) => (format === 'ogg_opus' ? 'Ogg Opus' : format.toUpperCase())}
        onChange={(format) => onChange({ output: { format } })}
      />
      <ChoiceField
        label={t('audioStudio.sampleRate')}
        value={output?.sampleRate}
        values={[undefined, ...rates]}
        text={(rate) => `${rate} Hz`}
        onChange={(sampleRate) => change({ sampleRate })}
      />
      {capabilities.supportsSpeechOptions && (
        <ChoiceField
          label={t('audioStudio.bitRate')}
          value={output?.bitRate}
          values={[undefined, ...BIT_RATES]}
          text={(rate) => `${rate / 1000} kbps`}
          onChange={(bitRate) => change({ bitRate })}
        />
      )}
    </>
  )
}

function SpeechOptions({ value, model, onChange }: VoiceProps) {
  const preset = presetVoiceOf(value)
  return (
    <details>
      <summary>
        <ChevronRightIcon size="xs" />
        {t('audioStudio.speechOptions')}
      </summary>
      <div className="canvas-settings">
        <div className="canvas-setting is-wide">
          <Checkbox
            label={t('audioStudio.autoLanguage')}
            checked={value.autoLanguage === true}
            onChange={(on) => onChange({ autoLanguage: on || undefined })}
          />
        </div>
        {(!preset || preset.dialects || value.dialect) && (
          <ChoiceField
            label={t('audioStudio.dialect')}
            value={value.dialect}
            values={[undefined, ...DOUBAO_TTS_DIALECTS]}
            text={(dialect) => t(`audioStudio.dialects.${dialect}`)}
            onChange={(dialect) => onChange({ dialect })}
          />
        )}
        <LongTextField
          label={t('audioStudio.pronunciation')}
          title={t('audioStudio.pronunciationHint')}
          placeholder="word/replacement"
          value={formatPronunciation(value.pronunciation)}
          onChange={(text = '') => onChange({ pronunciation: parsePronunciation(text) })}
        />
        {model.capabilities.supportsSSML && (
          <LongTextField
            label="SSML"
            value={value.ssml}
            maxLength={10_000}
            onChange={(ssml) => onChange({ ssml })}
          />
        )}
        <WholeNumberField
          label={t('audioStudio.silence')}
          value={value.silenceMs}
          min={0}
          max={30_000}
          onChange={(silenceMs) => onChange({ silenceMs })}
        />
        <SettingField label={t('audioStudio.sectionId')}>
          <ImeTextInput
            value={value.sectionId ?? ''}
            maxLength={120}
            onChange={(text) => onChange({ sectionId: text || undefined })}
          />
        </SettingField>
      </div>
    </details>
  )
}

function languageName(code: string) {
  try {
    return new Intl.DisplayNames(currentLanguage, { type: 'language' }).of(code) ?? code
  } catch {
    return code // a plugin's model may use codes of its own
  }
}

interface ChoiceFieldProps<Value> {
  label: string
  value: Value
  /** `undefined` is "Automatic". */
  values: readonly Value[]
  text: (value: NonNullable<Value>) => string
  onChange: (value: Value) => void
}

function ChoiceField<Value extends string | number | undefined>({
  label,
  value,
  values,
  text,
  onChange,
}: ChoiceFieldProps<Value>) {
  const name = (each: Value) => (each === undefined ? t('assetCanvas.automatic') : text(each))
  return (
    <SettingField label={label}>
      <Select
        size="sm"
        label={label}
        value={String(value)}
        placeholder={name(value)}
        options={values.map((each) => ({ value: String(each), label: name(each) }))}
        onChange={(chosen) => onChange(values.find((each) => String(each) === chosen) as Value)}
      />
    </SettingField>
  )
}

interface WholeNumberFieldProps {
  label: string
  value: number | undefined
  min: number
  max: number
  onChange: (value: number) => void
}

function WholeNumberField({ label, value = 0, min, max, onChange }: WholeNumberFieldProps) {
  return (
    <SettingField label={label} title={`${min} … ${max}`}>
      <NumberInput
        value={value}
        min={min}
        max={max}
        step={1}
        onChange={(typed) => onChange(clamp(Math.round(typed), min, max))}
      />
    </SettingField>
  )
}

interface LongTextFieldProps {
  label: string
  title?: string
  value: string | undefined
  placeholder?: string
  maxLength?: number
  onChange: (text: string | undefined) => void
}

function LongTextField({ label, title, value = '', onChange, ...rest }: LongTextFieldProps) {
  return (
    <SettingField wide label={label} title={title}>
      <ImeTextArea
        {...rest}
        className="nowheel"
        rows={2}
        value={value}
        onChange={(text) => onChange(text || undefined)}
      />
    </SettingField>
  )
}
