import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { clampReasoningLevel, supportedReasoningLevels } from '#shared/models/reasoning.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { TextModel, TextModels } from '../text-models/index.ts'
import { generateDesignDocumentMarkdown, generateDesignTable } from './canvas-drafts.ts'
import { generateCreativeText, ModelAnswerError } from './canvas-text.ts'
import type { Effort, Reference } from './references.ts'

/** A node of a board, whose references go with the instruction. */
interface ReferenceSource {
  boardId: string
  nodeId: string
}

/** What is read of the Canvas; its failures carry their own status. */
interface CanvasTexts {
  read(
    projectId: string,
    documentId: string,
  ): Promise<{ document: { title: string; markdown: string }; revision: string } | undefined>
  table(projectId: string, tableId: string): Promise<{ table: CanvasTable; revision: string }>
  references(workspacePath: string, source: ReferenceSource, documentId?: string): Promise<Reference[]>
}

export interface CanvasRequestServices {
  canvas: CanvasTexts
  textModels: Pick<TextModels, 'choose' | 'answer'>
  providerEnabled: (provider: string) => boolean
  defaultReasoningLevel: (folder: string) => Promise<AgentReasoningLevel>
}

export interface CanvasRequest {
  instruction: string
  model?: ModelRef
  reasoningLevel?: AgentReasoningLevel
  /** For a coding agent, in its own words. */
  nativeReasoningLevel?: string
  referenceSource?: ReferenceSource
}

/** What is to be written; `revision` is the copy that the person sees. */
export type CanvasTarget = { kind: 'text' } | { kind: 'document' | 'table'; id: string; revision: string }

/** Has a language model write for the Canvas. Nothing is saved: the person sees the result first. */
export async function generateForCanvas(
  services: CanvasRequestServices,
  project: ProjectRecord,
  target: CanvasTarget,
  request: CanvasRequest,
): Promise<object> {
  const generate = await prepare(services, project, target, request)
  const model = await chooseModel(services, project, request.model)
  const effort = await chooseEffort(services, project, model, request)
  try {
    const result = await generate(model, effort)
    return { ...result, model: model.ref, ...(target.kind !== 'text' && { revision: target.revision }) }
  } catch (error) {
    const { statusCode = 502, message } = error as { statusCode?: number; message: string }
    const errorCode = error instanceof ModelAnswerError ? error.code : undefined
    throw new RequestError(statusCode, message, { ...(errorCode && { errorCode }) })
  }
}

/** Reads what is to be revised before any model is asked; gives what then remains to do. */
async function prepare(
  { canvas, textModels }: CanvasRequestServices,
  { id: projectId, workspacePath }: ProjectRecord,
  target: CanvasTarget,
  { instruction, referenceSource }: CanvasRequest,
): Promise<(model: TextModel, effort: Effort) => Promise<object>> {
  const references = async (documentId?: string) =>
    referenceSource ? canvas.references(workspacePath, referenceSource, documentId) : []

  switch (target.kind) {
    case 'text':
      return async (model, effort) => {
        const text = await generateCreativeText(textModels, model, instruction, effort, await references())
        if (!text) throw new Error('The language model returned no text')
        return { text }
      }
    case 'document': {
      const found = await canvas.read(projectId, target.id).catch((error: Error) => {
        throw new RequestError(400, error.message)
      })
      if (!found) throw new RequestError(404, 'Document not found')
      if (found.revision !== target.revision)
        throw new RequestError(409, 'The document changed. Retry with the latest version.')
      const { document } = found
      return async (model, effort) =>
        generateDesignDocumentMarkdown(
          textModels,
          model,
          document,
          instruction,
          effort,
          await references(target.id),
        )
    }
    case 'table': {
      const { table, revision } = await canvas.table(projectId, target.id).catch((error) => {
        throw new RequestError(error.statusCode ?? 500, error.message)
      })
      if (revision !== target.revision)
        throw new RequestError(409, 'The table changed. Retry with the latest version.')
      return (model, effort) => generateDesignTable(textModels, model, table, instruction, effort)
    }
  }
}

async function chooseModel(
  { textModels, providerEnabled }: CanvasRequestServices,
  { workspacePath }: ProjectRecord,
  wanted: ModelRef | undefined,
): Promise<TextModel> {
  if (wanted && !isAgentRuntimeId(wanted.provider) && !providerEnabled(wanted.provider))
    throw new RequestError(409, 'The selected provider is disabled. Enable it in Settings to continue.')
  const model = await textModels.choose(wanted, workspacePath)
  if (model) return model
  if (wanted) throw new RequestError(409, 'The selected language model is not available')
  throw new RequestError(
    409,
    'No language model is set up. Connect a provider in Settings → Providers, or turn on a coding agent in Settings → Agents.',
    { code: 'no_text_model' },
  )
}

async function chooseEffort(
  { defaultReasoningLevel }: CanvasRequestServices,
  { workspacePath }: ProjectRecord,
  { kind, model }: TextModel,
  { reasoningLevel, nativeReasoningLevel }: CanvasRequest,
): Promise<Effort> {
  const unsupported = 'The selected language model does not support this reasoning level'
  if (kind === 'agent') {
    if (reasoningLevel) throw new RequestError(400, "Use nativeReasoningLevel for a coding agent's model")
    if (nativeReasoningLevel && !model.nativeReasoningLevels.includes(nativeReasoningLevel))
      throw new RequestError(400, unsupported)
    return nativeReasoningLevel ? { nativeReasoningLevel } : {}
  }
  if (nativeReasoningLevel)
    throw new RequestError(400, 'Native reasoning is only available for coding agents')
  const supported = supportedReasoningLevels(model)
  if (reasoningLevel && !supported.includes(reasoningLevel)) throw new RequestError(400, unsupported)
  const wanted = reasoningLevel ?? (await defaultReasoningLevel(workspacePath))
  return { reasoningLevel: clampReasoningLevel(wanted, supported) }
}
