import type { ToolDefinition } from '@earendil-works/pi-coding-agent'
import { errorMessage } from '#shared/core/error-message.ts'
import { asText } from '#shared/core/outside-values.ts'
import { asRecord, definedOnly } from '#shared/core/record.ts'
import { answerMcpMessage, type McpAnswer } from '#shared/mcp/mcp-messages.ts'
import {
  notifyToolResult,
  toolHookResult,
  type ToolHookCall,
  type ToolHooks,
} from '../../agent/tool-hooks.ts'
import type { NativeToolResult } from './driver.ts'

/** The server's name in every agent's MCP configuration, and so part of the prefix of our tools' names. */
export const BRIDGE_SERVER_NAME = 'brivalto'

/** An agent that connects over HTTP may offer the tools to its model only this much later. OpenCode needed 150 ms. */
export const TOOL_PICKUP_MS = 300

const INSTRUCTIONS =
  "Brivalto's tools for this game project: canvas checks, image, video, 3D and audio generation, game playtesting and plugin services. Use them instead of writing your own replacements."
/** A coding agent has file and shell tools of its own. */
const LEFT_OUT = new Set(['read', 'write', 'edit', 'bash', 'grep', 'find', 'ls', 'recall_image'])
const MAX_PROBLEMS = 5

export interface BridgeCall {
  name: string
  /** As the agent sent them. */
  args: unknown
  callId: string
}

export interface BridgeOutcome {
  result: NativeToolResult & { structuredContent?: unknown }
  isError: boolean
}

export interface BridgeTool {
  name: string
  description: string
  inputSchema: Record<string, unknown>
  outputSchema?: Record<string, unknown>
  _meta: Record<string, unknown>
}

type Scope = 'active' | 'all'

interface BridgeOptions {
  hooks?: ToolHooks
  source?: 'agent' | 'external'
  /** A sealed bridge keeps every tool, whatever its name. `onCall` also hears the calls that are refused. */
  sealed?: { onCall?: (name: string) => void }
}

interface HandleOptions {
  onStart?: (call: BridgeCall) => void
  /** Receives the whole outcome, with the `details` that the MCP answer leaves out. */
  observe?: (call: BridgeCall, outcome: BridgeOutcome) => void
  signal?: AbortSignal
  scope?: Scope
}

/** A small MCP server over the application's tools, without a transport. */
export class ToolBridge {
  readonly #tools: Map<string, ToolDefinition>
  readonly #options: BridgeOptions
  #active?: Set<string>

  constructor(tools: readonly ToolDefinition[], options: BridgeOptions = {}) {
    const offered = options.sealed ? tools : tools.filter(({ name }) => !LEFT_OUT.has(name))
    this.#tools = new Map(offered.map((tool) => [tool.name, tool]))
    this.#options = options
  }

  get names(): string[] {
    return [...this.#tools.keys()]
  }

  setActive(names: readonly string[]) {
    this.#active = new Set(names)
  }

  /** "all" is for agents that list tools only once. `call` still refuses the inactive ones. */
  list(scope: Scope = 'active'): BridgeTool[] {
    return [...this.#tools.values()]
      .filter(({ name }) => scope === 'all' || this.#isActive(name))
      .map(({ name, description, parameters, outputSchema }) => ({
        name,
        description,
        inputSchema: plainSchema(parameters),
        ...(outputSchema && { outputSchema: plainSchema(outputSchema) }),
        _meta: { 'anthropic/alwaysLoad': true }, // Claude Code would otherwise hide the tool behind its tool search
      }))
  }

  /** Never throws: every failure is an outcome. */
  async call(name: string, args: unknown, callId: string, signal?: AbortSignal): Promise<BridgeOutcome> {
    try {
      this.#options.sealed?.onCall?.(name)
      if (signal?.aborted) return failure('The turn was cancelled')
      const tool = this.#tools.get(name)
      if (!tool || !this.#isActive(name)) return failure(`Tool ${name} is not available`)
      // A plugin's tool throws here when checking its schema wouldn't end.
      const input = asRecord(tool.prepareArguments ? tool.prepareArguments(asRecord(args)) : args)
      const problems = await schemaProblems(tool, input)
      if (problems) return failure(`Invalid arguments for ${name}: ${problems}`)
      return await this.#run(tool, input, callId, signal ?? new AbortController().signal)
    } catch (error) {
      return failure(errorMessage(error))
    }
  }

  /** The JSON-RPC answer to a message; `undefined` for a notification. */
  handle(message: unknown, options: HandleOptions = {}): Promise<McpAnswer | undefined> {
    return answerMcpMessage(message, {
      serverName: BRIDGE_SERVER_NAME,
      instructions: () => INSTRUCTIONS,
      list: () => this.list(options.scope),
      call: (id, params) => this.#answerCall(requestedCall(id, params), options),
    })
  }

  async #answerCall(call: BridgeCall, { onStart, observe, signal }: HandleOptions) {
    onStart?.(call)
    const outcome = await this.call(call.name, call.args, call.callId, signal)
    observe?.(call, outcome)
    const { content, structuredContent } = outcome.result
    return definedOnly({ content, structuredContent, isError: outcome.isError || undefined })
  }

  async #run(tool: ToolDefinition, input: Record<string, unknown>, callId: string, signal: AbortSignal) {
    const { source = 'agent' } = this.#options
    // The MCP host applies the same hooks to each server call that it makes.
    const hooks = tool.name === 'mcp' ? undefined : this.#options.hooks
    const call: ToolHookCall = { callId, tool: tool.name, args: structuredClone(input), source }
    await hooks?.before(call, signal)
    signal.throwIfAborted()

    const outcome = await execute(tool, input, callId, signal)
    notifyToolResult(hooks, toolHookResult(call, outcome.isError, outcome.result.content))
    return outcome
  }

  #isActive(name: string): boolean {
    return this.#active?.has(name) ?? true
  }
}

async function execute(
  tool: ToolDefinition,
  input: Record<string, unknown>,
  callId: string,
  signal: AbortSignal,
): Promise<BridgeOutcome> {
  try {
    // There is no framework session behind a bridge, so a tool gets no context.
    const result = await tool.execute(callId, input, signal, undefined, undefined as never)
    const { content, details, structuredContent, isError } = result
    return { result: definedOnly({ content, details, structuredContent }), isError: isError === true }
  } catch (error) {
    return failure(errorMessage(error))
  }
}

function failure(text: string): BridgeOutcome {
  return { result: { content: [{ type: 'text', text }] }, isError: true }
}

async function schemaProblems({ parameters }: ToolDefinition, input: unknown): Promise<string> {
  const { Errors } = await import('typebox/value')
  return Errors(parameters ?? {}, input)
    .slice(0, MAX_PROBLEMS)
    .map(({ instancePath, message }) => `${instancePath || '/'} ${message}`)
    .join('; ')
}

/** MCP clients require a top-level `type`, which a union of objects lacks. */
function plainSchema(schema: object | undefined): Record<string, unknown> {
  const plain = asRecord(JSON.parse(JSON.stringify(schema ?? {})))
  return plain.type ? plain : { type: 'object', properties: {}, ...plain }
}

function requestedCall(id: unknown, params: Record<string, unknown>): BridgeCall {
  const name = typeof params.name === 'string' ? params.name : ''
  // With Claude Code's own id, its driver can pair the outcome with the tool-use block.
  const toolUseId = asRecord(params._meta)['claudecode/toolUseId']
  const callId = typeof toolUseId === 'string' ? toolUseId : `${name}:${asText(id)}`
  return { name, args: params.arguments, callId }
}
