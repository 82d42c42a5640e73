import { AsyncLocalStorage } from 'node:async_hooks'
import type { ExtensionAPI, ExtensionFactory } from '@earendil-works/pi-coding-agent'
import { errorMessage } from '#shared/core/error-message.ts'
import {
  notifyToolResult,
  toolHookResult,
  type ToolHookCall,
  type ToolHooks,
} from '../../agent/tool-hooks.ts'
import { untilAborted } from '../../core/until-aborted.ts'
import type { ToolDefinition } from '../../tools/tool-definition.ts'
import {
  calls,
  type CallTrace,
  type McpAdapter,
  type McpApprovalRequest,
  type McpDetails,
} from './adapter.ts'
import { boundedContent } from './answer-limits.ts'

export const PROXY_TOOL = 'mcp'

/** Returns the reason why MCP calls must stop, or `undefined` to let them go on. */
export type McpGuard = () => Promise<string | undefined> | string | undefined

export interface McpGates {
  guard?: McpGuard
  toolHooks?: ToolHooks
  /** Filled with the names of the tools that the adapter registers. */
  toolNames?: Set<string>
  /** A call failed because the server wants another sign-in. */
  onSignInNeeded?: (server: string) => void
}

/** What the gates made of one execution of an adapter's tool. Empty when it called no server's tool. */
interface Execution {
  allowed?: ToolHookCall
  refusal?: string
}

/** Runs the adapter in a session with the guard and the plugins' hooks around every call of a server's tool. */
export function gatedExtension(
  adapter: McpAdapter,
  connect: ExtensionFactory,
  gates: McpGates,
): ExtensionFactory {
  const { guard, toolHooks, toolNames = new Set(), onSignInNeeded } = gates
  // The adapter has no event for a finished call, and its approval request doesn't name the execution that raised it.
  const executions = new AsyncLocalStorage<Execution>()

  function claim(request: McpApprovalRequest) {
    const execution = executions.getStore() ?? {}
    request.claim(async () => {
      try {
        execution.allowed = await admit(request, gates)
        return 'abstain' // the adapter's own approval policy still applies
      } catch (error) {
        execution.refusal = errorMessage(error)
        throw error
      }
    })
  }

  function observed(tool: ToolDefinition): ToolDefinition {
    return {
      ...tool,
      ...(tool.name === PROXY_TOOL && withoutMissingFeatures(tool)),
      async execute(...call) {
        const execution: Execution = {}
        const trace: CallTrace = {}
        const [, , signal = new AbortController().signal] = call
        const work = calls.run(trace, () => executions.run(execution, () => tool.execute(...call)))
        // The adapter ends a server's call with the signal, but not its own wait for servers that start.
        const answer = await untilAborted(work, signal).catch((error) => {
          if (execution.allowed) return work
          throw error
        })
        const result = { ...answer, content: boundedContent(answer.content) }
        const { allowed, refusal } = execution
        // The adapter words every refusal as the person's, and as a success.
        if (refusal !== undefined) throw new Error(refusal)
        const { error, server } = (result.details ?? {}) as McpDetails
        const failed = error !== undefined
        if (failed && trace.refusedBy && server) onSignInNeeded?.(server)
        if (allowed) notifyToolResult(toolHooks, toolHookResult(allowed, failed, result.content))
        return failed ? { ...result, isError: true } : result
      },
    }
  }

  return async (agent) => {
    const stopClaiming = agent.events.on(adapter.MCP_TOOL_APPROVAL_REQUEST_EVENT, (request) =>
      claim(request as McpApprovalRequest),
    )
    agent.on('tool_call', async ({ toolName }) => {
      if (!toolNames.has(toolName)) return
      const reason = await enforce(guard).catch(errorMessage)
      if (reason !== undefined) return { block: true, reason }
    })
    const registerTool = (tool: ToolDefinition) => {
      toolNames.add(tool.name)
      agent.registerTool(observed(tool))
    }
    try {
      await connect({ ...withoutTerminal(agent), registerTool } as ExtensionAPI)
    } catch (error) {
      stopClaiming()
      throw error
    }
    // After the adapter's own handler, so that no call passes unchecked while it shuts down.
    agent.on('session_shutdown', stopClaiming)
  }
}

/** Throws the guard's reason, if it has one. */
export async function enforce(guard: McpGuard | undefined): Promise<undefined> {
  const reason = await guard?.()
  if (reason) throw new Error(reason)
}

async function admit(request: McpApprovalRequest, { guard, toolHooks }: McpGates): Promise<ToolHookCall> {
  const { requestId, originalToolName, serverName, args, signal = new AbortController().signal } = request
  const call: ToolHookCall = {
    callId: requestId,
    tool: originalToolName,
    server: serverName,
    args: structuredClone(args),
    source: 'mcp',
  }
  await enforce(guard)
  await toolHooks?.before(structuredClone(call), signal)
  signal.throwIfAborted()
  await enforce(guard) // the person may have changed the plugins while a hook waited for them
  return call
}

/** The proxy tool's texts tell the model to install servers and to use `mcpScript`. Neither works here. */
function withoutMissingFeatures({ description }: ToolDefinition) {
  const summary =
    'MCP gateway: server status, tool search and description, sign-in, and single MCP tool calls.'
  const usage = description
    .split('\n')
    .slice(1)
    .filter((line) => !line.includes('action: "install"'))
  return { description: [summary, ...usage].join('\n'), promptSnippet: summary }
}

/** The adapter is written for the framework's terminal program. These are the habits that don't suit a service. */
function withoutTerminal(agent: ExtensionAPI): ExtensionAPI {
  return {
    ...agent,
    // The adapter would open the browser by itself.
    exec: async () => ({ stdout: '', stderr: '', code: 0, killed: false, truncated: false }),
    // A message that begins with "/mcp" would never reach the model.
    registerCommand() {},
    // The adapter turns its tools on whenever a server connects, also in a planning turn that has them off.
    setActiveTools(names) {
      if (agent.getActiveTools().includes(PROXY_TOOL)) agent.setActiveTools(names)
    },
  }
}
