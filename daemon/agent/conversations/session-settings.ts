import type { ModelRef } from '#shared/models/model-ref.ts'
import { record } from '../messages/json-values.ts'
import type { ReadableSession } from './session-view.ts'

// The settings that a conversation keeps for outside coding agents, as entries of its session file.

export const NATIVE_REASONING_ENTRY = 'brivalto-native-reasoning'
export const NATIVE_FAST_MODE_ENTRY = 'brivalto-native-fast-mode'
export const ACCOUNT_PROFILE_ENTRY = 'brivalto-account-profile'

/** The outside coding agents that a person can have several accounts for. */
const ACCOUNT_RUNTIMES = ['claude-code-cli', 'codex-cli'] as const
export type AccountRuntime = (typeof ACCOUNT_RUNTIMES)[number]

export function isAccountRuntime(provider: string): provider is AccountRuntime {
  return ACCOUNT_RUNTIMES.some((runtime) => runtime === provider)
}

/** The latest choice on the branch. It counts only for the model it was made for. */
export function nativeSetting(
  session: ReadableSession,
  customType: string,
  model: ModelRef,
): Record<string, unknown> | undefined {
  const entry = session
    .getBranch()
    .findLast((candidate) => candidate.type === 'custom' && candidate.customType === customType)
  const data = entry?.type === 'custom' ? record(entry.data) : undefined
  return data?.version === 1 && data.provider === model.provider && data.model === model.id ? data : undefined
}

/** The account belongs to the conversation and not to its history, so every branch counts. */
export function accountProfiles(
  session: ReadableSession,
  resolveProfileId: (runtime: AccountRuntime, profileId: string) => string,
): Partial<Record<AccountRuntime, string>> {
  const profiles: Partial<Record<AccountRuntime, string>> = {}
  for (const entry of session.getEntries()) {
    if (entry.type !== 'custom' || entry.customType !== ACCOUNT_PROFILE_ENTRY) continue
    const data = record(entry.data)
    const runtime = ACCOUNT_RUNTIMES.find((known) => known === data?.runtime)
    if (data?.version === 1 && runtime && typeof data.profileId === 'string')
      profiles[runtime] = resolveProfileId(runtime, data.profileId)
  }
  return profiles
}
