import { isNotFound, isRefusal } from '../plugin-files/file-error.ts'
import { overlap } from './page-view.ts'
import type { PendingOperation } from './stored-list.ts'

export const PENDING_ATTEMPTS = 5
/** Worth another try: another program holds the file, or too many files are open. */
const PASSING = new Set(['EBUSY', 'EPERM', 'EACCES', 'EAGAIN', 'EMFILE', 'ENFILE'])
/** Never given up: the page was told that it is saved, and the person can make room. */
const DISK_FULL = new Set(['ENOSPC', 'EDQUOT'])

export interface Landed {
  /** To try again, in their order. */
  kept: PendingOperation[]
  /** A "path: reason" for each operation that was given up. Pages read these, so they name no absolute path. */
  givenUp: string[]
}

/** Tries the operations in order. One that overlaps an earlier one which is kept waits behind it, untried. */
export async function applyOperations(
  operations: PendingOperation[],
  apply: (operation: PendingOperation) => Promise<unknown>,
  attempts: WeakMap<PendingOperation, number>,
): Promise<Landed> {
  const landed: Landed = { kept: [], givenUp: [] }
  for (const operation of operations) {
    if (landed.kept.some(({ path }) => overlap(path, operation.path))) {
      landed.kept.push(operation)
      continue
    }
    try {
      await apply(operation)
    } catch (error) {
      if (operation.op === 'delete' && isNotFound(error)) continue
      const { code = '' } = error as NodeJS.ErrnoException
      const failures = (attempts.get(operation) ?? 0) + (DISK_FULL.has(code) ? 0 : 1)
      attempts.set(operation, failures)
      if (DISK_FULL.has(code) || (PASSING.has(code) && failures < PENDING_ATTEMPTS))
        landed.kept.push(operation)
      else landed.givenUp.push(`${operation.path}: ${reason(error, code)}`)
    }
  }
  return landed
}

function reason(error: unknown, code: string) {
  if (isRefusal(error)) return error.message
  return code ? `the file system refused it (${code})` : 'it failed'
}

export function landingTitle(operations: PendingOperation[]): string {
  const [only, ...others] = operations
  if (!only || others.length > 0) return `Save ${operations.length} changes made during the agent's turn`
  return `${only.op === 'write' ? 'Write' : 'Delete'} ${only.path}`
}
