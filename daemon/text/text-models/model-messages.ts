import type { AssistantMessage, Message, Model, ModelsSimpleStreamOptions } from '@earendil-works/pi-ai'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import { normalizeAssistantText } from '../../agent/messages/assistant-thinking.ts'
import { isOpenRouterModel, withOpenRouterAttribution } from '../openrouter-attribution.ts'

export interface TextMessage {
  role: 'user' | 'assistant'
  text: string
  /** Only in user messages. */
  images?: TextImage[]
}

interface TextImage {
  /** Base64. */
  data: string
  mimeType: string
  label?: string
}

/** What the person may read of an answer. */
export function responseText({ content }: Pick<AssistantMessage, 'content'>): string {
  return readable(content.map((block) => (block.type === 'text' ? block.text : '')).join(''))
}

/** Without the thinking that some models write before their answer. */
export function readable(text: string): string {
  return normalizeAssistantText(text).trim()
}

/** The request options that depend on the model. */
export function modelOptions(
  model: Model<string>,
  reasoningLevel?: AgentReasoningLevel,
): Pick<ModelsSimpleStreamOptions, 'reasoning' | 'transformHeaders'> {
  return {
    ...(reasoningLevel && reasoningLevel !== 'off' && { reasoning: reasoningLevel }),
    ...(isOpenRouterModel(model) && {
      transformHeaders: (headers) =>
        withOpenRouterAttribution(
          Object.fromEntries(Object.entries(headers).filter(([, value]) => typeof value === 'string')),
        ),
    }),
  }
}

const NO_USAGE = {
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  totalTokens: 0,
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
}

/** A message as the model runtime takes it. */
export function piMessage(model: Model<string>, { role, text, images = [] }: TextMessage): Message {
  const timestamp = Date.now()
  if (role === 'assistant') {
    const { api, provider, id } = model
    const content = [{ type: 'text' as const, text }]
    return { role, content, api, provider, model: id, usage: NO_USAGE, stopReason: 'stop', timestamp }
  }
  if (images.length === 0) return { role, content: text, timestamp }
  const blocks = images.flatMap(({ data, mimeType, label }) => [
    ...textBlock(label),
    { type: 'image' as const, data, mimeType },
  ])
  return { role, content: [...textBlock(text), ...blocks], timestamp }
}

function textBlock(text: string | undefined) {
  return text ? [{ type: 'text' as const, text }] : []
}
