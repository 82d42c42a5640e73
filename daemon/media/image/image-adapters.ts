/*
 * Translates one common image request into the format of each protocol and reads the picture out
 * of the answer. The Gemini and OpenRouter adapters are written here; the OpenAI one is built from
 * the same transport, and Seedream's is passed in. Both adapters here follow one path: build the
 * JSON, send it with submitImage, turn an HTTP failure into a provider refusal, then decode the
 * picture. Gemini needs one more step, since an answer with status 200 may hold a refusal or plain
 * words.
 */
import { withCode } from '#shared/core/known-errors.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { asList, asRecord, ownEntry } from '#shared/core/record.ts'
import type { ImageProtocol } from '#shared/media/image-models.ts'
import { ImageGenerationError } from '../media-error.ts'
import { openRouterHeaders } from '../openrouter-media.ts'
import { httpUrl } from '../requests/download.ts'
import { endpoint, keyHeaders, type ProviderAnswer } from '../requests/keyed-request.ts'
import { providerRefusal } from '../requests/provider-refusal.ts'
import { imageRefusal } from '../requests/result-checks.ts'
import {
  checkedBaseUrl,
  decodedImage,
  downloadImage,
  IMAGE_MEDIA_TYPES,
  noPicture,
  requestIdOf,
  submitImage,
  type ImageAdapter,
  type ImageTransport,
} from './image-generation.ts'
import { openAIImageGenerator } from './openai-image.ts'

/**
 * Not anchored, so a longer reason that contains one of these words, such as IMAGE_SAFETY, matches
 * too.
 */
const GEMINI_REFUSED = /SAFETY|PROHIBITED_CONTENT|BLOCKLIST|SPII|RECITATION/
const MAX_ANSWERED_WORDS = 300
/**
 * Gemini is given a ratio instead of pixels, so these two sizes become the nearest wide and tall
 * choice.
 */
const GEMINI_SIZE_RATIOS = { '1536x1024': '16:9', '1024x1536': '9:16' }

/** One adapter for each protocol. Seedream's is the built-in vendor's client. */
export function createImageProtocolAdapters(
  transport: ImageTransport,
  seedream: ImageAdapter,
): Record<ImageProtocol, ImageAdapter> {
  // The Record type makes the compiler demand an adapter here for each protocol that is added to
  // ImageProtocol.
  return {
    'openai-images': openAIImageGenerator(transport),
    'gemini-generate-content': geminiAdapter(transport),
    'openrouter-images': openRouterAdapter(transport),
    'volcengine-images': seedream,
  }
}

function geminiAdapter(transport: ImageTransport): ImageAdapter {
  return async (source, model, { prompt, images = [], size = '', resolution, aspectRatio }, signal) => {
    const references = images.map(({ mediaType, data }) => ({ inlineData: { mimeType: mediaType, data } }))
    const json = {
      contents: [{ role: 'user', parts: [{ text: prompt }, ...references] }],
      generationConfig: {
        responseModalities: ['TEXT', 'IMAGE'],
        imageConfig: {
          aspectRatio: aspectRatio ?? ownEntry(GEMINI_SIZE_RATIOS, size) ?? '1:1',
          imageSize: resolution,
        },
      },
    }
    const url = geminiEndpoint(source.baseUrl, model.id)
    const answer = await submitImage(
      transport,
      { vendor: model.providerName, url, headers: keyHeaders(source), json },
      signal,
    )
    if (!answer.ok)
      throw providerRefusal(ImageGenerationError, {
        provider: model.providerName,
        answer,
        fallback: 'image generation failed',
      })

    // Text and picture parts can be mixed and spread over several candidates, so the parts of all
    // candidates are searched and the first with image data is taken.
    const picture = asList(answer.body.candidates)
      .flatMap((candidate) => asList(asRecord(asRecord(candidate).content).parts))
      .map((part) => asRecord(asRecord(part).inlineData))
      .find(({ data }) => trimmedText(data))
    if (!picture) throw geminiRefusal(model.providerName, answer)
    const base64 = trimmedText(picture.data)
    // The type the provider states must be one of the accepted ones. The bytes are decoded here
    // only to go with the error.
    if (!isOneOf(IMAGE_MEDIA_TYPES, picture.mimeType))
      throw imageRefusal(
        `${model.providerName} returned an unsupported image format`,
        Buffer.from(base64, 'base64'),
      )
    return decodedImage(base64, trimmedText(answer.body.responseId) || requestIdOf(answer))
  }
}

/** Google refuses a picture with status 200, and its model can also answer in words. */
function geminiRefusal(name: string, answer: ProviderAnswer) {
  const { promptFeedback, candidates } = answer.body
  const { blockReason, blockReasonMessage } = asRecord(promptFeedback)
  // The picture search covers all candidates, but the explanation is taken from the first alone.
  const { finishReason, finishMessage, content } = asRecord(asList(candidates)[0])
  // Picks the first text that isn't blank, passes it through withoutKeys because it ends up in an
  // error message, and joins its lines into one.
  const shown = (...texts: unknown[]) =>
    answer.withoutKeys(texts.map(trimmedText).find(Boolean) ?? '').replace(/\s+/g, ' ')
  if (blockReason || GEMINI_REFUSED.test(trimmedText(finishReason))) {
    // Sentences come before codes: with only a blockReason of "SAFETY" the reason is "SAFETY", but
    // a blockReasonMessage would be shown instead.
    const reason = shown(blockReasonMessage, finishMessage, blockReason, finishReason)
    const sentence = `${name} refused this picture for its content. Word it differently. (${reason})`
    return withCode('picture_refused', new ImageGenerationError(sentence, 400), { name, reason })
  }
  // Parts marked as thought are left out, so only the model's actual reply is quoted. The cut to
  // 300 characters comes after withoutKeys, since a key cut in half might no longer be recognised.
  const words = shown(
    asList(asRecord(content).parts)
      .map(asRecord)
      .map(({ text, thought }) => (thought ? '' : trimmedText(text)))
      .join(' '),
  ).slice(0, MAX_ANSWERED_WORDS)
  // Neither a refusal nor words: the general error for a missing picture is returned, and like the
  // other two it is thrown by the caller.
  if (!words) return noPicture(name, answer)
  const sentence = `${name} answered in words instead of a picture. Word your request differently. (${words})`
  return withCode('picture_in_words', new ImageGenerationError(sentence, 400), { name, words })
}

function geminiEndpoint(baseUrl: string, modelId: string) {
  // A base URL may already end in /v1 or /v1beta. Removing that keeps the version from appearing
  // twice in the path built below.
  const root = checkedBaseUrl(baseUrl, 'Gemini').replace(/\/v1(?:beta)?$/, '')
  // Encoding keeps the id within one path segment: a slash in it becomes %2F.
  return `${root}/v1beta/models/${encodeURIComponent(modelId)}:generateContent`
}

function openRouterAdapter(transport: ImageTransport): ImageAdapter {
  return async (source, model, { prompt, images = [], resolution, aspectRatio }, signal) => {
    // Reference pictures travel inside the request as data URLs, so they need not be reachable
    // from outside.
    const references = images.map(({ mediaType, data }) => ({
      type: 'image_url',
      image_url: { url: `data:${mediaType};base64,${data}` },
    }))
    const answer = await submitImage(
      transport,
      {
        vendor: model.providerName,
        url: endpoint(source.baseUrl, '/images'),
        headers: openRouterHeaders(source),
        json: {
          model: model.id,
          prompt,
          resolution,
          aspect_ratio: aspectRatio,
          ...(references.length > 0 && { input_references: references }),
        },
      },
      signal,
    )
    if (!answer.ok)
      throw providerRefusal(ImageGenerationError, {
        provider: model.providerName,
        answer,
        fallback: 'image generation failed',
      })

    const result = asRecord(asList(answer.body.data)[0])
    const requestId = requestIdOf(answer)
    const base64 = trimmedText(result.b64_json)
    // A picture within the answer is preferred, as it saves a second request. Only without one is
    // the URL tried, and with neither the answer counts as having no picture.
    if (base64) return decodedImage(base64, requestId)
    const url = httpUrl(result.url)
    if (!url) throw noPicture(model.providerName, answer)
    return downloadImage(transport, { url, requestId }, signal)
  }
}
