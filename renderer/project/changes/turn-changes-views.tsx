import { createContext, use, useCallback, useMemo, useState, type ReactNode } from 'react'
import type { TurnChange } from '#shared/agent/turns.ts'
import type { CheckpointChange } from '#shared/history/api.ts'
import { errorText } from '../../client/api-error.ts'
import type { Direction, FileView } from '../commands/file-changes.ts'

export type Loading<Value> =
  | { status: 'loading' }
  | { status: 'ready'; value: Value }
  | { status: 'failed'; message: string }

export interface FileRowState {
  open: boolean
  content?: Loading<FileView>
}

export interface Conflict {
  direction: Direction
  paths: string[]
  /** What the person agrees to by overwriting them. */
  expected: string[]
  /** Those of `paths` that the turn moved here from where they have no history. */
  onlyCopies: string[]
  blocked: boolean
  /** The names of canvas files, by path, with the nodes in question. */
  titles: Map<string, string>
  /** The files changed again after the person chose. */
  renewed: boolean
}

/** The state of one turn's footer. */
export interface CheckpointView {
  open: boolean
  files: Record<string, FileRowState>
  submitting: boolean
  list?: Loading<CheckpointChange[]>
  /** The first list, for a turn whose message names no files. */
  summary?: TurnChange[]
  result?: { changed: string[]; kept: number; left: number; direction: Direction; undone: boolean }
  conflict?: Conflict
  error?: string
}

export type UpdateView = (change: (view: CheckpointView) => CheckpointView) => void

const CLOSED: CheckpointView = { open: false, files: {}, submitting: false }

interface Views {
  views: ReadonlyMap<string, CheckpointView>
  update: (checkpointId: string, change: (view: CheckpointView) => CheckpointView) => void
}

const ViewsContext = createContext<Views | undefined>(undefined)

interface TurnChangesViewsProps {
  workspaceRevision: number
  children: ReactNode
}

/** Keeps each footer's state while its turn is unmounted and remounted. */
export function TurnChangesViews({ workspaceRevision, children }: TurnChangesViewsProps) {
  const [views, setViews] = useState<ReadonlyMap<string, CheckpointView>>(new Map())
  const update = useCallback<Views['update']>((checkpointId, change) => {
    setViews((current) => {
      const view = current.get(checkpointId) ?? CLOSED
      const next = change(view)
      return next === view ? current : new Map(current).set(checkpointId, next)
    })
  }, [])
  const [listedRevision, setListedRevision] = useState(workspaceRevision)
  if (listedRevision !== workspaceRevision) {
    setListedRevision(workspaceRevision)
    // The workspace changed, so the loaded lists are stale.
    setViews(new Map([...views].map(([id, view]) => [id, { ...view, list: undefined }])))
  }
  const value = useMemo(() => ({ views, update }), [views, update])
  return <ViewsContext value={value}>{children}</ViewsContext>
}

export function useCheckpointView(checkpointId: string): [CheckpointView, UpdateView] {
  const context = use(ViewsContext)
  if (!context) throw new Error('TurnChangesFooter must be used inside TurnChangesViews')
  const { views, update } = context
  const updateView = useCallback<UpdateView>((change) => update(checkpointId, change), [update, checkpointId])
  return [views.get(checkpointId) ?? CLOSED, updateView]
}

/** Loads a value into a slot of the view. An answer that arrives after the slot was cleared is dropped. */
export async function loadInto<Value>(
  request: Promise<Value>,
  put: (change: (current: Loading<Value> | undefined) => Loading<Value> | undefined) => void,
) {
  const marker: Loading<Value> = { status: 'loading' }
  put(() => marker)
  const settled: Loading<Value> = await request.then(
    (value) => ({ status: 'ready', value }),
    (error: unknown) => ({ status: 'failed', message: errorText(error) }),
  )
  put((current) => (current === marker ? settled : current))
}
