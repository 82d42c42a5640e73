/*
 * Connects the ElevenLabs API as an audio adapter that generates audio, pages through voices and
 * transcribes recordings. These three operations validate or shape their input, go through
 * `#send`, and then check the answer before they trust its fields. `#send` is the single place
 * that reads the key, sets the timeout and turns network failures and refusals into
 * `AudioGenerationError`, so its callers handle successful answers only.
 */
import { withCode } from '#shared/core/known-errors.ts'
import { asList, asRecord, isRecord } from '#shared/core/record.ts'
import type { AudioVoice, AudioVoicePage } from '#shared/media/audio/audio-catalog.ts'
import type { AudioRequest } from '#shared/media/audio/audio.ts'
import type { VoiceQuery } from '#shared/media/providers-api.ts'
import {
  ELEVENLABS_PROVIDER_ID,
  ELEVENLABS_PROVIDER_NAME,
  VENDOR_API_ORIGINS,
} from '#shared/media/vendors.ts'
import { isSameModel, modelRef } from '#shared/models/model-ref.ts'
import type {
  AudioAdapter,
  AudioTranscript,
  GeneratedAudio,
  TranscriptionRequest,
} from '../../audio/audio-generation.ts'
import { AUDIO_REQUEST_TIMEOUT_MS, inspectAudio, MAX_AUDIO_BYTES } from '../../audio/audio-media.ts'
import { validateAudioOutputFormat } from '../../audio/audio-options.ts'
import { AudioGenerationError, refusalStatus } from '../../media-error.ts'
import { AnswerTooLargeError, ifNoAnswer } from '../../requests/bounded-answer.ts'
import { sendKeyed, type KeyedRequest, type ProviderAnswer } from '../../requests/keyed-request.ts'
import { withRefusalCode } from '../../requests/provider-refusal.ts'
import { ELEVENLABS_MODELS } from './elevenlabs-models.ts'
import { generationRequest, languageCode } from './elevenlabs-requests.ts'

/**
 * Tied to the 'mp3' given to `inspectAudio`, to the 'audio/mpeg' media type in `generate` and to
 * the formats in the model catalogue; a change here has to reach them all.
 */
const OUTPUT_FORMAT = 'mp3_44100_128'
const MAX_DETAIL_LENGTH = 500

interface Options {
  key: () => string | undefined
  enabled: () => boolean
  request: typeof fetch
}

/** Speech, sound effects, music, transcripts and the account's voices. */
export class ElevenLabsAudioProvider implements AudioAdapter {
  readonly id = ELEVENLABS_PROVIDER_ID
  readonly name = ELEVENLABS_PROVIDER_NAME
  #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  configured() {
    return Boolean(this.#options.key())
  }

  enabled() {
    return this.#options.enabled()
  }

  models() {
    // Gives a deep copy, so a caller that edits the list can't alter the shared catalogue.
    return structuredClone(ELEVENLABS_MODELS)
  }

  async generate(input: AudioRequest, signal?: AbortSignal): Promise<GeneratedAudio> {
    const model = ELEVENLABS_MODELS.find((each) => isSameModel(each, input.model))
    // The transcription model sits in the same catalogue with an empty `produces`. Without this
    // check `generationRequest` would let it fall through to the music endpoint.
    if (!model || model.capabilities.transcribes)
      throw new AudioGenerationError("The selected ElevenLabs model can't generate audio", 400)
    // A request without a format passes and gets MP3.
    if (input.output?.format) validateAudioOutputFormat(model, input.output.format)
    const { path, json } = generationRequest(model, input)

    const invalid = () => new AudioGenerationError('ElevenLabs returned invalid audio')
    const sent = this.#send(
      `${path}?output_format=${OUTPUT_FORMAT}`,
      { json, maxBytes: MAX_AUDIO_BYTES },
      signal,
    )
    // An answer over `MAX_AUDIO_BYTES` is reported as invalid audio, like an empty one; other
    // errors keep the status and code that `#send` gave them.
    const { bytes, headers } = await sent.catch((error: unknown) => {
      throw error instanceof AnswerTooLargeError ? invalid() : error
    })
    if (bytes.length === 0) throw invalid()
    // These values are measured from the received bytes, not taken from the request.
    const { durationMs, sampleRate, channels, codec } = await inspectAudio(bytes, 'mp3', 502)
    const providerRequestId = headers.get('request-id')
    const metadata = {
      durationMs,
      sampleRate,
      channels,
      codec,
      ...(providerRequestId && { providerRequestId }),
    }
    return { bytes, mediaType: 'audio/mpeg', model: modelRef(model), metadata }
  }

  async voices({ search = '', pageToken }: VoiceQuery, signal?: AbortSignal): Promise<AudioVoicePage> {
    const query = new URLSearchParams({ page_size: '100', include_total_count: 'false' })
    if (search.trim()) query.set('search', search.trim())
    if (pageToken) query.set('next_page_token', pageToken)
    const { json } = await this.#send(`/v2/voices?${query.toString()}`, {}, signal)
    if (!isRecord(json)) throw new AudioGenerationError('ElevenLabs returned an invalid voice list')
    // Becomes false unless `has_more` is exactly true, so a token sent along with the last page is
    // left out below. Callers can therefore page on for as long as `nextPageToken` is present.
    const nextPageToken = json.has_more === true && json.next_page_token
    // `readVoice` gives undefined for a malformed entry, which turns into an empty list and
    // vanishes in `flatMap`; one bad voice doesn't fail the page.
    return {
      voices: asList(json.voices).flatMap((entry) => readVoice(asRecord(entry)) ?? []),
      ...(typeof nextPageToken === 'string' && { nextPageToken }),
    }
  }

  async transcribe(input: TranscriptionRequest, signal?: AbortSignal): Promise<AudioTranscript> {
    const model = ELEVENLABS_MODELS.find(
      ({ id, capabilities }) => id === input.model?.id && capabilities.transcribes,
    )
    if (!model) throw new AudioGenerationError("The selected ElevenLabs model can't transcribe", 400)
    // Checked before the upload, and an empty recording gets the same 413 as an oversized one.
    if (input.bytes.length === 0 || input.bytes.length > MAX_AUDIO_BYTES)
      throw new AudioGenerationError('The audio is empty or too large to transcribe', 413)

    const form = new FormData()
    form.append('model_id', model.id)
    form.append('file', new Blob([input.bytes], { type: input.mediaType }), input.name)
    // A language without a usable code, such as 'english', is left out of the form instead of
    // failing the transcription.
    const code = languageCode(input.language)
    if (code) form.append('language_code', code)
    const { text, language_code: language } = (await this.#send('/v1/speech-to-text', { body: form }, signal))
      .body
    // An empty string passes as a transcript, as for a recording without speech; only a missing or
    // non-text value is an error.
    if (typeof text !== 'string') throw new AudioGenerationError('ElevenLabs returned no transcript')
    return { text: text.trim(), ...(typeof language === 'string' && { language }), model: modelRef(model) }
  }

  /**
   * Reads the key anew on each call, so a key that was just changed counts at once. Without a key
   * it throws before anything is sent. Both connection failures carry a known error code next to
   * their message.
   */
  async #send(path: string, content: Pick<KeyedRequest, 'json' | 'body' | 'maxBytes'>, signal?: AbortSignal) {
    const key = this.#options.key()
    if (!key)
      throw withCode('vendor_not_connected', new AudioGenerationError('Connect ElevenLabs first', 503), {
        name: 'ElevenLabs',
      })
    const keyed: KeyedRequest = {
      ...content,
      url: VENDOR_API_ORIGINS.elevenlabs + path,
      headers: { 'xi-api-key': key },
      timeoutMs: AUDIO_REQUEST_TIMEOUT_MS,
      redirect: 'error',
    }
    const answer = await sendKeyed(this.#options.request, keyed, signal).catch(
      ifNoAnswer(({ message }) =>
        withCode('vendor_unreachable', new AudioGenerationError(`Could not reach ElevenLabs: ${message}`), {
          name: 'ElevenLabs',
        }),
      ),
    )
    // `sendKeyed` also resolves for a refusal, so the status must be checked before the body is
    // used.
    if (!answer.ok) throw elevenLabsError(answer)
    return answer
  }
}

function readVoice({
  voice_id: id,
  name,
  preview_url: previewUrl,
  labels,
}: Record<string, unknown>): AudioVoice | undefined {
  if (typeof id !== 'string' || typeof name !== 'string') return undefined
  // Written as a type guard so that `filter` narrows the entries to text pairs; labels with other
  // values are dropped one by one.
  const isText = (label: [string, unknown]): label is [string, string] => typeof label[1] === 'string'
  return {
    id,
    name,
    ...(typeof previewUrl === 'string' && URL.parse(previewUrl)?.protocol === 'https:' && { previewUrl }),
    ...(isRecord(labels) && { labels: Object.fromEntries(Object.entries(labels).filter(isText)) }),
  }
}

function elevenLabsError(answer: ProviderAnswer) {
  const { detail } = answer.body
  // The error detail is read in three shapes: plain text, an object with `message`, or a list
  // whose first entry has `msg`. The first text in this order wins, and the status stands in when
  // there is none.
  const given = [detail, asRecord(detail).message, asRecord(asList(detail)[0]).msg].find(
    (text) => typeof text === 'string',
  )
  // Keys are removed before the text is cut to `MAX_DETAIL_LENGTH`. In the other order the cut
  // could leave part of a key that no longer matches and would be shown.
  const message = answer.withoutKeys(given ?? `ElevenLabs request failed (${answer.status})`)
  const failure = new AudioGenerationError(
    `ElevenLabs: ${message.slice(0, MAX_DETAIL_LENGTH)}`,
    refusalStatus(answer.status),
  )
  return withRefusalCode(failure, answer.bytes.toString(), answer.status)
}
