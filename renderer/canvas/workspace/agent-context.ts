import type { CanvasWorkspace } from '#shared/canvas/api.ts'
import { canvasNodeTitle } from '#shared/canvas/canvas-assets.ts'
import { canvasDocumentPath } from '#shared/canvas/canvas-document.ts'
import { canvasTablePath } from '#shared/canvas/canvas-table/index.ts'
import { canvasBoardPath } from '#shared/canvas/canvas-workspace.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { t } from '../../i18n/translate.ts'
import { boardName } from './board-name.ts'
import './texts.ts'

const MAX_LISTED_NODES = 25
const MAX_NAME_LENGTH = 80
const MAX_LABEL_LENGTH = 200

export interface CanvasContext {
  kind: 'canvas-board'
  label: string
  text: string
}

export type ListedBoard = CanvasWorkspace['boards'][number]

interface Names extends Pick<CanvasWorkspace, 'documents' | 'assets'> {
  tables: { id: string; title: string }[]
}

/** Tells the agent which board and nodes the next message is about. */
export function canvasContext(
  board: ListedBoard,
  selected: readonly AssetCanvasNode[],
  names: Names,
): CanvasContext {
  const count = selected.length
  const nodes = selected.slice(0, MAX_LISTED_NODES).map((node) => ({
    id: node.id,
    name: cut(canvasNodeTitle(node, names), MAX_NAME_LENGTH),
    type: node.type,
    source: sourceOf(node),
  }))
  return {
    kind: 'canvas-board',
    label: cut(boardName(board) + (count > 0 ? t('canvas.selectedCount', { count }) : ''), MAX_LABEL_LENGTH),
    text: [
      `Current canvas board: ${canvasBoardPath(board.id)}`,
      `Selected nodes: ${JSON.stringify({ total: count, nodes })}`,
      'Asset paths and descriptions: .brivalto/assets.json',
      "Read these current project files to resolve the user's references. Selected nodes identify what the message refers to; they do not limit the requested work. Read actual image files when evaluating their appearance.",
    ].join('\n'),
  }
}

function sourceOf(node: AssetCanvasNode) {
  if (node.type === 'document') return canvasDocumentPath(node.data.documentId)
  if (node.type === 'table') return canvasTablePath(node.data.tableId)
  return node.type === 'file' ? node.data.path : undefined
}

function cut(text: string, length: number) {
  return text.slice(0, length).toWellFormed()
}
