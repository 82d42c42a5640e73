import { useLayoutEffect, useRef, type ComponentProps, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { mergeCanvasLines } from '#shared/canvas/merge/document-merge.ts'
import { t } from '../../i18n/translate.ts'
import { beginAtEnd } from '../../ui/behavior/editor-selection.ts'
import { undoRedoForKey } from '../flow/canvas-keys.ts'
import './document-text.css'
import './texts.ts'

interface MarkdownSourceProps extends Omit<ComponentProps<'textarea'>, 'value' | 'onChange' | 'ref'> {
  value: string
  onChange: (markdown: string) => void
  /** Undoes and redoes, because the field forgets its own history with every change that isn't typed. */
  onHistory?: (direction: 'undo' | 'redo') => void
}

/**
 * The field for a document's Markdown. Unlike a prompt's field it shows someone else's change even while it has the
 * focus, and keeps the caret: the next key would otherwise save the old text over that change.
 */
export function MarkdownSource({ value, onChange, onHistory, ...attributes }: MarkdownSourceProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  const isComposing = useRef(false)
  /** The text that the field's content descends from. It lags behind `value` only during a composition. */
  const shown = useRef(value)
  useLayoutEffect(() => {
    if (isComposing.current) return // a change of the field would cancel the input method
    shown.current = value
    showText(field.current!, value.replace(/\r\n?/g, '\n'))
  })

  const report = () => {
    // A text area has only LF; a file with CR LF keeps it, or every line would count as changed.
    const text = field.current!.value
    const typed = shown.current.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text
    onChange(shown.current === value ? typed : (mergeCanvasLines(shown.current, typed, value) ?? typed))
  }
  const endComposition = () => {
    if (!isComposing.current) return
    isComposing.current = false
    report()
  }
  const moveInHistory = (event: KeyboardEvent) => {
    const direction = undoRedoForKey(event)
    if (!direction || !onHistory || isComposing.current) return
    event.preventDefault()
    const before = field.current!.value
    flushSync(() => onHistory(direction))
    const end = changeEnd(before, field.current!.value)
    if (end !== undefined) showCaret(field.current!, end)
  }
  return (
    <textarea
      {...attributes}
      ref={field}
      className="canvas-markdown-source"
      placeholder={t('canvasDoc.placeholder')}
      spellCheck={false}
      onChange={() => isComposing.current || report()}
      onKeyDown={moveInHistory}
      onCompositionStart={() => (isComposing.current = true)}
      onCompositionEnd={endComposition}
      onBlur={endComposition}
    />
  )
}

/** For whoever asked for the source, if an element shows it now: the next letters go into it. */
export function focusSource(around: Element | null) {
  const field = around?.querySelector('textarea') ?? null
  field?.focus({ preventScroll: true })
  beginAtEnd(field)
}

/** Where the changed part of a text ends: the caret goes behind what an undo or redo has brought back. */
function changeEnd(before: string, after: string): number | undefined {
  if (before === after) return undefined
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let end = 0
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++
  return after.length - end
}

function showCaret(field: HTMLTextAreaElement, offset: number) {
  field.setSelectionRange(offset, offset)
  const top = lineTop(field, offset)
  const isInSight = top >= field.scrollTop && top < field.scrollTop + field.clientHeight * 0.9
  if (!isInSight) field.scrollTop = top - field.clientHeight / 2
}

/** Where the line of a place begins in a field's text. The field doesn't tell, so the text up to there is laid out in a copy. */
export function lineTop(field: HTMLTextAreaElement, offset: number): number {
  const { paddingTop, paddingLeft, paddingRight, lineHeight } = getComputedStyle(field)
  const copy = field.cloneNode() as HTMLTextAreaElement
  const width = field.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight)
  copy.style.cssText = `position: fixed; visibility: hidden; overflow: hidden; box-sizing: content-box; width: ${width}px; height: 0; padding: 0`
  copy.value = field.value.slice(0, offset)
  field.after(copy)
  const bottom = copy.scrollHeight
  copy.remove()
  return bottom - parseFloat(lineHeight) + parseFloat(paddingTop)
}

/** How many letters of the source lie above the top edge of its field. */
export function sourceAbove(field: HTMLTextAreaElement): number {
  const { left, top } = field.getBoundingClientRect()
  const share = field.scrollTop / field.scrollHeight
  return offsetAt(field, left + 1, top + 1) ?? Math.round(share * field.value.length)
}

/** Nothing where something lies over the field. */
function offsetAt(field: HTMLTextAreaElement, x: number, y: number): number | undefined {
  const position = document.caretPositionFromPoint?.(x, y)
  return position?.offsetNode === field ? position.offset : undefined
}

function showText(field: HTMLTextAreaElement, text: string) {
  const { value: before, selectionStart, selectionEnd, scrollTop } = field
  if (before === text) return
  // What changes above the line that one is writing or reading doesn't move it.
  const { left, width, bottom } = field.getBoundingClientRect()
  const [first, last = 0] = [sourceAbove(field), offsetAt(field, left + width / 2, bottom - 1)]
  const place = selectionStart >= first && selectionStart <= last ? selectionStart : first
  const moved = movedOffset(before, text, place)
  const top = moved === place ? undefined : lineTop(field, place) // takes a while in a long text
  field.value = text
  field.setSelectionRange(movedOffset(before, text, selectionStart), movedOffset(before, text, selectionEnd))
  field.scrollTop = top === undefined ? scrollTop : scrollTop + lineTop(field, moved) - top
}

/** Where a place in a text is after the text has changed around it. */
export function movedOffset(before: string, after: string, offset: number): number {
  const head = before.slice(0, offset)
  if (after.startsWith(head)) return offset
  if (after.endsWith(before.slice(offset))) return after.length - before.length + offset

  // Changes on both sides: look for the place's own line, nearest to where it was.
  const lines = head.split('\n')
  const [index, column] = [lines.length - 1, lines.at(-1)!.length]
  const own = before.split('\n')[index]
  const afterLines = after.split('\n')
  const found = afterLines.flatMap((line, at) => (line === own ? [at] : []))
  const [nearest = index] = found.sort((a, b) => Math.abs(a - index) - Math.abs(b - index))
  const start = afterLines.slice(0, nearest).reduce((length, line) => length + line.length + 1, 0)
  return Math.min(after.length, start + column)
}
