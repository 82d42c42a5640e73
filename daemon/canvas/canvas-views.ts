// Views are kept outside the workspace, so that panning a board changes no revision and no checkpoint.
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { EditorViewport } from '#shared/canvas/schemas/editor-layout-schema.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'
import { isMissing } from '../core/files/if-missing.ts'

const VIEWS_FILE = 'canvas-views.json'

/** Where this computer last showed the board. `storage` is the project's folder in the data directory. */
export async function readCanvasView(storage: string, boardId: string): Promise<EditorViewport | undefined> {
  return (await readViews(storage))?.get(boardId)
}

/** Without a view, forgets the board's. Callers hold the canvas lock. */
export async function saveCanvasView(
  storage: string,
  boardId: string,
  given?: EditorViewport,
): Promise<void> {
  const views = await readViews(storage)
  const view = asView(given)
  // A file that can't be read may be a newer version's, and a view is only a convenience.
  if (!views || sameJson(views.get(boardId), view)) return

  if (view) views.set(boardId, view)
  else views.delete(boardId)
  const text = JSON.stringify({ version: 1, boards: Object.fromEntries(views) })
  await writeFileAtomic(join(storage, VIEWS_FILE), `${text}\n`)
}

async function readViews(storage: string): Promise<Map<string, EditorViewport> | undefined> {
  const file = await readFile(join(storage, VIEWS_FILE), 'utf8').then(parseJson, (error: unknown) =>
    isMissing(error) ? { version: 1, boards: {} } : undefined,
  )
  if (!isRecord(file) || file.version !== 1 || !isRecord(file.boards)) return undefined

  const views = new Map<string, EditorViewport>()
  for (const [boardId, entry] of Object.entries(file.boards)) {
    const view = asView(entry)
    if (view) views.set(boardId, view)
  }
  return views
}

function asView(value: unknown): EditorViewport | undefined {
  const { x, y, zoom } = asRecord(value)
  return isNumber(x) && isNumber(y) && isNumber(zoom) && zoom > 0 ? { x, y, zoom } : undefined
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value)
}
