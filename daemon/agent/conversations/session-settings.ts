import { isAccountRuntimeId, type AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { record } from '../messages/json-values.ts'
import type { ReadableSession } from './session-view.ts'

// The settings that a conversation keeps for outside coding agents, as entries of its session file.

export const NATIVE_REASONING_ENTRY = 'brivalto-native-reasoning'
export const NATIVE_FAST_MODE_ENTRY = 'brivalto-native-fast-mode'
export const ACCOUNT_PROFILE_ENTRY = 'brivalto-account-profile'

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
  resolveProfileId: (runtime: AccountRuntimeId, profileId: string) => string,
): Partial<Record<AccountRuntimeId, string>> {
  const profiles: Partial<Record<AccountRuntimeId, string>> = {}
  for (const entry of session.getEntries()) {
    if (entry.type !== 'custom' || entry.customType !== ACCOUNT_PROFILE_ENTRY) continue
    const { version, runtime, profileId } = record(entry.data) ?? {}
    if (version === 1 && isAccountRuntimeId(runtime) && typeof profileId === 'string')
      profiles[runtime] = resolveProfileId(runtime, profileId)
  }
  return profiles
}
