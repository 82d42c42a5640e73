import { errorMessage } from '#shared/core/error-message.ts'
import { textStart } from '#shared/core/text-start.ts'
import {
  PLUGIN_ASSISTANT_LIMITS,
  type PluginAssistantRequest,
  type PluginAssistantStep,
  type PluginAssistantToolUse,
} from '#shared/plugins/pages/plugin-assistant.ts'
import type { PluginAssistantEvent } from '#shared/plugins/pages/protocol.ts'
import type { ToolDefinition } from '../../../tools/tool-definition.ts'

// What the two kinds of run have in common.

/** Stands for a kept step that said nothing, so that messages keep taking turns. */
export const NO_ANSWER = '(No answer.)'
const STOPPED_TOOL = 'Stopped by the person before it finished.'

export class PluginAssistantError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode: number) {
    super(message)
    this.statusCode = statusCode
  }
}

export interface AssistantTool extends Pick<
  ToolDefinition,
  'name' | 'description' | 'parameters' | 'prepareArguments'
> {
  run(input: unknown, signal: AbortSignal): Promise<string>
}

export interface AssistantRun {
  projectId: string
  workspacePath: string
  plugin: string
  panel: string
  request: PluginAssistantRequest
  tools: AssistantTool[]
  onEvent: (event: PluginAssistantEvent) => void
  signal: AbortSignal
}

/** What a run has done so far. It is kept however the run ends. */
export interface RunRecord {
  steps: PluginAssistantStep[]
  session?: { runtime: string; model: string; id: string; setup: string }
}

export function newStep(text: string): PluginAssistantStep {
  return { role: 'assistant', text, at: new Date().toISOString() }
}

/** Runs one tool call and tells the page. A failure becomes the call's result, for the model to read. */
export async function callAssistantTool(
  { tools, onEvent }: AssistantRun,
  call: { id: string; name: string; input: unknown },
  signal: AbortSignal,
): Promise<PluginAssistantToolUse> {
  const { id, name, input } = call
  onEvent({ type: 'tool', ...call })
  const outcome = await answerOf(tools, name, input, signal).then(
    (answer) => ({ result: cut(answer) }),
    (error: unknown) => ({
      result: signal.aborted ? STOPPED_TOOL : cut(errorMessage(error)),
      error: true as const,
    }),
  )
  onEvent({ type: 'tool.result', id, name, ...outcome })
  return { ...call, ...outcome }
}

export function imageCount(count: number): string {
  return count === 1 ? '1 image' : `${count} images`
}

async function answerOf(tools: AssistantTool[], name: string, input: unknown, signal: AbortSignal) {
  const tool = tools.find((each) => each.name === name)
  if (tool) return tool.run(input, signal)
  const names = tools.map((each) => each.name).join(', ') || 'none'
  throw new Error(`There is no tool named ${name}. The tools: ${names}`)
}

function cut(text: string) {
  const { resultChars } = PLUGIN_ASSISTANT_LIMITS
  if (text.length <= resultChars) return text
  return `${textStart(text, resultChars)}\n… (cut at ${resultChars.toLocaleString('en-US')} characters)`
}
