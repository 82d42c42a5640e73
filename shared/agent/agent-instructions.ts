/** The longest that a person's own instructions for every agent may be. */
export const USER_INSTRUCTIONS_MAX_CHARACTERS = 8000

export interface AgentInstructions {
  /** The person's own instructions. */
  custom: string
  /** Why the saved instructions can't be used. */
  problem?: string
  /** The application's instructions, by project type. */
  builtIn: { type: string; text: string }[]
}

/** What a conversation's agent is told besides the messages. */
export type ConversationInstructions =
  | BuiltInAgentInstructions
  | { kind: 'coding-agent'; runtime: string; text: string }

export interface BuiltInAgentInstructions {
  kind: 'brivalto'
  /** False until the agent got its first request. */
  started: boolean
  sections: { name: string; text: string }[]
  tools: { name: string; description: string }[]
}
