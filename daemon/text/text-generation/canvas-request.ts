import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import type { ResourceRequest, TextRequest } from '#shared/canvas/text-api.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { clampReasoningLevel, supportedReasoningLevels } from '#shared/models/reasoning.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { alwaysRefusedAs, refusedAs } from '../../core/http/refused-as.ts'
import type { TextModel, TextModels } from '../text-models/index.ts'
import { generateDesignDocumentMarkdown, generateDesignTable } from './canvas-drafts.ts'
import { generateCreativeText, ModelAnswerError } from './canvas-text.ts'
import type { Effort, Reference } from './references.ts'

/** A node of a board, whose references go with the instruction. */
type ReferenceSource = NonNullable<TextRequest['referenceSource']>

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

type Revision = ResourceRequest & { id: string }

export function generateCanvasText(
  services: CanvasRequestServices,
  project: ProjectRecord,
  request: TextRequest,
  signal: AbortSignal,
) {
  const { canvas, textModels } = services
  const { instruction, referenceSource } = request
  return askModel(services, project, request, async (model, effort) => {
    const references = referenceSource ? await canvas.references(project.workspacePath, referenceSource) : []
    const text = await generateCreativeText(textModels, model, instruction, effort, references, signal)
    if (!text) throw new Error('The language model returned no text')
    return { text }
  })
}

export async function reviseCanvasDocument(
  services: CanvasRequestServices,
  project: ProjectRecord,
  request: Revision,
  signal: AbortSignal,
) {
  const { canvas, textModels } = services
  const { id, revision, instruction, referenceSource } = request
  const found = await canvas.read(project.id, id).catch(alwaysRefusedAs(400))
  if (!found) throw new RequestError(404, 'Document not found')
  if (found.revision !== revision)
    throw new RequestError(409, 'The document changed. Retry with the latest version.')

  const result = await askModel(services, project, request, async (model, effort) => {
    const references = referenceSource
      ? await canvas.references(project.workspacePath, referenceSource, id)
      : []
    return generateDesignDocumentMarkdown(
      textModels,
      model,
      found.document,
      instruction,
      effort,
      references,
      signal,
    )
  })
  return { ...result, revision }
}

export async function reviseCanvasTable(
  services: CanvasRequestServices,
  project: ProjectRecord,
  request: Revision,
  signal: AbortSignal,
) {
  const { table, revision } = await services.canvas.table(project.id, request.id).catch(refusedAs(500))
  if (revision !== request.revision)
    throw new RequestError(409, 'The table changed. Retry with the latest version.')

  const result = await askModel(services, project, request, (model, effort) =>
    generateDesignTable(services.textModels, model, table, request.instruction, effort, signal),
  )
  return { ...result, revision }
}

/** Runs `generate` with the model and reasoning level that the request asks for, and names the model in the result. */
async function askModel<Result extends object>(
  services: CanvasRequestServices,
  project: ProjectRecord,
  request: TextRequest,
  generate: (model: TextModel, effort: Effort) => Promise<Result>,
) {
  const model = await chooseModel(services, project, request.model)
  const effort = await chooseEffort(services, project, model, request)
  try {
    return { ...(await generate(model, effort)), model: model.ref }
  } catch (error) {
    const { statusCode = 502, message } = error as { statusCode?: number; message: string }
    const errorCode = error instanceof ModelAnswerError ? error.code : undefined
    throw new RequestError(statusCode, message, { ...(errorCode && { errorCode }) }, { cause: error })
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
  { reasoningLevel, nativeReasoningLevel }: TextRequest,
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
