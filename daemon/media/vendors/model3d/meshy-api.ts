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

/** Custom connections were typed in with this version, too. Its addresses end on 14 March 2027. */
const FIRST_VERSION = `${VENDOR_API_ORIGINS.meshy}/openapi/v1`
const FINISHED = ['succeeded', 'completed']
const ENDED = ['failed', 'canceled', 'cancelled']

/** Meshy has answered, and made no task. */
export class MeshyRefusal extends Model3DGenerationError {
  /** The HTTP status that Meshy gave. */
  readonly vendorStatus: number

  constructor(message: string, vendorStatus: number) {
    super(message, refusalStatus(vendorStatus))
    this.vendorStatus = vendorStatus
  }
}

export const MESHY: Model3DVendor = {
  protocol: 'meshy',
  name: 'Meshy',
  pollIntervalMs: 2000,
  baseUrl: (custom = FIRST_VERSION) => custom.replace(/\/$/, '').replace(/\/v1$/, '/v2'),
  scopeUrl: (custom = FIRST_VERSION) => custom.replace(/\/$/, ''),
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
    return new MeshyRefusal(`Meshy ${status}: ${sentence || fallback}`, status)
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

export interface FinishedTask {
  taskId: string
  /** Where its files are. */
  output: Record<string, unknown>
}

/** Creates a task as a paid stage, and waits until it has finished. */
export async function runTask(run: VendorRun, stage: string, submission: Submission): Promise<FinishedTask> {
  const { endpoint, body } = submission
  const { taskId } = await run.submitted(
    stage,
    () => ({ endpoint, body }),
    () => submitTask(run, submission),
  )
  return followTask(run, taskId)
}

export async function submitTask(run: VendorRun, { endpoint, body: json, fallback }: Submission) {
  const { body } = await run.send({ path: endpoint, json, fallback })
  const taskId = trimmedText(body.id) || trimmedText(body.result)
  if (!taskId) throw new Model3DGenerationError('Meshy returned no task ID')
  return { taskId }
}

export async function followTask(run: VendorRun, taskId: string): Promise<FinishedTask> {
  const check = async () => {
    const answer = await run.ask(statusCall(taskId))
    // Meshy answers an id that it doesn't know with another task of the account.
    if (typeof answer.body.id === 'string' && answer.body.id !== taskId)
      throw new Model3DGenerationError('Meshy has no such task in the account of this API key')
    return [...FINISHED, ...ENDED].includes(stateOf(answer.body)) ? answer : undefined
  }
  const answer = await run.following(taskId, () => run.poll(check))
  const task = answer.body
  if (FINISHED.includes(stateOf(task))) return { taskId, output: asRecord(task.output) }
  const reason = trimmedText(asRecord(task.task_error).message) || trimmedText(task.message)
  throw taskFailure(refused(answer.withoutKeys(reason) || `Meshy task ${stateOf(task)}`), reason)
}

export function statusCall(taskId: string): VendorCall {
  return { path: `tasks/${encodeURIComponent(taskId)}`, fallback: 'Meshy status request failed' }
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
