import type { KnownError } from '#shared/core/known-errors.ts'

export type SignInMethod = 'api_key' | 'oauth'

/**
 * Whether the agent framework's error says that a provider no longer takes a stored sign-in. It also fails to renew one
 * that is still good: without a connection, behind a login page, or while the provider is busy.
 */
export function isSignInEnded(message: string): boolean {
  return (
    message.startsWith('OAuth refresh failed for ') &&
    /\b40[01]\b|invalid_grant|no longer valid|reconnect/i.test(message)
  )
}

export type SignInNotification =
  | { type: 'info'; message: string; links?: readonly { url: string; label?: string }[] }
  | { type: 'auth_url'; url: string; instructions?: string }
  | { type: 'device_code'; userCode: string; verificationUri: string }
  | { type: 'progress'; message: string }

export type SignInPrompt =
  | {
      type: 'select'
      message: string
      options: readonly { id: string; label: string; description?: string }[]
    }
  | { type: 'text' | 'secret' | 'manual_code'; message: string; placeholder?: string; optional?: true }

export type SignInStep =
  | { type: 'notification'; notification: SignInNotification }
  | { type: 'prompt'; promptId: string; prompt: SignInPrompt }
  | SignInEnd
export type SignInEnd =
  | { type: 'completed' }
  | { type: 'cancelled' }
  | ({ type: 'error'; error: string } & Partial<KnownError>)

/** What the interface sees of a sign-in, numbered from 1 in each operation. */
export type ModelAuthEvent = SignInStep & { id: number; operationId: string }
