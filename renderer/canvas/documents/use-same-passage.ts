import { useLayoutEffect, useRef, type RefObject, type UIEvent } from 'react'
import { lineTop, movedOffset, textAbove } from '../../ui/behavior/text-area.ts'
import { keep, keptValue } from '../../ui/behavior/use-kept-state.ts'
import { clamp } from '../model/board-layout.ts'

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
  /** How many letters of the source lie above the top edge. Heights tell little: a picture is one line of the source. */
  const above = useRef(place === undefined ? 0 : keptValue(place, 0))
  useLayoutEffect(() => {
    if (above.current === 0) return // spares a layout for every node of a board that opens
    for (const pane of panes.current!.children) {
      if (pane instanceof HTMLTextAreaElement) scrollSource(pane, above.current)
      else scrollPage(pane as HTMLElement, above.current)
    }
  }, [panes, view])

  const shown = useRef({ text, above: 0, gap: 0 })
  useLayoutEffect(() => {
    const { text: before, above, gap } = shown.current
    const moved = movedOffset(before, text, above)
    shown.current = { text, above: moved, gap }
    const page = panes.current?.querySelector<HTMLElement>('.canvas-document-page')
    if (page && moved !== above) scrollPage(page, moved, gap)
  }, [panes, text])

  return ({ currentTarget: pane }: UIEvent<HTMLElement>) => {
    if (pane instanceof HTMLTextAreaElement) above.current = textAbove(pane)
    else {
      Object.assign(shown.current, pageAbove(pane))
      above.current = shown.current.above
    }
    if (place !== undefined) keep(place, above.current)
  }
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
        // Out of sight its blocks have no place yet. The containment keeps their margins inside, as otherwise.
        section.style.cssText = 'content-visibility: visible; contain: layout'
        const box = (section.children[at] ?? section).getBoundingClientRect()
        const frame = page.getBoundingClientRect()
        const scale = frame.height / page.offsetHeight // a board's zoom
        page.scrollTop += (box.top + (box.height * (above - start)) / length - frame.top - gap) / scale
        section.style.cssText = ''
        return
      }
      start += length
    }
  }
}

function sectionsOf(page: HTMLElement) {
  return page.querySelectorAll<HTMLElement>('.markdown-section')
}

function sourceLengths(section: HTMLElement) {
  return section.dataset.sourceLengths!.split(' ').map(Number)
}
