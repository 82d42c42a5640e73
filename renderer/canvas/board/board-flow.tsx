import type { Edge, Node, NodeTypes } from '@xyflow/react'
import {
  memo,
  useMemo,
  useSyncExternalStore,
  type ComponentProps,
  type ComponentType,
  type MouseEvent,
} from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/shallow'
import type { CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { t } from '../../i18n/translate.ts'
import { FlowCanvas } from '../flow/flow-canvas.tsx'
import { CanvasInteractionContext, type CanvasInteraction } from '../flow/interaction-context.ts'
import { afterPointer } from '../flow/pointer-end.ts'
import { AddNodeMenu } from '../menus/add-node-menu.tsx'
import { findFreeSpot, UNMEASURED_SIZE } from '../model/board-layout.ts'
import { EDGE_TYPES } from '../nodes/node-types.tsx'
import { addMenuItem } from './board-menus.tsx'
import { BoardSessionContext } from './board-node.tsx'
import {
  arePortsDisabled,
  canConnect,
  canPickReferences,
  connect,
  openPort,
  removeEdges,
  startPicking,
  toggleReference,
} from './commands/connections.ts'
import type { NodeDragging } from './commands/dragging.ts'
import { addLibraryAsset, importFiles } from './commands/imports.ts'
import { addFileNode, deleteNodes, filesOffBoard } from './commands/nodes.ts'
import { clickPane, endBoxSelection, focusNode, selectOnly, writeIn } from './commands/selection.ts'
import { drawnEdges, drawnNodes, drawsOnlyVisible } from './drawn-board.ts'
import type { BoardSession } from './state/board-session.ts'
import './texts.ts'

/** What each editor does in its own way. */
export interface FlowParts {
  nodeTypes: NodeTypes
  Dragging: typeof NodeDragging
  /** Drawn on the surface, except while references are picked. */
  Tools: ComponentType<{ session: BoardSession }>
}

/** The loaded board on its surface. */
export const BoardFlow = memo(function BoardFlow({
  session,
  nodeTypes,
  Dragging,
  Tools,
}: FlowParts & { session: BoardSession }) {
  const nodes = useStore(session.store, ({ nodes }) => nodes)
  const picking = useStore(session.store, ({ picking }) => picking)
  const view = useStore(session.store, ({ view }) => view)
  const portsDisabled = useStore(session.store, arePortsDisabled)
  const edges = useStore(session.store, useShallow(drawnEdges))
  const flowNodes = useMemo(() => drawnNodes({ ...session.state, nodes, picking }), [session, nodes, picking])
  const handlers = useMemo(() => flowHandlers(session, new Dragging(session)), [session, Dragging])
  const interaction = useMemo(() => canvasInteraction(session, portsDisabled), [session, portsDisabled])

  return (
    <BoardSessionContext value={session}>
      <CanvasInteractionContext value={interaction}>
        <FlowCanvas
          {...handlers}
          nodes={flowNodes}
          edges={edges}
          nodeTypes={nodeTypes}
          edgeTypes={EDGE_TYPES}
          onlyRenderVisibleElements={drawsOnlyVisible(nodes)}
          defaultViewport={view.viewport}
          fitViewOnLoad={view.fitView}
          connectOnClick={false}
          connectionRadius={28}
          connectionDragThreshold={4}
          pickingReferences={picking !== undefined}
          emptyHint={{ title: t('assetCanvas.emptyTitle'), description: t('assetCanvas.emptyHint') }}
          addControl={<AddControl session={session} />}
        >
          {!picking && <Tools session={session} />}
        </FlowCanvas>
      </CanvasInteractionContext>
    </BoardSessionContext>
  )
})

function flowHandlers(session: BoardSession, dragging: NodeDragging) {
  const idsOf = (items: { id: string }[]) => new Set(items.map(({ id }) => id))
  /** React also bubbles the events of a node's dialogs and menus to it, through their portals. */
  const pressed = ({ target, currentTarget }: MouseEvent, selector = '*') =>
    target instanceof Element && currentTarget.contains(target) && target.closest(selector) !== null
  let stopDragging: (() => void) | undefined

  return {
    onInit: (flow) => session.attach({ flow }),
    onNodesChange: (changes) => dragging.applyChanges(changes.toArray()),
    onEdgesChange: (changes) => {
      // A selection box would select every edge of its nodes, each with a disconnect button.
      if (session.state.boxSelecting) return
      const selectedEdges = new Set(session.state.selectedEdges)
      for (const { id, selected } of changes.getByType('select'))
        selectedEdges[selected ? 'add' : 'delete'](id)
      session.set({ selectedEdges })
    },
    // Done here in one step. The library would first remove each edge of the nodes, as an edit of its own.
    onBeforeDelete: async ({ nodes }) => {
      removeEdges(session, session.state.selectedEdges)
      deleteNodes(session, idsOf(nodes))
      return false
    },
    isValidConnection: (link) => canConnect(session, link),
    onConnect: (link) => connect(session, link),

    onNodeClick: (event, { id }) => {
      if (!pressed(event)) return
      if (session.state.picking) return toggleReference(session, id)
      // The library leaves a selection of several as it is when one of them is clicked.
      if (event.shiftKey || event.metaKey || event.ctrlKey) focusNode(session, id)
      else selectOnly(session, id)
      if (pressed(event, '.canvas-media-view-button')) session.set({ viewing: id })
    },
    onNodeDoubleClick: (event, { id, type }) => {
      if (session.state.picking || !pressed(event)) return
      if (type === 'group') session.set({ renaming: id })
      else if (pressed(event, '.canvas-media-stage')) session.set({ viewing: id })
    },
    onNodeContextMenu: (_, { id, selected }) => {
      if (session.state.picking) return
      if (selected) focusNode(session, id)
      else selectOnly(session, id)
    },
    onOpenMenu: (menu) => session.set({ menu: session.state.picking ? undefined : menu }),
    onPaneClick: () => clickPane(session),
    // The library is silent about the end of a box that the browser breaks off, and of a drag whose node is deleted.
    onSelectionStart: () => {
      session.set({ boxSelecting: true, selectedEdges: new Set() })
      afterPointer(() => session.state.boxSelecting && endBoxSelection(session))
    },
    onSelectionEnd: () => endBoxSelection(session),
    onNodeDragStart: ({ altKey }, _, nodes) => {
      dragging.start(idsOf(nodes), altKey)
      stopDragging = () => {
        stopDragging = undefined
        dragging.stop(idsOf(nodes))
      }
      afterPointer(() => stopDragging?.())
    },
    onNodeDragStop: () => stopDragging?.(),

    onMoveStart: () => session.set({ menu: undefined }),
    // A move without an event is the first fit's, or another command's.
    onMoveEnd: (event, viewport) =>
      session.setViewport(viewport, event ? undefined : session.state.view.fitView),
    onInitialFit: (viewport) => session.setViewport(viewport, undefined),
  } satisfies Partial<ComponentProps<typeof FlowCanvas<Node, Edge>>>
}

function canvasInteraction(session: BoardSession, portsDisabled: boolean): CanvasInteraction {
  return {
    portsDisabled,
    openPort: (nodeId, side, screenPosition, handle) =>
      openPort(session, { nodeId, side, screenPosition, handle }),
    canPickReferences: (id) => canPickReferences(session, id),
    pickReferences: (id, handle) => startPicking(session, id, handle),
    writeIn: (field) => writeIn(session, field),
    disconnect: (edgeId) => removeEdges(session, new Set([edgeId])),
    canDisconnect: (targetId) => !portsDisabled && !session.isLocked(targetId),
  }
}

const AddControl = memo(function AddControl({ session }: { session: BoardSession }) {
  const importing = useStore(session.store, ({ importing }) => importing)
  const pluginNodes = useStore(session.store, ({ catalogs }) => catalogs.pluginNodes)
  const tables = useStore(session.store, (state) => state.tables.storage)
  useSyncExternalStore(tables.subscribe, () => tables.changes)
  const files = useStore(session.store, useShallow(filesOffBoard))
  // The middle of the view is where the last one was put, too.
  const free = (point: CanvasPosition) => findFreeSpot(session.state.nodes, UNMEASURED_SIZE, point)
  return (
    <AddNodeMenu
      projectId={session.projectId}
      boardId={session.boardId}
      pluginNodes={pluginNodes}
      files={files.map((file) => ({
        type: 'markdown' in file ? 'document' : 'table',
        id: file.id,
        title: file.title,
      }))}
      importing={importing}
      onAdd={(item, point) => addMenuItem(session, item, free(point))}
      onAddFile={(file, point) => addFileNode(session, file, free(point))}
      onAddAsset={(file, point) => void addLibraryAsset(session, file, free(point))}
      onUpload={(files, point) => importFiles(session, files, point)}
    />
  )
})
