import type { Api, AssistantMessage, Model } from '@earendil-works/pi-ai'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import type { AgentErrorCode } from '#shared/agent/agent-error.ts'
import { findAgentModel, preferredAgentModel } from '#shared/agent/agent-models.ts'
import { isAgentRuntimeId, nativeEffort } from '#shared/agent/agent-runtimes.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import { isSameModel, type ConversationModel, type ModelRef } from '#shared/models/model-ref.ts'
import type { CodingAgentModel } from '#shared/models/provider-views.ts'
import { clampReasoningLevel, supportedReasoningLevels } from '#shared/models/reasoning.ts'
import { assistantMessageError, fixableModelError, thrownAgentError } from '../../agent/agent-errors/index.ts'
import { agentImages, agentPrompt } from './agent-prompt.ts'
import type { CodingAgents, SealedAnswer, SealedTurn } from './coding-agents.ts'
import { modelOptions, piMessage, readable, responseText, type TextMessage } from './model-messages.ts'

/** The coding agents that see images outside a conversation. */
const IMAGE_AGENTS = new Set(['claude-code-cli', 'codex-cli'])

/** A model that can answer outside a conversation. */
export type TextModel = {
  ref: ModelRef
  name: string
  providerName: string
  /** Whether it sees images. */
  images: boolean
} & ({ kind: 'pi'; model: Model<Api> } | { kind: 'agent'; model: CodingAgentModel; profileId?: string })

export interface AnswerRequest {
  system: string
  /** Oldest first. */
  messages: TextMessage[]
  /** A coding agent sets its own limit. */
  maxTokens: number
  /** Extra tokens for a model that reasons. */
  thinkingTokens?: number
  reasoningLevel?: AgentReasoningLevel
  /** For a coding agent, in its own words. */
  nativeReasoningLevel?: string
  signal?: AbortSignal
  /** The answer so far, whenever it grows. */
  onText?: (text: string) => void
}

export interface TextAnswer {
  /** May be incomplete. */
  text: string
  stopReason: 'stop' | 'length' | 'aborted' | 'error'
  errorMessage?: string
  /** Only for what the person can put right themselves. */
  errorCode?: AgentErrorCode
  usage: { input: number; output: number }
}

interface Options {
  runtime: () => Promise<ModelRuntime>
  /** The runtime's models that the person can choose, in the order shown. */
  piModels: (runtime: ModelRuntime) => Promise<readonly Model<Api>[]>
  piDefault: () => Promise<ModelRef | undefined>
  /** Only when the project chooses for itself. */
  projectDefault: (workspacePath: string) => Promise<ModelRef | undefined>
  agents: CodingAgents
}

/** How long a provider may be silent, as in conversations. The adapters' own limits begin at one minute. */
const SILENCE_MS = 5 * 60_000

const NO_USAGE = { input: 0, output: 0 }

/** Asks language models for single answers outside every conversation. */
export class TextModels {
  readonly #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  runtime(): Promise<ModelRuntime> {
    return this.#options.runtime()
  }

  async list(): Promise<TextModel[]> {
    const runtime = await this.runtime()
    const [models, offered] = await Promise.all([
      this.#options.piModels(runtime),
      this.#options.agents.models().catch(() => undefined), // the built-in models are still listed
    ])
    const agentModels = offered?.models.filter(({ standalone }) => standalone) ?? []
    return [...models.map((model) => piTextModel(runtime, model)), ...agentModels.map(agentTextModel)]
  }

  /** The model that a new conversation would begin with, as far as it can answer here. */
  async default(models: readonly TextModel[], workspacePath?: string): Promise<TextModel | undefined> {
    const { projectDefault, piDefault, agents } = this.#options
    const find = (wanted: ModelRef | undefined) => findTextModel(models, wanted)
    const refs = models.map(({ ref }) => ref)
    return (
      find(workspacePath === undefined ? undefined : await projectDefault(workspacePath)) ??
      find(agents.defaultModel()?.model) ??
      find(preferredAgentModel(refs, undefined, await piDefault()))
    )
  }

  /** The named model, or the default one. `undefined` when it isn't offered. */
  async choose(wanted?: ConversationModel, workspacePath?: string): Promise<TextModel | undefined> {
    const { agents } = this.#options
    const models = await this.list()
    const awaited = wanted ?? agents.defaultModel()?.model
    if (awaited && isAgentRuntimeId(awaited.provider) && !findTextModel(models, awaited)) {
      const loaded = await agents.model(awaited).catch(() => undefined)
      if (loaded?.standalone) models.push(agentTextModel(loaded))
    }
    if (!wanted) return this.default(models, workspacePath)
    const model = findTextModel(models, wanted)
    return model?.kind === 'agent' ? { ...model, profileId: wanted.profileId } : model
  }

  /** Never throws: a failure is an answer too, with whatever text came before it. */
  answer(model: TextModel, request: AnswerRequest): Promise<TextAnswer> {
    return model.kind === 'pi'
      ? this.#answerOfModel(model.model, request)
      : this.#answerOfAgent(model, request)
  }

  /** A coding agent's turn with tools, for callers that let it act. Failures throw. */
  async act(model: CodingAgentModel, request: SealedTurn): Promise<SealedAnswer> {
    const reasoningLevel = nativeEffort(model, this.#chosenEffort(model))
    return this.#options.agents.run({
      ...request,
      runtime: model.provider,
      model: model.id,
      ...(reasoningLevel && { reasoningLevel }),
    })
  }

  async #answerOfModel(model: Model<Api>, request: AnswerRequest): Promise<TextAnswer> {
    const { system, messages, signal, onText } = request
    let partial = ''
    try {
      const runtime = await this.runtime()
      const context = {
        systemPrompt: system,
        messages: messages.map((message) => piMessage(model, message)),
      }
      const options = answerOptions(model, request)
      if (!onText) return modelAnswer(await runtime.completeSimple(model, context, options), partial)

      const blocks: string[] = []
      for await (const event of runtime.streamSimple(model, context, options)) {
        if (event.type === 'done') return modelAnswer(event.message, partial)
        if (event.type === 'error') return modelAnswer(event.error, partial)
        if (event.type === 'text_delta')
          blocks[event.contentIndex] = (blocks[event.contentIndex] ?? '') + event.delta
        else if (event.type === 'text_end') blocks[event.contentIndex] = event.content
        else continue
        partial = readable(blocks.join(''))
        onText(partial)
      }
      const errorMessage = 'The model connection ended before the answer was complete. Try again.'
      return { text: partial, stopReason: 'error', errorMessage, usage: NO_USAGE }
    } catch (error) {
      return failure(error, partial, signal)
    }
  }

  async #answerOfAgent(
    { model, profileId }: TextModel & { kind: 'agent' },
    request: AnswerRequest,
  ): Promise<TextAnswer> {
    const { system, messages, signal, onText, nativeReasoningLevel } = request
    let partial = ''
    try {
      const reasoningLevel = nativeEffort(model, nativeReasoningLevel, this.#chosenEffort(model))
      const images = agentImages(messages)
      const { text, stopReason, usage } = await this.#options.agents.run({
        runtime: model.provider,
        model: model.id,
        profileId,
        ...(reasoningLevel && { reasoningLevel }),
        instructions: system,
        prompt: agentPrompt(messages),
        ...(images.length > 0 && { images }),
        ...(signal && { signal }),
        onText: (latest) => {
          partial = readable(latest)
          onText?.(partial)
        },
      })
      const { input, output } = usage ?? NO_USAGE
      return { text: readable(text), stopReason, usage: { input, output } }
    } catch (error) {
      return failure(error, partial, signal)
    }
  }

  /** The reasoning level that the person chose for this model in conversations. */
  #chosenEffort(model: ModelRef): string | undefined {
    const chosen = this.#options.agents.defaultModel()
    return findAgentModel([model], chosen?.model) && chosen?.nativeReasoningLevel
  }
}

function piTextModel(runtime: ModelRuntime, model: Model<Api>): TextModel {
  const { provider, id, name, input } = model
  return {
    kind: 'pi',
    model,
    ref: { provider, id },
    name,
    providerName: runtime.getProvider(provider)?.name ?? provider,
    images: input.includes('image'),
  }
}

export function agentTextModel(model: CodingAgentModel): TextModel {
  const { provider, id, name, providerName } = model
  return {
    kind: 'agent',
    model,
    ref: { provider, id },
    name,
    providerName,
    images: IMAGE_AGENTS.has(provider),
  }
}

function findTextModel(models: readonly TextModel[], wanted: ModelRef | undefined): TextModel | undefined {
  return models.find(({ ref }) => isSameModel(ref, wanted))
}

function answerOptions(model: Model<Api>, request: AnswerRequest) {
  const { maxTokens, thinkingTokens = 0, reasoningLevel = 'off', signal } = request
  const level = clampReasoningLevel(reasoningLevel, supportedReasoningLevels(model))
  return {
    ...modelOptions(model, level),
    maxTokens: Math.min(model.maxTokens, maxTokens + (level === 'off' ? 0 : thinkingTokens)),
    maxRetries: 0,
    timeoutMs: SILENCE_MS,
    ...(signal && { signal }),
  }
}

/** A message that failed may have lost the text that was streamed before. */
function modelAnswer(message: AssistantMessage, streamed: string): TextAnswer {
  const { stopReason, errorMessage, usage } = message
  const isAnswer = stopReason === 'stop' || stopReason === 'length' || stopReason === 'aborted'
  const errorCode = isAnswer ? undefined : fixableModelError(assistantMessageError(message))
  return {
    text: responseText(message) || streamed,
    stopReason: isAnswer ? stopReason : 'error',
    ...(errorMessage?.trim() && { errorMessage: errorMessage.trim() }),
    ...(errorCode && { errorCode }),
    usage: { input: usage.input, output: usage.output },
  }
}

function failure(error: unknown, text: string, signal: AbortSignal | undefined): TextAnswer {
  if (signal?.aborted) return { text, stopReason: 'aborted', usage: NO_USAGE }
  const errorCode = fixableModelError(thrownAgentError(error))
  return {
    text,
    stopReason: 'error',
    errorMessage: error instanceof Error && error.message ? error.message : String(error),
    ...(errorCode && { errorCode }),
    usage: NO_USAGE,
  }
}
