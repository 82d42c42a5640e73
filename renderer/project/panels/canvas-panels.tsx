/*
 * Builds the canvas and the design document panel on one shared `documents` object, so an edit in
 * either reaches the other. Each toolbar is an empty element whose node is kept in state and
 * handed to the panel body, which is how a body gets a place for its controls outside itself. One
 * save function, taken from the canvas when it offers one, is given both to the close guard and to
 * the project window.
 */
import { useCallback, useEffect, useState, type ReactNode } from 'react'
import { useCanvasDocuments } from '../../canvas/documents/use-canvas-documents.ts'
import type { CanvasContext } from '../../canvas/workspace/agent-context.ts'
import { useCloseGuardSaver } from '../../shell/window/close-guard.ts'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'
import { requestStyleSkill } from '../commands/next-message.ts'
import { useProjectWindow } from '../window/use-project-window.ts'
import { PanelPortals, type PanelContent, type WorkspacePanelsProps } from './panel-portals.tsx'

const CanvasWorkspace = lazyPart(
  async () => (await import('../../canvas/workspace/canvas-workspace.tsx')).CanvasWorkspace,
)
const DesignDocumentPanel = lazyPart(
  async () => (await import('./design/design-document-panel.tsx')).DesignDocumentPanel,
)

type Save = () => Promise<void>

interface CanvasPanelsProps extends WorkspacePanelsProps {
  /** The panels that have been visible at some time. An asset canvas has only the canvas, from the start. */
  shown?: ReadonlySet<string>
  /** What stands in a panel beside its content. */
  beside?: (panel: PanelContent['id']) => ReactNode
}

/** The canvas and the design panel, which edit the same documents. The window saves them before it reads the workspace. */
export function CanvasPanels({ project, nodes, visible, shown, beside }: CanvasPanelsProps) {
  const projectWindow = useProjectWindow()
  const documents = useCanvasDocuments(project.id)
  // State instead of a ref: the element exists only after the first commit, and setting it renders
  // again so that the workspace receives the node in place of null.
  const [canvasToolbar, setCanvasToolbar] = useState<HTMLElement | null>(null)
  const [designToolbar, setDesignToolbar] = useState<HTMLElement | null>(null)

  const [saveCanvas, setSaveCanvas] = useState<Save>()
  // The save is wrapped in an arrow because a state setter calls a function it is given. Passing
  // `save` directly would run it as an updater and store its promise.
  const onSaveReady = useCallback((save: Save | undefined) => setSaveCanvas(() => save), [])
  // Until the canvas reports a save, or after it withdraws one with undefined, flushing the
  // documents stands in. There is thus a save to call even when only the design panel has been
  // shown.
  const save = saveCanvas ?? documents.flush
  useCloseGuardSaver(save)
  // The value returned by registerPanelSave serves as the cleanup, so the earlier registration is
  // given up before a different `save` is registered.
  useEffect(() => projectWindow.registerPanelSave(save), [projectWindow, save])

  // The canvas stays mounted while hidden and may go on reporting its context. This flag turns
  // such reports into undefined, except for an asset canvas, which counts as offered whatever
  // `visible` holds.
  const isOffered = visible.has('canvas') || project.type === 'asset-canvas'
  const onContextChange = useCallback(
    (context: CanvasContext | undefined) =>
      projectWindow.set({ designContext: isOffered ? context : undefined }),
    [projectWindow, isOffered],
  )

  const canvas = (
    <CanvasWorkspace
      project={project}
      documents={documents}
      headerActionsTarget={canvasToolbar}
      onProjectUpdated={(saved) => projectWindow.dispatch({ type: 'project-updated', project: saved })}
      onSaveReady={onSaveReady}
      onContextChange={onContextChange}
      onSaveStyleSkill={project.type === 'asset-canvas' ? undefined : () => requestStyleSkill(projectWindow)}
    />
  )
  const design = (
    <DesignDocumentPanel projectId={project.id} documents={documents} toolbarTarget={designToolbar} />
  )
  // `??` steps in only when there is no `shown` set at all, and then just the canvas is kept. With
  // a set, a false from `has` stands: {'design'} gives the design panel alone.
  return (
    [
      {
        id: 'canvas',
        body: canvas,
        toolbar: <div ref={setCanvasToolbar} className="design-header-actions" />,
      },
      { id: 'design', body: design, toolbar: <div ref={setDesignToolbar} className="design-doc-toolbar" /> },
    ] as const
  )
    .filter(({ id }) => shown?.has(id) ?? id === 'canvas')
    .map((panel) => (
      <PanelPortals key={panel.id} panel={panel} nodes={nodes[panel.id]} projectId={project.id}>
        {beside?.(panel.id)}
      </PanelPortals>
    ))
}
