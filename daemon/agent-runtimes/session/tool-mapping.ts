import { asRecord, definedOnly } from '#shared/core/record.ts'
import type { NativeToolResult } from './driver.ts'
import type { BridgeOutcome } from './tool-bridge.ts'

type Arguments = Record<string, unknown>

/** An agent's own file or shell tool as the built-in agent's, so that both get the same card. */
export function piToolCall(name: string, args: Arguments): { name: string; args: Arguments } {
  const path = [args.file_path, args.filePath, args.path].find(nonEmptyText)
  const shown = (as: string, kept: Arguments) => ({ name: as, args: definedOnly(kept) })
  switch (name.toLowerCase()) {
    case 'bash':
    case 'shell':
      return shown('bash', {
        command: nonEmptyText(args.command) ?? '',
        timeout: args.timeout,
        description: nonEmptyText(args.description),
      })
    case 'read':
      return shown('read', { path, offset: args.offset, limit: args.limit })
    case 'write':
      return shown('write', { path })
    case 'edit':
    case 'multiedit':
    case 'apply_patch':
    case 'patch':
      return shown('edit', { path })
    case 'glob':
    case 'find':
      return shown('find', { pattern: nonEmptyText(args.pattern), path })
    case 'grep':
      return shown('grep', { pattern: nonEmptyText(args.pattern), path })
    case 'ls':
    case 'list':
      return shown('ls', { path })
    default:
      return { name, args }
  }
}

/**
 * What the agents call those of their other tools that change no files. Some search, or wait for the person, for minutes,
 * and what somebody else saves meanwhile isn't the agent's.
 */
const READING_TOOLS: ReadonlySet<string> = new Set([
  'askuserquestion',
  'codesearch',
  'question',
  'todoread',
  'todowrite',
  'webfetch',
  'websearch',
])

export function isReadingTool(name: string): boolean {
  return READING_TOOLS.has(name.toLowerCase())
}

/** Whatever an agent returned for a tool, as a tool result. */
export function textResult(value: unknown): NativeToolResult {
  if (value === undefined || value === null) return { content: [] }
  if (Array.isArray(value)) return { content: value.flatMap(resultBlock) }
  return { content: [{ type: 'text', text: typeof value === 'string' ? value : JSON.stringify(value) }] }
}

function resultBlock(element: unknown): NativeToolResult['content'] {
  const block = asRecord(element)
  if (block.type === 'text' && typeof block.text === 'string') return [{ type: 'text', text: block.text }]
  if (block.type !== 'image') return []
  const source = asRecord(block.source)
  const data = nonEmptyText(block.data) ?? nonEmptyText(source.data)
  const mimeType = nonEmptyText(block.mimeType) ?? nonEmptyText(source.media_type)
  return data && mimeType ? [{ type: 'image', data, mimeType }] : []
}

function nonEmptyText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

const MAX_BRIDGE_RESULTS = 200

/** Keeps a bridged call's full outcome until the agent reports that call: its MCP client never sees `details`. */
export class BridgeResults {
  readonly #outcomes = new Map<string, BridgeOutcome>()

  record(callId: string, outcome: BridgeOutcome) {
    this.#outcomes.set(callId, outcome)
    if (this.#outcomes.size > MAX_BRIDGE_RESULTS) this.#outcomes.delete(this.#outcomes.keys().next().value!)
  }

  take(callId: string): BridgeOutcome | undefined {
    const outcome = this.#outcomes.get(callId)
    this.#outcomes.delete(callId)
    return outcome
  }
}
