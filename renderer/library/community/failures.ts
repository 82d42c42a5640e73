/*
 * Reads the code or status of an `ApiError`; for any other failure the answers are false and
 * undefined.
 */
import { NO_COMMUNITY } from '#shared/publish/publish-v1.ts'
import { ApiError } from '../../client/api-error.ts'

export function isWithoutCommunity(failure: unknown): boolean {
  return failure instanceof ApiError && failure.code === NO_COMMUNITY
}

export function statusOf(failure: unknown): number | undefined {
  return failure instanceof ApiError ? failure.status : undefined
}
