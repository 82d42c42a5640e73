import { optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord, definedOnly } from '#shared/core/record.ts'
import { textStart } from '#shared/core/text-start.ts'
import type { NativeToolResult } from '../session/driver.ts'
import type { BridgeOutcome } from '../session/tool-bridge.ts'
import { textResult } from '../session/tool-mapping.ts'
import { bridgeToolName, commandText, type Params } from './protocol.ts'
import { DEFAULT_SUBAGENT_TITLE } from './tasks.ts'

const MAX_PROMPT = 2000
const MAX_AGENT_MESSAGE = 1000
const MAX_SEARCH_RESULTS = 4000
/** Codex reports a command once it has run for 150 ms, or has ended. On a busy computer it is a little later. */
export const LONGEST_UNREPORTED = 200

export type SubagentTitle = (threadId: unknown) => string | undefined

/** The tool call that shows an item, if it is shown as one. `label` names the subagent that runs it. */
export function itemCall(item: Params, titleOf: SubagentTitle, label?: string) {
  const call = (name: string, args: Params) => ({ name, args: definedOnly(args) })
  const agent = (threadId: unknown) => titleOf(threadId) ?? DEFAULT_SUBAGENT_TITLE
  switch (item.type) {
    case 'subAgentActivity':
      return item.kind === 'started' ? call('spawn_agent', { agent: agent(item.agentThreadId) }) : undefined
    case 'collabAgentToolCall': {
      const agents = asList(item.receiverThreadIds).map(agent)
      return call(collabToolName(optionalText(item.tool) || 'agent'), {
        agents: agents.length > 0 ? agents : undefined,
        prompt: textStart(optionalText(item.prompt) ?? '', MAX_PROMPT) || undefined,
      })
    }
    case 'imageGeneration':
      return call('generate_image', { source: 'codex', prompt: optionalText(item.revisedPrompt) })
    case 'commandExecution':
      return call('bash', { command: commandText(item.command), description: label })
    case 'fileChange': {
      const paths = asList(item.changes).map((change) => optionalText(asRecord(change).path))
      return call('edit', { path: paths[0], files: paths.length > 1 ? paths : undefined })
    }
    case 'dynamicToolCall':
      return call(bridgeToolName(optionalText(item.tool) ?? 'tool'), asRecord(item.arguments))
    case 'mcpToolCall':
      return call(
        `${optionalText(item.server) ?? 'mcp'}__${optionalText(item.tool) ?? 'tool'}`,
        asRecord(item.arguments),
      )
    case 'webSearch':
      return call('web_search', { query: optionalText(item.query) ?? '' })
    default:
      return undefined
  }
}

/** `undefined` for an item that is reported before it begins. */
export function earliestStart({ source, startedAtMs }: Params): number | undefined {
  if (source !== 'unifiedExecStartup') return undefined
  return (typeof startedAtMs === 'number' ? startedAtMs : Date.now()) - LONGEST_UNREPORTED
}

/** The result of a completed item's tool call. A generated image gets its result from the import instead. */
export function itemOutcome(item: Params, titleOf: SubagentTitle): BridgeOutcome | undefined {
  const outcome = (value: unknown, isError = false) => ({ result: textResult(value), isError })
  const isFailed = item.status === 'failed'
  const isUndone = isFailed || item.status === 'declined'
  switch (item.type) {
    case 'subAgentActivity': {
      if (item.kind !== 'started') return undefined
      const title = titleOf(item.agentThreadId) ?? 'a Codex subagent'
      return outcome(`Started ${title}. Its work shows in Codex tasks.`)
    }
    case 'collabAgentToolCall': {
      const states = Object.entries(asRecord(item.agentsStates))
      return outcome(
        states.map(([id, state]) => stateLine(titleOf(id) ?? id, asRecord(state))).join('\n'),
        isFailed,
      )
    }
    case 'commandExecution': {
      const { exitCode } = item
      const result = textResult(optionalText(item.aggregatedOutput) ?? '')
      if (typeof exitCode !== 'number') return { result, isError: isUndone }
      return { result: { ...result, details: { exitCode } }, isError: isUndone || exitCode !== 0 }
    }
    case 'fileChange':
      return outcome(asList(item.changes).map(changeLine).join('\n'), isUndone)
    case 'dynamicToolCall':
      return { result: dynamicResult(item.contentItems), isError: item.success === false }
    case 'mcpToolCall':
      if (item.error) return outcome(asRecord(item.error).message ?? item.error, true)
      return outcome(asRecord(item.result).content, isFailed)
    case 'webSearch':
      return outcome(
        Array.isArray(item.results) ? textStart(JSON.stringify(item.results), MAX_SEARCH_RESULTS) : '',
      )
    default:
      return undefined
  }
}

function collabToolName(tool: string): string {
  return tool === 'wait' ? 'wait_agent' : tool.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
}

function stateLine(title: string, { status, message }: Params): string {
  const said = textStart(optionalText(message) ?? '', MAX_AGENT_MESSAGE)
  return `${title} ${optionalText(status) ?? 'unknown'}${said && `: ${said}`}`
}

function changeLine(change: unknown): string {
  const { kind, path } = asRecord(change)
  const { type } = asRecord(kind)
  return `${type === 'add' ? 'Added' : type === 'delete' ? 'Deleted' : 'Updated'} ${optionalText(path) ?? ''}`
}

function dynamicResult(contentItems: unknown): NativeToolResult {
  const content = asList(contentItems)
    .map(asRecord)
    .flatMap(({ type, text }) =>
      type === 'inputText' && typeof text === 'string' ? { type: 'text' as const, text } : [],
    )
  return { content }
}
