import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'
import type { ApprovalRequest } from '#shared/agent/requests.ts'
import { errorMessage } from '#shared/core/error-message.ts'

/** The most of a tool's output, or of a call's arguments, that a hook or a person gets to see. */
export const TOOL_HOOK_TEXT_MAX_CHARS = 8000

/** A tool call as a plugin's hook sees it; the arguments are a copy. */
export interface ToolHookCall {
  callId: string
  tool: string
  /** Present for a tool of an MCP server. */
  server?: string
  args: unknown
  source: 'agent' | 'mcp' | 'external'
}

export interface ToolHookResult extends ToolHookCall {
  status: 'succeeded' | 'failed'
  text: string
  truncated?: true
}

/** The hooks of a project's plugins, for one conversation. */
export interface ToolHooks {
  /** Resolves when every gate allows the call; otherwise rejects with the reason. */
  before(call: ToolHookCall, signal: AbortSignal): Promise<void>
  after(result: ToolHookResult): Promise<void> | void
}

/** Puts plugins' gates before every tool call of the built-in agent. MCP tools are gated by their own extension. */
export function toolHooksExtension(
  hooks: ToolHooks,
  signal: () => AbortSignal,
  mcpTools: ReadonlySet<string> = new Set(),
): ExtensionFactory {
  return (agent) => {
    const allowed = new Set<string>()
    agent.on('agent_end', () => allowed.clear())
    agent.on('session_shutdown', () => allowed.clear())

    agent.on('tool_call', async ({ toolCallId, toolName, input }) => {
      if (mcpTools.has(toolName)) return
      const current = signal()
      try {
        await hooks.before(agentCall(toolCallId, toolName, input), current)
        current.throwIfAborted()
        allowed.add(toolCallId)
      } catch (error) {
        // Return an explicit block: the framework doesn't pass an extension's error on as the reason.
        return { block: true, reason: errorMessage(error) }
      }
    })
    agent.on('tool_result', ({ toolCallId, toolName, input, isError, content }) => {
      if (mcpTools.has(toolName) || !allowed.delete(toolCallId)) return
      notifyToolResult(hooks, toolHookResult(agentCall(toolCallId, toolName, input), isError, content))
    })
  }
}

function agentCall(callId: string, tool: string, input: unknown): ToolHookCall {
  return { callId, tool, args: structuredClone(input), source: 'agent' }
}

export function toolHookResult(call: ToolHookCall, failed: boolean, content: unknown): ToolHookResult {
  const blocks: unknown[] = Array.isArray(content) ? content : []
  const text = blocks.flatMap(textOf).join('\n')
  return {
    ...call,
    status: failed ? 'failed' : 'succeeded',
    text: text.slice(0, TOOL_HOOK_TEXT_MAX_CHARS),
    ...(text.length > TOOL_HOOK_TEXT_MAX_CHARS && { truncated: true }),
  }
}

/** Notifies the plugins of a call's result. Their failures don't affect the call. */
export function notifyToolResult(hooks: ToolHooks | undefined, result: ToolHookResult) {
  if (!hooks) return
  const copy = structuredClone(result)
  void Promise.resolve()
    .then(() => hooks.after(copy))
    .catch(() => {})
}

/** What the person is asked when a plugin's gate leaves the decision to them. */
export function pluginToolApprovalRequest(
  plugin: string,
  { tool, server, args }: ToolHookCall,
  reason: string,
  remembered?: { key: string; label: string },
): ApprovalRequest {
  const input = JSON.stringify(args, null, 2)
  if (input.length > TOOL_HOOK_TEXT_MAX_CHARS)
    throw new Error(
      'Tool arguments are too large to review for approval; split the operation into smaller calls',
    )
  const name = server ? `${server}/${tool}` : tool
  return {
    kind: 'tool',
    tool: name,
    title: `${plugin}: ${name}`,
    reason,
    input,
    ...(remembered && {
      pluginAccess: { plugin, label: remembered.label },
      always: { scope: 'saved', rules: [remembered.label] },
    }),
  }
}

function textOf(block: unknown): string[] {
  const { type, text } = (block ?? {}) as { type?: unknown; text?: unknown }
  return type === 'text' && typeof text === 'string' ? [text] : []
}
