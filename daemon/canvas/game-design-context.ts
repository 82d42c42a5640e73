import type { CanvasDocumentDetail } from '#shared/canvas/api.ts'
import { CANVAS_INDEX_FILE, canvasDocumentPath } from '#shared/canvas/canvas-document.ts'
import { canvasBoardPath } from '#shared/canvas/canvas-workspace.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { EditorContext } from '../agent/messages/prompt-context.ts'
import { readCanvasFile } from '../projects/canvas-files.ts'
import { boardFile, readCanvasDocuments, readCanvasIndex, revision } from './canvas-workspace/files.ts'
import { hasMainDocument } from './canvas-workspace/index.ts'

/** Leaves room for the revision in a label of 200 characters. */
const MAX_LABEL_TITLE = 189

const READING_ADVICE =
  "Read relevant boards and Markdown documents for the requested work. A game's main design document guides implementation. Names, descriptions and prompts identify assets; read their local files to inspect actual visuals. Before editing a board or document, reread it if its revision changed. Casual conversation needs no canvas reads. An explicit document snapshot in this message is the referenced version."
const NO_CANVAS = `This project currently has no saved main game design in ${CANVAS_INDEX_FILE}. Do not rely on an earlier document snapshot as the current design.`

/** A snapshot of a document that the person referenced, as context for that one message. */
export function gameDesignReference({ document, revision }: CanvasDocumentDetail): EditorContext {
  const title = (document.title || 'Document').slice(0, MAX_LABEL_TITLE).toWellFormed()
  return {
    kind: 'design-document',
    label: `${title} (${revision.slice(0, 8)})`,
    text: [
      'The user explicitly referenced this document snapshot for this message. It was captured from the saved Markdown source when the message was sent.',
      `Source: ${canvasDocumentPath(document.id)}\nRevision: ${revision}`,
      "Use this snapshot as context for the turn. The user's current request takes priority; mention relevant differences without changing the document unless asked. Before editing the document, reread the current Markdown source to preserve changes made since this snapshot.",
      'Image paths are relative to the Markdown file. Image links do not include image pixels. Read relevant images when evaluating visual direction.',
      `Document snapshot:\n${document.markdown}`,
    ].join('\n\n'),
  }
}

/** What every turn is told of the canvas. `hadDesign`: the session was told of one before. Never fails. */
export async function gameDesignMetadata(
  project: ProjectRecord,
  hadDesign = false,
): Promise<string | undefined> {
  try {
    const index = await readCanvasIndex(project.workspacePath)
    if (index) return await describeCanvas(project, index)
    return hadDesign ? NO_CANVAS : undefined
  } catch (error) {
    return `The current canvas workspace could not be read: ${errorMessage(error)}. Inspect ${CANVAS_INDEX_FILE} if it is relevant to the request; do not assume an earlier snapshot is current.`
  }
}

async function describeCanvas(project: ProjectRecord, index: CanvasIndex) {
  const { workspacePath } = project
  const documents = (await readCanvasDocuments(workspacePath, index)).map(
    ({ document: { id, title }, revision }) => ({ id, title, source: canvasDocumentPath(id), revision }),
  )
  const boards = await Promise.all(
    index.boards.map(async ({ id, name }) => ({
      id,
      name,
      source: canvasBoardPath(id),
      revision: await contentRevision(workspacePath, id).catch(() => undefined),
    })),
  )
  const main = documents.find(({ id }) => id === index.mainDocumentId)
  const design = main
    ? `Game design: ${JSON.stringify(main.title)}. Source: ${main.source}. Revision: ${main.revision}.`
    : 'No main design document is selected.'
  return [
    hasMainDocument(project)
      ? design
      : 'Asset Canvas: documents are production references; this project has no game runtime or main game design document.',
    `Canvas workspace: canvas/AGENTS.md; index: ${CANVAS_INDEX_FILE}; assets: .brivalto/assets.json. Boards: ${JSON.stringify(boards)}. Documents: ${JSON.stringify(documents)}`,
    READING_ADVICE,
  ].join('\n')
}

/** Unlike the revision that the routes give, this one stays when nodes are only moved or resized. */
async function contentRevision(workspace: string, boardId: string) {
  const text = await readCanvasFile(workspace, boardFile(boardId))
  return text === undefined ? undefined : revision(withoutLayout(text))
}

function withoutLayout(text: string) {
  const board = parseJson(text)
  if (!isRecord(board) || !Array.isArray(board.nodes)) return text
  const nodes = board.nodes.map((node: unknown) =>
    isRecord(node) ? { ...node, position: undefined, width: undefined, height: undefined } : node,
  )
  return JSON.stringify({ ...board, nodes })
}
