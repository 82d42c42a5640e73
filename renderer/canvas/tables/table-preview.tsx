import { memo, useRef } from 'react'
import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { t } from '../../i18n/translate.ts'
import { shownCellText } from './cell-text.ts'
import { TableGrid } from './table-grid.tsx'
import './texts.ts'

export const TablePreview = memo(function TablePreview({ table }: { table: CanvasTable }) {
  return (
    <TableGrid
      table={table}
      label={t('tableNode.previewLabel')}
      scroller={useRef(null)}
      renderHeader={({ title, type }, at) => (
        <th scope="col" className={`is-${type}`} aria-colindex={at + 2}>
          {title}
        </th>
      )}
      renderRowHeader={(_, at) => <th scope="row">{at + 1}</th>}
      renderCell={(row, { id, type }, { column }) => (
        <td className={`is-${type}`} aria-colindex={column + 2}>
          {shownCellText(row, id)}
        </td>
      )}
    />
  )
})
