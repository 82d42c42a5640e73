import { useState } from 'react'
import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { errorText } from '../../../client/api-error.ts'
import type { CanvasTableStore } from '../table-store.ts'

export interface EditorMessage {
  role: 'alert' | 'status'
  text: string
}

/** Tells whether the table changed; gives `undefined` when the edit was refused. */
export type ApplyEdit = (edit: (table: CanvasTable) => CanvasTable, pushUndo?: boolean) => boolean | undefined

export type TableEdits = ReturnType<typeof useTableEdits>

/** Edits the store's working copy, which may be newer than the one drawn. A refusal becomes the editor's message. */
export function useTableEdits(store: CanvasTableStore, tableId: string) {
  const [message, setMessage] = useState<EditorMessage>()
  const session = () => store.sessions.get(tableId)!
  const fail = (error: unknown) => setMessage({ role: 'alert', text: errorText(error) })
  const apply: ApplyEdit = (edit, pushUndo) => {
    try {
      const changed = store.update(edit(session().local), pushUndo)
      setMessage(undefined)
      return changed
    } catch (error) {
      fail(error)
      return undefined
    }
  }
  const history = (direction: 'undo' | 'redo') => {
    setMessage(undefined)
    store.history(tableId, direction)
  }
  return { message, setMessage, fail, session, apply, history }
}
