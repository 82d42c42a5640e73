/*
 * Draws sections of plugins as a grid of cards in which only the rows near the visible part of the
 * page exist in the DOM. The measured width gives the number of columns, which cuts each section
 * into a heading and rows. The virtualizer places those rows against the surrounding page's scroll
 * position.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { useLayoutEffect, useState, type ReactNode } from 'react'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { useElementSize } from '../../../ui/behavior/use-element-size.ts'
import type { FilledSection } from './shelves.ts'

const CARD_MIN_WIDTH = 220
const ROW_HEIGHT = 128
const HEADING_HEIGHT = 44
/** A view this short is drawn whole, so that screen readers and find-in-page reach all of it. */
const WHOLE_VIEW_ROWS = 21

interface ShelfGridProps {
  sections: FilledSection[]
  heading: (section: FilledSection) => ReactNode
  card: (plugin: ListedPlugin) => ReactNode
}

/** Headings and rows of cards, as one virtual list that scrolls with the page. */
export function ShelfGrid({ sections, heading, card }: ShelfGridProps) {
  // Kept in state instead of a ref, since the width and the scroller can only be found by another
  // render after the element is mounted.
  const [grid, setGrid] = useState<HTMLDivElement | null>(null)
  const width = useElementSize(grid, 'clientWidth')
  // A width of 700 gives 3 columns; below 220 there is still one.
  const columns = Math.max(1, Math.floor(width / CARD_MIN_WIDTH))
  // Nothing is laid out before the first measurement, as a width of 0 would give one column and
  // far too many rows.
  const rows = width === 0 ? [] : sections.flatMap((section) => rowsOf(section, columns))

  const scroller = grid?.closest('.sidebar-page') ?? null
  const [offset, setOffset] = useState(0)
  useLayoutEffect(() => {
    if (!grid || !scroller) return
    // The distance from the top of the scrolled content to the grid, whatever the current scroll
    // position: a grid at 300 in a scroller at 100 that is scrolled by 50 starts at 250.
    setOffset(grid.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop)
  }, [grid, scroller, width])

  // oxlint-disable-next-line react/incompatible-library -- the React Compiler isn't used
  const list = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller,
    // A heading has no start, so its key ends in "undefined" and can't clash with the section's
    // row at 0.
    getItemKey: (at) => `${rows[at]!.section.id}:${rows[at]!.start}`,
    // Rows aren't measured afterwards, so these heights are also the ones drawn.
    estimateSize: (at) => (rows[at]!.start === undefined ? HEADING_HEIGHT : ROW_HEIGHT),
    scrollMargin: offset,
    overscan: rows.length <= WHOLE_VIEW_ROWS ? WHOLE_VIEW_ROWS : 3,
  })
  return (
    <div ref={setGrid} className="discover-grid" style={{ height: list.getTotalSize() }}>
      {list.getVirtualItems().map(({ key, index, start: top, size }) => {
        const { section, start } = rows[index]!
        // The virtualizer counts from the top of the scrolled content, but the rows are placed
        // inside the grid.
        const place = { top: top - offset, height: size }
        return start === undefined ? (
          <div key={key} className="discover-heading" style={place}>
            {heading(section)}
          </div>
        ) : (
          <div
            key={key}
            className="discover-row"
            style={{ ...place, gridTemplateColumns: `repeat(${columns}, 1fr)` }}
          >
            {section.plugins.slice(start, start + columns).map(card)}
          </div>
        )
      })}
    </div>
  )
}

/** `start` is the index of a row's first plugin; the heading has none. */
function rowsOf(section: FilledSection, columns: number): { section: FilledSection; start?: number }[] {
  // Seven plugins in 3 columns make 3 rows, starting at 0, 3 and 6; the last holds one card.
  const length = Math.ceil(section.plugins.length / columns)
  return [{ section }, ...Array.from({ length }, (_, row) => ({ section, start: row * columns }))]
}
