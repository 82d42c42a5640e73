import {
  Background,
  MarkerType,
  ReactFlow,
  useOptionsStore,
  type Edge,
  type Node,
  type ReactFlowInstance,
  type ReactFlowProps,
  type SnapGrid,
  type Viewport,
} from '@xyflow/react'
import { useCallback, useEffect, useMemo, useRef, useState, type MouseEvent, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { classes } from '../../ui/kit/classes.ts'
import { GRID_SIZE, snapPosition } from '../model/board-layout.ts'
import { watchActiveCanvas } from './active-canvas.ts'
import { AlignmentGuides } from './alignment-guides.tsx'
import type { CanvasMenuRequest } from './canvas-context-menu.tsx'
import { DeleteKeyHandler, useSpacePan } from './canvas-keys.ts'
import { CanvasToolbar, type CanvasTool } from './canvas-toolbar.tsx'
import './flow-canvas.css'
import { InitialFit } from './initial-fit.ts'
import './texts.ts'
import { MAX_ZOOM, MIN_ZOOM, PinchZoomInNoWheel, ZoomLevelMarker } from './viewport.ts'

const DEFAULT_EDGE_STYLE = edgeStyle('var(--canvas-edge-color)', 1.5)
const SELECTED_EDGE_STYLE = edgeStyle('var(--color-ink)', 2)

// The library draws every node again when a prop changes its identity, so these are constants.
const GRID: SnapGrid = [GRID_SIZE, GRID_SIZE]
const MULTI_SELECTION_KEYS = ['Shift', 'Meta', 'Control']
const LEFT_AND_MIDDLE_BUTTON = [0, 1]
const MIDDLE_BUTTON = [1]
const NO_ATTRIBUTION = { hideAttribution: true }

interface FlowCanvasProps<N extends Node, E extends Edge> extends ReactFlowProps<N, E> {
  nodes: N[]
  edges: E[]
  /** First in the toolbar. */
  addControl?: ReactNode
  onOpenMenu: (request: CanvasMenuRequest) => void
  /** Nodes can be clicked, but not added, deleted, moved, selected or connected. */
  pickingReferences?: boolean
  emptyHint?: { title: string; description: string }
  fitViewOnLoad?: boolean
  onInitialFit: (viewport: Viewport) => void
}

/** The surface of a board. Pass stable callbacks: a new one draws every node's wrapper again. */
export function FlowCanvas<N extends Node, E extends Edge>({
  nodes,
  edges,
  addControl,
  onOpenMenu,
  pickingReferences = false,
  emptyHint,
  fitViewOnLoad = false,
  onInitialFit,
  onInit,
  onNodeClick,
  onNodeDoubleClick,
  onNodeContextMenu,
  children,
  ...rest
}: FlowCanvasProps<N, E>) {
  const root = useRef<HTMLDivElement>(null)
  const [flow, setFlow] = useState<ReactFlowInstance<N, E>>()
  const [tool, setTool] = useState<CanvasTool>('pointer')
  const [fitted, setFitted] = useState(false)
  const panning = useSpacePan(root) || tool === 'pan'
  useEffect(() => watchActiveCanvas(root.current!), [])

  const interactive = !panning && !pickingReferences
  const isEmpty = nodes.every(({ hidden }) => hidden)
  // Only a board that opens with nodes is fitted: the first node added to an empty one must stay where it was put.
  const [opensWithNodes] = useState(!isEmpty)
  const fits = fitViewOnLoad && opensWithNodes && !isEmpty
  const visible = fits ? fitted : flow !== undefined

  const styledEdges = useMemo(
    () => edges.map((edge) => (edge.selected ? { ...edge, ...SELECTED_EDGE_STYLE } : edge)),
    [edges],
  )
  const [ariaLabels] = useState(ariaLabelConfig)
  const openMenu = useCallback(
    (event: MouseEvent | globalThis.MouseEvent, kind: CanvasMenuRequest['kind'], nodeId?: string) => {
      event.preventDefault()
      if (!flow) return
      const screenPosition = { x: event.clientX, y: event.clientY }
      const flowPosition = snapPosition(flow.screenToFlowPosition(screenPosition))
      onOpenMenu({ kind, nodeId, screenPosition, flowPosition })
    },
    [flow, onOpenMenu],
  )
  const openPaneMenu = useCallback(
    (event: MouseEvent | globalThis.MouseEvent) => openMenu(event, 'pane'),
    [openMenu],
  )
  const openNodeMenu = useCallback(
    (event: MouseEvent, node: N) => {
      // React bubbles events of a node's dialogs and menus through their portals.
      if (!event.currentTarget.contains(event.target as Element)) return
      onNodeContextMenu?.(event, node)
      openMenu(event, 'node', node.id)
    },
    [onNodeContextMenu, openMenu],
  )
  const openSelectionMenu = useCallback(
    (event: MouseEvent, [first]: N[]) => openMenu(event, 'node', first?.id),
    [openMenu],
  )
  const init = useCallback(
    (instance: ReactFlowInstance<N, E>) => {
      setFlow(instance)
      onInit?.(instance)
    },
    [onInit],
  )

  return (
    <ReactFlow<N, E>
      {...rest}
      ref={root}
      className={classes(
        'canvas-flow',
        panning ? 'canvas-flow-pan' : 'canvas-flow-pointer',
        !visible && 'is-hidden',
      )}
      nodes={nodes}
      edges={styledEdges}
      defaultEdgeOptions={DEFAULT_EDGE_STYLE}
      connectionLineStyle={DEFAULT_EDGE_STYLE.style}
      ariaLabelConfig={ariaLabels}
      proOptions={NO_ATTRIBUTION}
      minZoom={MIN_ZOOM}
      maxZoom={MAX_ZOOM}
      snapToGrid
      snapGrid={GRID}
      nodesDraggable={interactive}
      nodesConnectable={interactive}
      elementsSelectable={interactive}
      selectionOnDrag={interactive}
      selectionKeyCode={null}
      panActivationKeyCode={null}
      deleteKeyCode={null}
      multiSelectionKeyCode={MULTI_SELECTION_KEYS}
      panOnDrag={panning ? LEFT_AND_MIDDLE_BUTTON : MIDDLE_BUTTON}
      panOnScroll
      zoomOnScroll={false}
      zoomOnPinch
      zoomOnDoubleClick={false}
      onInit={init}
      onNodeClick={panning ? undefined : onNodeClick}
      onNodeDoubleClick={panning ? undefined : onNodeDoubleClick}
      onNodeContextMenu={openNodeMenu}
      onSelectionContextMenu={openSelectionMenu}
      onPaneContextMenu={openPaneMenu}
      // In a text, Shift selects up to the click. The library would take the node out of the selection, too.
      onClickCapture={(event) => {
        if (event.shiftKey && (event.target as Element).matches(':read-write')) event.stopPropagation()
      }}
      onDoubleClick={(event) => {
        const onPane = (event.target as Element).classList.contains('react-flow__pane')
        if (onPane && interactive) openMenu(event, 'add')
      }}
    >
      <Background gap={24} size={1.5} color="var(--canvas-grid)" />
      {emptyHint && isEmpty && (
        <div className="canvas-empty-hint" role="note">
          <strong>{emptyHint.title}</strong>
          <span>{emptyHint.description}</span>
        </div>
      )}
      <CanvasListeners />
      <AlignmentGuides />
      {fits && <InitialFit onFitted={() => setFitted(true)} onFinished={onInitialFit} />}
      <CanvasToolbar tool={tool} onTool={setTool}>
        {addControl}
      </CanvasToolbar>
      {!pickingReferences && <DeleteKeyHandler />}
      {children}
    </ReactFlow>
  )
}

function CanvasListeners() {
  const canvas = useOptionsStore(({ domNode }) => domNode)
  return (
    canvas && (
      <>
        <ZoomLevelMarker canvas={canvas} />
        <PinchZoomInNoWheel canvas={canvas} />
      </>
    )
  )
}

function edgeStyle(color: string, strokeWidth: number) {
  return {
    style: { stroke: color, strokeWidth },
    markerEnd: { type: MarkerType.ArrowClosed, width: 12, height: 12, color },
  }
}

function ariaLabelConfig(): ReactFlowProps['ariaLabelConfig'] {
  return {
    'node.a11yDescription.default': t('editorCanvas.nodeHelp'),
    'node.a11yDescription.keyboardDisabled': t('editorCanvas.nodeHelp'),
    'node.a11yDescription.ariaLiveMessage': ({ x, y }) => t('editorCanvas.nodeMoved', { x, y }),
    'edge.a11yDescription.default': t('editorCanvas.edgeHelp'),
  }
}
