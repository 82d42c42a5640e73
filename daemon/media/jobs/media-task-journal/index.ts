import { rm } from 'node:fs/promises'
import { resolve } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { ownEntry } from '#shared/core/record.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { UnsentRequestError } from '../../media-error.ts'
import { readOutputFile, refuseForeignLayout, saveOutputFile } from './output-files.ts'
import {
  fitsAsJson,
  hashJson,
  MAX_RESPONSE_BYTES,
  MAX_SUBMISSIONS,
  readRecord,
  REFERENCE_ID,
  TASK_ID,
  writeRecord,
  type MediaTaskRecord,
  type Submission,
} from './record.ts'

/** The abort reason of a generation at shutdown. Whoever sees it keeps their receipts, so the task can resume. */
export class GenerationShutdown extends Error {
  override name = 'GenerationShutdown'

  constructor() {
    super('Brivalto is shutting down.')
  }
}

/** Another run still holds the receipt. */
export class MediaTaskBusyError extends Error {
  constructor() {
    super('This generation is still stopping. Try again in a moment.')
  }
}

export type MediaTaskStart =
  | { state: 'new' }
  /** The receipt belongs to another request. */
  | { state: 'changed' }
  | { state: 'done'; outputs: unknown }
  | { state: 'resume'; task: unknown }
  /** An earlier start may have reached the vendor, and nothing records its answer. */
  | { state: 'unconfirmed' }

/** Stores an answer that is a file outside the receipt, and returns the token for `readOutput`. */
export type SaveOutput = (bytes: Uint8Array) => Promise<string>
type Step<Answer> = (saveOutput: SaveOutput) => Promise<Answer>

/** The receipt paths that some journal holds. Process-wide, since it guards files and not objects. */
const leases = new Set<string>()
/** Receipts with an answer that the disk didn't take, such as a full one, by path. Without it the step is paid again. */
const unwritten = new Map<string, MediaTaskRecord>()

/** Reads and creates nothing yet. Call `release` after `begin`, whatever its outcome. */
export function mediaTaskJournal(directory: string, id: string): MediaTaskJournal {
  if (!TASK_ID.test(id)) throw new Error('Invalid task recovery id')
  return new MediaTaskJournal(resolve(directory, id))
}

export class MediaTaskJournal {
  #path: string
  #outputFolder: string
  /** The receipt as last written. Undefined unless it belongs to this journal's request. */
  #record?: MediaTaskRecord
  #holdsLease = false
  #isClosing = false
  #queue = new KeyedQueue()
  #queued = 0

  constructor(stem: string) {
    this.#path = `${stem}.json`
    this.#outputFolder = `${stem}.files`
  }

  /** Takes the lease and says what an earlier run under this recovery id left. */
  async begin(request: unknown): Promise<MediaTaskStart> {
    if (leases.has(this.#path)) throw new MediaTaskBusyError()
    leases.add(this.#path)
    this.#holdsLease = true
    this.#isClosing = false
    this.#record = undefined

    return this.#enqueue(async (): Promise<MediaTaskStart> => {
      const fingerprint = hashJson(request)
      const found = unwritten.get(this.#path) ?? (await readRecord(this.#path))
      if (found && found.fingerprint !== fingerprint) return { state: 'changed' }
      // Writing back upgrades an older receipt, and proves before anything is paid that the file is writable.
      await this.#write(found ?? { version: 1, fingerprint })
      if (!found) return { state: 'new' }
      if ('outputs' in found) return { state: 'done', outputs: found.outputs }
      if ('task' in found) return { state: 'resume', task: found.task }
      // A start whose every write was a recorded submission can run again: each gives its stored answer.
      return { state: this.hasSubmissions() && !found.unsafeStart ? 'new' : 'unconfirmed' }
    })
  }

  /** Runs a paid step at most once. Its answer comes from the receipt when it was recorded before. */
  submit<Answer>(id: string, scope: unknown, request: unknown, create: Step<Answer>): Promise<Answer> {
    return this.#enqueue(async () => {
      if (!TASK_ID.test(id)) throw new Error('Invalid submission id')
      return this.#recordStep({ id, scope, request }, async (writeMarker) => {
        await writeMarker()
        return this.#withOutputFiles(create)
      })
    })
  }

  /** Records the answer of a step that this generation doesn't pay for itself, so it needs no marker. */
  reference<Answer>(id: string, scope: unknown, request: unknown, resolve: Step<Answer>): Promise<Answer> {
    return this.#enqueue(async () => {
      if (!REFERENCE_ID.test(id)) throw new Error('Invalid submission id')
      return this.#recordStep({ id, scope, request }, () => resolve(refuseOutput))
    })
  }

  /** Marks that the start sent a write request outside a recorded submission. */
  unsafeStart(): Promise<void> {
    return this.#enqueue(() => this.#write({ ...this.#owned(), unsafeStart: true }))
  }

  /** Whether the receipt was opened for this journal's request. */
  get hasBegun(): boolean {
    return this.#record !== undefined
  }

  hasSubmissions(): boolean {
    return Object.keys(this.#record?.submissions ?? {}).length > 0
  }

  save(task: unknown): Promise<void> {
    return this.#enqueue(() => this.#write({ ...this.#owned(), task, outputs: undefined }))
  }

  finish(outputs: unknown): Promise<void> {
    return this.#enqueue(() => this.#write({ ...this.#owned(), task: undefined, outputs }))
  }

  async readOutput(token: string): Promise<Buffer> {
    return readOutputFile(this.#outputFolder, this.#owned().fingerprint, token)
  }

  /** Removes the receipt and its output files. Works after `release` too, unless another run holds them. */
  async clear(): Promise<void> {
    if (this.#holdsLease && !this.#isClosing) return this.#enqueue(() => this.#remove())
    if (leases.has(this.#path)) throw new MediaTaskBusyError()
    leases.add(this.#path)
    try {
      await this.#remove()
    } finally {
      leases.delete(this.#path)
    }
  }

  /** Resolves when everything queued has ended, failed or not. */
  settled(): Promise<void> {
    return this.#queue.idle()
  }

  /** A step in flight keeps the lease, so that no retry begins while a late answer is still being recorded. */
  release() {
    this.#isClosing = true
    this.#dropIdleLease()
  }

  async #enqueue<T>(operation: () => Promise<T>): Promise<T> {
    if (!this.#holdsLease || this.#isClosing) throw new Error('Task ownership is required')
    this.#queued++
    return this.#queue.run('receipt', async () => {
      try {
        return await operation()
      } finally {
        this.#queued--
        this.#dropIdleLease()
      }
    })
  }

  #dropIdleLease() {
    if (!this.#holdsLease || !this.#isClosing || this.#queued > 0) return
    leases.delete(this.#path)
    this.#holdsLease = false
  }

  #owned(): MediaTaskRecord {
    if (!this.#holdsLease || !this.#record) throw new Error('Task ownership is required')
    return this.#record
  }

  async #write(record: MediaTaskRecord) {
    this.#record = await writeRecord(this.#path, record)
    unwritten.delete(this.#path)
  }

  async #remove() {
    await readRecord(this.#path) // throws for a receipt that isn't understood
    await refuseForeignLayout(this.#outputFolder)
    await rm(this.#path, { force: true })
    await rm(this.#outputFolder, { recursive: true, force: true })
    unwritten.delete(this.#path)
    this.#record = undefined
  }

  async #recordStep<Answer>(
    { id, scope, request }: { id: string; scope: unknown; request: unknown },
    run: (writeMarker: () => Promise<void>) => Promise<Answer>,
  ): Promise<Answer> {
    const record = this.#owned()
    const submissionScope = hashJson(scope)
    if (record.submissionScope && record.submissionScope !== submissionScope)
      throw new Error(
        'The media adapter changed after this generation started. Restore the original plugin version to resume, or start a new generation.',
      )
    const fingerprint = hashJson(request)
    const earlier = ownEntry(record.submissions, id)
    if (earlier) return recordedAnswer(earlier, fingerprint) as Answer
    if (Object.keys(record.submissions ?? {}).length >= MAX_SUBMISSIONS)
      throw new Error('Too many paid steps in this generation')

    const write = (submission: Submission) => {
      const changed = { ...record, submissionScope, submissions: { ...record.submissions, [id]: submission } }
      if ('response' in submission) unwritten.set(this.#path, changed)
      return this.#write(changed)
    }
    const response = await run(() => write({ fingerprint })).catch(async (error: unknown) => {
      if (error instanceof UnsentRequestError) await this.#write(record)
      throw error
    })
    if (!fitsAsJson(response, MAX_RESPONSE_BYTES))
      throw new Error(
        'Paid step response cannot be recorded; check the provider before starting a new generation',
      )
    await write({ fingerprint, response })
    return recordedAnswer(this.#owned().submissions![id]!, fingerprint) as Answer
  }

  /** Lets a paid step save files while it runs, one at a time, and ends only when they are all on disk. */
  async #withOutputFiles<Answer>(step: Step<Answer>): Promise<Answer> {
    const { fingerprint } = this.#owned()
    const saves = new KeyedQueue()
    let isActive = true
    try {
      return await step((bytes) =>
        isActive
          ? saves.run('files', () => saveOutputFile(this.#outputFolder, fingerprint, bytes))
          : refuseOutput(),
      )
    } finally {
      isActive = false
      await saves.idle()
    }
  }
}

function recordedAnswer(submission: Submission, fingerprint: string): unknown {
  if (submission.fingerprint !== fingerprint)
    throw withCode(
      'step_changed',
      new Error('This paid step changed. Restore its original request or start a new generation.'),
    )
  if (!('response' in submission))
    throw withCode(
      'step_unanswered',
      new Error(
        'This paid step may already have been submitted, but its response was lost. Check the provider before starting a new generation.',
      ),
    )
  return structuredClone(submission.response)
}

function refuseOutput(): Promise<never> {
  return Promise.reject(new Error('Only an active paid step can save a task output'))
}
