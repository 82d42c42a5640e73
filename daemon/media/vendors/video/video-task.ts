import { withCode } from '#shared/core/known-errors.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import type { MediaTaskJournal } from '../../jobs/media-task-journal/index.ts'
import { submittedOnce } from '../../jobs/submitted-once.ts'
import { VideoGenerationError } from '../../media-error.ts'
import { ifNoAnswer } from '../../requests/bounded-answer.ts'
import { downloadResult, httpUrl } from '../../requests/download.ts'
import {
  endpoint,
  keyHeaders,
  sendKeyed,
  type MediaConnection,
  type ProviderAnswer,
} from '../../requests/keyed-request.ts'
import {
  namingTask,
  POLL_INTERVAL_MS,
  POLL_REQUEST_TIMEOUT_MS,
  pollTask,
  untilAnswered,
} from '../../requests/paid-task.ts'
import { providerRefusal, taskFailure } from '../../requests/provider-refusal.ts'
import { checkedVideo, MAX_VIDEO_BYTES } from '../../requests/result-checks.ts'
import type { VideoTransport } from '../../video/openrouter-job.ts'
import type { GeneratedVideo, VideoRequest } from '../../video/video-generation.ts'
import { videoSubmission, type VideoSubmission } from './video-submission.ts'

const FAILED = ['failed', 'expired', 'cancelled']

/** What a vendor's task API has of its own. */
export interface VideoProtocol {
  /** Names its providers in a refusal: "MiniMax video providers". */
  subject: string
  submitPath: string
  /** The task's id follows it. */
  statusPath: string
  body(submission: VideoSubmission): object
  taskIdField: string
  /** The task within a status answer. */
  task(answer: Record<string, unknown>): Record<string, unknown>
  /** The field of the task's `content` that names the video. */
  videoUrlField: string
}

interface VideoJob extends VideoTransport {
  protocol: VideoProtocol
  /** `name` is for the messages. */
  connection: MediaConnection & { name: string }
  signal: AbortSignal | undefined
  journal: MediaTaskJournal | undefined
}

/** Submits one task, once, follows it to its end and downloads the video. */
export async function runVideoTask(
  job: VideoJob,
  model: VideoCatalogModel,
  input: VideoRequest,
): Promise<GeneratedVideo> {
  const { protocol, connection, signal, journal } = job
  if (!connection.apiKey)
    throw withCode(
      'vendor_not_connected',
      new VideoGenerationError(`${connection.name} API key is not configured`, 503),
      { name: connection.name },
    )
  const { taskId } = await submittedOnce({
    journal,
    signal,
    prepare: () => videoSubmission(model, input, protocol.subject),
    send: (submission, sending) => submit({ ...job, signal: sending }, submission),
  })

  const { state, task, answer } = await namingTask(taskId, signal, () => follow(job, taskId))
  if (state !== 'succeeded')
    throw taskFailure(
      new VideoGenerationError(
        answer.withoutKeys(errorDetail(task.error)) || `${connection.name} video generation ${state}`,
        400,
      ),
      JSON.stringify(task.error ?? ''),
    )
  const url = httpUrl(asRecord(task.content)[protocol.videoUrlField])
  return { ...(await namingTask(taskId, signal, () => download(job, url))), requestId: taskId }
}

async function submit(job: VideoJob, submission: VideoSubmission) {
  const { protocol, connection, request, signal } = job
  const url = endpoint(connection.baseUrl, protocol.submitPath)
  const sent = sendKeyed(
    request,
    { url, headers: keyHeaders(connection), json: protocol.body(submission) },
    signal,
  )
  const answer = await accepted(job, sent, 'video generation request failed')
  const taskId = trimmedText(answer.body[protocol.taskIdField])
  if (!taskId) throw refusal(job, answer, 'returned no video task ID')
  return { taskId }
}

function follow(job: VideoJob, taskId: string) {
  const { protocol, connection, request, signal, pollIntervalMs = POLL_INTERVAL_MS } = job
  const status = {
    url: endpoint(connection.baseUrl, protocol.statusPath + encodeURIComponent(taskId)),
    headers: keyHeaders(connection),
    timeoutMs: POLL_REQUEST_TIMEOUT_MS,
  }
  const check = async () => {
    const asked = untilAnswered(() => sendKeyed(request, status, signal), pollIntervalMs, signal)
    const answer = await accepted(job, asked, 'video status request failed')
    const task = protocol.task(answer.body)
    const state = trimmedText(task.status).toLowerCase()
    return state === 'succeeded' || FAILED.includes(state) ? { state, task, answer } : undefined
  }
  return pollTask(check, pollIntervalMs, signal)
}

async function download(job: VideoJob, url: string | undefined) {
  const { connection, request, signal, pollIntervalMs: retryMs = POLL_INTERVAL_MS } = job
  if (!url) throw new VideoGenerationError(`${connection.name} completed without a video URL`)
  const failed = (why: string | number, status?: number) =>
    new VideoGenerationError(`${connection.name} video download failed (${why})`, status)
  const { ok, status, bytes } = await downloadResult(
    request,
    { url, retryMs, maxBytes: MAX_VIDEO_BYTES },
    signal,
  ).catch(ifNoAnswer(({ message }) => failed(message)))
  if (!ok) throw failed(status, status >= 400 ? status : undefined)
  return checkedVideo(bytes)
}

async function accepted(job: VideoJob, sent: Promise<ProviderAnswer>, fallback: string) {
  const { name } = job.connection
  const answer = await sent.catch(
    ifNoAnswer(() =>
      withCode('vendor_unreachable', new VideoGenerationError(`Could not reach ${name}`), { name }),
    ),
  )
  if (answer.ok) return answer
  throw refusal(job, answer, fallback)
}

function refusal({ connection }: VideoJob, answer: ProviderAnswer, fallback: string) {
  return providerRefusal(VideoGenerationError, { provider: connection.name, answer, fallback })
}

function errorDetail(error: unknown) {
  const { message, code } = asRecord(error)
  return trimmedText(error) || trimmedText(message) || trimmedText(code)
}
