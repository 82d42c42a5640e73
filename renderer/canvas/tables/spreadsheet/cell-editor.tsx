import {
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
} from 'react'
import { MAX_TABLE_CELL_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { formatCell, readTypedCell } from '#shared/canvas/canvas-table/column-cells.ts'
import type { CanvasCell, CanvasTableColumn } from '#shared/canvas/schemas/canvas-table-schema.ts'
import { errorText } from '../../../client/api-error.ts'
import { t } from '../../../i18n/translate.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { classes } from '../../../ui/kit/classes.ts'
import { useToast } from '../../../ui/overlays/toast.tsx'
import { ownDecimalSign } from '../cell-text.ts'
import '../texts.ts'
import { isCellBlock } from './table-edits.ts'

/** The keys that leave a cell. After typing over it the arrows do too; after Enter or F2 they move the caret. */
const LEAVING_KEYS = { type: /^(Tab|Enter|Arrow\w+|Page\w+)$/, edit: /^(Tab|Enter)$/ }

export interface CellEditorHandle {
  focus: () => void
  edit: () => void
  /** Ends the typing. False when the text doesn't fit the column: the field then stays, with the reason. */
  finish: () => boolean
}

const MAX_TOLD_CHARACTERS = 60

interface Typing {
  mode: keyof typeof LEAVING_KEYS
  text: string
  /** The cell's text before this typing, and after its last commit. */
  original: string
  committed: string
  /** A commit has pushed the one undo entry of this typing. */
  hasUndo: boolean
  /** `text` isn't stored: it doesn't parse, or an input method is still composing it. */
  isDirty: boolean
  error?: string
}

interface TableCellEditorProps {
  ref: Ref<CellEditorHandle>
  value: string
  label: string
  type: CanvasTableColumn['type']
  /** Tells whether the table changed. */
  onCommit: (cell: CanvasCell, pushUndo: boolean) => boolean
  /** Takes back what `onCommit` stored. */
  onRevert: () => void
  /** Tells whether the cells were taken. */
  onPasteCells: (clipboard: DataTransfer) => boolean
  /** A key that isn't the field's own. */
  onGridKey: (event: KeyboardEvent) => void
  /** Copy or cut while the person isn't typing. */
  onGridCopy: (event: ClipboardEvent) => void
}

/** The active cell's field. Until typing starts it is invisible and fully selected, so a key replaces the text. */
export function TableCellEditor(props: TableCellEditorProps) {
  const { ref, value, label, type, onCommit, onRevert, onPasteCells, onGridKey, onGridCopy } = props
  const field = useRef<HTMLTextAreaElement>(null)
  const isComposing = useRef(false)
  const toast = useToast()
  const [typed, setTyping] = useState<Typing>()
  const isOvertaken = typed && !typed.isDirty && typed.committed !== value // by an undo or someone else's edit
  const typing = isOvertaken ? begin(typed.mode, value) : typed
  useLayoutEffect(() => {
    if (!typing && document.activeElement === field.current) field.current!.select()
  })

  /** Text that doesn't fit takes back what was stored of its beginning, such as the 1 of "1x". */
  function committed(state: Typing): Typing {
    const sign = ownDecimalSign()
    try {
      const cell = readTypedCell(state.text, type, sign)
      const hasUndo = onCommit(cell, !state.hasUndo) || state.hasUndo
      return { ...state, committed: formatCell(cell, sign), hasUndo, isDirty: false, error: undefined }
    } catch (error) {
      return { ...reverted(state), error: errorText(error) }
    }
  }
  function reverted(state: Typing): Typing {
    const isStored = state.hasUndo && state.committed !== state.original && state.committed === value
    if (isStored) onRevert()
    return isStored ? { ...state, committed: state.original, hasUndo: false } : state
  }
  function change(text: string) {
    const next = { ...(typing ?? begin('type', value)), text, isDirty: true }
    setTyping({ ...(isComposing.current ? next : committed(next)), error: undefined })
  }
  function finish() {
    const result = typing?.isDirty ? committed(typing) : undefined
    setTyping(result?.isDirty ? result : undefined)
    return !result?.isDirty
  }
  function edit() {
    setTyping(typing ? { ...typing, mode: 'edit' } : begin('edit', value))
    if (!typing) field.current!.setSelectionRange(value.length, value.length)
  }
  function leave() {
    const result = typing?.isDirty ? committed(typing) : undefined
    setTyping(undefined)
    if (!result?.isDirty) return
    const text = result.text.slice(0, MAX_TOLD_CHARACTERS)
    const description = t('tableNode.misfit', { text, reason: result.error! })
    toast({ title: t('tableNode.oldValue', { cell: label }), description, tone: 'warning' })
  }
  const leaveWithTable = useEffectEvent(leave)
  useEffect(() => () => leaveWithTable(), [])
  useImperativeHandle(ref, () => ({
    focus: () => field.current!.focus({ preventScroll: true }),
    edit,
    finish,
  }))

  function handleKey(event: KeyboardEvent) {
    const { key, shiftKey, altKey } = event
    if (isComposingKey(event)) return
    if (key === 'F2' || (key === 'Enter' && !typing && !shiftKey)) {
      event.preventDefault()
      return edit()
    }
    if (!typing) return onGridKey(event)
    if (key === 'Escape') {
      event.stopPropagation() // only a second Escape closes the dialog
      reverted(typing)
      return setTyping(undefined)
    }
    const isLineBreak = key === 'Enter' && type === 'text' && (shiftKey || altKey)
    if (isLineBreak) {
      event.preventDefault()
      const { selectionStart, selectionEnd } = field.current!
      field.current!.setRangeText('\n', selectionStart, selectionEnd, 'end')
      return change(field.current!.value)
    }
    if (!LEAVING_KEYS[typing.mode].test(key)) return
    if (finish()) onGridKey(event)
    else event.preventDefault()
  }
  function paste(event: ClipboardEvent) {
    const text = event.clipboardData.getData('text/plain')
    if (!text && event.clipboardData.files.length > 0) return event.preventDefault() // a picture would empty the cell
    const isText = typing !== undefined || type === 'text'
    if (isText && !isCellBlock(text)) return // pasted like typing
    event.preventDefault()
    event.stopPropagation()
    const line = text.replace(/[\r\n]+$/, '') // the copy of a paragraph ends with a line break
    // The field's own undo knows no other insertion.
    if (typing && !isCellBlock(line)) return void document.execCommand('insertText', false, line)
    if (onPasteCells(event.clipboardData)) setTyping(undefined)
  }

  return (
    <div className={classes('canvas-cell-editor', typing && 'is-typing')}>
      <textarea
        ref={field}
        rows={1}
        value={typing?.text ?? value}
        maxLength={MAX_TABLE_CELL_LENGTH}
        inputMode={type === 'number' ? 'decimal' : undefined}
        spellCheck={false}
        aria-label={label}
        aria-invalid={typing?.error !== undefined || undefined}
        title={typing?.error}
        onChange={({ target }) => change(target.value)}
        onCompositionStart={() => (isComposing.current = true)}
        onCompositionEnd={({ currentTarget }) => {
          isComposing.current = false
          change(currentTarget.value)
        }}
        onFocus={({ currentTarget }) => typing || currentTarget.select()}
        onBlur={() => {
          isComposing.current = false
          if (document.activeElement === field.current) finish() // another window has the focus
          else leave()
        }}
        onKeyDown={handleKey}
        onPaste={paste}
        onCopy={typing ? undefined : onGridCopy}
        onCut={typing ? undefined : onGridCopy}
      />
      {typing?.error && <p role="alert">{typing.error}</p>}
    </div>
  )
}

function begin(mode: Typing['mode'], text: string): Typing {
  return { mode, text, original: text, committed: text, hasUndo: false, isDirty: false }
}
