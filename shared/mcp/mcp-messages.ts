/*
 * Answers the JSON-RPC messages of an MCP server. A body is taken apart into messages, each
 * message into id, method and parameters, and the method picks the reply, for which the given
 * server supplies what is its own. `answerMcpBody` receives the answering function as an argument,
 * so a caller can bind `answerMcpMessage` to its server.
 */
import { asText } from '#shared/core/outside-values.ts'
import { asRecord, definedOnly } from '#shared/core/record.ts'

export const MCP_PROTOCOL_VERSION = '2025-06-18'
const METHOD_NOT_FOUND = -32601

export type McpAnswer = { jsonrpc: '2.0'; id: unknown } & McpReply
type McpReply = { result: Record<string, unknown> } | { error: { code: number; message: string } }

/** What makes one of our MCP servers different from the others. They offer tools alone. */
export interface McpTools {
  serverName: string
  instructions: () => Promise<string | undefined> | string | undefined
  list: () => Promise<readonly object[]> | readonly object[]
  call: (id: unknown, params: Record<string, unknown>) => Promise<Record<string, unknown>>
}

/** The answer to a JSON-RPC message; `undefined` for a notification. */
export async function answerMcpMessage(message: unknown, server: McpTools): Promise<McpAnswer | undefined> {
  const { id, method, params } = asRecord(message)
  // Returning before `reply` means that a `tools/call` without an id never runs the tool.
  if (id === undefined || id === null) return undefined
  return { jsonrpc: '2.0', id, ...(await reply(id, method, asRecord(params), server)) }
}

/** The answer to a request's body, which may be a batch; `undefined` when it holds only notifications. */
export async function answerMcpBody(
  body: unknown,
  answer: (message: unknown) => Promise<McpAnswer | undefined>,
): Promise<McpAnswer | McpAnswer[] | undefined> {
  if (!Array.isArray(body)) return answer(body)
  const answers: McpAnswer[] = []
  // One at a time, so tools in a batch don't overlap and the answers keep the messages' order. A
  // rejection ends the batch and drops the answers gathered so far.
  for (const message of body) {
    const each = await answer(message)
    if (each) answers.push(each)
  }
  return answers.length > 0 ? answers : undefined
}

/**
 * Only an unknown method becomes a JSON-RPC error here; a rejection from `instructions`, `list` or
 * `call` passes on to the caller.
 */
async function reply(
  id: unknown,
  method: unknown,
  params: Record<string, unknown>,
  { serverName, instructions, list, call }: McpTools,
): Promise<McpReply> {
  switch (method) {
    case 'initialize': {
      const { protocolVersion } = params
      const introduction = {
        protocolVersion: typeof protocolVersion === 'string' ? protocolVersion : MCP_PROTOCOL_VERSION,
        capabilities: { tools: { listChanged: false } },
        serverInfo: { name: serverName, version: '1' },
        instructions: await instructions(),
      }
      return { result: definedOnly(introduction) }
    }
    case 'ping':
      return { result: {} }
    case 'tools/list':
      return { result: { tools: await list() } }
    case 'tools/call':
      return { result: await call(id, params) }
    case 'resources/list':
      return { result: { resources: [] } }
    case 'prompts/list':
      return { result: { prompts: [] } }
    default:
      return { error: { code: METHOD_NOT_FOUND, message: `Method not found: ${asText(method)}` } }
  }
}
