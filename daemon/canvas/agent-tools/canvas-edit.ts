/*
 * Compiles edits, one after another, into low-level operations on a working copy of the board. The
 * helpers look nodes up in that copy, work out ids, data and positions, and return operations
 * without applying them; the main loop emits those before it compiles the next edit. Positions
 * inside a group are relative to it, so whatever changes a node's parent goes through absolute
 * coordinates. An edit that makes no sense throws, and then the caller gets no operations at all.
 */
import { mergePatch, type MergePatch } from '#shared/canvas/canvas-core/merge-patch.ts'
import { canvasBoardIssue } from '#shared/canvas/canvas-core/ops.ts'
import {
  canvasReadsAs,
  withCanvasSource,
  withoutCanvasSource,
} from '#shared/canvas/canvas-core/references.ts'
import { createCanvasDocument } from '#shared/canvas/canvas-document.ts'
import { isResizableCanvasNodeType, RESIZABLE_CANVAS_NODE_SIZES } from '#shared/canvas/canvas-node-layout.ts'
import { fitCanvasLayout } from '#shared/canvas/canvas-workspace.ts'
import { createAssetGenerationNode } from '#shared/canvas/generation-nodes.ts'
import type {
  AssetCanvasNode,
  CanvasBoardFile,
  CanvasNodeType,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasDocument } from '#shared/canvas/schemas/canvas-document-schema.ts'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import { definedOnly } from '#shared/core/record.ts'
import { DEFAULT_CHARACTER_HEIGHT_METERS } from '#shared/media/generation-config.ts'
import type { MediaKind } from '#shared/media/media-files.ts'
import { UNTITLED_DOCUMENT } from '../canvas-workspace/index.ts'
import type { CanvasEdit } from './edit-schema.ts'
import { CanvasEditError, WorkingCopy } from './working-copy.ts'

/** The space that a group leaves around its members; the top holds its name. */
const GROUP_MARGIN = { side: 40, top: 60 }
/**
 * The bounds of a group's width and height when it is made around existing nodes.
 */
const GROUP_SIDE = { min: 100, max: 4096 }
/** Media and generation nodes size to their content, which only the editor can measure. */
const CONTENT_NODE_ROOM = { width: 340, height: 420 }

interface NamedFiles {
  /** Records a project file as an asset. */
  record(path: string): Promise<{ assetId: string; mediaType: MediaKind }>
  /**
   * A file node stores the path this returns, not the one the edit gave.
   */
  lastingPath(path: string): Promise<string>
}

/**
 * Compiles the agent's edits into operations, filling in ids, default data and places. It writes nothing and doesn't
 * validate the result: the store does, before it writes `documents`, the new ones that added nodes show.
 */
export async function canvasEditOps(board: CanvasBoardFile, edits: CanvasEdit[], files: NamedFiles) {
  const copy = new WorkingCopy(board)
  const documents: CanvasDocument[] = []
  // Returns the operations of one edit without applying them; the loop below does that.
  const compile = async (edit: CanvasEdit): Promise<CanvasOp[]> => {
    switch (edit.op) {
      case 'add': {
        const id = copy.newId(edit.id, edit.type)
        const { data, document } = await newNodeData(edit, files)
        if (document) documents.push(document)
        // The id and the completed data replace what the edit gave, so `addNode` doesn't have to
        // deal with a missing id.
        return [addNode(copy, { ...edit, id, data })]
      }
      case 'update':
        return [updateNode(copy, edit)]
      case 'remove':
        return removeNode(copy, edit)
      case 'group':
        return groupNodes(copy, edit)
      case 'connect':
        return connect(copy, edit)
      case 'disconnect':
        return [disconnect(copy, edit)]
    }
  }
  // Must stay sequential: an `add` of n1 followed by a `connect` from n1 works because the copy
  // holds n1 by the time the second edit is compiled.
  for (const edit of edits) copy.emit(await compile(edit))

  // Read from the operations rather than the edits, so the groups that `groupNodes` makes are
  // included.
  const added = copy.ops.filter((op) => op.op === 'add-node').map(({ node }) => node.id)
  return { ops: copy.ops, added, documents }
}

async function newNodeData({ type, title, path, markdown, ...edit }: CanvasEdit<'add'>, files: NamedFiles) {
  // Merged rather than replaced: an animate-3d node given just `actionIds` keeps its default
  // height in `params`.
  const data = mergePatch(defaultData(type), edit.data ?? {}).value
  if (path !== undefined) {
    if (type !== 'asset' && type !== 'file')
      throw new CanvasEditError(
        `Only asset and file nodes take a path; give a ${type} node's inputs with connect`,
      )
    // Assigned after the merge, so what comes from the file wins over the same fields in the
    // edit's `data`.
    Object.assign(data, type === 'asset' ? await files.record(path) : { path: await files.lastingPath(path) })
  }
  // A document node that names no document gets a new one. A blank title becomes the untitled
  // name, missing markdown becomes empty text, and the node's data points to the new id.
  if (type === 'document' && data.documentId === undefined) {
    const document = { ...createCanvasDocument(title?.trim() || UNTITLED_DOCUMENT), markdown: markdown ?? '' }
    return { data: { ...data, documentId: document.id }, document }
  }
  // Reached by whatever doesn't make a new document, so markdown beside an existing `documentId`
  // is refused as well.
  if (markdown !== undefined)
    throw new CanvasEditError("Only a new document node takes markdown; edit an existing document's file")
  // A name in `data` wins, then the title; an empty title falls through to `Group`.
  if (type === 'group') data.name ??= title || 'Group'
  return { data }
}

function defaultData(type: CanvasNodeType): MergePatch {
  switch (type) {
    case 'image':
    case 'video':
    case 'audio':
    case 'model-3d':
      // Called for its data alone; the position is a dummy, and `addNode` sets the real one.
      return createAssetGenerationNode(type, { x: 0, y: 0 }).data
    case 'text':
      return { text: '', instruction: '' }
    case 'animate-3d':
      return { params: { heightMeters: DEFAULT_CHARACTER_HEIGHT_METERS }, actionIds: [] }
    case 'plugin':
      return { params: {}, inputs: {} }
    // These types start empty and get their fields from the path, the edit's data or a new
    // document.
    default:
      return {}
  }
}

function addNode(copy: WorkingCopy, edit: CanvasEdit<'add'> & { id: string }): CanvasOp {
  const { id, type, parentId, title, description, data } = edit
  const parent = parentId === undefined ? undefined : copy.node(parentId)
  // Groups alone get a default size here. For other types a missing width or height stays
  // undefined and `definedOnly` leaves it out of the node.
  const size = type === 'group' ? RESIZABLE_CANVAS_NODE_SIZES.group : undefined
  const node = definedOnly({
    id,
    type,
    position:
      edit.position ?? (parent ? { x: GROUP_MARGIN.side, y: GROUP_MARGIN.top } : besideOthers(copy, id)),
    width: edit.width ?? size?.width,
    height: edit.height ?? size?.height,
    parentId,
    title: title || undefined,
    description: description || undefined,
    data,
  })
  return { op: 'add-node', node: node as AssetCanvasNode } // the store validates the data
}

function besideOthers({ board }: WorkingCopy, id: string) {
  // Nodes in groups are left out, because their positions are relative to the group and would
  // mislead the layout.
  const topLevel = board.nodes.filter(({ parentId }) => parentId === undefined)
  const nodes = Object.fromEntries(topLevel.map((node) => [node.id, node.position]))
  // The existing nodes come with positions and the new id without one, so the layout fills in just
  // that one. The id is in the list, hence the assertion.
  return fitCanvasLayout([...topLevel, { id }], { nodes }).nodes[id]!
}

/**
 * `op` is taken off so that the remaining fields can serve as the patch.
 */
function updateNode(copy: WorkingCopy, { op: _op, id, ...patch }: CanvasEdit<'update'>): CanvasOp {
  const node = copy.node(id)
  const { parentId } = patch
  // `null` means out of any group. A top-level node has no `parentId` and is compared as `null`,
  // so taking it out of a group again isn't a move.
  if (parentId !== undefined && parentId !== (node.parentId ?? null)) {
    // The result is unused; the lookup is there to fail on an unknown group.
    if (parentId !== null) copy.node(parentId)
    // Keeps the node in place on screen unless the edit gives a position. Moved from a top-level
    // group at (100, 100) to the top level, a node at (10, 20) gets (110, 120).
    patch.position ??= copy.positionWithin(copy.absolutePosition(node), parentId)
  }
  return patchNode(id, patch)
}

/** What was in a removed group stays where it is on screen, one level up. */
function removeNode(copy: WorkingCopy, { id }: CanvasEdit<'remove'>): CanvasOp[] {
  // Defaults to `null`, since the children's patches need an explicit value to clear their parent;
  // `undefined` wouldn't say so.
  const { parentId = null } = copy.node(id)
  const { nodes, edges } = copy.board
  // Nodes that don't read the removed one yield no data and so get no patch.
  const readers = nodes.flatMap((reader) => {
    const data = withoutCanvasSource(reader, id)
    return data ? [patchNode(reader.id, { data })] : []
  })
  const lines = edges
    .filter(({ source, target }) => source === id || target === id)
    .map((edge): CanvasOp => ({ op: 'remove-edge', id: edge.id }))
  const children = nodes
    .filter((child) => child.parentId === id)
    .map((child) =>
      patchNode(child.id, {
        parentId,
        position: copy.positionWithin(copy.absolutePosition(child), parentId),
      }),
    )
  // The node goes last, once no reader, line or child refers to it any more.
  return [...readers, ...lines, ...children, { op: 'remove-node', id }]
}

function groupNodes(copy: WorkingCopy, { ids, name, id: chosenId }: CanvasEdit<'group'>): CanvasOp[] {
  const members = ids.map((id) => copy.node(id))
  // Needs at least one id, as the first member is read unchecked. Its parent is the one the others
  // must share, and becomes the parent of the new group.
  const { parentId } = members[0]!
  if (members.some((member) => member.parentId !== parentId))
    throw new CanvasEditError('Nodes in a group are all in the same group, or none, before they are grouped')

  const boxes = members.map((member) => ({
    id: member.id,
    ...copy.absolutePosition(member),
    ...extent(member),
  }))
  // Worked in absolute coordinates. Two 340 by 420 nodes at (100, 100) and (500, 200) give left
  // 60, top 40, right 880 and bottom 660, so a group of 820 by 620.
  const left = Math.min(...boxes.map(({ x }) => x)) - GROUP_MARGIN.side
  const top = Math.min(...boxes.map(({ y }) => y)) - GROUP_MARGIN.top
  const right = Math.max(...boxes.map(({ x, width }) => x + width)) + GROUP_MARGIN.side
  const bottom = Math.max(...boxes.map(({ y, height }) => y + height)) + GROUP_MARGIN.side
  const group: AssetCanvasNode = definedOnly({
    id: copy.newId(chosenId, 'group'),
    type: 'group',
    position: copy.positionWithin({ x: left, y: top }, parentId),
    width: groupSide(right - left),
    height: groupSide(bottom - top),
    parentId,
    data: { name },
  })
  // The editor draws parents first, so the group goes before everything it holds.
  const index = copy.board.nodes.findIndex((node) => members.includes(node))
  // The group must be added before the patches that name it as parent. Members are placed from its
  // corner: with left 60 and top 40, a node at (500, 200) gets (440, 160).
  return [
    { op: 'add-node', node: group, index },
    ...boxes.map(({ id, x, y }) =>
      patchNode(id, { parentId: group.id, position: { x: x - left, y: y - top } }),
    ),
  ]
}

/**
 * A stored size wins; otherwise it is the type's default, or an estimate for nodes that size to
 * their content.
 */
function extent({ type, width, height }: AssetCanvasNode) {
  const room = isResizableCanvasNodeType(type) ? RESIZABLE_CANVAS_NODE_SIZES[type] : CONTENT_NODE_ROOM
  return { width: width ?? room.width, height: height ?? room.height }
}

/**
 * Clamps a length to the bounds: 60 becomes 100 and 5000 becomes 4096.
 */
function groupSide(length: number) {
  return Math.min(Math.max(length, GROUP_SIDE.min), GROUP_SIDE.max)
}

function connect(copy: WorkingCopy, edit: CanvasEdit<'connect'>): CanvasOp[] {
  const [from, to] = [copy.node(edit.from), copy.node(edit.to)]
  // Checked first to give an error that names the cause. For a plugin node that is the input,
  // which the edit has to name.
  if (!canvasReadsAs(from, to, edit.input)) {
    if (to.type === 'plugin')
      throw new CanvasEditError(`Name the input of plugin node ${to.id} to connect ${from.id} to`)
    const kind = from.type === 'asset' ? `${from.data.mediaType} asset` : from.type
    throw new CanvasEditError(`A ${to.type} node can't read a ${kind} node`)
  }
  try {
    // The reading node comes first here, the other way round than in `canvasReadsAs`. No data
    // means there is nothing to change, and the edit compiles to no operation.
    const data = withCanvasSource(to, from, edit.input)
    return data ? [patchNode(to.id, { data })] : []
  } catch (error) {
    // An earlier edit put something other than a list into the field.
    const issue = canvasBoardIssue(copy.board)
    // The board's own issue explains more than the raw error; if the board has none, the error
    // goes on as it was.
    throw issue ? new CanvasEditError(issue) : error
  }
}

function disconnect(copy: WorkingCopy, edit: CanvasEdit<'disconnect'>): CanvasOp {
  const [from, to] = [copy.node(edit.from), copy.node(edit.to)]
  const data = withoutCanvasSource(to, from.id)
  // Unlike in `connect`, having nothing to change is an error here.
  if (!data) throw new CanvasEditError(`Node ${to.id} doesn't read node ${from.id}`)
  return patchNode(to.id, { data })
}

/**
 * The fields that `patch` doesn't name are left as they are, so callers pass just what changes.
 */
function patchNode(id: string, patch: MergePatch): CanvasOp {
  return { op: 'update-node', id, patch }
}
