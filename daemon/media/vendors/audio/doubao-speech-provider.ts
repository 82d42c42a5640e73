/*
 * Puts two Doubao services behind one audio adapter and picks the service by the model id of the
 * request. Keys, the default voice and the enabled state are read through functions at the time of
 * each call, so a changed setting counts from the next call without a new provider.
 */
import {
  DOUBAO_SPEECH_PROVIDER_ID,
  DOUBAO_SPEECH_PROVIDER_NAME,
  type AudioRequest,
} from '#shared/media/audio/audio.ts'
import { DOUBAO_SERVICES, SEED_AUDIO_MODEL_ID, type DoubaoService } from '#shared/media/vendors.ts'
import type { AudioAdapter, GeneratedAudio } from '../../audio/audio-generation.ts'
import { generateSeedAudio, SEED_AUDIO_MODEL } from './volcengine-seed-audio.ts'
import { synthesizeSpeech, VOLCENGINE_TTS_MODEL } from './volcengine-tts.ts'

const MODELS = { 'volcengine-tts': VOLCENGINE_TTS_MODEL, 'volcengine-seed-audio': SEED_AUDIO_MODEL }

interface Options {
  key: (service: DoubaoService) => string | undefined
  defaultVoiceId: () => string | undefined
  enabled: () => boolean
  request: typeof fetch
}

/** Two services with different APIs as one connection, since the vendor issues one key for both. */
export class DoubaoSpeechProvider implements AudioAdapter {
  readonly id = DOUBAO_SPEECH_PROVIDER_ID
  readonly name = DOUBAO_SPEECH_PROVIDER_NAME
  #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  configured() {
    return this.#connectedServices().length > 0
  }

  enabled() {
    return this.#options.enabled()
  }

  defaultVoiceId() {
    return this.#options.defaultVoiceId()
  }

  models() {
    return this.#connectedServices().map((service) => structuredClone(MODELS[service]))
  }

  generate(input: AudioRequest, signal?: AbortSignal): Promise<GeneratedAudio> {
    const { key, request } = this.#options
    // Any other id, even an unknown or absent one, goes on to `synthesizeSpeech`, which has to
    // refuse it.
    if (input.model?.id === SEED_AUDIO_MODEL_ID)
      return generateSeedAudio({ apiKey: key('volcengine-seed-audio'), request }, input, signal)
    // A blank voice id counts as none: ' ' trims to an empty string, and `||` then takes the
    // default.
    const voiceId = input.voiceId?.trim() || this.defaultVoiceId()?.trim()
    return synthesizeSpeech({ apiKey: key('volcengine-tts'), request }, { ...input, voiceId }, signal)
  }

  #connectedServices() {
    // An empty key counts as not connected, just like undefined.
    return DOUBAO_SERVICES.filter((service) => this.#options.key(service))
  }
}
