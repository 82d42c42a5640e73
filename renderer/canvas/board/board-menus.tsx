import { useStore } from 'zustand'
import type { CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { t } from '../../i18n/translate.ts'
import { CursorIcon } from '../../ui/icons/icon-set.tsx'
import type { MenuItem } from '../../ui/overlays/menu.tsx'
import { useToast } from '../../ui/overlays/toast.tsx'
import { CanvasContextMenu, type CanvasMenuRequest } from '../flow/canvas-context-menu.tsx'
import { mediaNodeAsset } from '../media-tools/media-selection.ts'
import {
  ADD_NODE_CATALOG,
  isCatalogAction,
  pluginNodeCommandInput,
  type AddNodeActionItem,
} from '../menus/add-node-catalog.tsx'
import { NodeContextMenu, type NodeContextMenuProps } from '../menus/node-context-menu.tsx'
import { nodeAssetId, type EditorNode } from '../model/editor-node.ts'
import '../nodes/chrome/texts.ts'
import { toBoardNode } from '../rules/board-form.ts'
import { canBatchFrom, canRegenerateFrom, shownImageAssetId } from '../rules/chain-offers.ts'
import { copiedNodes } from '../transfer/node-clipboard.ts'
import { copyNodes, duplicateNodes, pasteNodes } from './commands/clipboard.ts'
import { addFromPort, canPickReferences, fitsPort, startPicking } from './commands/connections.ts'
import { regenerateFrom } from './commands/generation.ts'
import { ungroupSelection } from './commands/groups.ts'
import { importFiles } from './commands/imports.ts'
import { downloadNodeAsset, sendToProject } from './commands/media-files.ts'
import { addBuiltInNode, addPluginNode, deleteNodes } from './commands/nodes.ts'
import type { BoardSession, Port } from './state/board-session.ts'
import './texts.ts'

const DUPLICATE_OFFSET = 20

interface BoardMenusProps {
  session: BoardSession
  /** What the menu of a port may offer. */
  portItems?: readonly AddNodeActionItem[]
  /** Replaces entries of the context menu. */
  entries?: (node: EditorNode) => Partial<NodeContextMenuProps>
}

export function BoardMenus(props: BoardMenusProps) {
  const { session } = props
  const menu = useStore(session.store, ({ menu }) => menu)
  const port = useStore(session.store, ({ portMenu }) =>
    session.node(portMenu?.nodeId) ? portMenu : undefined,
  )
  return (
    <>
      {port && <PortMenu {...props} port={port} />}
      {menu && <BoardContextMenu {...props} menu={menu} />}
    </>
  )
}

export function addMenuItem(session: BoardSession, { action }: AddNodeActionItem, point: CanvasPosition) {
  if (action.kind === 'plugin') addPluginNode(session, action.node, point)
  else void addBuiltInNode(session, action.type, point)
}

/** The kinds of node that can be added at a port, already connected. */
function PortMenu({
  session,
  port,
  portItems = ADD_NODE_CATALOG.filter(isCatalogAction),
}: BoardMenusProps & { port: Port }) {
  const { nodeId, side, handle, screenPosition } = port
  const label = t(side === 'target' ? 'canvasInteraction.addContext' : 'canvasInteraction.continueFromNode')
  const pick: MenuItem = {
    label: t('canvasInteraction.canvasReference'),
    icon: <CursorIcon />,
    disabled: !canPickReferences(session, nodeId),
    onSelect: () => startPicking(session, nodeId, handle),
  }
  const offers = portItems.flatMap(({ label, icon: Icon, action }) =>
    action.kind === 'node' && action.type !== 'table' && fitsPort(session, port, action.type)
      ? [{ label: t(label), icon: <Icon />, onSelect: () => void addFromPort(session, port, action.type) }]
      : [],
  )
  const items: MenuItem[] = [
    { heading: label },
    ...(side === 'target' ? [pick] : []),
    ...(offers.length > 0 ? offers : [{ label: t('canvasInteraction.noCompatibleNodes'), disabled: true }]),
  ]
  const close = () => session.set({ portMenu: undefined })
  return <CanvasContextMenu screenPosition={screenPosition} label={label} items={items} onClose={close} />
}

function BoardContextMenu({ session, menu, entries }: BoardMenusProps & { menu: CanvasMenuRequest }) {
  const { nodes, catalogs, importing } = useStore(session.store)
  const toast = useToast()
  const node = session.node(menu.nodeId)
  const hasAsset = node !== undefined && nodeAssetId(node) !== undefined
  const copied = copiedNodes()
  const withNode = (act: (node: EditorNode) => unknown) => () => {
    if (node) act(node)
  }
  const copyId = ({ id }: EditorNode) =>
    navigator.clipboard.writeText(id).then(
      () => toast({ title: t('common.copied'), tone: 'success' }),
      () => toast({ title: t('common.copyFailed'), tone: 'danger' }),
    )
  return (
    <NodeContextMenu
      menu={menu}
      pluginNodes={catalogs.pluginNodes}
      importing={importing}
      nodeActionsDisabled={menu.kind === 'node' && !node}
      canUndo={session.history.canUndo}
      canRedo={session.history.canRedo}
      canPaste={copied !== undefined}
      canDuplicate={node !== undefined}
      canUngroup={nodes.some(({ type, selected }) => selected && type === 'group')}
      canView={node !== undefined && mediaNodeAsset(node) !== undefined}
      canDownload={hasAsset}
      canSendToProject={hasAsset}
      onClose={() => session.set({ menu: undefined })}
      onUndo={() => session.undo()}
      onRedo={() => session.redo()}
      onPaste={() => copied && void pasteNodes(session, copied, menu.flowPosition)}
      onAdd={(item) => addMenuItem(session, item, menu.flowPosition)}
      onUpload={(files) => importFiles(session, files, menu.flowPosition)}
      onUngroup={() => ungroupSelection(session)}
      onView={withNode(({ id }) => session.set({ viewing: id }))}
      onDownload={withNode((node) => downloadNodeAsset(session, node))}
      onSendToProject={withNode((node) => sendToProject(session, node))}
      onCopy={withNode(({ id }) => copyNodes(session, [id]))}
      onDuplicate={withNode(({ id }) => duplicateNodes(session, [id], DUPLICATE_OFFSET))}
      onDelete={withNode(({ id }) => deleteNodes(session, [id]))}
      onCopyId={node && withNode(copyId)}
      {...(node && offersFor(session, node))}
      {...(node && entries?.(node))}
    />
  )
}

/** The entries that only some nodes have. */
function offersFor(session: BoardSession, node: EditorNode) {
  const { id } = node
  const { nodes } = session.board()
  const { documents, onSaveStyleSkill } = session.state
  const image = shownImageAssetId(toBoardNode(node))
  const text = node.type === 'text' && node.data.text.trim() ? node.data.text : undefined
  const when = (offered: unknown, act: () => unknown) => (offered ? () => void act() : undefined)
  return {
    // After the closing menu has given the focus back, which would end the renaming.
    onRename: () => void setTimeout(() => session.set({ renaming: id })),
    onRegenerate: when(!session.isBusy(id) && canRegenerateFrom(nodes, id), () =>
      regenerateFrom(session, id),
    ),
    onBatch: when(canBatchFrom(nodes, id), () => session.set({ batchSource: id })),
    onSaveStyleSkill: image === undefined ? undefined : onSaveStyleSkill,
    onUseInDocument: when(text ?? image, () =>
      text ? documents.appendText(text) : documents.appendImage(image!),
    ),
    pluginTarget: pluginNodeCommandInput(session.boardId, node),
  }
}
