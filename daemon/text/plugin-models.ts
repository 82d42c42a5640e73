import type { Api, AssistantMessage, Context, Message, Model } from '@earendil-works/pi-ai'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { CodingAgentModel } from '#shared/models/provider-views.ts'
import { clampReasoningLevel, supportedReasoningLevels } from '#shared/models/reasoning.ts'
import {
  PLUGIN_MODEL_LIMITS,
  type PluginModelAnswer,
  type PluginModelMessage,
  type PluginModelRequest,
  type PluginModelSummary,
} from '#shared/plugins/plugin-models.ts'
import { PluginLimits } from '../core/plugin-limits.ts'
import type { SealedAnswer, SealedTurn } from './text-models/coding-agents.ts'
import type { TextAnswer, TextModel, TextModels } from './text-models/index.ts'
import { modelOptions, piMessage, type TextMessage } from './text-models/model-messages.ts'

/** Extra tokens, on top of the plugin's limit, for a model whose reasoning can't be turned off. */
const THINKING_TOKENS = 4096
export const MODEL_FAILED = "The model couldn't answer. Try again or pick another model."
const JSON_ONLY = 'Answer with JSON only, without code fences or commentary.'
const REFUSALS = {
  concurrent: `A plugin asks at most ${PLUGIN_MODEL_LIMITS.concurrent} things of a model at once. Wait for one to finish.`,
  perMinute: `A plugin asks a model at most ${PLUGIN_MODEL_LIMITS.perMinute} times a minute. Wait a moment.`,
}

export class PluginModelError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode: number, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}

interface Options {
  models: TextModels
  /** Adds a line to a plugin's log. */
  log: (pluginId: string, text: string) => void
  now?: () => number
}

/** What is logged of a finished request. */
interface Spent {
  stopReason: string
  usage?: { input: number; output: number }
}

/** Lets plugins call the person's language models, with a concurrency limit, and logs each call. */
export class PluginModels {
  readonly #models: TextModels
  readonly #log: Options['log']
  readonly #limits: PluginLimits

  constructor({ models, log, now }: Options) {
    const { concurrent, perMinute } = PLUGIN_MODEL_LIMITS
    this.#models = models
    this.#log = log
    this.#limits = new PluginLimits({ concurrent, perMinute, ...(now && { now }) })
  }

  async list(workspacePath?: string): Promise<PluginModelSummary[]> {
    const models = await this.#models.list()
    const standard = await this.#models.default(models, workspacePath)
    return models.map((model) => ({
      ...model.ref,
      name: model.name,
      images: model.images,
      ...(model === standard && { default: true }),
    }))
  }

  async choose(workspacePath?: string, wanted?: ModelRef): Promise<TextModel> {
    const model = await this.#models.choose(wanted, workspacePath)
    if (model) return model
    throw new PluginModelError(
      wanted
        ? "That model isn't one the person set up. Pick one from models.list."
        : 'No language model is set up. Ask the person to connect a provider in Settings → Providers, or turn on a coding agent in Settings → Agents.',
      409,
    )
  }

  async complete(
    pluginId: string,
    workspacePath: string | undefined,
    request: PluginModelRequest,
    cancel?: AbortSignal,
  ): Promise<PluginModelAnswer> {
    const model = await this.choose(workspacePath, request.model)
    if (request.messages.some(({ images = [] }) => images.length > 0)) assertReadsImages(model)
    const answer = await this.#counted(pluginId, model.ref, { cancel }, async (signal) =>
      finished(
        await this.#models.answer(model, {
          system: [request.system, request.json && JSON_ONLY].filter(Boolean).join('\n\n'),
          messages: request.messages.map(textMessage),
          maxTokens: request.maxTokens ?? PLUGIN_MODEL_LIMITS.defaultMaxTokens,
          thinkingTokens: THINKING_TOKENS,
          signal,
        }),
      ),
    )
    const { text, usage, stopReason } = answer
    if (stopReason !== 'stop' && stopReason !== 'length')
      throw new PluginModelError(answer.errorMessage ?? MODEL_FAILED, 502)
    const result = { text, model: model.ref, usage, stopReason }
    return request.json ? { ...result, json: parseJson(answer) } : result
  }

  /** For the assistant of a plugin's panel, which runs the model in a loop of its own. */
  runtime(): Promise<ModelRuntime> {
    return this.#models.runtime()
  }

  message(model: Model<Api>, message: PluginModelMessage): Message {
    return piMessage(model, textMessage(message))
  }

  /** One step of the assistant's loop. The caller reads from the message how it ended. */
  async ask(
    pluginId: string,
    request: { runtime: ModelRuntime; model: Model<Api>; context: Context; maxTokens?: number },
    cancel: AbortSignal,
  ): Promise<AssistantMessage> {
    const { runtime, model, context, maxTokens = PLUGIN_MODEL_LIMITS.defaultMaxTokens } = request
    const level = clampReasoningLevel('off', supportedReasoningLevels(model))
    const room = level === 'off' ? maxTokens : maxTokens + THINKING_TOKENS
    return this.#counted(pluginId, model, { cancel }, async (signal) =>
      finished(
        await runtime.completeSimple(model, context, {
          ...modelOptions(model, level),
          maxTokens: Math.min(model.maxTokens, room),
          maxRetries: 0,
          signal,
        }),
      ),
    )
  }

  /** One turn of a coding agent for the assistant. `stop` ends it early without failing it. */
  async act(
    pluginId: string,
    request: { model: CodingAgentModel; turn: SealedTurn; timeLimit: number },
    cancel: AbortSignal,
    stop?: AbortSignal,
  ): Promise<SealedAnswer> {
    const { model, turn, timeLimit } = request
    return this.#counted(pluginId, model, { cancel, timeLimit }, (signal) =>
      this.#models.act(model, { ...turn, signal: stop ? AbortSignal.any([signal, stop]) : signal }),
    )
  }

  /** Every request to a provider passes here. */
  async #counted<Result extends Spent>(
    pluginId: string,
    { provider, id }: ModelRef,
    limits: { cancel: AbortSignal | undefined; timeLimit?: number },
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const { cancel, timeLimit = PLUGIN_MODEL_LIMITS.timeoutMs } = limits
    const admission = this.#limits.take(pluginId)
    if (!admission.ok) throw new PluginModelError(REFUSALS[admission.reached], 429)
    const late = AbortSignal.timeout(timeLimit)
    const throwIfStopped = (cause?: unknown) => {
      if (late.aborted)
        throw new PluginModelError(`The model didn't answer in ${timeLimit / 1000} seconds`, 504, { cause })
      if (cancel?.aborted) throw new PluginModelError('Cancelled', 409, { cause })
    }
    try {
      const result = await work(cancel ? AbortSignal.any([late, cancel]) : late)
      const { input, output } = result.usage ?? { input: 0, output: 0 }
      const ending = ['stop', 'length'].includes(result.stopReason) ? '' : ` (${result.stopReason})`
      this.#log(pluginId, `Asked ${provider}/${id}: ${input} tokens in, ${output} out${ending}`)
      throwIfStopped()
      return result
    } catch (error) {
      if (error instanceof PluginModelError) throw error
      this.#log(pluginId, `Asked ${provider}/${id}: failed`)
      throwIfStopped(error)
      const reason = error instanceof Error ? error.message : ''
      throw new PluginModelError(reason || MODEL_FAILED, 502, { cause: error })
    } finally {
      admission.release()
    }
  }
}

export function assertReadsImages({ name, images }: TextModel) {
  if (!images)
    throw new PluginModelError(
      `${name} doesn't read images. Pick a model from models.list whose images is true.`,
      400,
    )
}

function textMessage({ role, text, images = [] }: PluginModelMessage): TextMessage {
  if (role === 'assistant') return { role, text }
  return { role, text, images: images.map(({ data, type }) => ({ data, mimeType: type })) }
}

/** A request that was broken off is a failure to the plugin. */
function finished<Result extends Spent>(result: Result): Result {
  if (result.stopReason === 'aborted') throw new Error('aborted')
  return result
}

const CODE_FENCE = /^```(?:json)?[ \t]*\r?\n([\s\S]*?)(?:\r?\n)?```$/i

function parseJson({ text, stopReason }: TextAnswer): unknown {
  try {
    return JSON.parse(CODE_FENCE.exec(text)?.[1] ?? text)
  } catch (cause) {
    const reason =
      stopReason === 'length'
        ? 'The answer stopped at maxTokens before its JSON was complete'
        : "The model's answer isn't JSON"
    throw new PluginModelError(reason, 502, { cause })
  }
}
