/*
 * Renders the context menu of a canvas for one of three cases: adding a node, the pane, or a node.
 * The kind of the request picks a row of `MENUS`, whose function returns the entries in sections,
 * and `NodeContextMenu` joins these with separators. Sections are put together from `entry`, which
 * gives a list of one item or none, so an action that doesn't apply vanishes when spread. The
 * component keeps no state: what is possible and what happens both come from its props.
 */
import type { ReactNode } from 'react'
import type { PluginCanvasNode } from '#shared/canvas/canvas-plugin-nodes.ts'
import { t } from '../../i18n/translate.ts'
import { formatShortcut, isMacPlatform } from '../../ui/behavior/key-presses.ts'
import {
  CopyIcon,
  DownloadIcon,
  DuplicateIcon,
  EditIcon,
  FileTextIcon,
  FullscreenIcon,
  GamepadIcon,
  HashIcon,
  ImportIcon,
  LayersIcon,
  PasteIcon,
  PlusIcon,
  ReapplyIcon,
  RefreshIcon,
  SkillIcon,
  TrashIcon,
  UndoIcon,
  UngroupIcon,
} from '../../ui/icons/icon-set.tsx'
import type { MenuItem } from '../../ui/overlays/menu.tsx'
import { CanvasContextMenu, type CanvasMenuRequest } from '../flow/canvas-context-menu.tsx'
import '../nodes/texts.ts'
import {
  addNodeMenuItems,
  usePluginCommandItems,
  uploadMenuItem,
  type AddNodeActionItem,
} from './add-node-catalog.tsx'
import '../../widgets/composer/menu/texts.ts'
import './texts.ts'

type Action = () => void

export interface NodeContextMenuProps {
  menu: CanvasMenuRequest
  pluginNodes: readonly PluginCanvasNode[]
  /**
   * `canUndo`, `canRedo`, `canPaste` and `canDuplicate` leave their entries in the menu and only
   * disable them.
   */
  canUndo: boolean
  canRedo: boolean
  canPaste: boolean
  canDuplicate: boolean
  /**
   * This flag and the next three remove their entries when false, instead of disabling them.
   */
  canUngroup: boolean
  canView: boolean
  canDownload: boolean
  canSendToProject: boolean
  /** The menu's node no longer exists. */
  nodeActionsDisabled: boolean
  importing: boolean
  onClose: Action
  onUndo: Action
  onRedo: Action
  onPaste: Action
  /**
   * Gets no board point, unlike the callback of the same name in `AddNodeMenu`.
   */
  onAdd: (item: AddNodeActionItem) => void
  onUpload: (files: File[]) => void
  onView: Action
  onDownload: Action
  onSendToProject: Action
  onCopy: Action
  onDuplicate: Action
  onUngroup: Action
  onDelete: Action
  // Each of these has an entry only when it is given.
  onRename?: Action
  /**
   * Like the other optional actions here, it is not affected by `nodeActionsDisabled`; leaving it
   * out is what removes the entry.
   */
  onCopyId?: Action
  onRegenerate?: Action
  onBatch?: Action
  onSaveStyleSkill?: Action
  onUseInDocument?: Action
  /** From `pluginNodeCommandInput`, for the commands of the slot "canvas.node". */
  pluginTarget?: { input: object }
}

/**
 * The keys are the kinds of a `CanvasMenuRequest`. `satisfies` checks the rows and types their
 * `props`, yet keeps the exact keys for the lookup by `menu.kind`.
 */
const MENUS = {
  add: {
    label: 'assetCanvas.addNode',
    sections: (props) => [addNodeMenuItems(props.pluginNodes, props.onAdd)],
  },
  pane: { label: 'assetCanvas.canvasActions', sections: paneSections },
  node: { label: 'assetCanvas.nodeActions', sections: nodeSections },
} satisfies Record<
  string,
  { label: string; sections: (props: NodeContextMenuProps, pluginCommands: MenuItem[]) => MenuItem[][] }
>

export function NodeContextMenu(props: NodeContextMenuProps) {
  const { label, sections } = MENUS[props.menu.kind]
  // Runs for all kinds, since a hook can't depend on the kind. Without a `pluginTarget` it gives
  // an empty list, and `nodeSections` alone reads it.
  const pluginCommands = usePluginCommandItems('canvas.node', props.pluginTarget)
  // Empty sections have to go before the separators are set, as `index` must count the remaining
  // ones. Sections [], [a], [], [b, c] become a, separator, b, c, with no separator at the top or
  // doubled.
  const items = sections(props, pluginCommands)
    .filter((section) => section.length > 0)
    .flatMap((section, index): MenuItem[] => (index > 0 ? ['separator', ...section] : section))
  return (
    <CanvasContextMenu
      screenPosition={props.menu.screenPosition}
      label={t(label)}
      items={items}
      onClose={props.onClose}
    />
  )
}

function paneSections(props: NodeContextMenuProps): MenuItem[][] {
  return [
    [
      ...entry('assetCanvas.ungroup', <UngroupIcon />, props.canUngroup && props.onUngroup),
      {
        label: t('assetCanvas.addNode'),
        icon: <PlusIcon />,
        items: addNodeMenuItems(props.pluginNodes, props.onAdd),
      },
      uploadMenuItem(props.importing, props.onUpload),
    ],
    [
      ...entry('assetCanvas.undo', <UndoIcon />, props.onUndo, { disabled: !props.canUndo }),
      ...entry('assetCanvas.redo', <ReapplyIcon />, props.onRedo, { disabled: !props.canRedo }),
      ...entry('assetCanvas.paste', <PasteIcon />, props.onPaste, { disabled: !props.canPaste }),
    ],
  ]
}

function nodeSections(props: NodeContextMenuProps, pluginCommands: MenuItem[]): MenuItem[][] {
  const { nodeActionsDisabled: disabled } = props
  // Just the hint shown beside the entry; the key isn't bound here.
  const deleteKey = isMacPlatform() ? '⌫' : 'Del'
  // Each inner list is a section of its own, so delete, as the last one, is set apart by a
  // separator. `canView && onView` gives `false` where viewing isn't possible, which `entry` takes
  // as no action.
  return [
    entry('assetCanvas.viewAction', <FullscreenIcon />, props.canView && props.onView, { disabled }),
    [
      ...entry('assetCanvas.regenerateFrom', <RefreshIcon />, props.onRegenerate),
      ...entry('assetCanvas.batchRun', <LayersIcon />, props.onBatch),
    ],
    [
      ...entry('assetCanvas.copyNode', <CopyIcon />, props.onCopy, {
        disabled,
        shortcut: formatShortcut('c'),
      }),
      ...entry('common.duplicate', <DuplicateIcon />, props.onDuplicate, {
        disabled: disabled || !props.canDuplicate,
      }),
      ...entry('common.rename', <EditIcon />, props.onRename),
      ...entry('assetCanvas.copyNodeId', <HashIcon />, props.onCopyId),
      ...entry('assetCanvas.ungroup', <UngroupIcon />, props.canUngroup && props.onUngroup),
    ],
    [
      ...entry('assetCanvas.download', <DownloadIcon />, props.canDownload && props.onDownload, { disabled }),
      ...addToEntries(props),
    ],
    entry('skillRequest.styleLabel', <SkillIcon />, props.onSaveStyleSkill),
    pluginCommands,
    entry('common.delete', <TrashIcon />, props.onDelete, { disabled, danger: true, shortcut: deleteKey }),
  ]
}

function addToEntries(props: NodeContextMenuProps): MenuItem[] {
  const { canSendToProject, onSendToProject, onUseInDocument, nodeActionsDisabled: disabled } = props
  // Builds the same two entries under either pair of labels.
  const targets = (project: string, document: string) => [
    ...entry(project, <GamepadIcon />, canSendToProject && onSendToProject, { disabled }),
    ...entry(document, <FileTextIcon />, onUseInDocument),
  ]
  // With one target or none, the entry stands in the section itself and needs its full label, such
  // as "Add to project…". With both, they move into an "Add to" submenu, where "Project…" and
  // "Document" are enough.
  if (!canSendToProject || !onUseInDocument)
    return targets('assetCanvas.addToProject', 'assetCanvas.addToDocument')
  const items = targets('assetCanvas.addToProjectTarget', 'assetCanvas.addToDocumentTarget')
  return [{ label: t('assetCanvas.addTo'), icon: <ImportIcon />, items }]
}

/** No entry without an action. */
function entry(
  key: string,
  icon: ReactNode,
  onSelect: Action | false | undefined,
  options?: { disabled: boolean; danger?: boolean; shortcut?: string },
): MenuItem[] {
  // Returns a list so that callers can spread it or use it as a whole section.
  return onSelect ? [{ label: t(key), icon, onSelect, ...options }] : []
}
