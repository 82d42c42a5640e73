import { isDiskFull } from '#shared/core/known-errors.ts'

/**
 * For the `catch` of a write that comes after the change itself and only notes it. A full disk must not report a change
 * as refused that is made.
 */
export function unlessDiskFull(error: unknown) {
  if (!isDiskFull((error as NodeJS.ErrnoException | undefined)?.code)) throw error
}
