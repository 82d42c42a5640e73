import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'

export const MAX_SUBMISSIONS = 128
export const MAX_RESPONSE_BYTES = 1024 * 1024

/** Recovery ids, submission ids and stage ids. They become file names and JSON keys. */
export const TASK_ID = /^[A-Za-z0-9-]{1,120}$/
/** A reference may also take a form that no paid submission can. */
export const REFERENCE_ID = /^(?:[A-Za-z0-9-]{1,120}|_reuse-[A-Za-z0-9-]{1,100})$/

export interface MediaTaskRecord {
  version: 1
  /** The hash of the request that owns the receipt. */
  fingerprint: string
  /** The vendor's task, while it runs. Never together with `outputs`. */
  task?: unknown
  outputs?: unknown
  submissions?: Record<string, Submission>
  submissionScope?: string
  /** The start sent a write request that no submission records. */
  unsafeStart?: true
}

/** Without `response` it is the marker written before the step was sent. */
export interface Submission {
  fingerprint: string
  response?: unknown
}

const UNVERSIONED_FIELDS = ['fingerprint', 'task', 'outputs']
const FIELDS = ['version', ...UNVERSIONED_FIELDS, 'submissions', 'submissionScope', 'unsafeStart']

export function hashJson(value: unknown): string {
  return createHash('sha256')
    .update(JSON.stringify(value) ?? '')
    .digest('hex')
}

export function isHash(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
}

/** Whether a value has a JSON text of at most so many bytes. */
export function fitsAsJson(value: unknown, maxBytes: number): boolean {
  try {
    const text: string | undefined = JSON.stringify(value)
    return text !== undefined && Buffer.byteLength(text) <= maxBytes
  } catch {
    return false // a cycle or a bigint
  }
}

export function hasOnlyFields(value: object, fields: string[]): boolean {
  return Object.keys(value).every((field) => fields.includes(field))
}

/** A receipt is rewritten after it is read, so everything in it must be understood. */
export async function readRecord(path: string): Promise<MediaTaskRecord | undefined> {
  const status = await receiptStatus(path)
  if (!status) return undefined
  if (status.nlink !== 1) throw new Error('Invalid task file')
  return parseRecord(await readFile(path, 'utf8'))
}

/** Returns the record as a later read would give it. */
export async function writeRecord(path: string, record: MediaTaskRecord): Promise<MediaTaskRecord> {
  const text = JSON.stringify(record)
  const written = parseRecord(text)
  const current = await readRecord(path)
  if (current && current.fingerprint !== record.fingerprint) throw new Error('Task ownership changed')
  await writeFileAtomic(path, text)
  return written
}

export async function refuseLinkedDirectory(directory: string) {
  if ((await entryStatus(directory))?.isSymbolicLink()) throw new Error('Linked task directory')
}

async function receiptStatus(path: string) {
  await refuseLinkedDirectory(dirname(path))
  const status = await entryStatus(path)
  if (status && !status.isFile()) throw new Error('Invalid task file')
  return status
}

function parseRecord(text: string): MediaTaskRecord {
  const value = parseJson(text)
  if (!isRecord(value) || !isHash(value.fingerprint) || ('task' in value && 'outputs' in value))
    throw new Error('Invalid task record')
  const isSupported =
    'version' in value
      ? value.version === 1 && hasOnlyFields(value, FIELDS)
      : hasOnlyFields(value, UNVERSIONED_FIELDS)
  if (!isSupported) throw new Error('Unsupported task record')
  if ('unsafeStart' in value && value.unsafeStart !== true) throw new Error('Invalid task record')
  if ('submissions' in value ? !isHash(value.submissionScope) : 'submissionScope' in value)
    throw new Error('Invalid submission scope')
  if ('submissions' in value) checkSubmissions(value.submissions)
  return { version: 1, ...value, fingerprint: value.fingerprint }
}

function checkSubmissions(submissions: unknown) {
  if (!isRecord(submissions) || Object.keys(submissions).length > MAX_SUBMISSIONS)
    throw new Error('Invalid submission records')
  for (const [id, submission] of Object.entries(submissions)) {
    const isValid =
      REFERENCE_ID.test(id) &&
      isRecord(submission) &&
      isHash(submission.fingerprint) &&
      hasOnlyFields(submission, ['fingerprint', 'response']) &&
      fitsAsJson(submission.response ?? null, MAX_RESPONSE_BYTES)
    if (!isValid) throw new Error('Invalid submission record')
  }
}
