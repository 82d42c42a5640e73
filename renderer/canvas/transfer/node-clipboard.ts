import { createAssetCanvasDocument, isAssetCanvasDocument } from '#shared/canvas/asset-canvas.ts'
import { canvasNodeLayouts, withoutContentNodeSize } from '#shared/canvas/canvas-node-layout.ts'
import { migrateSavedNodes } from '#shared/canvas/legacy/canvas-preset-fields.ts'
import type { AssetCanvasEdge, AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { shownImageAssetId } from '../rules/chain-offers.ts'
import { remapNodeReferences } from './node-copies.ts'

export const CANVAS_CLIPBOARD_TYPE = 'web application/x-brivalto-canvas'
const FORMAT = 'brivalto/canvas-nodes'
const MAX_PAYLOAD_LENGTH = 4 * 1024 * 1024

export interface ClipboardPayload {
  format: typeof FORMAT
  version: 1
  projectId: string
  /** Where the nodes were copied from. Those that were cut are on no board, and keep their ids on the next one. */
  boardId?: string
  /** They read only one another, and library assets. */
  nodes: AssetCanvasNode[]
  edges: AssetCanvasEdge[]
}

export function nodeClipboardPayload(
  projectId: string,
  nodes: readonly AssetCanvasNode[],
  edges: readonly AssetCanvasEdge[],
): ClipboardPayload {
  const ids = new Map(nodes.map(({ id }) => [id, id]))
  const copies = structuredClone([...nodes])
  for (const copy of copies) remapNodeReferences(copy, ids)
  const inner = edges.filter(({ source, target }) => ids.has(source) && ids.has(target))
  return { format: FORMAT, version: 1, projectId, nodes: copies, edges: structuredClone(inner) }
}

/** What other programs get of a copy: its one picture, or its texts. */
export function clipboardExtras(
  nodes: readonly AssetCanvasNode[],
): { imageAssetId?: string; text?: string } | undefined {
  const imageAssetId = nodes.length === 1 ? shownImageAssetId(nodes[0]!) : undefined
  if (imageAssetId) return { imageAssetId }
  const texts = nodes.map((node) => (node.type === 'text' ? node.data.text : ''))
  return texts.length > 0 && texts.every((text) => text.trim()) ? { text: texts.join('\n\n') } : undefined
}

// The clipboard belongs to the page, not to one board: so do these two.
let lastCopy: ClipboardPayload | undefined
let latestWrite = 0

/** For the menu's Paste, which has no paste event to read the system's clipboard in. */
export function rememberCopiedNodes(payload: ClipboardPayload) {
  lastCopy = structuredClone(payload)
}

export function copiedNodes(): ClipboardPayload | undefined {
  return lastCopy
}

/** Resolves to false when the copy had to be written without its image. */
export async function writeNodeClipboard(
  payload: ClipboardPayload,
  { text, png }: { text?: string; png?: Promise<Blob> } = {},
): Promise<boolean> {
  const write = ++latestWrite
  const plain = {
    [CANVAS_CLIPBOARD_TYPE]: new Blob([JSON.stringify(payload)], { type: 'application/x-brivalto-canvas' }),
    ...(text && { 'text/plain': new Blob([text], { type: 'text/plain' }) }),
  }
  if (png) {
    try {
      await navigator.clipboard.write([new ClipboardItem({ ...plain, 'image/png': whileLatest(png, write) })])
      return true
    } catch {
      if (write !== latestWrite) return true
    }
  }
  await navigator.clipboard.write([new ClipboardItem(plain)])
  return !png
}

export async function copyImageToClipboard(png: Promise<Blob>): Promise<void> {
  const write = ++latestWrite
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': whileLatest(png, write) })])
  } catch (failure) {
    if (write === latestWrite) throw failure
  }
}

/** Keeps a slow image from replacing a newer copy. */
function whileLatest(png: Promise<Blob>, write: number) {
  const guarded = png.then((blob) => {
    if (write !== latestWrite) throw new Error('A later copy replaced this one.')
    return blob
  })
  guarded.catch(() => {}) // a write that is refused at once never awaits it
  return guarded
}

/** `undefined` when the clipboard holds no valid payload or may not be read. */
export async function readClipboardNodes(): Promise<ClipboardPayload | undefined> {
  try {
    const item = (await navigator.clipboard.read()).find(({ types }) => types.includes(CANVAS_CLIPBOARD_TYPE))
    const blob = await item?.getType(CANVAS_CLIPBOARD_TYPE)
    // UTF-8 takes at most three bytes for one code unit.
    return blob && blob.size <= MAX_PAYLOAD_LENGTH * 3 ? parseClipboardNodes(await blob.text()) : undefined
  } catch {
    return undefined
  }
}

/** All or nothing: any program may have written the text. */
export function parseClipboardNodes(text: string): ClipboardPayload | undefined {
  if (text.length > MAX_PAYLOAD_LENGTH) return undefined
  try {
    const read = JSON.parse(text) as ClipboardPayload
    const { format, version, projectId, boardId, edges } = read
    if (format !== FORMAT || version !== 1 || typeof projectId !== 'string') return undefined
    if (boardId !== undefined && typeof boardId !== 'string') return undefined
    const nodes = migrateSavedNodes(read).nodes.map((node) => withoutContentNodeSize(node))
    const isPlaced = ({ position }: AssetCanvasNode) =>
      Number.isFinite(position.x) && Number.isFinite(position.y)
    if (nodes.length === 0 || !nodes.every(isPlaced)) return undefined

    const empty = createAssetCanvasDocument()
    const editorLayout = { ...empty.editorLayout, nodes: canvasNodeLayouts(nodes) }
    return isAssetCanvasDocument({ ...empty, editorLayout, nodes, edges })
      ? { format, version, projectId, boardId, nodes, edges }
      : undefined
  } catch {
    return undefined
  }
}
