// How an outside coding agent's work is marked in a conversation's session file.

/** The `api` of its assistant messages. */
export const NATIVE_API = 'brivalto-native'
/** The state of its native session, written at every change. */
export const NATIVE_SESSION_ENTRY = 'brivalto-native-session'
/** Tokens that it spent. Its messages can't be added up: each carries the latest request's usage, for the meter. */
export const NATIVE_USAGE_ENTRY = 'brivalto-native-usage'
export const NATIVE_COMPACTION_ENTRY = 'brivalto-native-compaction'
/** Opens a turn that it began by itself. */
export const AGENT_TURN_ENTRY = 'brivalto-agent-turn'
