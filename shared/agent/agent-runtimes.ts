/** The outside coding agents that the application knows; plugins add more. */
const BUILT_IN_AGENT_RUNTIME_IDS = ['claude-code-cli', 'codex-cli', 'opencode-cli'] as const
/** Those that a person can have several accounts for. */
export const ACCOUNT_RUNTIME_IDS = ['claude-code-cli', 'codex-cli'] as const
export type AccountRuntimeId = (typeof ACCOUNT_RUNTIME_IDS)[number]

/** "agent.publisher.plugin.agent" */
const PLUGIN_AGENT_ID = /^agent(?:\.[a-z0-9]+(?:-[a-z0-9]+)*){3}$/

/** Whether a model provider is an outside coding agent; every other provider's models run on the built-in one. */
export function isAgentRuntimeId(provider: unknown): provider is string {
  return (
    typeof provider === 'string' &&
    (BUILT_IN_AGENT_RUNTIME_IDS.some((id) => id === provider) || PLUGIN_AGENT_ID.test(provider))
  )
}

export function isAccountRuntimeId(provider: unknown): provider is AccountRuntimeId {
  return ACCOUNT_RUNTIME_IDS.some((id) => id === provider)
}

/** The first of the wanted efforts that an agent's model offers, else the model's first. */
export function nativeEffort(
  model: { nativeReasoningLevels?: readonly string[] } | undefined,
  ...wanted: (string | undefined)[]
): string | undefined {
  const offered = model?.nativeReasoningLevels ?? []
  return wanted.find((level) => level !== undefined && offered.includes(level)) ?? offered[0]
}
