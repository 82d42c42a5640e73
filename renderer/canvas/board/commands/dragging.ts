import { NodeChangeset, type Node, type NodeChange } from '@xyflow/react'
import { sameJson } from '#shared/core/same-json.ts'
import { fitGroupBounds, moveBy, nodeSize } from '../../model/board-layout.ts'
import type { EditorNode } from '../../model/editor-node.ts'
import { topLevelSelection } from '../../model/node-tree.ts'
import { toEditorNode } from '../../rules/board-form.ts'
import { duplicateNode } from '../../transfer/node-copies.ts'
import type { BoardSession } from '../state/board-session.ts'
import { nodesToCopy } from './clipboard.ts'
import { dropIntoGroups } from './groups.ts'
import { hasRoomFor, selectedIds, withSelection } from './selection.ts'

/** Turns what the surface reports (moves, sizes, selection, drags) into changes of the board. */
export class NodeDragging {
  protected readonly session: BoardSession
  /** During a drag with Alt: the id of each node's copy, which moves in its place. */
  #copies: Map<string, string> | undefined

  constructor(session: BoardSession) {
    this.session = session
  }

  applyChanges(reported: NodeChange[]) {
    const { nodes, suppressed } = this.session.state
    const changes = reported.flatMap((change) => this.#redirect(change))
    const changed = new NodeChangeset(changes).applyTo(nodes as unknown as Node[]) as unknown as EditorNode[]
    const resized = changes.flatMap((change) => {
      const node = change.type === 'dimensions' && change.resizing ? this.session.node(change.id) : undefined
      return node?.type === 'group' ? [node] : []
    })
    this.session.set({
      nodes: resized.reduce((next, group) => keepChildrenInside(group, nodes, next), changed),
      suppressed: changes.some(({ type }) => type === 'select')
        ? suppressed.intersection(selectedIds(changed))
        : suppressed,
    })
  }

  start(dragged: ReadonlySet<string>, copying: boolean) {
    this.session.set({ menu: undefined })
    this.session.startGesture()
    if (copying) this.#copies = this.#copyInPlace(dragged)
  }

  stop(dragged: ReadonlySet<string>) {
    const { session } = this
    const copies = this.#copies
    this.#copies = undefined
    const stayed = (id: string) =>
      sameJson(session.node(id)?.position, session.node(copies?.get(id))?.position)

    if (copies && [...dragged].every(stayed)) {
      const unwanted = new Set(copies.values())
      const nodes = session.state.nodes.filter(({ id }) => !unwanted.has(id))
      session.set({ nodes: withSelection(nodes, dragged), suppressed: dragged })
    } else {
      dropIntoGroups(session, copies ? new Set([...dragged].flatMap((id) => copies.get(id) ?? [])) : dragged)
    }
    session.endGesture()
  }

  #redirect(change: NodeChange): NodeChange[] {
    if (change.type === 'select' || change.type === 'dimensions') return [change]
    if (change.type !== 'position') return []
    const id = this.#copies ? this.#copies.get(change.id) : change.id
    return id === undefined ? [] : [{ ...change, id }]
  }

  /** Unlike pasted nodes, these copies read no other node. */
  #copyInPlace(dragged: ReadonlySet<string>) {
    const { session } = this
    const { nodes, catalogs } = session.state
    const originals = nodesToCopy(session, dragged)
    if (!hasRoomFor(session, originals.length, 'transferError')) return new Map<string, string>()

    const ids = new Map<string, string>(originals.map(({ id }) => [id, crypto.randomUUID()]))
    const copies = originals.map((original) => {
      const { position, parentId, measured } = session.node(original.id)!
      const copy = toEditorNode(duplicateNode(original, position, ids.get(original.id)), catalogs)
      return { ...copy, position, measured, parentId: parentId && (ids.get(parentId) ?? parentId) }
    })
    const selected = new Set(topLevelSelection(nodes, dragged).map(({ id }) => ids.get(id)!))
    session.set({
      nodes: withSelection([...nodes, ...copies], selected),
      suppressed: selected,
      transferError: undefined,
    })
    return ids
  }
}

/** Stops a group's resize at its children, which keep their places on the board. */
function keepChildrenInside(group: EditorNode, before: readonly EditorNode[], after: EditorNode[]) {
  const proposed = after.find(({ id }) => id === group.id)!
  const { x, y, width, height } = fitGroupBounds(group, before, {
    ...proposed.position,
    ...nodeSize(proposed),
  })
  return after.map((node, at) => {
    if (node === proposed) return { ...node, position: { x, y }, width, height, measured: { width, height } }
    return node.parentId === group.id ? moveBy(before[at]!, group.position.x - x, group.position.y - y) : node
  })
}
