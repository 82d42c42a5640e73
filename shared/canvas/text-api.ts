import Type from 'typebox'
import type { AgentErrorCode } from '#shared/agent/agent-error.ts'
import { AGENT_REASONING_LEVELS } from '#shared/core/contracts.ts'
import { ModelRef } from '#shared/models/model-ref-schema.ts'
import type { CanvasTable } from './canvas-table/index.ts'
import { CanvasId, closed, Identifier } from './schemas/value-schemas.ts'

const textGenerationOptions = {
  instruction: Type.String({ minLength: 1, maxLength: 12_000 }),
  referenceSource: Type.Optional(Type.Object({ boardId: CanvasId, nodeId: Identifier }, closed)),
  reasoningLevel: Type.Optional(Type.Enum([...AGENT_REASONING_LEVELS])),
  nativeReasoningLevel: Type.Optional(Type.String({ minLength: 1, maxLength: 100 })),
  model: Type.Optional(ModelRef),
}

export const TextRequest = Type.Object(textGenerationOptions, closed)
export type TextRequest = Type.Static<typeof TextRequest>

/** `revision` names the copy that the person sees. */
export const ResourceRequest = Type.Object(
  { ...textGenerationOptions, revision: Type.String({ minLength: 1, maxLength: 100 }) },
  closed,
)
export type ResourceRequest = Type.Static<typeof ResourceRequest>

/** After a reload: the text that was ordered before is answered, and never written anew, which would be paid again. */
export const ResumeQuery = Type.Object({ resume: Type.Optional(Type.Literal('true')) })
export type ResumeQuery = Type.Static<typeof ResumeQuery>

export interface Incomplete<Status extends string> {
  status: Status
  /** A sentence for the person. */
  error: string
  errorCode?: AgentErrorCode
}
export type DocumentResult =
  | { status: 'complete'; markdown: string }
  | (Incomplete<'incomplete' | 'empty'> & { markdown: string })
export type TableResult =
  | { status: 'complete'; table: CanvasTable }
  | Incomplete<'incomplete' | 'empty' | 'invalid'>

/**
 * The model needs longer, perhaps many minutes. The text is asked for by its id until it is there: a request that waited
 * for it would take one of the few connections that a browser has for all of its windows.
 */
export interface Unfinished {
  status: 'writing'
  id: string
}

export type WrittenText = { text: string; model: ModelRef }
export type WrittenDocument = DocumentResult & { model: ModelRef; revision: string }
export type WrittenTable = TableResult & { model: ModelRef; revision: string }
export type Written = WrittenText | WrittenDocument | WrittenTable

/** A language model writes for the Canvas. Nothing is saved: the person sees the result first. */
export interface CanvasTextApi {
  'POST /projects/:projectId/canvas/text/generate': {
    query: ResumeQuery
    body: TextRequest
    answer: WrittenText | Unfinished
  }
  'POST /projects/:projectId/canvas/documents/:id/generate': {
    query: ResumeQuery
    body: ResourceRequest
    answer: WrittenDocument | Unfinished
  }
  'POST /projects/:projectId/canvas/tables/:id/generate': {
    query: ResumeQuery
    body: ResourceRequest
    answer: WrittenTable | Unfinished
  }
  'GET /projects/:projectId/canvas/writing/:id': { answer: Written | Unfinished }
  /** Ends the request to the model. */
  'DELETE /projects/:projectId/canvas/writing/:id': {}
}
