import { trimmedText } from '#shared/core/outside-values.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import type { ImageModel } from '#shared/media/image-models.ts'
import {
  decodedImage,
  IMAGE_TIMEOUT_MS,
  noPicture,
  requestIdOf,
  type ImageAdapter,
  type ImageRequest,
  type ImageTransport,
} from '../image/image-generation.ts'
import { openAIImageSize } from '../image/openai-image.ts'
import { ImageGenerationError } from '../media-error.ts'
import { ifNoAnswer, type NoAnswerError } from '../requests/bounded-answer.ts'
import { downloadResult, httpUrl } from '../requests/download.ts'
import { endpoint, keyHeaders, sendKeyed, type ProviderAnswer } from '../requests/keyed-request.ts'
import { namingTask, POLL_INTERVAL_MS } from '../requests/paid-task.ts'
import { providerRefusal } from '../requests/provider-refusal.ts'
import { checkedImage, MAX_IMAGE_ANSWER_BYTES, MAX_IMAGE_BYTES } from '../requests/result-checks.ts'
import { seedreamRequestOptions, type SeedreamRequestOptions } from './seedream-models.ts'

/** The "volcengine-images" protocol. Its messages name the vendor also when a custom provider speaks it. */
export function seedreamGenerator(transport: ImageTransport): ImageAdapter {
  return async (source, model, input, signal) => {
    if (!source.apiKey) throw new ImageGenerationError('Volcengine Ark API key is not configured', 503)
    const keyed = {
      url: endpoint(source.baseUrl, '/images/generations'),
      headers: keyHeaders(source),
      json: submission(model, input),
      timeoutMs: IMAGE_TIMEOUT_MS,
      maxBytes: MAX_IMAGE_ANSWER_BYTES,
    }
    const answer = await sendKeyed(transport.request, keyed, signal).catch(ifNoAnswer(unanswered))
    if (!answer.ok || answer.body.error)
      throw refusal(answer, answer.ok ? 400 : answer.status, answer.body.error)
    const result = asRecord(asList(answer.body.data)[0])
    if (result.error) throw refusal(answer, 400, result.error)

    const requestId = requestIdOf(answer)
    const base64 = trimmedText(result.b64_json)
    if (base64) return decodedImage(base64.replace(/^data:[^,]*,/, ''), requestId)
    const url = httpUrl(result.url)
    if (!url) throw noPicture('Volcengine Ark', answer)
    const image = await namingTask(requestId, signal, () => download(transport, url, signal))
    return { ...image, ...(requestId && { requestId }) }
  }
}

function submission(model: ImageModel, input: ImageRequest) {
  const { prompt, images = [] } = input
  const { size, sequentialImageGeneration } = requestOptions(model, input)
  const limit = model.maxReferenceImages ?? 0
  if (images.length > limit)
    throw new ImageGenerationError(`The selected image model supports up to ${limit} reference images`, 400)
  return {
    model: model.id,
    prompt,
    ...(images.length > 0 && {
      image: images.map(({ mediaType, data }) => `data:${mediaType};base64,${data}`),
    }),
    size,
    output_format: 'png',
    response_format: 'b64_json',
    watermark: false,
    sequential_image_generation: sequentialImageGeneration,
  }
}

function requestOptions(model: ImageModel, input: ImageRequest): SeedreamRequestOptions {
  const { resolution, aspectRatio } = input
  if (!resolution || !aspectRatio)
    throw new ImageGenerationError('Image resolution and aspect ratio are required for Seedream', 400)
  const official = seedreamRequestOptions(model.id, resolution, aspectRatio)
  if (official) return official
  if (
    model.generationOptions.some(
      (option) => option.resolution === resolution && option.aspectRatio === aspectRatio,
    )
  )
    return { size: openAIImageSize(input) }
  throw new ImageGenerationError(
    'Image resolution and aspect ratio are not supported by the selected model',
    400,
  )
}

function unanswered({ timedOut }: NoAnswerError) {
  return new ImageGenerationError(
    timedOut ? 'Seedream image generation timed out' : 'Could not reach Volcengine Ark image generation',
  )
}

function refusal(answer: ProviderAnswer, status: number, error: unknown) {
  const fallback = 'image generation failed'
  return providerRefusal(ImageGenerationError, {
    provider: 'Volcengine Ark',
    answer,
    fallback,
    status,
    error,
  })
}

async function download(
  { request, retryMs = POLL_INTERVAL_MS }: ImageTransport,
  url: string,
  signal?: AbortSignal,
) {
  const failed = (why: string | number) => new ImageGenerationError(`Seedream image download failed (${why})`)
  const { ok, status, bytes } = await downloadResult(
    request,
    { url, retryMs, maxBytes: MAX_IMAGE_BYTES },
    signal,
  ).catch(ifNoAnswer(({ message }) => failed(message)))
  if (!ok) throw failed(status)
  return checkedImage(bytes)
}
