import { useLayoutEffect, useRef, type RefObject, type UIEvent } from 'react'
import { lineTop, movedOffset, textAbove } from '../../ui/behavior/text-area.ts'
import { keep, keptValue } from '../../ui/behavior/use-kept-state.ts'
import { clamp } from '../model/board-layout.ts'

/** In letters. Whoever scrolls the page no further than this goes on writing where they were. */
const SAME_PASSAGE = 300

/** Places are counted in letters of the source. Heights tell little: a picture is one line of it. */
interface Passage {
  /** How much lies above the top edge. */
  above: number
  /** Whether the page ends here. It may then be unable to show as little as the source. */
  isAtEnd?: boolean
  /** The last source, as it was left. */
  source?: ReturnType<typeof sourceOf>
}

/**
 * Lets a document's source and page show the same passage after a change of `view`, and the page also after a change of
 * its `text`. With a `place`, the passage is there again when the document comes back. Returns the panes' `onScroll`.
 */
export function useSamePassage(
  panes: RefObject<HTMLElement | null>,
  view: unknown,
  text: string,
  place?: string,
) {
  const passage = useRef<Passage>(place === undefined ? { above: 0 } : keptValue(place, { above: 0 }))
  useLayoutEffect(() => {
    const { source } = passage.current
    const field = panes.current!.querySelector('textarea')
    if (source && field?.selectionEnd === 0 && hasStayed(passage.current, field.value)) {
      const moved = (offset: number) => movedOffset(source.text, field.value, offset)
      passage.current.above = moved(source.above)
      field.setSelectionRange(moved(source.caret), moved(source.caret))
    }
    // At the start there is nothing to scroll, which spares a layout for every node of a board that opens.
    for (const pane of passage.current.above === 0 ? [] : panes.current!.children) {
      if (pane instanceof HTMLTextAreaElement) scrollSource(pane, passage.current.above)
      else scrollPage(pane as HTMLElement, passage.current.above)
    }
    if (!field) return
    passage.current.source = sourceOf(field, passage.current.above)
    return () => {
      passage.current.source = sourceOf(field, passage.current.source!.above)
      if (place !== undefined) keep(place, passage.current)
    }
  }, [panes, view, place])

  const shown = useRef({ text, above: 0, gap: 0 })
  useLayoutEffect(() => {
    const { text: before, above, gap } = shown.current
    const moved = movedOffset(before, text, above)
    shown.current = { text, above: moved, gap }
    const page = panes.current?.querySelector<HTMLElement>('.canvas-document-page')
    if (page && moved !== above) scrollPage(page, moved, gap)
  }, [panes, text])

  return ({ currentTarget: pane }: UIEvent<HTMLElement>) => {
    if (pane instanceof HTMLTextAreaElement) {
      const above = textAbove(pane)
      passage.current = { above, source: sourceOf(pane, above) }
    } else {
      Object.assign(shown.current, pageAbove(pane))
      passage.current.above = shown.current.above
      passage.current.isAtEnd = pane.scrollHeight - pane.scrollTop - pane.clientHeight < 2
    }
    if (place !== undefined) keep(place, passage.current)
  }
}

function sourceOf({ value, selectionEnd }: HTMLTextAreaElement, above: number) {
  return { text: value, caret: selectionEnd, above }
}

/** Whether the page still shows the passage of the source before it. */
function hasStayed({ above, isAtEnd, source }: Passage, text: string) {
  const before = movedOffset(source!.text, text, source!.above)
  return Math.abs(above - before) < SAME_PASSAGE || (isAtEnd && above < before)
}

function scrollSource(field: HTMLTextAreaElement, above: number) {
  // The browser scrolls to the caret when the field gets the focus by a key. Writing goes on at the end of a line.
  const caret = above + /\s*.*/.exec(field.value.slice(above))![0].length
  if (field.selectionEnd === 0) field.setSelectionRange(caret, caret)
  field.scrollTop = lineTop(field, above)
}

/** `gap` is how far below the top edge the next letter stands. */
function pageAbove(page: HTMLElement) {
  const { top } = page.getBoundingClientRect()
  let above = 0
  for (const section of sectionsOf(page)) {
    const lengths = sourceLengths(section)
    const isAbove = section.getBoundingClientRect().bottom <= top
    for (const [at, length] of lengths.entries()) {
      const box = isAbove ? undefined : (section.children[at] ?? section).getBoundingClientRect()
      if (box && box.bottom > top)
        return {
          above: above + Math.round(length * clamp((top - box.top) / box.height, 0, 1)),
          gap: Math.max(0, box.top - top),
        }
      above += length
    }
  }
  return { above, gap: 0 }
}

function scrollPage(page: HTMLElement, above: number, gap = 0) {
  let start = 0
  for (const section of sectionsOf(page)) {
    for (const [at, length] of sourceLengths(section).entries()) {
      if (start + length > above) {
        // Out of sight its blocks have no place yet.
        layOut(section)
        const box = (section.children[at] ?? section).getBoundingClientRect()
        const frame = page.getBoundingClientRect()
        const scale = frame.height / page.offsetHeight // a board's zoom
        // With guessed heights below, a page's end would come too early.
        let last = section
        while (last.nextElementSibling && last.getBoundingClientRect().bottom < box.top + frame.height) {
          last = last.nextElementSibling as HTMLElement
          layOut(last)
        }
        page.scrollTop += (box.top + (box.height * (above - start)) / length - frame.top - gap) / scale
        return
      }
      start += length
    }
  }
}

/** The containment keeps the margins of its blocks inside, as otherwise. */
function layOut(section: HTMLElement) {
  section.style.cssText = 'content-visibility: visible; contain: layout'
}

function sectionsOf(page: HTMLElement) {
  return page.querySelectorAll<HTMLElement>('.markdown-section')
}

function sourceLengths(section: HTMLElement) {
  return section.dataset.sourceLengths!.split(' ').map(Number)
}
