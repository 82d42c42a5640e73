import { defaultRangeExtractor, useVirtualizer, type Range } from '@tanstack/react-virtual'
import {
  Fragment,
  memo,
  useCallback,
  useMemo,
  type ComponentProps,
  type ReactNode,
  type RefObject,
} from 'react'
import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import type { CanvasTableColumn, CanvasTableRow } from '#shared/canvas/schemas/canvas-table-schema.ts'
import { t } from '../../i18n/translate.ts'
import { classes } from '../../ui/kit/classes.ts'
import './table-grid.css'
import './texts.ts'

/** Every row shows one line, the header too. The style sheet has the same two figures. */
export const ROW_HEIGHT = 34
export const ROW_NUMBER_WIDTH = 38
const DEFAULT_COLUMN_WIDTH = 180

const MAX_PLAIN_ROWS = 64
const MAX_PLAIN_COLUMNS = 12
const INITIAL_VIEWPORT = { width: 800, height: 600 }

export interface CellPlace {
  row: number
  column: number
}

interface TableGridProps extends Omit<ComponentProps<'table'>, 'ref'> {
  table: CanvasTable
  label: string
  scroller: RefObject<HTMLDivElement | null>
  /** Stays in the page when it is scrolled out of view, so that it keeps the focus. */
  kept?: CellPlace
  /** These give a `th`, a `th` and a `td`. */
  renderHeader: (column: CanvasTableColumn, at: number) => ReactNode
  renderRowHeader: (row: CanvasTableRow, at: number) => ReactNode
  renderCell: (row: CanvasTableRow, column: CanvasTableColumn, place: CellPlace) => ReactNode
}

/** A scrolling table. Of a large one it draws only the rows and columns in view, with spacers for the others. */
export function TableGrid(props: TableGridProps) {
  const { table, label, scroller, kept, renderHeader, renderRowHeader, renderCell, className, ...rest } =
    props
  const { rows, columns } = table
  const shownRows = useShownItems(rows, scroller, kept?.row, 'rows')
  const shownColumns = useShownItems(columns, scroller, kept?.column, 'columns')
  const across = (
    draw: (column: CanvasTableColumn, at: number) => ReactNode,
    gap: (size: number) => ReactNode,
  ) => withGaps(columns, shownColumns, columnWidth, draw, gap)
  return (
    <div
      ref={scroller}
      className={classes('canvas-table-scroll', className)}
      role="region"
      aria-label={label}
      // A grid's own cells take the focus; without them the keyboard scrolls the region.
      tabIndex={rest.role === 'grid' ? -1 : 0}
      data-modal-initial-focus // the title above it would take what the person types
    >
      <table
        {...rest}
        style={{ width: columnStart(columns, columns.length) }}
        aria-rowcount={rows.length + 1}
        aria-colcount={columns.length + 1}
      >
        <colgroup>
          <col style={{ width: ROW_NUMBER_WIDTH }} />
          {across(
            (column) => (
              <col style={{ width: columnWidth(column) }} />
            ),
            (width) => (
              <col style={{ width }} />
            ),
          )}
        </colgroup>
        <thead>
          <tr aria-rowindex={1}>
            <th scope="col">
              <span className="visually-hidden">{t('tableNode.rows')}</span>
            </th>
            {across(
              (column, at) => (
                <GridHeader {...{ column, at, renderHeader }} />
              ),
              emptyCell,
            )}
          </tr>
        </thead>
        <tbody>
          {withGaps(
            rows,
            shownRows,
            () => ROW_HEIGHT,
            (row, at) => (
              <GridRow {...{ row, at, columns, shownColumns, renderRowHeader, renderCell }} />
            ),
            (height) => (
              <tr aria-hidden style={{ height }} />
            ),
          )}
        </tbody>
      </table>
      {rows.length === 0 && <p className="canvas-table-empty">{t('tableNode.noRows')}</p>}
    </div>
  )
}

// Scrolling renders only `TableGrid` again, with the same props, so these three draw just what comes into view.

type Renderers<Name extends keyof TableGridProps> = Pick<TableGridProps, Name> & { at: number }

const GridHeader = memo(function GridHeader({
  column,
  at,
  renderHeader,
}: Renderers<'renderHeader'> & { column: CanvasTableColumn }) {
  return renderHeader(column, at)
})

interface GridRowProps extends Renderers<'renderRowHeader' | 'renderCell'> {
  row: CanvasTableRow
  columns: readonly CanvasTableColumn[]
  shownColumns: readonly number[]
}

const GridRow = memo(function GridRow({
  row,
  at,
  columns,
  shownColumns,
  renderRowHeader,
  renderCell,
}: GridRowProps) {
  const drawCell = (column: CanvasTableColumn, index: number) => (
    <GridCell {...{ row, at, column, index, renderCell }} />
  )
  return (
    <tr aria-rowindex={at + 2} data-index={at} data-row-id={row.id}>
      {renderRowHeader(row, at)}
      {withGaps(columns, shownColumns, columnWidth, drawCell, emptyCell)}
    </tr>
  )
})

interface GridCellProps extends Renderers<'renderCell'> {
  row: CanvasTableRow
  column: CanvasTableColumn
  index: number
}

const GridCell = memo(function GridCell({ row, at, column, index, renderCell }: GridCellProps) {
  return renderCell(row, column, { row: at, column: index })
})

function emptyCell() {
  return <td aria-hidden />
}

export function columnWidth({ width = DEFAULT_COLUMN_WIDTH }: CanvasTableColumn): number {
  return width
}

/** The distance of a column from the table's edge. */
export function columnStart(columns: readonly CanvasTableColumn[], at: number): number {
  return columns.slice(0, at).reduce((sum, column) => sum + columnWidth(column), ROW_NUMBER_WIDTH)
}

/** The indices to draw, ascending. */
function useShownItems(
  items: readonly (CanvasTableRow | CanvasTableColumn)[],
  scroller: RefObject<HTMLElement | null>,
  kept: number | undefined,
  axis: 'rows' | 'columns',
) {
  const horizontal = axis === 'columns'
  const enabled = items.length > (horizontal ? MAX_PLAIN_COLUMNS : MAX_PLAIN_ROWS)
  // oxlint-disable-next-line react/incompatible-library -- nothing of the virtualiser is memoised
  const virtualizer = useVirtualizer({
    enabled,
    horizontal,
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: (at) => (horizontal ? columnWidth(items[at] as CanvasTableColumn) : ROW_HEIGHT),
    // A new function also makes the virtualiser ask for the sizes again.
    getItemKey: useCallback((at: number) => items[at]!.id, [items]),
    paddingStart: horizontal ? ROW_NUMBER_WIDTH : ROW_HEIGHT,
    initialRect: INITIAL_VIEWPORT,
    overscan: horizontal ? 2 : 6,
    rangeExtractor: useCallback((range: Range) => withKept(defaultRangeExtractor(range), kept), [kept]),
  })
  const all = useMemo(() => [...items.keys()], [items])
  return enabled ? virtualizer.getVirtualIndexes() : all
}

function withKept(indices: number[], kept: number | undefined) {
  const isMissing = kept !== undefined && kept >= 0 && !indices.includes(kept)
  return isMissing ? [...indices, kept].sort((a, b) => a - b) : indices
}

/** Draws the shown items, and a gap as large as each run of others. */
function withGaps<Item extends { id: string }>(
  items: readonly Item[],
  shown: readonly number[],
  sizeOf: (item: Item) => number,
  draw: (item: Item, at: number) => ReactNode,
  drawGap: (size: number) => ReactNode,
) {
  const drawn: ReactNode[] = []
  let next = 0
  for (const at of [...shown, items.length]) {
    let gap = 0
    while (next < at) gap += sizeOf(items[next++]!)
    if (gap > 0) drawn.push(<Fragment key={`gap ${next}`}>{drawGap(gap)}</Fragment>)
    const item = items[next++]
    if (item) drawn.push(<Fragment key={item.id}>{draw(item, at)}</Fragment>)
  }
  return drawn
}
