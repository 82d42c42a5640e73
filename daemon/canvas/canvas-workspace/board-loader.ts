import type { CanvasBoardDetail } from '#shared/canvas/api.ts'
import { validateAssetCanvasDocument } from '#shared/canvas/asset-canvas.ts'
import {
  contentNodeSizeIssue,
  hasCanvasSize,
  isResizableCanvasNodeType,
} from '#shared/canvas/canvas-node-layout.ts'
import { boardFileValidator } from '#shared/canvas/canvas-validators.ts'
import type { AssetCanvasEditorLayout } from '#shared/canvas/schemas/editor-layout-schema.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { placeNodes } from '../../projects/canvas-boards.ts'
import {
  canvasFileError,
  checkCanvasJson,
  parseUncheckedCanvasJson,
  readCanvasFile,
} from '../../projects/canvas-files.ts'
import { boardFile, revision } from './files.ts'
import { convertOlderBoard } from './older-boards.ts'

export interface BoardInspection {
  detail: CanvasBoardDetail
  /** What the loader tolerated, one sentence each. The editor ignores them; the agent is told. */
  issues: string[]
  /** Only for a file of version 1: the view that its layout file holds. */
  legacyView?: Pick<AssetCanvasEditorLayout, 'viewport' | 'fitView'>
  /** The file as it was read, before any conversion. */
  file: { text: string; json: unknown }
}

/** Returns `undefined` when the board's file doesn't exist. */
export async function readCanvasBoard(workspace: string, id: string): Promise<CanvasBoardDetail | undefined> {
  return (await inspectCanvasBoard(workspace, id))?.detail
}

/** Returns `undefined` when the board's file doesn't exist. */
export async function inspectCanvasBoard(
  workspace: string,
  id: string,
): Promise<BoardInspection | undefined> {
  const text = await readCanvasFile(workspace, boardFile(id))
  return text === undefined ? undefined : inspectCanvasBoardText(workspace, id, text)
}

/** Reads older shapes as current ones, places the nodes that have no position and checks the result. Writes nothing. */
export async function inspectCanvasBoardText(
  workspace: string,
  id: string,
  text: string,
): Promise<BoardInspection> {
  const name = boardFile(id)
  const json = parseUncheckedCanvasJson(text, name)
  const { value, issues, legacyView, alsoRead } = await convertOlderBoard(workspace, id, json)
  const parsed = checkCanvasJson(value, name, boardFileValidator)
  const board = placeNodes(parsed)
  try {
    validateAssetCanvasDocument(board)
  } catch (error) {
    throw canvasFileError(name, errorMessage(error))
  }
  if (board.id !== id) throw canvasFileError(name, 'board ID does not match its file name')

  const oversized = parsed.nodes.filter(
    (node) => !isResizableCanvasNodeType(node.type) && hasCanvasSize(node),
  )
  return {
    detail: { board, revision: revision([text, ...alsoRead]) },
    issues: [...issues, ...oversized.map(contentNodeSizeIssue)],
    legacyView,
    file: { text, json },
  }
}
