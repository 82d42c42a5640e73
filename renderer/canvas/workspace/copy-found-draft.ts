import { isCanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { asRecord } from '#shared/core/record.ts'
import { foundDraftContents, type FoundDraft } from '../client/found-drafts.ts'
import { boundsOf, nodeBox } from '../model/board-layout.ts'
import { copiedTable } from '../tables/cell-text.ts'
import {
  clipboardExtras,
  nodeClipboardPayload,
  parseClipboardNodes,
  rememberCopiedNodes,
  writeNodeClipboard,
  type ClipboardPayload,
} from '../transfer/node-clipboard.ts'
import { cloneNodesAt } from '../transfer/node-copies.ts'

const GAP = 80
const UNSIZED = { width: 440, height: 400 }

/** Copies what can be pasted again: a board's nodes, a table's cells, a document's Markdown. */
export async function copyFoundDraft(projectId: string, draft: FoundDraft) {
  const contents = foundDraftContents(draft)
  const text = contents.map(readableText).join('\n\n')
  const payload = draft.kind === 'board' ? boardPayload(projectId, contents) : undefined
  if (!payload) return navigator.clipboard.writeText(text)
  rememberCopiedNodes(payload)
  await writeNodeClipboard(payload, { text: clipboardExtras(payload.nodes)?.text ?? text })
}

/** The nodes of all the boards, one board below the other. `undefined` when one of them can't be pasted. */
function boardPayload(projectId: string, boards: readonly unknown[]): ClipboardPayload | undefined {
  const payload = nodeClipboardPayload(projectId, [], [])
  let top = 0
  for (const board of boards) {
    const { nodes, edges } = asRecord(board)
    const read = parseClipboardNodes(JSON.stringify({ ...payload, nodes, edges }))
    if (!read) return undefined
    const copies = cloneNodesAt(read.nodes, read.edges, { x: 0, y: top })
    payload.nodes.push(...copies.nodes)
    payload.edges.push(...copies.edges)
    const { y, height } = boundsOf(copies.nodes.map((node) => nodeBox(node, copies.nodes, UNSIZED)))
    top = y + height + GAP
  }
  return parseClipboardNodes(JSON.stringify(payload))
}

function readableText(content: unknown) {
  if (typeof content === 'string') return content
  if (isCanvasTable(content)) return copiedTable(content)
  const { title, markdown } = asRecord(content)
  if (typeof title === 'string' && typeof markdown === 'string') return `# ${title}\n\n${markdown}`
  return JSON.stringify(content, undefined, 2)
}
