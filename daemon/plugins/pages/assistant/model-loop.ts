/*
 * Answers one message with a plain model by asking it repeatedly, running the tools it calls and
 * sending their results back. The kept conversation is first rebuilt as model messages, and each
 * new answer and result is added to that same list. Every finished answer also goes into the
 * caller's record as a step, which the caller writes to the thread even when the run throws. The
 * run ends with an answer that calls no tools, at the limit on steps, or by throwing on a model
 * failure or a stop.
 */
import type {
  Api,
  AssistantMessage,
  Message,
  Model,
  ToolCall,
  ToolResultMessage,
} from '@earendil-works/pi-ai'
import { asRecord } from '#shared/core/record.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import {
  PLUGIN_ASSISTANT_LIMITS,
  type PluginAssistantEntry,
  type PluginAssistantResult,
  type PluginAssistantToolUse,
} from '#shared/plugins/pages/plugin-assistant.ts'
import { MODEL_FAILED, PluginModelError, type PluginModels } from '../../../text/plugin-models.ts'
import { responseText } from '../../../text/text-models/model-messages.ts'
import {
  callAssistantTool,
  imageCount,
  newStep,
  NO_ANSWER,
  PluginAssistantError,
  type AssistantRun,
  type RunRecord,
} from './run.ts'

interface Loop {
  models: PluginModels
  model: Model<Api>
  kept: PluginAssistantEntry[]
  /**
   * Filled in place, so that the caller still has the finished steps when the loop throws.
   */
  record: RunRecord
}

/** Asks the model and runs the tools that it calls, until it has answered or the steps are used up. */
export async function runModelLoop(run: AssistantRun, loop: Loop): Promise<PluginAssistantResult> {
  const { plugin, request, signal, onEvent } = run
  const { models, model, kept, record } = loop
  const runtime = await models.runtime()
  const tools = run.tools.map(({ name, description, parameters }) => ({ name, description, parameters }))
  const setup = {
    ...(request.system && { systemPrompt: request.system }),
    ...(tools.length > 0 && { tools }),
  }
  const messages = [
    ...kept.flatMap((entry) => keptMessages(loop, entry)),
    models.message(model, { role: 'user', text: request.text, images: request.images }),
  ]
  // The text is that of the latest answer that said something, not all of them joined.
  const result = { text: '', model: modelRef(model), usage: { input: 0, output: 0 }, steps: 0 }

  while (result.steps < PLUGIN_ASSISTANT_LIMITS.steps) {
    // The list is copied, as it goes on growing after the context was handed over.
    const context = { ...setup, messages: [...messages] }
    const answer = await models.ask(plugin, { runtime, model, context, maxTokens: request.maxTokens }, signal)
    result.steps++
    result.usage.input += answer.usage.input
    result.usage.output += answer.usage.output
    // Thrown before the answer becomes a step, so a failure on the first answer leaves the record
    // empty and the conversation untouched.
    if (answer.stopReason === 'error')
      throw new PluginModelError(answer.errorMessage?.trim() || MODEL_FAILED, 502)

    const step = newStep(responseText(answer))
    if (step.text) {
      result.text = step.text
      onEvent({ type: 'text', text: step.text })
    }
    // Recorded before its tools run. The same object gains each use below, so a stop halfway keeps
    // the calls that were made.
    record.steps.push(step)
    messages.push(answer)

    // An answer that ended for another reason, such as its length, has its calls ignored and ends
    // the run.
    const calls =
      answer.stopReason === 'toolUse' ? answer.content.filter((block) => block.type === 'toolCall') : []
    if (calls.length === 0) return answer.stopReason === 'length' ? { ...result, stopped: 'length' } : result
    for (const { id, name, arguments: input } of calls) {
      // A stopped tool gives a result instead of throwing, so the stop has to be noticed here,
      // before the next call starts.
      throwIfCancelled(signal)
      const use = await callAssistantTool(run, { id, name, input }, signal)
      step.tools = [...(step.tools ?? []), use]
      messages.push(resultMessage(use, Date.now()))
    }
    // Covers a stop during the last call, which would otherwise lead to one more question to the
    // model.
    throwIfCancelled(signal)
  }
  // Reached when the last allowed answer still called tools. They have run, but the model isn't
  // asked about their results.
  return { ...result, stopped: 'steps' }
}

function throwIfCancelled(signal: AbortSignal) {
  if (signal.aborted) throw new PluginAssistantError('Cancelled', 409)
}

/**
 * Turns one kept entry into the messages it stood for: a single one, or an assistant message with
 * calls followed by a result for each.
 */
function keptMessages({ models, model }: Loop, entry: PluginAssistantEntry): Message[] {
  const { text } = entry
  if (entry.role === 'user') {
    const note = entry.images ? `\n\n[${imageCount(entry.images)} sent here, not kept]` : ''
    return [models.message(model, { role: 'user', text: text + note })]
  }
  const { tools = [] } = entry
  const said = models.message(model, { role: 'assistant', text: text || NO_ANSWER }) as AssistantMessage
  const timestamp = Date.parse(entry.at)
  if (tools.length === 0) return [{ ...said, timestamp }]

  const calls = tools.map(
    ({ id, name, input }) => ({ type: 'toolCall', id, name, arguments: asRecord(input) }) as ToolCall,
  )
  // With no text, the content holds just the placeholder, which is left out because the calls
  // already fill the message.
  return [
    { ...said, content: [...(text ? said.content : []), ...calls], stopReason: 'toolUse', timestamp },
    ...tools.map((use) => resultMessage(use, timestamp)),
  ]
}

function resultMessage(
  { id, name, result, error }: PluginAssistantToolUse,
  timestamp: number,
): ToolResultMessage {
  const content = [{ type: 'text' as const, text: result }]
  return { role: 'toolResult', toolCallId: id, toolName: name, content, isError: error ?? false, timestamp }
}
