import type { ToolDefinition } from '@earendil-works/pi-coding-agent'
import type { TSchema } from 'typebox'

/** What every tool of an agent is: the built-in agent's, the application's and those of plugins. */
export type { ToolDefinition }

export type ToolResult = Awaited<ReturnType<ToolDefinition['execute']>>

/** Lets `execute` see its input as the type of `parameters`; whoever runs the tool has checked it by then. */
export function defineTool<Parameters extends TSchema>(tool: ToolDefinition<Parameters>): ToolDefinition {
  return tool as unknown as ToolDefinition
}

export function textResult(text: string, details?: unknown): ToolResult {
  return { content: [{ type: 'text', text }], details }
}
