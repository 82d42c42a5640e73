/*
 * Keeps generations in memory as jobs, so that a call can return before its generation is done and
 * a later call can fetch the result by id. `start` and `call` both answer through `settle`, which
 * waits for a limited time and then reports the job's state. A job's signal joins its own
 * controller with one shared by all jobs, so it can be cancelled alone or stopped with the rest on
 * closing.
 */
import { randomUUID } from 'node:crypto'
import { settlesWithin } from '../../core/settles-within.ts'
import { GenerationShutdown } from '../../media/jobs/media-task-journal/index.ts'
import { CANCEL_GENERATION } from '../../tools/media-tools/canvas-run.ts'
import { failure, textOutcome, type Outcome } from './outcomes.ts'
import { MAX_WAIT_SECONDS } from './tool-catalogue.ts'

const RETENTION = 6 * 60 * 60 * 1000
const INTERRUPTED =
  'Brivalto closed before the generation was finished. The provider may still charge for it, so check the project before starting it again.'

interface Job {
  id: string
  tool: string
  status: 'running' | 'succeeded' | 'failed' | 'cancelled'
  controller: AbortController
  done: Promise<void>
  outcome?: Outcome
  finishedAt?: number
}

/**
 * Generations outlive the request that started them, because a provider may already be charging. Any session may ask
 * for a job.
 */
export class GenerationJobs {
  readonly #jobs = new Map<string, Job>()
  readonly #now: () => number
  readonly #defaultWait: number
  readonly #closing = new AbortController()

  constructor(now: () => number, defaultWait = MAX_WAIT_SECONDS * 1000) {
    this.#now = now
    this.#defaultWait = defaultWait
  }

  /** The result, or the job's id when it takes longer than the default wait. */
  start(tool: string, generate: (signal: AbortSignal) => Promise<Outcome>): Promise<Outcome> {
    const controller = new AbortController()
    const finish = (outcome: Outcome) => {
      // A cancelled job keeps its status, whatever the generation still returns.
      if (job.status === 'running') job.status = outcome.isError ? 'failed' : 'succeeded'
      // While closing, a failure is replaced by the advice to check the project first; a result
      // that still arrives is kept.
      job.outcome = outcome.isError && this.#closing.signal.aborted ? failure(INTERRUPTED) : outcome
      job.finishedAt = this.#now()
    }
    const job: Job = {
      id: randomUUID(),
      tool,
      status: 'running',
      controller,
      done: generate(AbortSignal.any([controller.signal, this.#closing.signal])).then(finish),
    }
    this.#jobs.set(job.id, job)
    return settle(job, this.#defaultWait)
  }

  async call(
    tool: 'get_job' | 'wait_job' | 'cancel_job',
    { jobId, timeoutSeconds }: Record<string, unknown>,
  ): Promise<Outcome> {
    const job = typeof jobId === 'string' ? this.#jobs.get(jobId) : undefined
    if (!job) return failure('Generation job not found. Jobs end when Brivalto closes.')
    if (tool === 'cancel_job' && job.status === 'running') {
      // Set before the abort, so that `finish` finds the job no longer running and can't mark it
      // as failed.
      job.status = 'cancelled'
      job.finishedAt = this.#now()
      job.controller.abort(CANCEL_GENERATION)
    }
    if (tool !== 'wait_job') return settle(job, 0)
    if (typeof timeoutSeconds !== 'number') return settle(job, this.#defaultWait)
    // Between 1 second and the maximum: 0 waits 1,000 ms, and 30 waits 30,000 ms if the maximum
    // allows it.
    return settle(job, Math.min(Math.max(timeoutSeconds, 1), MAX_WAIT_SECONDS) * 1000)
  }

  forgetOld() {
    const oldest = this.#now() - RETENTION
    // A running job has no `finishedAt`, so it stays however old it is.
    for (const { id, finishedAt } of this.#jobs.values())
      if (finishedAt !== undefined && finishedAt < oldest) this.#jobs.delete(id)
  }

  /** Stops waiting for the providers. What is paid for isn't cancelled. */
  close() {
    this.#closing.abort(new GenerationShutdown())
  }
}

async function settle(job: Job, wait: number): Promise<Outcome> {
  const { id, tool } = job
  if (job.status === 'running' && wait > 0) await settlesWithin(job.done, wait)
  // Read again, because the job may have finished or been cancelled during the wait.
  if (job.status === 'running') {
    const next = `Call wait_job with ${JSON.stringify({ jobId: id })} to wait for the result.`
    return textOutcome(`${tool} is still running as job ${id}. ${next}`)
  }
  if (job.status === 'cancelled') return failure(`Job ${id} was cancelled`)
  return job.outcome ?? failure(`Job ${id} ended without a result`)
}
