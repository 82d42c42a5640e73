import { isRecord } from '#shared/core/record.ts'
import type { GameMetadata } from '#shared/publish/published-game.ts'

export const PENDING_PUBLISH_KEY = 'brivalto-pending-publish'
export const PENDING_PUBLISH_MAX_AGE_MS = 15 * 60_000

/** Keeps what was to be published while the person signs in on another page. */
export function keepPendingPublish(projectId: string, details: GameMetadata) {
  const pending = { ...details, projectId, createdAt: Date.now() }
  sessionStorage.setItem(PENDING_PUBLISH_KEY, JSON.stringify(pending))
}

export function dropPendingPublish() {
  try {
    sessionStorage.removeItem(PENDING_PUBLISH_KEY)
  } catch {
    // A browser without storage has kept nothing.
  }
}

/** Whether the page's address has a sign-in code. The account client removes it once it is a session. */
export function hasSignInCode() {
  return new URLSearchParams(location.search).has('code')
}

/**
 * Drops what waited for a sign-in that was refused: whoever signs in later didn't ask for it. The account client leaves a
 * refused code in the address, so call this only once it has read that.
 */
export function dropAfterRefusedCode() {
  if (hasSignInCode()) dropPendingPublish()
}

/** Returns this project's pending publication, once. */
export function takePendingPublish(projectId: string): GameMetadata | undefined {
  dropAfterRefusedCode()
  const text = sessionStorage.getItem(PENDING_PUBLISH_KEY)
  if (text === null) return undefined
  dropPendingPublish()
  const pending = parse(text)
  if (!isRecord(pending) || pending.projectId !== projectId) return undefined
  const { createdAt, title, description } = pending
  const isFresh = typeof createdAt === 'number' && Date.now() - createdAt <= PENDING_PUBLISH_MAX_AGE_MS
  return isFresh && typeof title === 'string' && typeof description === 'string'
    ? { title, description }
    : undefined
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
