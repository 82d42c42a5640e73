import { useSyncExternalStore } from 'react'
import { t } from '../../i18n/translate.ts'
import { EditIcon, MaximizeIcon, SpinnerIcon, TableIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { NodeResizeHandle } from '../flow/node-resize-handle.tsx'
import type { NodeViewData, TextModels } from '../model/node-views.ts'
import { NodeHeader, NodeSizeButtons } from '../nodes/chrome/node-header.tsx'
import { TableAiPanel } from './table-ai-panel.tsx'
import { TablePreview } from './table-preview.tsx'
import { useTableSession, type TablesContext } from './use-canvas-tables.ts'
import '../documents/file-views.css'
import '../nodes/texts.ts'
import './texts.ts'

export interface TableRuntime extends TextModels {
  tables: TablesContext
}

interface TableNodeProps {
  data: NodeViewData<'table'> & { tableRuntime: TableRuntime }
  selected: boolean
}

export function TableNode({ data, selected }: TableNodeProps) {
  const { tableId, nodeDetails, resizeRuntime, panelOpen } = data
  const { tables, ...textModels } = data.tableRuntime
  const session = useTableSession(tables.storage, tableId)
  const isWriting = useSyncExternalStore(
    tables.storage.subscribe,
    () => tables.storage.generation(tableId)?.generating === true,
  )
  const issue = session?.issue ?? tables.issues.find(({ id }) => id === tableId)?.message
  return (
    <>
      <NodeResizeHandle selected={selected} runtime={resizeRuntime} />
      <div className={classes('canvas-node-card canvas-file-card', selected && 'is-selected')}>
        <NodeHeader
          icon={isWriting ? SpinnerIcon : TableIcon}
          label={session?.local.title || t('assetCanvas.node.table')}
          details={nodeDetails}
        />
        {issue && (
          <p className="canvas-file-issue" role="status">
            {issue}
          </p>
        )}
        <div className={classes('canvas-file-body', selected && 'nowheel')}>
          {session ? (
            <TablePreview table={session.local} />
          ) : (
            <p className="canvas-file-note">{t('tableNode.unavailable')}</p>
          )}
        </div>
        {selected && (
          <footer className="canvas-file-footer nodrag nowheel">
            <div role="group" aria-label={t('tableNode.view')}>
              <IconButton
                size="sm"
                label={t('tableNode.edit')}
                disabled={!session}
                onClick={() => tables.open(tableId, 'edit')}
              >
                <EditIcon />
              </IconButton>
            </div>
            <NodeSizeButtons runtime={{ reset: resizeRuntime.reset }} />
            <IconButton
              size="sm"
              label={t('tableNode.expand')}
              disabled={!session}
              onClick={() => tables.open(tableId, 'preview')}
            >
              <MaximizeIcon />
            </IconButton>
          </footer>
        )}
      </div>
      {panelOpen && session && (
        <TableAiPanel tableId={tableId} store={tables.storage} textModels={textModels} />
      )}
    </>
  )
}
