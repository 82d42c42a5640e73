import { withCode } from '#shared/core/known-errors.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { asRecord, isRecord, ownEntry } from '#shared/core/record.ts'
import { VENDOR_API_ORIGINS } from '#shared/media/vendors.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import type { Model3DGenerationInput } from '../../model3d/model3d.ts'
import { httpUrl } from '../../requests/download.ts'
import { taskFailure } from '../../requests/provider-refusal.ts'
import { base64Of, GLB, MAX_REFERENCE_BYTES, REFERENCE_EXTENSIONS, refused } from './request-checks.ts'
import type { Model3DVendor, VendorRun } from './vendor-run.ts'

/** "unknown" asks the caller to look again later. */
const PENDING = ['queued', 'running', 'unknown']
const FINAL = ['success', 'failed', 'cancelled', 'canceled', 'banned', 'expired']

/** Every answer is an envelope: `code` 0 with `data`, or another code with a `message`. */
export const TRIPO: Model3DVendor = {
  protocol: 'tripo',
  name: 'Tripo',
  pollIntervalMs: 2000,
  baseUrl: (custom = `${VENDOR_API_ORIGINS.tripo}/v3`) => custom,
  refusal(answer) {
    const { ok, status } = answer
    const { code, data, message } = answer.body
    if (ok && code === 0 && isRecord(data)) return undefined
    if (status === 401 || code === 1000 || code === 1001)
      return withCode('vendor_key_refused', new Model3DGenerationError('Tripo API key was rejected', 503), {
        name: 'Tripo',
      })
    if (status === 429 || code === 2000)
      return new Model3DGenerationError('Tripo is temporarily rate limited', 429)
    const text = answer.withoutKeys(trimmedText(message)) || 'Invalid API response'
    return new Model3DGenerationError(`Tripo: ${text}`, ok || status >= 500 ? 502 : 400)
  },
  unanswered: ({ message }) =>
    withCode('vendor_unreachable', new Model3DGenerationError(`Could not reach Tripo (${message})`), {
      name: 'Tripo',
    }),
  downloadFailed: (why) => new Model3DGenerationError(`Tripo GLB download failed (${why})`),
}

export interface TripoTask {
  endpoint: string
  body: object
  isFree?: boolean
}

interface FinishedTask {
  taskId: string
  output: Record<string, unknown>
}

/** Creates a task as a stage, and waits until it has finished. */
export async function runTask(
  run: VendorRun,
  stage: string,
  { endpoint, body, isFree }: TripoTask,
): Promise<FinishedTask> {
  const create = async () => {
    const answer = await run.send({ path: endpoint, json: body, isFree })
    const taskId = trimmedText(asRecord(answer.body.data).task_id)
    if (!taskId) throw new Model3DGenerationError('Tripo returned no task ID')
    return { taskId }
  }
  const input = () => ({ endpoint, body })
  const { taskId } = await (isFree ? run.prepared(stage, input, create) : run.submitted(stage, input, create))
  const check = async () => {
    const answer = await run.ask({ path: `tasks/${encodeURIComponent(taskId)}` })
    const { status, output, error_message: reason } = asRecord(answer.body.data)
    if (isOneOf(FINAL, status)) return { status, output, reason: answer.withoutKeys(trimmedText(reason)) }
    if (isOneOf(PENDING, status)) return undefined
    throw new Model3DGenerationError('Tripo returned an unknown task status')
  }
  const { status, output, reason } = await run.following(taskId, () => run.poll(check))
  if (status !== 'success') throw taskFailure(refused(reason || `Tripo task ${status}`), reason)
  return { taskId, output: asRecord(output) }
}

export function downloadGlb(run: VendorRun, { taskId, output }: FinishedTask): Promise<Buffer> {
  return run.following(taskId, async () => {
    const url = httpUrl(output.model_url)
    if (!url) throw new Model3DGenerationError('Tripo completed without a GLB artifact')
    return run.download(url)
  })
}

export function uploadSource(run: VendorRun, bytes: Uint8Array): Promise<string> {
  return upload(run, 'source-upload', { bytes, mediaType: GLB, name: 'model.glb' })
}

export async function uploadImage(
  run: VendorRun,
  stage: string,
  { mediaType, data }: Model3DGenerationInput['images'][number],
): Promise<string> {
  const extension = ownEntry(REFERENCE_EXTENSIONS, mediaType)
  const bytes = Buffer.from(data, 'base64')
  if (!extension || bytes.length === 0 || bytes.length > MAX_REFERENCE_BYTES)
    throw refused(`Tripo references must be PNG or JPEG images up to ${sizeText(MAX_REFERENCE_BYTES)}`)
  return upload(run, stage, { bytes, mediaType, name: `reference.${extension}` })
}

/** An upload is free, but a stage all the same: a new token would change the fingerprint of the task that names it. */
async function upload(
  run: VendorRun,
  stage: string,
  { bytes, mediaType, name }: { bytes: Uint8Array; mediaType: string; name: string },
) {
  const { token } = await run.prepared(
    stage,
    () => ({ bytes: base64Of(bytes), mediaType }),
    async () => {
      const form = new FormData()
      form.append('file', new Blob([bytes], { type: mediaType }), name)
      const token = trimmedText(
        asRecord((await run.send({ path: 'files', body: form, isFree: true })).body.data).file_token,
      )
      if (!token) throw new Model3DGenerationError('Tripo returned no upload token')
      return { token }
    },
  )
  return token
}
