import { NodeToolbar, Position, useViewportStore } from '@xyflow/react'
import type { ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { GroupIcon, PlayIcon, StopIcon, UngroupIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import type { EditorNode } from '../model/editor-node.ts'
import { absoluteNodePosition } from '../model/node-tree.ts'
import '../menus/texts.ts'
import './texts.ts'

export const TOOLBAR_OFFSET = 10
const GROUP_TOOLBAR_ROOM = 70
const BOARD_TOOLBAR_ROOM = 120
/** Lays the toolbar under the upper edge of a group that fills the pane. */
const INSIDE_OFFSET = -48

export interface GroupActions {
  onGroup?: () => void
  onUngroup?: () => void
}

interface Selection {
  selected: readonly EditorNode[]
  nodes: readonly EditorNode[]
}

export function GroupToolbar({ onGroup, onUngroup, ...selection }: Selection & GroupActions) {
  if (!onGroup && !onUngroup) return null
  return (
    <SelectionToolbar {...selection}>
      <GroupButtons onGroup={onGroup} onUngroup={onUngroup} />
    </SelectionToolbar>
  )
}

export interface GroupToolbarRun {
  stop: () => void
  isStopping: boolean
}

interface GroupRunToolbarProps extends Selection, GroupActions {
  /** Absent when the group can't run. */
  onExecute?: () => void
  /** Present while the group runs. */
  run?: GroupToolbarRun
}

export function GroupRunToolbar({ selected, nodes, onExecute, run, onUngroup }: GroupRunToolbarProps) {
  return (
    <SelectionToolbar selected={selected} nodes={nodes}>
      {run ? (
        <Button
          size="sm"
          variant="ghost"
          icon={<StopIcon />}
          title={t('assetCanvas.stopGroupHint')}
          disabled={run.isStopping}
          onClick={() => run.stop()}
        >
          {t('assetCanvas.stopGroup')}
        </Button>
      ) : (
        <Button
          size="sm"
          variant="ghost"
          icon={<PlayIcon />}
          disabled={!onExecute}
          onClick={() => onExecute!()}
        >
          {t('assetCanvas.runGroup')}
        </Button>
      )}
      <GroupButtons onUngroup={onUngroup} />
    </SelectionToolbar>
  )
}

export function GroupButtons({ onGroup, onUngroup }: GroupActions) {
  return (
    <>
      {onGroup && (
        <Button size="sm" variant="ghost" icon={<GroupIcon />} onClick={() => onGroup()}>
          {t('assetCanvas.createGroup')}
        </Button>
      )}
      {onUngroup && (
        <Button size="sm" variant="ghost" icon={<UngroupIcon />} onClick={() => onUngroup()}>
          {t('assetCanvas.ungroup')}
        </Button>
      )}
    </>
  )
}

/** Whether the topmost of the nodes begins less than `room` pixels below the top of the pane. */
export function useIsNearTop({ selected, nodes }: Selection, room: number): boolean {
  const top = Math.min(...selected.map((node) => absoluteNodePosition(node, nodes).y))
  return useViewportStore(({ transform: [, y, zoom] }) => y + top * zoom < room)
}

/** Whether the lowest of the nodes ends where the board's own toolbar lies. */
function useIsNearBottom({ selected, nodes }: Selection) {
  const bottom = Math.max(
    ...selected.map(
      (node) => absoluteNodePosition(node, nodes).y + (node.measured?.height ?? node.height ?? 0),
    ),
  )
  return useViewportStore(
    ({ height, transform: [, y, zoom] }) => y + bottom * zoom > height - BOARD_TOOLBAR_ROOM,
  )
}

function SelectionToolbar({ children, ...selection }: Selection & { children: ReactNode }) {
  const isNearTop = useIsNearTop(selection, GROUP_TOOLBAR_ROOM)
  const isInside = useIsNearBottom(selection) && isNearTop
  const isBelow = isNearTop && !isInside
  return (
    <NodeToolbar
      isVisible
      nodeId={selection.selected.map(({ id }) => id)}
      position={isBelow ? Position.Bottom : Position.Top}
      offset={isInside ? INSIDE_OFFSET : TOOLBAR_OFFSET}
      className="nodrag nopan nowheel"
    >
      <div className="canvas-toolbar" role="toolbar" aria-label={t('assetCanvas.groupToolbar')}>
        {children}
      </div>
    </NodeToolbar>
  )
}
