import { randomUUID } from 'node:crypto'
import { DOUBAO_SPEECH_PROVIDER_NAME, type AudioRequest } from '#shared/media/audio/audio.ts'
import { VENDOR_API_ORIGINS } from '#shared/media/vendors.ts'
import { withoutKeys } from '../../../core/network/keeping-keys.ts'
import { AUDIO_REQUEST_TIMEOUT_MS, audioHttpError, doubaoErrorStatus } from '../../audio/audio-media.ts'
import { validateControl } from '../../audio/audio-options.ts'
import { AudioGenerationError, MediaError } from '../../media-error.ts'
import { streamKeyed, type KeyedRequest } from '../../requests/keyed-request.ts'

/** The first marks a piece of audio, the second the closing event. */
const SUCCESS_CODES = [0, 20_000_000]

export const AUDIO_MEDIA_TYPES = { mp3: 'audio/mpeg', wav: 'audio/wav', ogg_opus: 'audio/ogg' } as const

/** One of Doubao's two services, as it is connected at this moment. */
export interface DoubaoConnection {
  apiKey: string | undefined
  request: typeof fetch
}

interface DoubaoCall<Result> {
  path: string
  headers?: Record<string, string>
  json: object
  /** Reads an answer whose HTTP status is a success. */
  read(response: Response): Promise<Result>
}

/** Refuses at once without a key, and gives the function that sends a paid request. */
export function connectDoubao({ apiKey, request }: DoubaoConnection) {
  if (!apiKey) throw new AudioGenerationError(`${DOUBAO_SPEECH_PROVIDER_NAME} is not connected`, 503)
  return <Result>(call: DoubaoCall<Result>, signal?: AbortSignal) => {
    const requestId = randomUUID()
    const keyed: KeyedRequest = {
      url: VENDOR_API_ORIGINS['volcengine-tts'] + call.path,
      headers: { 'X-Api-Key': apiKey, 'X-Api-Request-Id': requestId, ...call.headers },
      json: call.json,
      timeoutMs: AUDIO_REQUEST_TIMEOUT_MS,
      redirect: 'error',
    }
    const read = async (response: Response, sentHeaders: Headers) => {
      if (!response.ok) throw await audioHttpError(response, DOUBAO_SPEECH_PROVIDER_NAME)
      const result = await call.read(response).catch((error: unknown) => {
        // Doubao also refuses inside an answer of status 200, and may repeat the key there.
        throw error instanceof MediaError
          ? new AudioGenerationError(withoutKeys(error.message, sentHeaders), error.statusCode)
          : error
      })
      return { result, providerRequestId: response.headers.get('x-tt-logid') ?? requestId }
    }
    return streamKeyed(request, keyed, read, signal)
  }
}

/** Throws when an answer or event carries a failure code. `failed` stands before the code when it has no message. */
export function requireSuccess({ code: given, message }: Record<string, unknown>, failed: string): void {
  const code = Number(given ?? 0)
  if (SUCCESS_CODES.includes(code)) return
  const text = typeof message === 'string' && message ? message : `${failed} with code ${code}`
  throw new AudioGenerationError(text, doubaoErrorStatus(code, text))
}

export function validateDelivery({ speed, pitch, volume }: AudioRequest): void {
  validateControl(speed, -50, 100, 'Speech rate')
  validateControl(pitch, -12, 12, 'Pitch')
  validateControl(volume, -50, 100, 'Volume')
}

export function refused(message: string): AudioGenerationError {
  return new AudioGenerationError(message, 400)
}
