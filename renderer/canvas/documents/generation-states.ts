import type { ResourceRequest } from '#shared/canvas/text-api.ts'
import { AGENT_REASONING_LEVELS, type AgentReasoningLevel } from '#shared/core/contracts.ts'
import { asRecord, definedOnly, ownEntry } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { readStored, writeStored } from '../../local-storage.ts'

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
  /** What the model was asked, until it has answered. After a reload, the service still has the answer to it. */
  order?: ResourceRequest
  /** What the last proposal took the place of, so that it can be undone after a reload. */
  replaced?: Replaced<Proposal>
}

export interface Replaced<Content> {
  before: Content
  after: Content
}

export type GenerationEffort = Pick<GenerationState<never>, 'reasoningLevel' | 'nativeReasoningLevel'>

/** By document or table id, which may be any text: read it with `ownEntry`. */
export type GenerationStates<Proposal> = Record<string, GenerationState<Proposal>>

interface StoredFormat<Proposal> {
  isProposal: (value: unknown, id: string) => value is Proposal
  /** The errors for work that a reload cut off. */
  interrupted: { generating: string; applying: string }
}

/** Leaves what other windows have stored: of other documents or tables, and of what a rewrite of this one replaced. */
export function storeGenerationState(key: string, id: string, state: GenerationState<unknown>) {
  const stored = readStoredObject(key)
  const { replaced } = asRecord(ownEntry(stored, id))
  writeStored(key, JSON.stringify({ ...stored, [id]: { replaced, ...state } }))
}

/** Several rewrites in a row are one step, which leads back to what the person wrote. */
export function replacedBy<Content>(
  { replaced }: { replaced?: Replaced<Content> },
  { before, after }: Replaced<Content>,
): Replaced<Content> {
  return { before: replaced && sameJson(replaced.after, before) ? replaced.before : before, after }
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
    const order = stored.order as ResourceRequest | undefined // the service checks it
    const cutOff = stored.generating ? interrupted.generating : stored.applying && interrupted.applying
    const replaced = asRecord(stored.replaced)
    const state = definedOnly({
      instruction: stored.instruction,
      model: provider !== undefined && modelId !== undefined ? { provider, id: modelId } : undefined,
      reasoningLevel: AGENT_REASONING_LEVELS.find((level) => level === stored.reasoningLevel),
      nativeReasoningLevel: textOf(stored.nativeReasoningLevel)?.slice(0, 100) || undefined,
      proposal: isProposal(stored.proposal, id) ? stored.proposal : undefined,
      proposalStatus: (['complete', 'incomplete'] as const).find((name) => name === stored.proposalStatus),
      error: order ? undefined : (textOf(cutOff) ?? textOf(stored.error)),
      generating: order && true,
      order,
      replaced:
        isProposal(replaced.before, id) && isProposal(replaced.after, id)
          ? { before: replaced.before, after: replaced.after }
          : undefined,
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
