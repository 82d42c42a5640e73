import { trimmedText } from '#shared/core/outside-values.ts'
import { isRecord } from '#shared/core/record.ts'

export const GODOT_MCP_SERVER_ID = 'brivalto-godot'
/** What agent sessions call the server "godot" of the plugin "brivalto/godot": a hash of the plugin's id. */
export const GODOT_PLUGIN_MCP_SERVER_ID = 'plugin-ab23159b71a6-v2-godot'
const KNOWN_MCP_SERVERS = [GODOT_MCP_SERVER_ID, GODOT_PLUGIN_MCP_SERVER_ID]

export interface McpToolIdentity {
  tool: string
  server?: string
}

/** Which tool of which server a call of the "mcp" proxy tool reaches. */
export function parseMcpToolIdentity(toolName: string, args: unknown): McpToolIdentity | undefined {
  if (toolName !== 'mcp' || !isRecord(args)) return undefined
  const operation = mcpOperation(args)
  const server = text(args.server) ?? KNOWN_MCP_SERVERS.find((known) => operation.startsWith(`${known}_`))
  return server ? { tool: withoutPrefix(operation, server), server } : { tool: operation }
}

/** What a proxy call passes on; a field counts even when it is empty. */
export function mcpToolInput(args: unknown): unknown {
  if (!isRecord(args)) return undefined
  if (args.tool !== undefined || args.action !== undefined) return args.args
  const { connect, describe, instructions, search } = args
  const input = Object.entries({ connect, describe, instructions, search }).filter(
    ([, value]) => value !== undefined,
  )
  return input.length > 0 ? Object.fromEntries(input) : undefined
}

function mcpOperation(args: Record<string, unknown>): string {
  const server = text(args.server)
  const direct = text(args.action) ?? text(args.tool)
  if (direct) return direct
  if (text(args.connect)) return 'connect'
  const described = text(args.describe)
  if (described) return `describe_${server ? withoutPrefix(described, server) : described}`
  if (text(args.instructions)) return 'get_instructions'
  if (text(args.search)) return 'search_tools'
  return server ? 'list_tools' : 'status'
}

function withoutPrefix(name: string, server: string) {
  return name.startsWith(`${server}_`) ? name.slice(server.length + 1) : name
}

function text(value: unknown): string | undefined {
  return trimmedText(value) || undefined
}
