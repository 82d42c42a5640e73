import { isRecord } from '#shared/core/record.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { readPluginModelRequest, type PluginModelImage, type Reading } from '../plugin-models.ts'
import type { PluginAssistantEvent } from './protocol.ts'

export const PLUGIN_ASSISTANT_LIMITS = {
  /** Requests to the model in one run. */
  steps: 8,
  /** The newest entries that a panel's conversation keeps, and their text together. */
  entries: 80,
  chars: 300_000,
  /** The length of a tool's answer. */
  resultChars: 20_000,
  /** A run on a coding agent's model is one turn with every step in it. */
  agentTurnMs: 300_000,
} as const

export interface PluginAssistantRequest {
  text: string
  images?: PluginModelImage[]
  system?: string
  model?: ModelRef
  maxTokens?: number
}

export interface PluginAssistantResult {
  /** The last thing that the assistant said. */
  text: string
  model: ModelRef
  usage: { input: number; output: number }
  steps: number
  /** Why it ended early: the step limit, or an answer that reached its token limit. */
  stopped?: 'steps' | 'length'
}

/** A run's answer is its events, then its result or its failure. */
export type PluginAssistantLine =
  | { event: PluginAssistantEvent }
  | { result: PluginAssistantResult }
  | { error: string; status: number }

export type PluginAssistantEntry =
  /** `images` is how many were sent; they aren't kept. */
  { role: 'user'; text: string; images?: number; at: string } | PluginAssistantStep

export interface PluginAssistantStep {
  role: 'assistant'
  text: string
  tools?: PluginAssistantToolUse[]
  at: string
}

export interface PluginAssistantToolUse {
  id: string
  name: string
  input?: unknown
  result: string
  error?: true
}

const MEMBERS = ['text', 'images', 'system', 'model', 'maxTokens']

/** An assistant request is a model request of one message, and is refused with the same sentences. */
export function readPluginAssistantRequest(value: unknown): Reading<PluginAssistantRequest> {
  if (!isRecord(value)) return { ok: false, error: 'An assistant request is an object' }
  const other = Object.keys(value).find((key) => !MEMBERS.includes(key))
  if (other !== undefined) return { ok: false, error: `An assistant request has no ${other}` }
  const { text, images: given, ...options } = value
  if (typeof text !== 'string') return { ok: false, error: 'text is what the person said' }

  const reading = readPluginModelRequest({ ...options, messages: [{ role: 'user', text, images: given }] })
  if (!reading.ok) return reading
  const { messages, ...checked } = reading.request
  const images = messages[0]?.images ?? []
  return { ok: true, request: { text, ...(images.length > 0 && { images }), ...checked } }
}
