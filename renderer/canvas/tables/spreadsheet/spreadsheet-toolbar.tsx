import { useRef } from 'react'
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS, MAX_TABLE_TEXT_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { importCanvasCsv } from '#shared/canvas/canvas-table/delimited-text.ts'
import { saveBlob } from '../../../client/downloads.ts'
import { t } from '../../../i18n/translate.ts'
import {
  CopyIcon,
  DownloadIcon,
  PlusIcon,
  ReapplyIcon,
  UndoIcon,
  UploadIcon,
} from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { readTextFile } from '../../transfer/text-file.ts'
import { copiedTable, exportedCsv, ownDecimalSign } from '../cell-text.ts'
import type { TableEdits } from './use-table-edits.ts'
import '../texts.ts'

interface SpreadsheetToolbarProps {
  edits: TableEdits
  onAddRow: () => void
  onAddColumn: () => void
}

export function SpreadsheetToolbar({ edits, onAddRow, onAddColumn }: SpreadsheetToolbarProps) {
  const chooser = useRef<HTMLInputElement>(null)
  const { local: table, undo, redo } = edits.session()
  const copy = () =>
    navigator.clipboard.writeText(copiedTable(table)).then(
      () => edits.setMessage({ role: 'status', text: t('tableNode.copied') }),
      () => edits.fail(t('tableNode.copyFailed')),
    )
  const exportCsv = () => {
    // Without the byte order mark, spreadsheet programs guess another encoding.
    const file = new Blob(['\uFEFF', exportedCsv(table)], { type: 'text/csv;charset=utf-8' })
    saveBlob(file, `${table.title || 'table'}.csv`)
  }
  const importCsv = async (file: File) => {
    if (file.size > MAX_TABLE_TEXT_LENGTH) return edits.fail(t('tableNode.tooLarge'))
    const text = await readTextFile(file)
    const usual = [ownDecimalSign()]
    edits.apply((current, answer) => importCanvasCsv(current, text, undefined, { answer, usual }))
  }
  const ghost = { size: 'sm', variant: 'ghost' } as const
  return (
    <div className="canvas-spreadsheet-toolbar">
      <Button
        {...ghost}
        icon={<PlusIcon />}
        aria-label={t('tableNode.addRow')}
        disabled={table.rows.length >= MAX_TABLE_ROWS}
        onClick={onAddRow}
      >
        {t('tableNode.row')}
      </Button>
      <Button
        {...ghost}
        icon={<PlusIcon />}
        aria-label={t('tableNode.addColumn')}
        disabled={table.columns.length >= MAX_TABLE_COLUMNS}
        onClick={onAddColumn}
      >
        {t('tableNode.column')}
      </Button>
      <span className="canvas-toolbar-separator" />
      <IconButton
        size="sm"
        label={t('tableNode.undo')}
        disabled={!undo.length}
        onClick={() => edits.history('undo')}
      >
        <UndoIcon />
      </IconButton>
      <IconButton
        size="sm"
        label={t('tableNode.redo')}
        disabled={!redo.length}
        onClick={() => edits.history('redo')}
      >
        <ReapplyIcon />
      </IconButton>
      <p
        className={classes(edits.message?.role === 'alert' && 'is-error')}
        role={edits.message?.role ?? 'status'}
        title={edits.message?.text}
      >
        {edits.message?.text}
      </p>
      <Button {...ghost} icon={<CopyIcon />} onClick={copy}>
        {t('tableNode.copyTsv')}
      </Button>
      <Button {...ghost} icon={<DownloadIcon />} onClick={exportCsv}>
        {t('tableNode.exportCsv')}
      </Button>
      <Button
        {...ghost}
        icon={<UploadIcon />}
        title={t('tableNode.importCsvTitle')}
        onClick={() => chooser.current!.click()}
      >
        {t('tableNode.importCsv')}
      </Button>
      <input
        ref={chooser}
        hidden
        type="file"
        accept=".csv,text/csv"
        onChange={({ target }) => {
          const file = target.files![0]
          target.value = '' // so that the same file can be picked again
          if (file) importCsv(file).catch(edits.fail)
        }}
      />
    </div>
  )
}
