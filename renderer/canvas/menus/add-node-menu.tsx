/*
 * Renders the button that opens the add menu of a board, and the library picker that one of its
 * entries opens. Choices of nodes, files, assets and uploads go through `atCenter`, which pairs
 * them with the centre of the view and calls the matching callback. Plugin commands bypass it and
 * get just the board's id. The component's own state is whether the picker is open.
 */
import { useState } from 'react'
import type { PluginCanvasNode } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { t } from '../../i18n/translate.ts'
import { FolderIcon, GalleryIcon, PlusIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { PopoverMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
import { useViewCenter } from '../flow/viewport.ts'
import { NODE_ICONS } from '../nodes/node-icons.ts'
import { LibraryPicker, type LibraryFile } from '../transfer/library-picker.tsx'
import {
  addNodeMenuItems,
  pluginBoardCommandInput,
  usePluginCommandItems,
  uploadMenuItem,
  type AddNodeActionItem,
} from './add-node-catalog.tsx'
import '../documents/texts.ts'
import '../tables/texts.ts'
import './texts.ts'

interface ListedFile {
  type: 'document' | 'table'
  id: string
  /**
   * May be empty; the menu then shows the "untitled" text for the type.
   */
  title: string
}

interface AddNodeMenuProps {
  projectId: string
  boardId: string
  pluginNodes: readonly PluginCanvasNode[]
  /** The project's documents and tables that the board doesn't show. */
  files: readonly ListedFile[]
  importing: boolean
  /** Each is given the board point at the centre of the view. */
  onAdd: (item: AddNodeActionItem, point: CanvasPosition) => void
  onAddFile: (file: ListedFile, point: CanvasPosition) => void
  onAddAsset: (file: LibraryFile, point: CanvasPosition) => void
  onUpload: (files: File[], point: CanvasPosition) => void
}

export function AddNodeMenu({
  projectId,
  boardId,
  pluginNodes,
  files,
  importing,
  onAdd,
  onAddFile,
  onAddAsset,
  onUpload,
}: AddNodeMenuProps) {
  const viewCenter = useViewCenter()
  const pluginCommands = usePluginCommandItems('canvas.add', pluginBoardCommandInput(boardId))
  const [picking, setPicking] = useState(false)
  // The centre is read when something is chosen, not when the menu is rendered, so panning in
  // between counts. Without a centre the choice is dropped. The comma in `<Value,>` keeps TSX from
  // reading it as a tag.
  const atCenter = <Value,>(add: (value: Value, point: CanvasPosition) => void, value: Value) => {
    const point = viewCenter()
    if (point) add(value, point)
  }
  const fileItems = files.map((file) => {
    const Icon = NODE_ICONS[file.type]
    const label = file.title || t(file.type === 'document' ? 'canvasDocs.untitled' : 'canvasTable.untitled')
    return { label, icon: <Icon />, onSelect: () => atCenter(onAddFile, file) }
  })
  // The submenu of existing files is left out when there are none, so that it never opens empty.
  const items: MenuItem[] = [
    ...addNodeMenuItems(pluginNodes, (item) => atCenter(onAdd, item)),
    { heading: t('assetCanvas.group.assets') },
    uploadMenuItem(importing, (files) => atCenter(onUpload, files)),
    { label: t('assetCanvas.fromLibrary'), icon: <GalleryIcon />, onSelect: () => setPicking(true) },
    ...(files.length > 0
      ? [{ label: t('assetCanvas.existingFiles'), icon: <FolderIcon />, items: fileItems }]
      : []),
    ...pluginCommands,
  ]
  // The picker is a sibling of the menu, not part of it, so it can stay open after the menu has
  // closed.
  return (
    <>
      <PopoverMenu
        items={items}
        placement="top-start"
        trigger={(trigger) => (
          <IconButton {...trigger} label={t('assetCanvas.addNode')} active={trigger['aria-expanded']}>
            <PlusIcon />
          </IconButton>
        )}
      />
      {picking && (
        <LibraryPicker
          title={t('assetCanvas.addFromLibrary')}
          projectId={projectId}
          onSelect={(file) => {
            // Closes the picker first, and so even when `atCenter` finds no point and adds
            // nothing.
            setPicking(false)
            atCenter(onAddAsset, file)
          }}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  )
}
