import { randomUUID } from 'node:crypto'
import { errorMessage } from '#shared/core/error-message.ts'
import { submittedOnce } from '../../jobs/submitted-once.ts'
import { MediaError, Model3DGenerationError } from '../../media-error.ts'
import { POLL_INTERVAL_MS, namingTaskIn } from '../../requests/paid-task.ts'
import type { GeneratedModel3D, Model3DGenerationInput } from '../model3d.ts'
import type { CloudAccount, CloudApi, CloudJob } from './cloud-api.ts'

const MAX_POLL_WAIT = 20 * 60_000

export type Wait = (ms: number, signal: AbortSignal) => Promise<void>

interface CloudJobNeeds {
  api: CloudApi
  account: CloudAccount
  signedOut: AbortSignal
  wait: Wait
  onAccepted: () => void
}

/** Giving up the wait sends nothing: an accepted job runs on in the cloud and stays on the account. */
export async function runCloudJob(
  needs: CloudJobNeeds,
  input: Model3DGenerationInput,
  cancelled?: AbortSignal,
): Promise<GeneratedModel3D> {
  const { api, account, signedOut, wait } = needs
  const signal = cancelled ? AbortSignal.any([signedOut, cancelled]) : signedOut
  const giveUp = (jobId?: string) => (cause: unknown) => {
    cancelled?.throwIfAborted()
    const status = cause instanceof MediaError ? cause.statusCode : 502
    const failure = new Model3DGenerationError(errorMessage(cause), status, { cause })
    throw jobId ? namingTaskIn(failure, jobId) : failure
  }

  const send = (_request: unknown, sending: AbortSignal) =>
    submit(needs, input, AbortSignal.any([signedOut, sending]))
  const once = { journal: input.journal, signal: cancelled, prepare: async () => undefined, send }
  let job = await submittedOnce(once).catch(giveUp())
  needs.onAccepted()
  while (job.status === 'queued' || job.status === 'running') {
    await wait(pollWait(job), signal).catch(giveUp(job.id))
    job = await api.job(account, job.id, signal).catch(giveUp(job.id))
  }
  if (job.status !== 'succeeded')
    throw new Model3DGenerationError(
      job.message || 'Cloud generation could not complete. Its job is retained on your account',
    )
  const bytes = await api.result(account, job.id, signal).catch(giveUp(job.id))
  return { bytes, mediaType: 'model/gltf-binary', requestId: job.id }
}

/** The only submission that is ever repeated: its idempotency key keeps the cloud from making two jobs. */
async function submit({ api, account }: CloudJobNeeds, input: Model3DGenerationInput, signal: AbortSignal) {
  const { model, targetPolycount, texture, pbr } = input
  const images = input.images.map(({ mediaType, data }) => ({ mediaType, data }))
  const json = { provider: model.provider, modelId: model.id, images, targetPolycount, texture, pbr }
  const submission = { key: randomUUID(), json }
  try {
    return await api.submit(account, submission, signal)
  } catch (error) {
    if (signal.aborted || (error instanceof Model3DGenerationError && error.statusCode < 500)) throw error
    return api.submit(account, submission, signal)
  }
}

function pollWait({ pollAfterMs }: CloudJob) {
  const asked = typeof pollAfterMs === 'number' && Number.isFinite(pollAfterMs) ? pollAfterMs : 0
  return Math.min(MAX_POLL_WAIT, Math.max(POLL_INTERVAL_MS, asked))
}
