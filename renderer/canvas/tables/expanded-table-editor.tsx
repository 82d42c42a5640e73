import { useState } from 'react'
import { t } from '../../i18n/translate.ts'
import { TableIcon } from '../../ui/icons/icon-set.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { ExpandedFrame } from '../documents/expanded-frame.tsx'
import { useTextModels } from '../documents/proposal-panel.tsx'
import type { TableMode } from '../model/workspace-actions.ts'
import { TableSpreadsheetEditor } from './spreadsheet/spreadsheet-editor.tsx'
import { TableAiPanel } from './table-ai-panel.tsx'
import { TableNotices } from './table-notices.tsx'
import { TablePreview } from './table-preview.tsx'
import { useTableSession, type TablesContext } from './use-canvas-tables.ts'
import './texts.ts'

interface ExpandedTableEditorProps {
  tables: TablesContext
  tableId: string
  initialMode: TableMode
  onClose: () => void
}

export function ExpandedTableEditor({ tables, tableId, initialMode, onClose }: ExpandedTableEditorProps) {
  const store = tables.storage
  const session = useTableSession(store, tableId)
  const textModels = useTextModels()
  const [mode, setMode] = useState(initialMode)
  if (!session) return null

  const { local: table, issue, conflict } = session
  const modes = (['edit', 'preview'] as const).map((value) => ({ value, label: t(`tableNode.${value}`) }))
  return (
    <ExpandedFrame
      label={t('canvas.expandedTable')}
      icon={<TableIcon />}
      title={{
        label: t('tableNode.title'),
        placeholder: t('canvasTable.untitled'),
        value: table.title,
        onChange: (title, isFirst) => store.update({ ...table, title }, isFirst),
      }}
      tools={
        <SegmentedControl
          size="sm"
          label={t('tableNode.view')}
          value={mode}
          options={modes}
          onChange={setMode}
        />
      }
      notices={<TableNotices store={store} />}
      onClose={onClose}
    >
      {issue && !conflict && (
        <p className="canvas-file-issue" role="alert">
          {issue}
        </p>
      )}
      {mode === 'edit' ? (
        <TableSpreadsheetEditor table={table} store={store} />
      ) : (
        <TablePreview table={table} />
      )}
      <TableAiPanel tableId={tableId} store={store} textModels={textModels} />
    </ExpandedFrame>
  )
}
