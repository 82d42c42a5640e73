import { readFile } from 'node:fs/promises'
import { trimmedText } from '#shared/core/outside-values.ts'
import { asList, definedOnly } from '#shared/core/record.ts'
import { videoReferenceModes, type VideoCatalogModel } from '#shared/media/video-models.ts'
import type { MediaTaskJournal } from '../jobs/media-task-journal/index.ts'
import { submittedOnce } from '../jobs/submitted-once.ts'
import { VideoGenerationError } from '../media-error.ts'
import { openRouterHeaders } from '../openrouter-media.ts'
import { ifNoAnswer } from '../requests/bounded-answer.ts'
import { downloadResult, httpUrl, isSameOrigin } from '../requests/download.ts'
import { endpoint, sendKeyed, type MediaConnection, type ProviderAnswer } from '../requests/keyed-request.ts'
import { askStatus, namingTask, POLL_INTERVAL_MS, pollTask } from '../requests/paid-task.ts'
import { providerRefusal, taskFailure } from '../requests/provider-refusal.ts'
import { checkedVideo, MAX_VIDEO_BYTES } from '../requests/result-checks.ts'
import type { GeneratedVideo, VideoReferenceFile, VideoRequest } from './video-generation.ts'

const DONE = ['completed', 'succeeded', 'success']
const FAILED = ['failed', 'failure', 'error', 'expired', 'cancelled']
const FRAME_TYPES = ['first_frame', 'last_frame']
const SUBMISSION_FAILED = 'video generation request failed'
const STATUS_FAILED = 'video status request failed'

export interface VideoTransport {
  request: typeof fetch
  pollIntervalMs?: number
}

interface Job extends VideoTransport {
  /** For the messages. */
  name: string
  source: MediaConnection
  signal: AbortSignal | undefined
  journal: MediaTaskJournal | undefined
}

/** Submits one job over OpenRouter's video protocol, follows it to its end and downloads the video. */
export async function runOpenRouterJob(
  job: Job,
  findModel: () => Promise<VideoCatalogModel>,
  input: VideoRequest,
): Promise<GeneratedVideo> {
  const { name, source, signal, journal } = job
  const { id, pollingUrl } = await submittedOnce({
    journal,
    signal,
    prepare: async () => submission(await findModel(), input),
    send: (json, sending) => submit({ ...job, signal: sending }, json),
  })

  const jobUrl = `${endpoint(source.baseUrl, '/videos')}/${encodeURIComponent(id)}`
  const ended = await namingTask(id, signal, () => follow(job, pollingUrl ?? jobUrl))
  if (FAILED.includes(stateOf(ended)))
    throw taskFailure(
      new VideoGenerationError(ended.errorText || `${name} video generation ${stateOf(ended)}`),
      JSON.stringify(ended.body.error ?? ''),
    )

  const { unsigned_urls: unsignedUrls, content_url: contentUrl } = ended.body
  const videoUrl = [...asList(unsignedUrls), contentUrl].map(httpUrl).find(Boolean) ?? `${jobUrl}/content`
  return { ...(await namingTask(id, signal, () => download(job, videoUrl))), requestId: id }
}

async function submit(job: Job, json: object) {
  const { name, request, source, signal } = job
  const url = endpoint(source.baseUrl, '/videos')
  const accepted = await sendKeyed(request, { url, headers: openRouterHeaders(source), json }, signal).catch(
    ifNoAnswer(({ message }) => new VideoGenerationError(`${name} ${SUBMISSION_FAILED}: ${message}`)),
  )
  if (!accepted.ok) throw refusal(job, accepted, SUBMISSION_FAILED)
  const id = trimmedText(accepted.body.id)
  if (!id) throw refusal(job, accepted, 'returned no video job ID')
  return definedOnly({ id, pollingUrl: httpUrl(accepted.body.polling_url) })
}

async function submission(model: VideoCatalogModel, input: VideoRequest) {
  const { prompt, references = [] } = input
  const duration = offered(model.durations, input.duration, 'duration')
  const resolution = offered(model.resolutions, input.resolution, 'resolution')
  const aspectRatio = offered(model.aspectRatios, input.aspectRatio, 'aspect ratio')
  const mode = input.referenceMode ?? model.imageReferenceMode ?? 'reference'
  if (!videoReferenceModes(model).includes(mode))
    throw new VideoGenerationError('The selected video model does not support this reference mode', 400)
  if (references.some(({ type }) => type !== 'image'))
    throw new VideoGenerationError(
      'OpenRouter video generation currently supports image references only',
      400,
    )
  const limit = Math.min(model.maxImageReferences, mode === 'frame' ? FRAME_TYPES.length : Infinity)
  if (references.length > limit)
    throw new VideoGenerationError(`The selected video model supports up to ${limit} reference images`, 400)

  const body = { model: model.id, prompt, duration, resolution, aspect_ratio: aspectRatio }
  const images = await Promise.all(references.map(imageItem))
  if (images.length === 0) return body
  if (mode === 'reference') return { ...body, input_references: images }
  return {
    ...body,
    frame_images: images.map((image, index) => ({ ...image, frame_type: FRAME_TYPES[index] })),
  }
}

function offered<Value>(values: Value[], asked: Value | undefined, option: string) {
  const value = asked ?? values[0]
  if (value !== undefined && values.includes(value)) return value
  throw new VideoGenerationError(`Video ${option} is not supported by the selected model`, 400)
}

async function imageItem({ mediaType, absolutePath }: VideoReferenceFile) {
  const url = `data:${mediaType};base64,${await readFile(absolutePath, 'base64')}`
  return { type: 'image_url', image_url: { url } }
}

/** The status answer that ends the job, well or badly. */
function follow(job: Job, url: string) {
  const { request, source, signal, pollIntervalMs = POLL_INTERVAL_MS } = job
  const headers = isSameOrigin(url, source.baseUrl) ? openRouterHeaders(source) : {}
  const check = async () => {
    const answer = await askStatus(request, { url, headers, retryMs: pollIntervalMs }, signal).catch(
      ifNoAnswer(() => new VideoGenerationError(`${job.name} ${STATUS_FAILED}`)),
    )
    if (!answer.ok) throw refusal(job, answer, STATUS_FAILED)
    return [...DONE, ...FAILED].includes(stateOf(answer)) ? answer : undefined
  }
  return pollTask(check, pollIntervalMs, signal)
}

async function download(
  { name, request, source, signal, pollIntervalMs = POLL_INTERVAL_MS }: Job,
  url: string,
) {
  const keyed = { baseUrl: source.baseUrl, headers: openRouterHeaders(source) }
  const failed = (why: string | number, status?: number) =>
    new VideoGenerationError(`${name} video download failed (${why})`, status)
  const { ok, status, bytes } = await downloadResult(
    request,
    { url, keyed, maxBytes: MAX_VIDEO_BYTES, retryMs: pollIntervalMs },
    signal,
  ).catch(ifNoAnswer(({ message }) => failed(message)))
  if (!ok) throw failed(status, status >= 400 ? status : undefined)
  return checkedVideo(bytes)
}

function stateOf({ body }: ProviderAnswer) {
  return trimmedText(body.status).toLowerCase()
}

function refusal({ name: provider }: Job, answer: ProviderAnswer, fallback: string) {
  return providerRefusal(VideoGenerationError, { provider, answer, fallback })
}
