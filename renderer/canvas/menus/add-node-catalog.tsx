/*
 * Builds the menu entries that put things on a canvas: built-in nodes, plugin nodes, uploads and
 * plugin commands. The built-in catalog and the plugin nodes are merged into labelled groups,
 * which `addNodeMenuItems` flattens into the items of a menu. An entry is either an action or a
 * submenu of actions. Choosing a node or files changes nothing here but passes the choice to the
 * caller's callback, while a plugin command is run directly.
 */
import type { ComponentType } from 'react'
import type { PluginCanvasNode } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { CanvasNodeType } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { t } from '../../i18n/translate.ts'
import { BoxIcon, PlugIcon, SpinnerIcon, UploadIcon } from '../../ui/icons/icon-set.tsx'
import type { MenuItem } from '../../ui/overlays/menu.tsx'
import { usePluginCommands } from '../../widgets/plugins/plugin-commands.ts'
import { nodeAssetId } from '../model/editor-node.ts'
import { NODE_ICONS } from '../nodes/node-icons.ts'
import '../nodes/texts.ts'
import { chooseFiles } from '../transfer/choose-files.ts'
import '../transfer/texts.ts'
import './texts.ts'

export type AddNodeAction = { kind: 'node'; type: CanvasNodeType } | { kind: 'plugin'; node: string }

export interface AddNodeActionItem {
  label: string
  icon: ComponentType
  description?: string
  action: AddNodeAction
}

/**
 * A submenu holds actions, never further submenus, so translating its children takes one `map`.
 */
export type AddNodeItem =
  | AddNodeActionItem
  | { label: string; icon: ComponentType; children: AddNodeActionItem[] }

/** The built-in entries. Their labels are translation keys; `addNodeMenuGroups` gives them translated. */
export const ADD_NODE_CATALOG: readonly AddNodeItem[] = [
  builtIn('text', 'assetCanvas.node.text'),
  builtIn('document', 'assetCanvas.node.document'),
  builtIn('table', 'assetCanvas.node.table'),
  builtIn('image', 'assetCanvas.node.image'),
  builtIn('video', 'assetCanvas.node.video'),
  builtIn('audio', 'assetCanvas.node.audio'),
  {
    label: 'assetCanvas.node.threeD',
    icon: BoxIcon,
    children: [
      builtIn('model-3d', 'assetCanvas.node.model'),
      builtIn('animate-3d', 'assetCanvas.node.animation'),
    ],
  },
]

/**
 * Must stay a hoisted function: the catalog above calls it while the module loads, when a `const`
 * would not be initialised yet.
 */
function builtIn(type: keyof typeof NODE_ICONS, label: string): AddNodeActionItem {
  return { label, icon: NODE_ICONS[type], action: { kind: 'node', type } }
}

/**
 * Goes by the presence of the key, so a submenu must not carry `action`, not even as `undefined`.
 */
export function isCatalogAction(item: AddNodeItem): item is AddNodeActionItem {
  return 'action' in item
}

export function addNodeMenuGroups(
  pluginNodes: readonly PluginCanvasNode[] = [],
): { label: string; items: AddNodeItem[] }[] {
  // Copies the item. Writing into the shared catalog would make the next call look up a translated
  // label as if it were a key.
  const translated = <Item extends AddNodeItem>(item: Item): Item => ({ ...item, label: t(item.label) })
  const items = ADD_NODE_CATALOG.map((item) =>
    translated(isCatalogAction(item) ? item : { ...item, children: item.children.map(translated) }),
  )
  const builtIns = { label: t('assetCanvas.group.nodes'), items }
  if (pluginNodes.length === 0) return [builtIns]
  // Plugins keep the order of their first node: nodes of plugins a, b, a give one list of two and
  // one of one.
  const byPlugin = [...Map.groupBy(pluginNodes, ({ plugin }) => plugin).values()]
  return [builtIns, { label: t('assetCanvas.group.plugins'), items: byPlugin.map(pluginItem) }]
}

function pluginItem(nodes: PluginCanvasNode[]): AddNodeItem {
  const children = nodes.map(({ id, title, description }): AddNodeActionItem => {
    return { label: title, icon: PlugIcon, description, action: { kind: 'plugin', node: id } }
  })
  // A plugin's only node stands in the group directly, under its own title. `nodes` is never
  // empty, as `Map.groupBy` makes a list only for a key that it has met.
  return children.length === 1 ? children[0]! : { label: nodes[0]!.pluginName, icon: PlugIcon, children }
}

export function addNodeMenuItems(
  pluginNodes: readonly PluginCanvasNode[],
  onAdd: (item: AddNodeActionItem) => void,
): MenuItem[] {
  // Calls itself for the children of a submenu. `onAdd` gets the catalog item, not the menu item,
  // so the caller can read its `action`.
  const menuItem = (item: AddNodeItem): MenuItem => ({
    label: item.label,
    icon: <item.icon />,
    ...(isCatalogAction(item)
      ? { tooltip: item.description, onSelect: () => onAdd(item) }
      : { items: item.children.map(menuItem) }),
  })
  return addNodeMenuGroups(pluginNodes).flatMap(({ label, items }) => [
    { heading: label },
    ...items.map(menuItem),
  ])
}

export function uploadMenuItem(importing: boolean, onUpload: (files: File[]) => void): MenuItem {
  return {
    label: t(importing ? 'assetCanvas.uploading' : 'assetCanvas.upload'),
    icon: importing ? <SpinnerIcon /> : <UploadIcon />,
    disabled: importing,
    onSelect: () => chooseFiles({ multiple: true }, onUpload),
  }
}

/** The commands that the project's plugins put into a canvas menu. None without an argument. */
export function usePluginCommandItems(
  slot: 'canvas.add' | 'canvas.node',
  argument: { input: object } | undefined,
): MenuItem[] {
  // Called before the early return because React needs the same hooks in every render, whether or
  // not there is an argument.
  const { commands, run } = usePluginCommands(slot)
  if (!argument) return []
  return commands.map((command) => ({
    label: command.title,
    icon: <PlugIcon />,
    onSelect: () => void run(command, argument),
  }))
}

export function pluginBoardCommandInput(boardId: string) {
  return { input: { boardId } }
}

/**
 * A node without a type counts as 'asset'. `assetId` is left out, rather than set to `undefined`,
 * when the node has none.
 */
export function pluginNodeCommandInput(boardId: string, node: { id: string; type?: string; data: object }) {
  const assetId = nodeAssetId(node)
  return { input: { boardId, nodeId: node.id, nodeType: node.type ?? 'asset', ...(assetId && { assetId }) } }
}
