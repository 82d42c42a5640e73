import { sameJson } from '#shared/core/same-json.ts'
import { nodesToCopy } from '../board/commands/clipboard.ts'
import { NodeDragging } from '../board/commands/dragging.ts'
import { hasRoomFor } from '../board/commands/selection.ts'
import type { EditorNode } from '../model/editor-node.ts'
import { toEditorNode } from '../rules/board-form.ts'
import { cloneNodesAt } from '../transfer/node-copies.ts'

/** With Alt the dragged nodes move, and copies stay in their place. */
export class OpNodeDragging extends NodeDragging {
  /** By the id of the node that each one copies. */
  #copies = new Map<string, EditorNode>()

  override start(dragged: ReadonlySet<string>, copying: boolean) {
    super.start(dragged, false)
    const { session } = this
    const originals = copying ? nodesToCopy(session, dragged) : []
    if (originals.length === 0 || !hasRoomFor(session, originals.length, 'actionError')) return

    const { nodes, catalogs } = session.state
    for (const [at, copy] of cloneNodesAt(originals, [], { x: 0, y: 0 }).nodes.entries()) {
      const { id, position, parentId, measured } = session.node(originals[at]!.id)!
      this.#copies.set(id, {
        ...toEditorNode(copy, catalogs),
        position,
        measured,
        parentId: copy.parentId ?? parentId,
      })
    }
    session.set({ nodes: [...nodes, ...this.#copies.values()] })
  }

  override stop(dragged: ReadonlySet<string>) {
    const { session } = this
    const copies = this.#copies
    if (copies.size === 0) return super.stop(dragged)
    this.#copies = new Map()

    // Taken away first, so that nothing is dropped into the copy of a group.
    const copyIds = new Set(copies.values().map(({ id }) => id))
    session.set({ nodes: session.state.nodes.filter(({ id }) => !copyIds.has(id)) })
    if ([...copies].every(([id, { position }]) => sameJson(session.node(id)?.position, position)))
      return session.endGesture()
    super.stop(dragged)
    session.set({ nodes: [...session.state.nodes, ...copies.values()] })
  }
}
