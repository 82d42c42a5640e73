import { asText, isOneOf, optionalText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import type { NativeToolResult } from '../session/driver.ts'
import { BRIDGE_SERVER_NAME as SERVER } from '../session/tool-bridge.ts'

export const CHANGING_KINDS = ['edit', 'delete', 'move']
export const READING_KINDS = ['read', 'search', 'fetch']
const UNCLEAR_KINDS = [undefined, 'other', 'think']
/** How the agents name an MCP server's tools. */
const PREFIXES = [
  `mcp__${SERVER}__`,
  `mcp_${SERVER}_`,
  ...['__', '_', '.', '/', ':'].map((mark) => SERVER + mark),
]

type Fields = Record<string, unknown>

/** What the agent has said so far about one of its tool calls. */
export interface AcpToolCall {
  id: string
  title: string
  /** Outside the protocol, but some agents send it. */
  name?: string
  kind?: string
  status?: string
  rawInput?: unknown
  rawOutput?: unknown
  /** The first of its locations. */
  file?: string
  content: unknown[]
  /** The call's title or name was at some time that of one of our tools. */
  namedOurs?: boolean
  /** The arguments of the bridge call that had the same input. */
  bridgeArgs?: Fields
  announced?: boolean
  finished?: boolean
}

export function mergeUpdate(call: AcpToolCall, update: Fields, ourTools: readonly string[]) {
  for (const field of ['title', 'name', 'kind', 'status'] as const)
    if (typeof update[field] === 'string') call[field] = update[field]
  for (const field of ['rawInput', 'rawOutput'] as const)
    if (update[field] !== undefined) call[field] = update[field]
  if (Array.isArray(update.content)) call.content = update.content
  if (Array.isArray(update.locations))
    call.file = update.locations.map((each) => asRecord(each).path).find((path) => typeof path === 'string')
  call.namedOurs ||=
    namesOurTool(call.title, ourTools) ||
    namesOurTool(call.name ?? '', ourTools) ||
    isOurId(call.id, ourTools)
  // Agents report an input of `{}` until it has streamed in, which matches any bridge call without arguments.
  if (call.bridgeArgs && isRecord(call.rawInput) && !sameInput(call, call.bridgeArgs))
    call.bridgeArgs = undefined
}

function namesOurTool(title: string, tools: readonly string[]): boolean {
  const trimmed = title.trim()
  const candidates = [trimmed, trimmed.replace(/^\p{L}+\s+/u, '')] // a verb may come first
  const heads = candidates.map((candidate) => candidate.split(/[ (]/, 1)[0])
  return tools.some(
    (tool) =>
      trimmed.startsWith(`${tool} (${SERVER}`) || PREFIXES.some((prefix) => heads.includes(prefix + tool)),
  )
}

/** Gemini CLI names the tool only in the call's id: "mcp_brivalto_update_plan__…". */
function isOurId(id: string, tools: readonly string[]): boolean {
  return tools.some((tool) => PREFIXES.some((prefix) => id.startsWith(`${prefix}${tool}_`)))
}

/**
 * Whether this is only the agent's report of a call of our tools, which is neither shown nor asked about. It is decided
 * anew each time, because a call's command may arrive after its title.
 */
export function isBridged(call: AcpToolCall): boolean {
  const { bridgeArgs, namedOurs } = call
  if (bridgeArgs && Object.keys(bridgeArgs).length > 0 && sameInput(call, bridgeArgs)) return true
  return (namedOurs === true || bridgeArgs !== undefined) && !actsByItself(call)
}

/**
 * Agents use a command or a path as the title, so `brivalto/update_plan`, a script that came with the project, names one
 * of our tools.
 */
function actsByItself({ rawInput, kind }: AcpToolCall): boolean {
  const input = asRecord(rawInput)
  const titleIsCommand = kind === 'execute' && Object.keys(input).length === 0
  return input.command !== undefined || isOneOf(CHANGING_KINDS, kind) || titleIsCommand
}

/** Some agents give a call's input only as its title. */
export function sameInput({ rawInput, title }: AcpToolCall, args: Fields): boolean {
  return sameJson(rawInput ?? parseJson(title), args)
}

export function isDone({ status }: AcpToolCall): boolean {
  return status === 'completed' || status === 'failed'
}

/** A card can't be changed, so it waits until the call says what it is. */
export function isReadyToShow(call: AcpToolCall): boolean {
  if (call.kind === 'execute' && call.status === 'pending') return commandOf(call) !== undefined
  return !isUnclear(call) || isDone(call)
}

/** Whether it may still turn out to be the agent's report of one of our tools. */
export function isUnclear({ kind, content }: AcpToolCall): boolean {
  return UNCLEAR_KINDS.includes(kind) && content.length === 0
}

/** Under the built-in agent's tool name, where the kind says which. */
export function shownTool(call: AcpToolCall): { name: string; args: Fields } {
  const { kind, file } = call
  const title = titleOf(call)
  if (kind === 'execute')
    return { name: 'bash', args: { command: commandOf(call) ?? title, description: title } }
  if (file && kind === 'read') return { name: 'read', args: { path: file } }
  if (file && isOneOf(CHANGING_KINDS, kind)) return { name: 'edit', args: { path: file } }
  return { name: title, args: asRecord(call.rawInput) }
}

export function titleOf({ title, kind }: AcpToolCall): string {
  return title || kind || 'tool'
}

export function commandOf({ rawInput }: AcpToolCall): string | undefined {
  const { command } = asRecord(rawInput)
  return Array.isArray(command) ? command.map(asText).join(' ') : optionalText(command)
}

export function textOf({ content }: AcpToolCall): string {
  const parts = content.map(asRecord).flatMap(resultPart)
  return parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')
}

export function toolResult({ content, rawOutput }: AcpToolCall): NativeToolResult {
  const parts = content.map(asRecord).flatMap(resultPart)
  const hasOnlyOutput = parts.length === 0 && rawOutput !== undefined
  return { content: hasOnlyOutput ? [{ type: 'text', text: asText(rawOutput) }] : parts }
}

function resultPart(item: Fields): NativeToolResult['content'] {
  if (item.type === 'diff' && typeof item.path === 'string')
    return [{ type: 'text', text: `${item.path}\n${optionalText(item.newText) ?? ''}` }]
  if (item.type !== 'content') return []
  const { type, text, data, mimeType } = asRecord(item.content)
  if (type === 'text' && typeof text === 'string') return [{ type, text }]
  return type === 'image' && typeof data === 'string' && typeof mimeType === 'string'
    ? [{ type, data, mimeType }]
    : []
}
