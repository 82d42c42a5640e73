/*
 * Holds the rules that tie an audio node's settings to what its model can do. One group turns a
 * new model or purpose into a patch for the node's data, in which an `undefined` field means
 * removal. Another finds the first conflict between settings and model and gives it as translated
 * text, which keeps the node from being generated. The rest converts pronunciation corrections to
 * and from editable text. Nothing here changes the data it is given.
 */
import { codePointLength } from '#shared/canvas/canvas-limits.ts'
import type { AudioCapabilities, AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'
import { NO_VOICE, type AudioOutputFormat } from '#shared/media/audio/audio.ts'
import { findVolcengineTtsVoice } from '#shared/media/audio/doubao-voices.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import { t } from '../../../i18n/translate.ts'
import type { EditorData } from '../../model/editor-node.ts'
import type { AudioRuntime } from '../../model/node-views.ts'
import { audioModelsFor, defaultAudioModel, findModel } from '../../rules/model-choices.ts'
import { promptWithLink } from '../../rules/reference-lists.ts'
import './texts.ts'

type Data = EditorData<'audio'>
type Pronunciation = NonNullable<Data['pronunciation']>

export const AUDIO_DURATION_CHOICES = [1, 2, 3, 5, 10, 15, 30, 60, 120, 300, 600]

/** The change that chooses `model` in place of `previous`. Other settings that don't fit stay, and are warned about. */
export function withAudioModel(
  model: AudioCatalogModel,
  previous: AudioCatalogModel | undefined,
  data: Data,
): Partial<Data> {
  const {
    produces,
    supportsLoop,
    supportsInstrumental,
    minDurationSeconds = 0,
    maxDurationSeconds,
  } = model.capabilities
  // A voice is kept only between speech models of the same provider and protocol. With no previous
  // model the provider can't match, so the voice is cleared.
  const keepsVoice =
    produces.includes('speech') &&
    model.provider === previous?.provider &&
    model.protocol === previous.protocol
  const wanted = data.durationSeconds
  // Without a maximum this is `undefined`, which drops the stored length, in step with the panel
  // hiding its length chip for such a model.
  const capped = wanted && maxDurationSeconds && Math.min(wanted, maxDurationSeconds)
  // Length is fitted to the new range: for a model of 3 to 22 seconds, 1 becomes 3, 30 becomes 22
  // and 10 stays. An unset length stays unset.
  return {
    audioModel: modelRef(model),
    ...(!keepsVoice && NO_VOICE),
    loop: supportsLoop ? data.loop : undefined,
    instrumental: supportsInstrumental ? data.instrumental : undefined,
    durationSeconds: wanted && wanted < minDurationSeconds ? minDurationSeconds : capped,
  }
}

/**
 * Keeps the model when the purpose is cleared or the model already produces that kind; otherwise
 * moves to the default model for the purpose.
 */
export function withAudioPurpose(
  audioKind: AudioKind | undefined,
  data: Data,
  { models, defaultModels }: Pick<AudioRuntime, 'models' | 'defaultModels'>,
): Partial<Data> {
  // Searched among all models, because the current one may be missing from the list for the new
  // purpose.
  const current = findModel(models, data.audioModel)
  if (!audioKind || current?.capabilities.produces.includes(audioKind)) return { audioKind }
  const audioModel = defaultAudioModel(models, defaultModels, audioKind)
  const model = findModel(audioModelsFor(models, audioKind), audioModel)
  // If the default can't be found in the list, its reference is stored as it is, possibly
  // `undefined`, and the voice is cleared, since there are no capabilities to fit the other
  // settings to.
  return { audioKind, ...(model ? withAudioModel(model, current, data) : { audioModel, ...NO_VOICE }) }
}

/**
 * Gives a translation key, not text; the caller passes it to `t`. The order matters: a model that
 * reads text counts as text-to-speech even if it produces several kinds.
 */
export function audioModelKindLabel({ capabilities: { readsText, produces } }: AudioCatalogModel): string {
  if (readsText) return 'assetCanvas.audioModelKind.textToSpeech'
  if (produces.length > 1) return 'assetCanvas.audioModelKind.mixed'
  if (produces[0] === 'music') return 'assetCanvas.audioModelKind.music'
  return produces[0] === 'sound-effect'
    ? 'assetCanvas.audioModelKind.soundEffect'
    : 'assetCanvas.audioModelKind.speech'
}

/** The first reason why the node can't be generated with this model. */
export function audioWarning(
  data: Data,
  model: AudioCatalogModel,
  { providers, linkedPrompt }: Pick<AudioRuntime, 'providers' | 'linkedPrompt'>,
): string | undefined {
  const { requiresVoice, readsText, supportsSpeaker, maxTextCharacters = Infinity } = model.capabilities
  // The provider's default voice satisfies the requirement, so a node without its own voice warns
  // only if the provider has none either.
  const voice = data.voiceId ?? providers.find(({ provider }) => provider === model.provider)?.defaultVoiceId
  if ((requiresVoice || (readsText && supportsSpeaker)) && !voice) return t('audioStudio.needVoice')
  // Style counts towards the limit: 4,990 characters of prompt and 20 of style exceed a limit of
  // 5,000.
  const length = promptWithLink(data, linkedPrompt).length + (data.style?.length ?? 0)
  const tooLong =
    length > maxTextCharacters ? t('audioStudio.promptLimit', { count: maxTextCharacters }) : undefined
  // A settings conflict is reported before an overlong text, so the length warning appears once
  // the settings fit.
  return audioSettingsWarning(data, model) ?? tooLong
}

export function audioSettingsWarning(data: Data, { capabilities }: AudioCatalogModel): string | undefined {
  const { format, sampleRate } = data.output ?? {}
  // A sample rate is checked against the rates of its own format, so changing the format can make
  // a stored rate unfit. Unset values pass.
  if (
    (format && !capabilities.formats.includes(format)) ||
    (sampleRate && !sampleRatesOf(capabilities, format).includes(sampleRate))
  ) {
    return t('audioStudio.incompatibleOutput')
  }
  if (needsSpeechOptionsModel(data, capabilities)) return t('audioStudio.ttsOnly')
  if (data.ssml && data.pronunciation?.length) return t('audioStudio.ssmlDictionary')
  // The remaining checks concern speech options, so they are skipped for models without them.
  if (!capabilities.supportsSpeechOptions) return undefined
  if (data.voiceKind === 'cloned' && data.style) return t('audioStudio.clonedStyle')
  const option = unsupportedByVoice(data)
  return option && t('audioStudio.voiceUnsupported', { option })
}

/**
 * Names the first option that the preset voice can't take, for use inside the warning. Cloned
 * voices and ids without a known preset give none.
 */
function unsupportedByVoice(data: Data) {
  const voice = presetVoiceOf(data)
  if (!voice) return undefined
  if (data.style && voice.noInstructions) return t('audioStudio.style')
  if (data.dialect && !voice.dialects) return t('audioStudio.dialect')
  return data.ssml && !['zh-cn', 'en'].includes(voice.language) ? 'SSML' : undefined
}

export function presetVoiceOf({ voiceKind, voiceId }: Data) {
  return voiceKind === 'cloned' ? undefined : findVolcengineTtsVoice(voiceId)
}

/**
 * An unset format is read as mp3. A format with no listed rates gives an empty list, which makes
 * any stored rate incompatible.
 */
export function sampleRatesOf({ sampleRatesByFormat }: AudioCapabilities, format: AudioOutputFormat = 'mp3') {
  return sampleRatesByFormat?.[format] ?? []
}

/** Whether the node holds speech options that the model can't take. */
export function needsSpeechOptionsModel(
  data: Data,
  { supportsSSML, supportsSpeechOptions }: AudioCapabilities,
): boolean {
  if (data.ssml && !supportsSSML) return true
  const { pronunciation, autoLanguage, dialect, voiceModel, silenceMs, sectionId, output } = data
  const options = [
    pronunciation?.length,
    autoLanguage,
    dialect,
    voiceModel,
    silenceMs,
    sectionId,
    output?.bitRate,
  ]
  // Only truthy values count, so a silence of 0, a switch that is off or an empty dictionary
  // doesn't demand another model.
  return !supportsSpeechOptions && options.some(Boolean)
}

export function formatPronunciation(corrections: Pronunciation = []): string {
  return corrections.map(({ word, replacement }) => `${word}/${replacement}`).join('\n')
}

/** One "word/replacement" a line. A line that a board can't store, such as one still being typed, is left out. */
export function parsePronunciation(text: string): Pronunciation | undefined {
  const corrections = text.split('\n').flatMap((line) => {
    // The word is 1 to 9 characters without spaces or slashes, and everything after the first
    // slash is the replacement: "a/b/c" gives "a" and "b/c". A longer word drops the whole line
    // instead of being cut.
    const [, word, replacement] = /^\s*([^\s/]{1,9})\s*\/(.+)$/u.exec(line) ?? []
    return word && replacement && codePointLength(replacement) <= 200 ? [{ word, replacement }] : []
  })
  // `undefined` instead of an empty list, so clearing the text removes the field. Entries past the
  // first 5,000 are dropped.
  return corrections.length > 0 ? corrections.slice(0, 5000) : undefined
}
