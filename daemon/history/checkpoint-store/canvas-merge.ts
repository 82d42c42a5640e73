import { isCanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { boardFileValidator } from '#shared/canvas/canvas-validators.ts'
import { mergeCanvasDocument } from '#shared/canvas/merge/board-merge.ts'
import { joinNeighbouringLines, mergeCanvasLines } from '#shared/canvas/merge/document-merge.ts'
import { mergeCanvasTable } from '#shared/canvas/merge/table-merge.ts'
import type { CanvasBoard } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { canvasBoardContent, placeNodes } from '../../projects/canvas-boards.ts'
import { formatCanvasJson } from '../../projects/canvas-files.ts'
import { readObject } from '../checkpoint-objects/read.ts'
import { writeObjectAtOnce } from '../checkpoint-objects/write.ts'
import type { FileSide } from './compare.ts'
import type { StoreTools } from './store-tools.ts'

/** Three versions of a file: two went on from `base`. */
export interface Versions<Version> {
  base: Version | undefined
  ours: Version
  theirs: Version | undefined
}

/** Whose version stays of what both changed. "both": of lines, theirs with what is new in ours. */
export type Winner = 'ours' | 'theirs' | 'both'

export interface Merged<Version> {
  /** Absent when nothing is left of the file. */
  file: Version | undefined
  /** Whether both changed the same. */
  isConflict: boolean
  /** The nodes of a board that both changed. */
  nodes: string[]
}

/** Merges a board node by node, a document line by line, a table cell by cell; `undefined` where that can't be done. */
export async function mergeCanvasFile(
  store: string,
  path: string,
  { base, ours, theirs }: Versions<FileSide>,
  winner: Winner,
  { objects }: StoreTools,
): Promise<Merged<FileSide> | undefined> {
  const merge = mergeOf(path)
  if (!merge) return undefined
  const read = async ({ oid }: FileSide) => (await readObject(store, oid, 'blob')).toString('utf8')
  const texts = {
    base: base && (await read(base)),
    ours: await read(ours),
    theirs: theirs && (await read(theirs)),
  }
  const result = merge(texts, winner)
  if (!result) return undefined
  const { file: text } = result
  if (text === undefined) return { ...result, file: undefined }
  if (text === texts.ours) return { ...result, file: ours }
  const oid = await writeObjectAtOnce(store, 'blob', Buffer.from(text), objects)
  return { ...result, file: { oid, mode: ours.mode } }
}

export function isMergeable(path: string): boolean {
  return mergeOf(path) !== undefined
}

function mergeOf(path: string) {
  return MERGES.find(({ folder }) => isUnder(path, folder))?.merge
}

type MergeTexts = (texts: Versions<string>, winner: Winner) => Merged<string> | undefined

const MERGES: { folder: string; merge: MergeTexts }[] = [
  { folder: 'canvas/boards', merge: mergeBoards },
  { folder: 'canvas/documents', merge: mergeDocuments },
  { folder: 'canvas/tables', merge: mergeTables },
]

/** A board that one side doesn't have counts as an empty one there: what the other put on it stands for itself. */
function mergeBoards(texts: Versions<string>, winner: Winner): Merged<string> | undefined {
  const ours = readBoard(texts.ours)
  if (!ours) return undefined
  const versionOf = (text: string | undefined) =>
    text === undefined
      ? { ...ours, nodes: [], edges: [], editorLayout: { ...ours.editorLayout, nodes: {} } }
      : readBoard(text, ours)
  const [base, theirs] = [versionOf(texts.base), versionOf(texts.theirs)]
  if (!base || !theirs) return undefined

  const nodes = new Set<string>()
  const board = mergeCanvasDocument(base, ours, theirs, (our, their) => {
    nodes.add(our.id)
    return winner === 'theirs' ? their : our
  })
  if (!board) return undefined
  const isGone = texts.theirs === undefined && board.nodes.length === 0
  const isSame = sameJson(board, ours) // however its text is written
  const file = isGone ? undefined : isSame ? texts.ours : formatCanvasJson(canvasBoardContent(board))
  return { file, isConflict: nodes.size > 0, nodes: [...nodes] }
}

/** `beside` has the places of nodes that an agent left without one. */
function readBoard(text: string, beside?: CanvasBoard): CanvasBoard | undefined {
  const board = parseJson(text)
  return boardFileValidator.check(board) ? placeNodes(board, beside?.editorLayout.nodes) : undefined
}

function mergeDocuments({ base, ours, theirs }: Versions<string>, winner: Winner) {
  if (base === undefined || theirs === undefined) return undefined
  let isConflict = false
  const settle = (old: string[], our: string[], their: string[]) => {
    isConflict = true
    if (winner === 'both') return [...their, ...our.filter((line) => !old.includes(line))]
    return winner === 'ours' ? our : their
  }
  const join = (...versions: [string[], string[], string[]]) => joinNeighbouringLines(...versions, settle)
  const file = mergeCanvasLines(base, ours, theirs, join)
  return file === undefined ? undefined : { file, isConflict, nodes: [] }
}

function mergeTables(texts: Versions<string>) {
  const [base, ours, theirs] = [texts.base, texts.ours, texts.theirs].map((text = '') => parseJson(text))
  if (!isCanvasTable(base) || !isCanvasTable(ours) || !isCanvasTable(theirs)) return undefined
  const merged = mergeCanvasTable(base, ours, theirs)
  return merged && { file: formatCanvasJson(merged), isConflict: false, nodes: [] }
}
