/*
 * Draws a group as a frame with a heading, adding a resize handle while it is selected. The
 * heading can be edited in place only when the node details supply a `rename` callback; otherwise
 * it is plain text.
 */
import { MAX_CANVAS_NAME_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { t } from '../../i18n/translate.ts'
import { GroupIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { NodeResizeHandle } from '../flow/node-resize-handle.tsx'
import type { NodeViewProps } from '../model/node-views.ts'
import '../texts.ts'
import { InlineRename } from './chrome/node-header.tsx'
import './nodes.css'

export function GroupNode({ data, selected }: NodeViewProps<'group'>) {
  const { title, description, rename } = data.nodeDetails
  const unnamed = t('assetCanvas.groupName')
  // An empty name counts as missing here. With the title "Cast" and the name "Group 2", the rename
  // field shows "Cast" over the placeholder "Group 2"; without a title it shows "Group 2" over the
  // generic name.
  const name = data.name || unnamed
  return (
    <>
      {selected && <NodeResizeHandle selected runtime={data.resizeRuntime} />}
      <div className={classes('canvas-group', selected && 'is-selected')}>
        <div className="canvas-group-heading" title={description}>
          <GroupIcon size="sm" />
          {rename ? (
            <InlineRename
              name={title || name}
              placeholder={title ? name : unnamed}
              maxLength={MAX_CANVAS_NAME_LENGTH}
              onFinish={rename}
            />
          ) : (
            <strong className="canvas-node-title">{title || name}</strong>
          )}
        </div>
      </div>
    </>
  )
}
