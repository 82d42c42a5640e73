import { withCode } from '#shared/core/known-errors.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'
import { VENDOR_API_ORIGINS } from '#shared/media/vendors.ts'
import { Model3DGenerationError, refusalStatus } from '../../media-error.ts'
import { httpUrl } from '../../requests/download.ts'
import { taskFailure } from '../../requests/provider-refusal.ts'
import type { MeshyTask } from './meshy-task.ts'
import { refused } from './request-checks.ts'
import type { Model3DVendor, VendorCall, VendorRun } from './vendor-run.ts'

const FINISHED = ['succeeded', 'completed']
const ENDED = ['failed', 'canceled', 'cancelled']

/** Meshy has nothing at this address any more. */
export class MeshyNotFoundError extends Model3DGenerationError {}

export const MESHY: Model3DVendor = {
  protocol: 'meshy',
  name: 'Meshy',
  pollIntervalMs: 2000,
  baseUrl: (custom = `${VENDOR_API_ORIGINS.meshy}/openapi/v1`) => custom.replace(/\/$/, ''),
  refusal(answer, { fallback }) {
    const { ok, status } = answer
    if (ok) return undefined
    const sentence = answer.withoutKeys(trimmedText(answer.body.message))
    if (!sentence && (status === 401 || status === 403))
      return withCode('vendor_key_refused', new Model3DGenerationError('Meshy API key was rejected', 503), {
        name: 'Meshy',
      })
    if (!sentence && status === 429)
      return new Model3DGenerationError('Meshy is temporarily rate limited', 429)
    const Failure = status === 404 || status === 410 ? MeshyNotFoundError : Model3DGenerationError
    const text = sentence || fallback
    return new Failure(`Meshy ${status}: ${text}`, refusalStatus(status))
  },
  unanswered: ({ message }) =>
    withCode('vendor_unreachable', new Model3DGenerationError(`Could not reach Meshy (${message})`), {
      name: 'Meshy',
    }),
  downloadFailed: (why) =>
    new Model3DGenerationError(
      `Meshy GLB download failed (${why})`,
      typeof why === 'number' && why >= 400 ? why : 502,
    ),
}

interface Submission extends MeshyTask {
  fallback: string
}

/** Creates a task as a paid stage, and waits until it has finished. */
export async function runTask(run: VendorRun, stage: string, submission: Submission) {
  const { endpoint, body } = submission
  const { taskId } = await run.submitted(
    stage,
    () => ({ endpoint, body }),
    () => submitTask(run, submission),
  )
  return { taskId, task: await waitTask(run, endpoint, taskId) }
}

export async function submitTask(run: VendorRun, { endpoint, body: json, fallback }: Submission) {
  const { body } = await run.send({ baseUrl: baseOf(run, endpoint), path: endpoint, json, fallback })
  const taskId = trimmedText(body.result) || trimmedText(body.id)
  if (!taskId) throw new Model3DGenerationError('Meshy returned no task ID')
  return { taskId }
}

export async function waitTask(
  run: VendorRun,
  endpoint: string,
  taskId: string,
): Promise<Record<string, unknown>> {
  const check = async () => {
    const answer = await run.ask(statusCall(run, endpoint, taskId))
    return [...FINISHED, ...ENDED].includes(stateOf(answer.body)) ? answer : undefined
  }
  const answer = await run.following(taskId, () => run.poll(check))
  const task = answer.body
  if (FINISHED.includes(stateOf(task))) return task
  const reason = trimmedText(asRecord(task.task_error).message) || trimmedText(task.message)
  throw taskFailure(refused(answer.withoutKeys(reason) || `Meshy task ${stateOf(task)}`), reason)
}

export function statusCall(run: VendorRun, endpoint: string, taskId: string): VendorCall {
  const path = `${endpoint}/${encodeURIComponent(taskId)}`
  return { baseUrl: baseOf(run, endpoint), path, fallback: 'Meshy status request failed' }
}

export function stateOf(task: Record<string, unknown>): string {
  return trimmedText(task.status).toLowerCase()
}

export function downloadGlb(run: VendorRun, taskId: string, address: unknown): Promise<Buffer> {
  return run.following(taskId, async () => {
    const url = httpUrl(address)
    if (!url) throw new Model3DGenerationError('Meshy task completed without a GLB artifact')
    return run.download(url)
  })
}

/** Meshy serves text to 3D only under its second API version, and everything else only under the first. */
function baseOf({ baseUrl }: VendorRun, endpoint: string) {
  return endpoint === 'text-to-3d' ? baseUrl.replace(/\/v1$/, '/v2') : baseUrl
}
