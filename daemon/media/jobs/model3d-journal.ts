import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { knownError, withCode } from '#shared/core/known-errors.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord, ownEntry } from '#shared/core/record.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { Model3DGenerationError, Model3DRequestNotSent, UnsentRequestError } from '../media-error.ts'
import { hasOnlyFields, isHash, TASK_ID } from './media-task-journal/record.ts'

const CHECK_DASHBOARD = 'Check the provider dashboard before starting a new generation.'

/** What the vendor answered to identify a task: its id, an upload token. Never the account's key. */
export type TaskCredentials = Record<string, string>

/** Without `credentials` it is the marker written before the request was sent. */
interface Stage {
  fingerprint: string
  credentials?: TaskCredentials
}
type Stages = Record<string, Stage>
/** The stages stand beside `version`, so that an older release still finds its paid receipts after a downgrade. */
type Model3DTaskRecord = { version?: 1 } & Stages

export interface Model3DJournal {
  /**
   * The credentials of a paid stage; `create` sends its request only when the stage has no record. The job's id alone
   * tells one order from another: the account's key may have been replaced since.
   * `scope` identifies the connection (address, key, headers) and `input` is what the stage sends.
   */
  submitted<Credentials extends TaskCredentials>(
    stage: string,
    scope: string,
    input: unknown,
    create: () => Promise<Credentials>,
  ): Promise<Credentials>
  /**
   * The credentials of a stage that an earlier version recorded. `undefined` when there is none, or none with this input,
   * which is only computed to compare it.
   */
  recorded(stage: string, scope: string, input?: () => unknown): Promise<TaskCredentials | undefined>
  /** Lets a stage be submitted anew, such as one whose task has failed. */
  forget(stage: string): Promise<void>
}

/** One submission at a time for each record file, whichever journal makes it. */
const turns = new KeyedQueue()
/** Records with an answer that the disk didn't take, such as a full one, by path. Without it the stage is paid again. */
const unwritten = new Map<string, Stages>()

/** With `requireExistingStage` the journal can only follow a task that is already recorded, never start one. */
export async function model3DJournal(
  directory: string,
  id: string,
  { requireExistingStage = false } = {},
): Promise<Model3DJournal> {
  if (!TASK_ID.test(id)) throw new Model3DGenerationError('Invalid task recovery ID', 400)
  await mkdir(directory, { recursive: true })
  const path = resolve(directory, `${id}.json`)
  let maySubmit = !requireExistingStage

  return {
    async submitted(stage, scope, input, create) {
      if (!isStageId(stage)) throw new Model3DGenerationError('Invalid task stage ID', 400)
      return turns.run(path, async () => {
        const { version, ...stages } = await readRecord(path)
        const recorded = ownEntry(stages, stage)
        if (!recorded && !maySubmit)
          throw new Model3DGenerationError(
            'The original 3D task stage is missing. Recovery did not submit a new task.',
            409,
          )
        if (!recorded)
          return submit({ path, stages, stage, fingerprint: fingerprintOf(scope, input) }, create)

        if (version === undefined || unwritten.has(path)) await writeRecord(path, stages)
        const credentials = confirmedCredentials(recorded)
        maySubmit = true // a task that is taken up again may need a later stage, such as texturing
        return credentials as Awaited<ReturnType<typeof create>>
      })
    },

    async recorded(stage, scope, input) {
      return turns.run(path, async () => {
        const recorded = ownEntry(await readRecord(path), stage) as Stage | undefined
        if (!recorded || (input && recorded.fingerprint !== fingerprintOf(scope, input()))) return undefined
        const credentials = confirmedCredentials(recorded)
        maySubmit = true
        return credentials
      })
    },

    async forget(stage) {
      return turns.run(path, async () => {
        const { [stage]: _forgotten, version: _version, ...stages } = await readRecord(path)
        await writeRecord(path, stages)
      })
    },
  }
}

function fingerprintOf(scope: string, input: unknown) {
  return createHash('sha256')
    .update(scope)
    .update(JSON.stringify(input) ?? '')
    .digest('hex')
}

function confirmedCredentials(recorded: Stage): TaskCredentials {
  if (!recorded.credentials)
    throw withCode(
      'step_unanswered',
      new Model3DGenerationError(`Submission could not be confirmed. ${CHECK_DASHBOARD}`, 409),
    )
  return recorded.credentials
}

async function submit<Credentials extends TaskCredentials>(
  { path, stages, stage, fingerprint }: { path: string; stages: Stages; stage: string; fingerprint: string },
  create: () => Promise<Credentials>,
): Promise<Credentials> {
  await writeRecord(path, { ...stages, [stage]: { fingerprint } })
  let credentials: Credentials
  try {
    credentials = await create()
  } catch (error) {
    if (madeNoTask(error)) await writeRecord(path, stages)
    throw error
  }
  if (!isCredentials(credentials))
    throw new Model3DGenerationError(`The provider returned invalid task credentials. ${CHECK_DASHBOARD}`)
  const answered = { ...stages, [stage]: { fingerprint, credentials } }
  unwritten.set(path, answered)
  await writeRecord(path, answered)
  return credentials
}

/** After any other failure the vendor may have accepted the request. */
function madeNoTask(error: unknown): boolean {
  return (
    error instanceof Model3DRequestNotSent ||
    error instanceof UnsentRequestError ||
    (error instanceof Model3DGenerationError && [400, 429].includes(error.statusCode)) ||
    knownError(error)?.code === 'vendor_key_refused'
  )
}

async function readRecord(path: string): Promise<Model3DTaskRecord> {
  const answered = unwritten.get(path)
  if (answered) return { version: 1, ...answered } as Model3DTaskRecord
  const record = parseJson(await readFile(path, 'utf8').catch(ifMissing('{"version":1}')))
  const isValid =
    isRecord(record) &&
    Object.entries(record).every(([name, value]) =>
      name === 'version' ? value === 1 : isStageId(name) && isStage(value),
    )
  // A fixed message: the parser's own could quote task handles.
  if (!isValid)
    throw new Model3DGenerationError(
      'The 3D task record is unreadable or unsupported. It was left unchanged; no new task was submitted.',
      409,
    )
  return record as Model3DTaskRecord
}

async function writeRecord(path: string, stages: Stages) {
  await writeFileAtomic(path, JSON.stringify({ version: 1, ...stages }))
  unwritten.delete(path)
}

function isStageId(id: string) {
  return TASK_ID.test(id) && id !== 'version'
}

function isStage(value: unknown) {
  return (
    isRecord(value) &&
    isHash(value.fingerprint) &&
    hasOnlyFields(value, ['fingerprint', 'credentials']) &&
    (!('credentials' in value) || isCredentials(value.credentials))
  )
}

function isCredentials(value: unknown) {
  const handles = isRecord(value) ? Object.values(value) : []
  return handles.length > 0 && handles.every((handle) => typeof handle === 'string' && handle !== '')
}
