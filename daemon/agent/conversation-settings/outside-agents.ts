import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'

/** A model as an outside coding agent lists it. */
export interface OutsideAgentModel extends ModelRef {
  name: string
  /** The agent's own names for its reasoning levels. */
  nativeReasoningLevels?: readonly string[]
  fastMode?: boolean
}

/** What conversations ask of the outside coding agents. An account is named where the agent has several. */
export interface OutsideAgents {
  /** Waits for a pending update of the plugins' agents. */
  known(runtime: string): Promise<boolean>
  isEnabled(runtime: string): boolean
  model(reference: ModelRef, profileId?: string): Promise<OutsideAgentModel | undefined>
  /** The models of every enabled agent, in the order shown. */
  models(): Promise<ModelRef[]>
  /** From the catalog that was read last: starts nothing and waits for nothing. */
  cachedModel(reference: ModelRef, profileId?: string): OutsideAgentModel | undefined
  /** `undefined` when reading the account's models times out. */
  offeredModels(runtime: string, profileId: string): Promise<OutsideAgentModel[] | undefined>
  /** Usage windows that the account last reported. */
  cachedLimits(runtime: string, profileId?: string): UsageLimit[] | undefined
  /** The person lets the agent go on by itself once a usage limit has reset. */
  continuesAfterLimit(runtime: string): boolean
  /** An account that no longer exists becomes "system". */
  resolveProfileId(runtime: AccountRuntimeId, profileId: string): string
  defaultModel(): { model: ModelRef; nativeReasoningLevel?: string } | undefined
  defaultProfileId(runtime: AccountRuntimeId): string | undefined
  hasProfile(runtime: AccountRuntimeId, profileId: string): boolean
}
