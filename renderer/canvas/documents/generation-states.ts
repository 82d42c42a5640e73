import { AGENT_REASONING_LEVELS, type AgentReasoningLevel } from '#shared/core/contracts.ts'
import { asRecord, definedOnly } from '#shared/core/record.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { readStored } from '../../local-storage.ts'

/** The AI rewrite of one document or table. It outlives a reload. */
export interface GenerationState<Proposal> {
  instruction: string
  model?: ModelRef
  reasoningLevel?: AgentReasoningLevel
  nativeReasoningLevel?: string
  /** Waits for the person's review. */
  proposal?: Proposal
  proposalStatus?: 'complete' | 'incomplete'
  error?: string
  generating?: boolean
  applying?: boolean
}

export type GenerationEffort = Pick<GenerationState<never>, 'reasoningLevel' | 'nativeReasoningLevel'>

/** By document or table id, which may be any text: read it with `ownEntry`. */
export type GenerationStates<Proposal> = Record<string, GenerationState<Proposal>>

interface StoredFormat<Proposal> {
  isProposal: (value: unknown, id: string) => value is Proposal
  /** The errors for work that a reload cut off. */
  interrupted: { generating: string; applying: string }
}

export function readGenerationStates<Proposal>(
  key: string,
  { isProposal, interrupted }: StoredFormat<Proposal>,
): GenerationStates<Proposal> {
  const entries = Object.entries(readStoredObject(key)).flatMap(([id, value]) => {
    const stored = asRecord(value)
    if (typeof stored.instruction !== 'string') return []
    const model = asRecord(stored.model)
    const [provider, modelId] = [textOf(model.provider), textOf(model.id)]
    const cutOff = stored.generating ? interrupted.generating : stored.applying && interrupted.applying
    const state = definedOnly({
      instruction: stored.instruction,
      model: provider !== undefined && modelId !== undefined ? { provider, id: modelId } : undefined,
      reasoningLevel: AGENT_REASONING_LEVELS.find((level) => level === stored.reasoningLevel),
      nativeReasoningLevel: textOf(stored.nativeReasoningLevel)?.slice(0, 100) || undefined,
      proposal: isProposal(stored.proposal, id) ? stored.proposal : undefined,
      proposalStatus: (['complete', 'incomplete'] as const).find((name) => name === stored.proposalStatus),
      error: textOf(cutOff) ?? textOf(stored.error),
    })
    return [[id, state]]
  })
  return Object.fromEntries(entries)
}

export function isGenerationBusy(state: GenerationState<unknown> | undefined): boolean {
  return Boolean(state?.generating || state?.applying)
}

function readStoredObject(key: string) {
  try {
    return asRecord(JSON.parse(readStored(key) ?? '{}'))
  } catch {
    return {}
  }
}

function textOf(value: unknown) {
  return typeof value === 'string' ? value : undefined
}
