import { useState } from 'react'
import { UnclearNumberError, type DecimalSign } from '#shared/canvas/canvas-table/column-cells.ts'
import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { errorText } from '../../../client/api-error.ts'
import type { CanvasTableStore } from '../table-store.ts'

export interface EditorMessage {
  role: 'alert' | 'status'
  text: string
}

/** An edit that meets an unclear number is made again with the decimal sign that the person names. */
type TableEdit = (table: CanvasTable, answer?: DecimalSign) => CanvasTable

/** Tells whether the table changed; gives `undefined` when the edit was refused or waits for an answer. */
export type ApplyEdit = (edit: TableEdit, pushUndo?: boolean) => boolean | undefined

interface NumberQuestion {
  number: UnclearNumberError
  edit: TableEdit
}

export type TableEdits = ReturnType<typeof useTableEdits>

/** Edits the store's working copy, which may be newer than the one drawn. A refusal becomes the editor's message. */
export function useTableEdits(store: CanvasTableStore, tableId: string) {
  const [message, setMessage] = useState<EditorMessage>()
  const [question, setQuestion] = useState<NumberQuestion>()
  const session = () => store.sessions.get(tableId)!
  const fail = (error: unknown) => setMessage({ role: 'alert', text: errorText(error) })
  const apply: ApplyEdit = (edit, pushUndo) => {
    try {
      const changed = store.update(edit(session().local), pushUndo)
      setMessage(undefined)
      return changed
    } catch (error) {
      if (error instanceof UnclearNumberError) setQuestion({ number: error, edit })
      else fail(error)
      return undefined
    }
  }
  const answer = (sign?: DecimalSign) => {
    setQuestion(undefined)
    if (sign) apply((table) => question!.edit(table, sign))
  }
  const history = (direction: 'undo' | 'redo') => {
    setMessage(undefined)
    store.history(tableId, direction)
  }
  return { message, setMessage, fail, session, apply, history, question: question?.number, answer }
}
