/*
 * Serves a settings endpoint that generates a short voice sample and answers with the audio bytes
 * themselves. The validated body becomes an `AudioRequest` in `sampleRequest`, and the handler
 * waits for the complete audio before it sets a header, so a failed generation leaves the reply
 * untouched.
 */
import { DOUBAO_SPEECH_PROVIDER_ID, type AudioRequest } from '#shared/media/audio/audio.ts'
import { DoubaoSample } from '#shared/media/vendors-api.ts'
import { SEED_AUDIO_MODEL_ID, SEED_TTS_MODEL_ID } from '#shared/media/vendors.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import type { DoubaoSpeechProvider } from './doubao-speech-provider.ts'

export function doubaoSampleRoute(server: HttpServer, doubao: DoubaoSpeechProvider) {
  route(
    server,
    'POST /settings/models/providers/volcengine-tts/preview',
    { body: DoubaoSample },
    async ({ body }, reply) => {
      if (!doubao.enabled()) throw new RequestError(409, 'Doubao Speech is disabled')
      const { bytes, mediaType, metadata } = await doubao.generate(sampleRequest(body))
      reply.headers({ 'content-type': mediaType, 'cache-control': 'no-store' })
      if (metadata?.providerRequestId) reply.header('x-provider-request-id', metadata.providerRequestId)
      return reply.send(Buffer.from(bytes))
    },
  )
}

/** The vendor bills a sample, so it is as short as the model allows. */
function sampleRequest({ text, model = SEED_TTS_MODEL_ID, ...speech }: DoubaoSample): AudioRequest {
  const request = { model: { provider: DOUBAO_SPEECH_PROVIDER_ID, id: model }, prompt: text }
  // Seed Audio gets only the text and a two second target; the `speech` fields are dropped because
  // that model refuses TTS-specific options such as a dialect.
  return model === SEED_AUDIO_MODEL_ID
    ? { ...request, durationSeconds: 2, output: { format: 'mp3', sampleRate: 48_000 } }
    : { ...request, ...speech, output: { format: 'mp3', sampleRate: 24_000 } }
}
