/*
 * Turns a tool call's name, arguments and result into the bounded items that a conversation shows.
 * A caller first passes raw arguments through toolArguments and hands the outcome to
 * toolThreadItem, which picks the plain or the MCP form; toolOutput, toolPlan and proposedPlanItem
 * read further data separately. Incoming values are untyped, so each reader checks shapes itself
 * and leaves out what doesn't fit.
 */
import { inspect } from 'node:util'
import { mcpToolInput, parseMcpToolIdentity } from '#shared/agent/mcp.ts'
import {
  WEB_SEARCH_PROVIDERS,
  type AgentPlan,
  type DynamicToolCallItem,
  type McpToolCallItem,
  type ProposedPlanItem,
  type ToolArtifact,
  type ToolCallStatus,
  type ToolOutput,
  type WebSearchSource,
} from '#shared/agent/turns.ts'
import { fileChangeMetadata } from '../../history/file-line-changes.ts'
import { compactRecord, record, stringify } from './json-values.ts'
import { imageContent, textContent } from './message-content.ts'
import { boundToolOutput, MAX_TOOL_OUTPUT } from './tool-output.ts'

export const UPDATE_PLAN_TOOL = 'update_plan'
export const QUESTIONNAIRE_TOOL = 'questionnaire'
/** A plan that an outside coding agent proposes. */
export const PROPOSED_PLAN_TOOL = 'proposed_plan'

const MAX_GENERIC_TOOL_ARGUMENTS = 2000
const MAX_MCP_ARGUMENTS = 1000
const MAX_MCP_FIELD = 300

/** What is shown of the arguments of the agent's own tools: never the content of a file. */
const SHOWN_ARGUMENTS: Record<string, readonly string[]> = {
  bash: ['command', 'timeout'],
  read: ['path', 'offset', 'limit'],
  write: ['path', 'file_path'],
  edit: ['path', 'file_path'],
}
/**
 * The identity of an MCP call is parsed from arguments that were already reduced to these fields,
 * so dropping a field the parser needs would change which server or tool is shown.
 */
const MCP_FIELDS = ['server', 'tool', 'connect', 'describe', 'instructions', 'search', 'action']

/** The item of a call. `args` are those that `toolArguments` gave, or absent while they stream. */
export function toolThreadItem(call: {
  turnId: string
  id: string
  toolCallId: string
  toolName: string
  args?: unknown
  status: ToolCallStatus
}): DynamicToolCallItem | McpToolCallItem {
  const { id, turnId, toolCallId, toolName, args, status } = call
  // While arguments stream there may be no identity yet; the item can then change from
  // dynamicToolCall to mcpToolCall under the same id.
  const identity = parseMcpToolIdentity(toolName, args)
  if (!identity) {
    const item: DynamicToolCallItem = {
      id,
      turnId,
      type: 'dynamicToolCall',
      toolCallId,
      tool: toolName,
      status,
    }
    // Leaving the key out keeps "not known yet" distinct from arguments that are known.
    return args === undefined ? item : { ...item, arguments: args }
  }
  const input = mcpToolInput(args)
  return {
    id,
    turnId,
    type: 'mcpToolCall',
    toolCallId,
    ...identity,
    status,
    ...(input !== undefined && { arguments: input }),
  }
}

/** The arguments that an item shows, bounded. */
export function toolArguments(toolName: string, args: unknown): unknown {
  const values = record(args)
  // Arrays and plain values have no named fields to select, so they are only bounded.
  if (!values) return boundedValue(args)
  if (toolName === 'mcp') return mcpToolArguments(values)
  // The own-property test keeps a tool called "constructor" from picking up an inherited member
  // instead of a field list.
  const shown = Object.hasOwn(SHOWN_ARGUMENTS, toolName) ? SHOWN_ARGUMENTS[toolName] : undefined
  return boundedValue(shown ? compactRecord(values, shown) : values)
}

/** The file that a call's arguments name, in any agent's spelling. */
export function filePath(args: unknown): string | undefined {
  const values = record(args)
  // Only null or undefined moves on to the next spelling: an empty `path` wins over a filled
  // `file_path` and yields undefined.
  const path = values?.path ?? values?.file_path ?? values?.filePath
  return typeof path === 'string' && path !== '' ? path : undefined
}

function mcpToolArguments(values: Record<string, unknown>): Record<string, unknown> {
  // Each field is cut on its own. Bounding the whole record could turn it into a string, from
  // which server and tool could no longer be read.
  const fields = MCP_FIELDS.flatMap((name) => {
    const value = values[name]
    return typeof value === 'string' ? [[name, value.slice(0, MAX_MCP_FIELD)]] : []
  })
  const args = boundedValue(values.args, MAX_MCP_ARGUMENTS)
  return { ...Object.fromEntries(fields), ...(args !== undefined && { args }) }
}

/** A plain copy, or the beginning of its JSON text when that is long. */
export function boundedValue(value: unknown, maxLength = MAX_GENERIC_TOOL_ARGUMENTS): unknown {
  // Undefined has no JSON form and would otherwise be shown as the word "undefined" by `inspect`
  // below.
  if (value === undefined) return undefined
  const json = toJson(value)
  // Reached for circular values and bigints, and also for functions and symbols, for which
  // JSON.stringify returns undefined without throwing.
  if (json === undefined) return inspect(value).slice(0, maxLength)
  // The round trip detaches the copy from the original and reduces it to JSON: a Date becomes a
  // string and undefined properties disappear.
  if (json.length <= maxLength) return JSON.parse(json)
  // The limit applies to the JSON text alone; the notice comes on top of it.
  return `${json.slice(0, maxLength)}\n... arguments truncated ...`
}

function toJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value)
  } catch {
    return undefined // circular, or with a bigint
  }
}

/** What an item shows of a tool's result: an object with `content` and `details`, or any other value. */
export function toolOutput(result: unknown, includeFullOutput = false): ToolOutput {
  const values = record(result)
  const details = record(values?.details)
  const images = imageContent(values?.content)
  const { exitCode } = details ?? {}
  const artifact = toolArtifact(result)
  const webSearch = toolWebSearch(result)
  // Each part is added only when present, so a missing exit code or artifact leaves no key behind.
  const extra: ToolOutput = {
    ...fileChangeMetadata(details),
    ...(typeof exitCode === 'number' && Number.isInteger(exitCode) && { exitCode }),
    ...(artifact && { artifact }),
    ...(images.length > 0 && { images }),
    ...(webSearch && { webSearch }),
  }
  // A result with `content` is judged by that alone, so empty content means no output. Only a
  // result without the key is written out whole.
  const text = values && 'content' in values ? textContent(values.content) : stringify(result)
  if (!text) return extra
  // The full text skips the limit and is never flagged as truncated.
  if (includeFullOutput || text.length <= MAX_TOOL_OUTPUT) return { ...extra, output: text }
  // Output that a conversation view already truncated is unchanged by truncating again, but must stay flagged.
  return { ...extra, output: boundToolOutput(text), truncated: true }
}

const ARTIFACT_MEDIA_TYPES: Record<ToolArtifact['type'], readonly unknown[]> = {
  image: ['image/png', 'image/jpeg', 'image/webp'],
  model: ['model/gltf-binary'],
  video: ['video/mp4', 'video/webm'],
}

function toolArtifact(result: unknown): ToolArtifact | undefined {
  const { type, path, mediaType } = record(resultDetails(result)?.artifact) ?? {}
  if (typeof path !== 'string' || !path) return undefined
  if (type !== 'image' && type !== 'model' && type !== 'video') return undefined
  // Type and media type must agree: "video/mp4" declared as an image is refused.
  return ARTIFACT_MEDIA_TYPES[type].includes(mediaType)
    ? ({ type, path, mediaType } as ToolArtifact)
    : undefined
}

function toolWebSearch(result: unknown): WebSearchSource | undefined {
  const source = record(resultDetails(result)?.webSearch)
  const provider = searchProvider(source?.provider)
  if (!provider || typeof source?.providerName !== 'string') return undefined
  // An unknown fallback provider is merely omitted, whereas an unknown main provider discards the
  // source.
  const fallbackFrom = searchProvider(source.fallbackFrom)
  return { provider, providerName: source.providerName, ...(fallbackFrom && { fallbackFrom }) }
}

function searchProvider(value: unknown) {
  return WEB_SEARCH_PROVIDERS.find((known) => known === value)
}

/** The plan of an `update_plan` result, or `undefined` if any step is malformed. */
export function toolPlan(result: unknown): AgentPlan | undefined {
  const plan = record(resultDetails(result)?.plan)
  if (!Array.isArray(plan?.steps)) return undefined
  // `planStep` gives an empty list for a malformed step, so a shorter result reveals one. An empty
  // plan passes, with zero steps on both sides.
  const steps = plan.steps.flatMap(planStep)
  if (steps.length !== plan.steps.length) return undefined
  const { explanation } = plan
  return { ...(typeof explanation === 'string' && explanation && { explanation }), steps }
}

function planStep(value: unknown): AgentPlan['steps'] {
  const { step, status } = record(value) ?? {}
  if (typeof step !== 'string' || !step.trim()) return []
  if (status !== 'pending' && status !== 'in_progress' && status !== 'completed') return []
  // The step's text is kept as written; trimming served only to detect a blank one.
  return [{ step, status }]
}

export function proposedPlanItem(
  turnId: string,
  callId: string,
  args: unknown,
): ProposedPlanItem | undefined {
  const plan = record(args)?.plan
  if (typeof plan !== 'string' || !plan.trim()) return undefined
  return { id: `${turnId}:proposed-plan:${callId}`, turnId, type: 'proposedPlan', markdown: plan.trim() }
}

function resultDetails(result: unknown) {
  return record(record(result)?.details)
}
