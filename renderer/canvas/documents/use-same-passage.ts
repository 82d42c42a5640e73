import { useLayoutEffect, useRef, type RefObject, type UIEvent } from 'react'
import { keep, keptValue } from '../../ui/behavior/use-kept-state.ts'
import { clamp } from '../model/board-layout.ts'
import { lineTop } from './markdown-source.tsx'

/**
 * Lets a document's source and page show the same passage after a change of `view`. With a `place`, the passage is there
 * again when the document comes back. Returns the panes' `onScroll`.
 */
export function useSamePassage(panes: RefObject<HTMLElement | null>, view: unknown, place?: string) {
  /** How many letters of the source lie above the top edge. Heights tell little: a picture is one line of the source. */
  const above = useRef(place === undefined ? 0 : keptValue(place, 0))
  useLayoutEffect(() => {
    if (above.current === 0) return // spares a layout for every node of a board that opens
    for (const pane of panes.current!.children) {
      if (pane instanceof HTMLTextAreaElement) scrollSource(pane, above.current)
      else scrollPage(pane as HTMLElement, above.current)
    }
  }, [panes, view])
  return ({ currentTarget: pane }: UIEvent<HTMLElement>) => {
    above.current = pane instanceof HTMLTextAreaElement ? sourceAbove(pane) : pageAbove(pane)
    if (place !== undefined) keep(place, above.current)
  }
}

function sourceAbove(field: HTMLTextAreaElement): number {
  const { left, top } = field.getBoundingClientRect()
  const first = document.caretPositionFromPoint?.(left + 1, top + 1)
  if (first?.offsetNode === field) return first.offset
  return Math.round((field.scrollTop / field.scrollHeight) * field.value.length) // something lies over it
}

function scrollSource(field: HTMLTextAreaElement, above: number) {
  // The browser scrolls to the caret when the field gets the focus by a key.
  if (field.selectionEnd === 0) field.setSelectionRange(above, above)
  field.scrollTop = lineTop(field, above)
}

function pageAbove(page: HTMLElement): number {
  const { top } = page.getBoundingClientRect()
  let above = 0
  for (const section of sectionsOf(page)) {
    const lengths = sourceLengths(section)
    const isAbove = section.getBoundingClientRect().bottom <= top
    for (const [at, length] of lengths.entries()) {
      const box = isAbove ? undefined : (section.children[at] ?? section).getBoundingClientRect()
      if (box && box.bottom > top)
        return above + Math.round(length * clamp((top - box.top) / box.height, 0, 1))
      above += length
    }
  }
  return above
}

function scrollPage(page: HTMLElement, above: number) {
  let start = 0
  for (const section of sectionsOf(page)) {
    for (const [at, length] of sourceLengths(section).entries()) {
      if (start + length > above) {
        section.style.contentVisibility = 'visible' // out of sight its blocks have no place yet
        const box = (section.children[at] ?? section).getBoundingClientRect()
        const frame = page.getBoundingClientRect()
        const scale = frame.height / page.offsetHeight // a board's zoom
        page.scrollTop += (box.top + (box.height * (above - start)) / length - frame.top) / scale
        section.style.contentVisibility = ''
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
