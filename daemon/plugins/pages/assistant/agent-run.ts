/*
 * Runs one message of a plugin's assistant through a coding agent and keeps what happened as
 * steps. The agent resumes its earlier session when that still fits the thread, and otherwise gets
 * the recent conversation as part of the prompt. Its callbacks feed a progress object, which sends
 * text events to the page, counts tool calls and aborts the turn past the step limit. That object
 * must be finished before the result is built, because the last text is told only then.
 */
import { createHash } from 'node:crypto'
import { textStart } from '#shared/core/text-start.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import type { CodingAgentModel } from '#shared/models/provider-views.ts'
import {
  PLUGIN_ASSISTANT_LIMITS,
  type PluginAssistantEntry,
  type PluginAssistantResult,
} from '#shared/plugins/pages/plugin-assistant.ts'
import type { PluginModels } from '../../../text/plugin-models.ts'
import type { SealedAnswer } from '../../../text/text-models/coding-agents.ts'
import { textResult, type ToolDefinition } from '../../../tools/tool-definition.ts'
import {
  callAssistantTool,
  imageCount,
  newStep,
  NO_ANSWER,
  type AssistantRun,
  type AssistantTool,
  type RunRecord,
} from './run.ts'
import type { Thread } from './threads.ts'

/** How many of the latest entries a new session is told, and how much of each. */
const TOLD_ENTRIES = 20
const TOLD_CHARS = 2000
const PAST_STEPS = 'The assistant reached the most steps a run takes.'

interface Turn {
  models: PluginModels
  model: CodingAgentModel
  thread: Thread
  record: RunRecord
}

/** One sealed turn of a coding agent with the plugin's tools, in which each tool call is a step. */
export async function runAgentTurn(run: AssistantRun, turn: Turn): Promise<PluginAssistantResult> {
  const { plugin, request, signal } = run
  const { models, model, thread, record } = turn
  const instructions = request.system ?? ''
  const session = { runtime: model.provider, model: model.id, setup: setupHash(instructions, run.tools) }
  const progress = new TurnProgress(run, record)

  // A resumed session already knows the conversation, so it gets only the new message. A fresh one
  // gets the kept entries too.
  const act = (resume: string | undefined) => {
    const sealed = {
      instructions,
      prompt: resume ? request.text : agentPrompt(thread.entries, request.text),
      images: request.images?.map(({ data, type }) => ({ type: 'image' as const, data, mimeType: type })),
      tools: run.tools.map((tool) => progress.offer(tool)),
      resume,
      keepSession: true,
      onToolCall: () => progress.countCall(),
      onText: (text: string) => progress.hear(text),
    }
    const timeLimit = PLUGIN_ASSISTANT_LIMITS.agentTurnMs
    // Two signals go in, the caller's and the step limit's, so that it can be told afterwards
    // which of them ended the turn.
    return models.act(plugin, { model, turn: sealed, timeLimit }, signal, progress.pastSteps)
  }

  let answer: SealedAnswer | undefined
  try {
    const resume = continuedSession(thread, session)
    answer = await act(resume).catch((error: unknown) => {
      // The agent may have lost the session. Starting again is safe only while nothing has happened.
      if (resume === undefined || signal.aborted || progress.hasBegun) throw error
      // The same progress object serves again, as it is still empty at this point.
      return act(undefined)
    })
    if (answer.nativeSession) record.session = { ...session, id: answer.nativeSession }
  } catch (error) {
    // Running out of steps is a normal end, so its error stops here and the text told so far
    // becomes the result. An abort by the caller wins if both have happened.
    if (!progress.pastSteps.aborted || signal.aborted) throw error
  } finally {
    // Also runs when the turn fails, so the steps taken until then are still recorded.
    await progress.finish(answer?.text)
  }

  const { input = 0, output = 0 } = answer?.usage ?? {}
  const result = { text: progress.told, model: modelRef(model), usage: { input, output } }
  // Each tool call is a step and the closing answer is one more: three calls make four steps.
  return progress.pastSteps.aborted
    ? { ...result, steps: PLUGIN_ASSISTANT_LIMITS.steps, stopped: 'steps' }
    : { ...result, steps: progress.calls + 1 }
}

/** Turns the agent's growing text and its tool calls into the page's events and the steps that are kept. */
class TurnProgress {
  /** Also those that were refused for their arguments. */
  calls = 0
  /** The last text block that the page was told. */
  told = ''
  #heard = ''
  #step = newStep('')
  #limit = new AbortController()
  #toolRuns: Promise<unknown>[] = []
  #run: AssistantRun
  #record: RunRecord

  constructor(run: AssistantRun, record: RunRecord) {
    this.#run = run
    this.#record = record
  }

  get pastSteps(): AbortSignal {
    return this.#limit.signal
  }

  get hasBegun(): boolean {
    return this.calls > 0 || this.#toolRuns.length > 0 || this.#heard !== ''
  }

  countCall() {
    // The call that reaches the limit still goes through. Only the one after it aborts.
    if (++this.calls > PLUGIN_ASSISTANT_LIMITS.steps) this.#limit.abort()
  }

  hear(text: string) {
    // Replaces what was heard before, so `text` has to be the whole block so far and not just the
    // new part.
    this.#heard = text
  }

  offer({ name, description, parameters, prepareArguments }: AssistantTool): ToolDefinition {
    const execute: ToolDefinition['execute'] = async (id, input, signal = this.#run.signal) => {
      if (this.pastSteps.aborted) throw new Error(PAST_STEPS)
      // Told first, so that the page gets the text before the tool runs, and the tool's use lands
      // in the step which that text opens.
      this.#tellText()
      const running = callAssistantTool(this.#run, { id, name, input }, signal).then((use) => {
        this.#step.tools = [...(this.#step.tools ?? []), use]
        return use
      })
      // Kept before it is awaited, so `finish` can wait for a tool whose turn has already ended.
      this.#toolRuns.push(running)
      const { result, error } = await running
      // A failed tool comes back as a value and is recorded like any other. Throwing here is what
      // reports the failure to the agent.
      if (error) throw new Error(result)
      return textResult(result)
    }
    return { name, label: name, description, parameters, prepareArguments, execute }
  }

  /** A turn can end before one of its tools does. */
  async finish(answerText: string | undefined) {
    // Waiting comes first: a tool adds its use to the open step when it ends, and that step is
    // stored below.
    await Promise.all(this.#toolRuns)
    if (answerText) this.hear(answerText)
    this.#tellText()
    if (this.#step.text || this.#step.tools) this.#record.steps.push(this.#step)
  }

  /** A block is told once it is complete: before the next tool call, or at the end. */
  #tellText() {
    const text = this.#heard
    // A second tool call after the same block stops here, so both calls share one step and the
    // text is sent once.
    if (!text || text === this.told) return
    this.told = text
    this.#run.onEvent({ type: 'text', text })
    // The empty step from the start has no tools unless a call came before any text, so normally
    // it is replaced without being kept.
    if (this.#step.tools) this.#record.steps.push(this.#step)
    this.#step = newStep(text)
  }
}

/**
 * The order of the tools counts: the same tools in another order give another hash, and so a new
 * session.
 */
function setupHash(instructions: string, tools: AssistantTool[]) {
  const offered = tools.map(({ name, description, parameters }) => [name, description, parameters])
  return createHash('sha256')
    .update(JSON.stringify([instructions, offered]))
    .digest('hex')
}

function continuedSession(
  { session, entries }: Thread,
  now: { runtime: string; model: string; setup: string },
) {
  const isSame =
    session?.runtime === now.runtime && session.model === now.model && session.setup === now.setup
  // A session that saw 4 entries can't continue a thread that now has 6, since it would miss what
  // was said in between.
  return isSame && session.entries === entries.length ? session.id : undefined
}

function agentPrompt(kept: PluginAssistantEntry[], text: string) {
  if (kept.length === 0) return text
  // With 25 kept entries the first 5 are left out.
  const told = kept.slice(-TOLD_ENTRIES).map(toldEntry)
  return ['The conversation in this panel so far:', ...told, 'Answer this message:', text].join('\n\n')
}

function toldEntry(entry: PluginAssistantEntry) {
  if (entry.role === 'user')
    return `User: ${shortened(entry.text)}${entry.images ? ` [${imageCount(entry.images)}, not kept]` : ''}`
  const uses = (entry.tools ?? []).map(
    ({ name, error, result }) => `  - used ${name}${error ? ' (failed)' : ''}: ${shortened(result)}`,
  )
  return [`Assistant: ${shortened(entry.text) || NO_ANSWER}`, ...uses].join('\n')
}

function shortened(text: string) {
  // A text of exactly 2000 characters stays whole. The ellipsis marks one that was cut.
  return text.length > TOLD_CHARS ? `${textStart(text, TOLD_CHARS)}…` : text
}
