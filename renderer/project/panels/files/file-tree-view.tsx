import {
  createContext,
  use,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  type MouseEvent,
} from 'react'
import {
  Tree,
  type NodeApi,
  type NodeRendererProps,
  type RowRendererProps,
  type TreeApi,
} from 'react-arborist'
import { t } from '../../../i18n/translate.ts'
import { hasLostFocus } from '../../../ui/behavior/lost-focus.ts'
import { useElementSize } from '../../../ui/behavior/use-element-size.ts'
import {
  BlankIcon,
  ChevronRightIcon,
  FileCodeIcon,
  FileTextIcon,
  FolderIcon,
  FolderOpenIcon,
  GlobeIcon,
  HashIcon,
  ImageIcon,
  MusicIcon,
} from '../../../ui/icons/icon-set.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { extensionOf } from './file-kinds.ts'
import { buildFileTree, filterFiles, type FileNode } from './file-tree.ts'
import './texts.ts'
import type { MenuTarget } from './use-file-actions.tsx'
import type { FileList } from './use-file-list.ts'

/** react-arborist keeps ids as keys of plain objects, where a folder named `constructor` would count as open. */
const treeId = (path: string) => `/${path}`

/** The library would explain in English how to drag, which is switched off. */
const NO_DRAG_HELP = { screenReaderInstructions: { draggable: '' } }

interface FileTreeViewProps {
  list: FileList
  /** Trimmed. */
  filter: string
  selectedPath: string | undefined
  openFileRequestId: number | undefined
  onSelect: (path: string) => void
  /** Absent while no menu may open. */
  onMenu: ((target: MenuTarget) => void) | undefined
}

interface RowActions {
  selectedPath: string | undefined
  openMenu: (event: MouseEvent, node: FileNode) => void
}

const RowContext = createContext<RowActions>(null!)

export function FileTreeView(props: FileTreeViewProps) {
  const { list, filter, selectedPath, openFileRequestId, onSelect, onMenu } = props
  const [area, setArea] = useState<HTMLElement | null>(null)
  const height = useElementSize(area, 'clientHeight')
  const [tree, setTree] = useState<TreeApi<FileNode> | null>()
  // Filtered here: the library would build a node for each of 20,000 files before it filters them.
  const files = useMemo(() => (filter ? filterFiles(list.files, filter) : list.files), [list.files, filter])
  const nodes = useMemo(() => buildFileTree(files), [files])

  const revealed = useRef<string>(undefined)
  useEffect(() => {
    const reveal = JSON.stringify([selectedPath, openFileRequestId, !filter])
    if (selectedPath === undefined) revealed.current = undefined
    if (!tree || list.loading || revealed.current === reveal) return
    if (!files.some(({ path }) => path === selectedPath)) return
    revealed.current = reveal
    void tree.scrollTo(treeId(selectedPath!))
  }, [tree, files, list.loading, selectedPath, openFileRequestId, filter])

  const hadFocus = useRef(false)
  const keepFocus = useEffectEvent(() => {
    if (!hadFocus.current || !hasLostFocus()) return
    area?.querySelector<HTMLElement>('[role="tree"]')?.focus()
    const shown = selectedPath === undefined ? undefined : tree?.get(treeId(selectedPath))
    if (shown) tree?.focus(shown)
  })
  // The focused row may have gone with its file, or with its name.
  useEffect(() => keepFocus(), [nodes])

  const latest = useRef({ onSelect, tree, toggle: list.toggle })
  useEffect(() => {
    latest.current = { onSelect, tree, toggle: list.toggle }
  })
  // Stable, because the library rebuilds every node whenever one of its props changes.
  const [stable] = useState(() => ({
    ref: setTree,
    initialOpenState: Object.fromEntries([...list.openFolders].map((folder) => [treeId(folder), true])),
    idAccessor: ({ path }: FileNode) => treeId(path),
    searchMatch: () => true,
    onActivate: (node: NodeApi<FileNode>) =>
      node.isLeaf ? latest.current.onSelect(node.data.path) : node.toggle(),
    onToggle(id: string) {
      const { tree: api, toggle } = latest.current
      if (api && !api.isFiltered) toggle(id.slice(1), api.isOpen(id))
    },
  }))

  const openMenu = (event: MouseEvent, { path, children }: Pick<FileNode, 'path' | 'children'>) => {
    event.preventDefault()
    event.stopPropagation()
    if (!onMenu) return
    if (!children) onSelect(path)
    onMenu({ path, directory: children !== undefined, x: event.clientX, y: event.clientY })
  }
  return (
    <div
      ref={setArea}
      className="file-tree"
      onFocusCapture={() => (hadFocus.current = true)}
      onBlurCapture={() => (hadFocus.current = false)}
      onContextMenu={(event) => openMenu(event, { path: '', children: nodes })}
    >
      {filter && nodes.length === 0 && !list.loading && (
        <p className="code-note">{t('workspace.noFileMatch')}</p>
      )}
      <RowContext value={{ selectedPath, openMenu }}>
        {height > 0 && (
          <Tree
            {...stable}
            data={nodes}
            searchTerm={filter}
            aria-label={t('workspace.files')}
            accessibility={NO_DRAG_HELP}
            width="100%"
            height={height}
            rowHeight={24}
            indent={12}
            overscanCount={4}
            openByDefault={false}
            renderRow={FileTreeRow}
            disableDrag
            disableDrop
            disableEdit
            disableMultiSelection
          >
            {FileTreeNode}
          </Tree>
        )}
      </RowContext>
    </div>
  )
}

/** The selected row is the shown file's; the library's own selection would also mark a folder that was clicked. */
function FileTreeRow({ node, attrs, innerRef, children }: RowRendererProps<FileNode>) {
  const { selectedPath, openMenu } = use(RowContext)
  const { path, name } = node.data
  return (
    <div
      {...attrs}
      ref={innerRef}
      role="treeitem"
      tabIndex={-1}
      className={classes('code-row', path === selectedPath && 'is-selected')}
      style={{ ...attrs.style, minWidth: 0 }} // long names get an ellipsis
      title={path}
      aria-label={name}
      aria-selected={path === selectedPath}
      aria-expanded={node.isLeaf ? undefined : node.isOpen}
      onFocus={(event) => event.stopPropagation()}
      onClick={node.handleClick}
      onKeyDown={({ key }) => key === 'Enter' && node.activate()}
      onContextMenu={(event) => openMenu(event, node.data)}
    >
      {children}
    </div>
  )
}

function FileTreeNode({ node, style }: NodeRendererProps<FileNode>) {
  const { name } = node.data
  const { Icon, tone } = node.isLeaf
    ? fileKindStyle(name)
    : { Icon: node.isOpen ? FolderOpenIcon : FolderIcon, tone: 'text' }
  return (
    <span className="file-tree-node" style={style}>
      {node.isLeaf ? (
        <span className="file-tree-toggle" />
      ) : (
        <button
          type="button"
          tabIndex={-1}
          className={classes('file-tree-toggle', node.isOpen && 'is-open')}
          aria-label={t(node.isOpen ? 'workspace.collapse' : 'workspace.expand', { name })}
          onClick={(event) => {
            event.stopPropagation()
            node.toggle()
          }}
        >
          <ChevronRightIcon size="xs" />
        </button>
      )}
      <Icon size={14} style={{ color: `var(--category-${tone})` }} />
      <span className="code-row-name">{name}</span>
    </span>
  )
}

const FILE_KINDS = [
  {
    extensions: ['ts', 'tsx', 'js', 'jsx', 'mjs', 'cjs', 'gd', 'cs', 'py'],
    Icon: FileCodeIcon,
    tone: 'code',
  },
  { extensions: ['css', 'scss'], Icon: HashIcon, tone: 'video' },
  { extensions: ['html', 'htm'], Icon: GlobeIcon, tone: 'data' },
  { extensions: ['json', 'toml', 'yaml', 'yml'], Icon: FileCodeIcon, tone: 'audio' },
  { extensions: ['md', 'txt'], Icon: FileTextIcon, tone: 'document' },
  { extensions: ['png', 'jpg', 'jpeg', 'webp', 'svg', 'gif'], Icon: ImageIcon, tone: 'image' },
  { extensions: ['mp3', 'ogg', 'wav'], Icon: MusicIcon, tone: 'audio' },
]

function fileKindStyle(name: string) {
  const extension = extensionOf(name)
  return (
    FILE_KINDS.find(({ extensions }) => extensions.includes(extension)) ?? { Icon: BlankIcon, tone: 'text' }
  )
}
