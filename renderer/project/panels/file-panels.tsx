import { useEffect, useReducer } from 'react'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'
import { useKeptState } from '../../ui/behavior/use-kept-state.ts'
import { useLastWhile } from '../../ui/behavior/use-last-while.ts'
import { openWorkspaceFile } from '../commands/project-actions.ts'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { PanelPortals, type PanelContent, type WorkspacePanelsProps } from './panel-portals.tsx'

const CodeViewHost = lazyPart(async () => (await import('./files/code-view-host.tsx')).CodeViewHost)
const AssetsPane = lazyPart(async () => (await import('./assets/assets-pane.tsx')).AssetsPane)

/** Counts what the window's workspace revision misses: file actions, added assets, saved recordings. */
export function useChangedFiles() {
  const [count, raise] = useReducer((before: number) => before + 1, 0)
  return { count, raise }
}

interface FilePanelProps {
  visible: boolean
  changedFiles: ReturnType<typeof useChangedFiles>
}

export function CodePanel({ toolbarTarget, ...panel }: FilePanelProps & { toolbarTarget?: HTMLElement }) {
  const projectWindow = useProjectWindow()
  const { projectId } = projectWindow
  const openFileRequest = useWindowState((state) => state.openFile)
  const [lastShown, setLastShown] = useKeptState<string | undefined>(`code:${projectId}`, undefined)
  return (
    <CodeViewHost
      projectId={projectId}
      revision={usePanelRevision(panel)}
      enabled={panel.visible}
      firstPath={projectWindow.state.shownFile ?? (openFileRequest ? undefined : lastShown)}
      openFileRequest={openFileRequest}
      toolbarTarget={toolbarTarget}
      onShown={(path) => {
        projectWindow.set({ shownFile: path })
        setLastShown(path)
      }}
      onFilesChanged={panel.changedFiles.raise}
    />
  )
}

export function AssetsPanel(panel: FilePanelProps) {
  const projectWindow = useProjectWindow()
  return (
    <AssetsPane
      projectId={projectWindow.projectId}
      revision={usePanelRevision(panel)}
      shown={panel.visible}
      onShowInCode={(path) => openWorkspaceFile(projectWindow, path)}
      onFilesChanged={panel.changedFiles.raise}
    />
  )
}

/** Frozen while the panel is hidden, so that not even its pictures load again. */
function usePanelRevision({ visible, changedFiles }: FilePanelProps) {
  const revision = useWindowState((state) => state.workspaceRevision) + changedFiles.count + useReturns()
  return useLastWhile(revision, !visible)
}

/**
 * Rises when the person comes back from other programs, which may have changed files. Whoever left from the game comes
 * back to the game, whose frame has the focus then, so coming from there counts too.
 */
function useReturns() {
  const [returns, raise] = useReducer((before: number) => before + 1, 0)
  useEffect(() => {
    window.addEventListener('focus', raise)
    return () => window.removeEventListener('focus', raise)
  }, [])
  return returns
}

/** The code and assets panels of asset canvases and plugin workspaces, which have no `CodingWorkspacePane`. */
export function StandaloneFilePanels({ project, nodes, visible }: WorkspacePanelsProps) {
  const projectWindow = useProjectWindow()
  const changedFiles = useChangedFiles()
  const { raise } = changedFiles
  const isCanvas = project.type === 'asset-canvas'
  const isCodeVisible = visible.has('code')
  const wasAssetsShown = useLastWhile(visible.has('assets'), !visible.has('assets'))

  useEffect(() => {
    // The code view must show what the canvas has not saved yet.
    if (isCanvas && isCodeVisible)
      Promise.resolve(projectWindow.savePanel?.()).then(raise, (error) => projectWindow.report(error))
  }, [isCanvas, isCodeVisible, projectWindow, raise])

  const panels: PanelContent[] = []
  if (isCodeVisible) panels.push({ id: 'code', body: <CodePanel visible changedFiles={changedFiles} /> })
  if (wasAssetsShown)
    panels.push({
      id: 'assets',
      body: <AssetsPanel visible={visible.has('assets')} changedFiles={changedFiles} />,
    })
  return panels.map((panel) => (
    <PanelPortals key={panel.id} panel={panel} nodes={nodes[panel.id]} projectId={project.id} />
  ))
}
