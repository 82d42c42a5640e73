import { useEffect, useEffectEvent, useState } from 'react'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import type { WorkspaceFile } from '#shared/projects/workspace-files.ts'
import { getProjectFileContent } from '../../../client/requests/project-files.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { fileNameOf } from '../../../ui/markdown/workspace-path.ts'
import { CodeView } from './code-view.tsx'
import type { ShownFile } from './file-content.tsx'
import { followPathMove, type PathMove } from './file-tree.ts'
import './texts.ts'
import { useFileList } from './use-file-list.ts'

const FILTER_DELAY = 200

interface CodeViewHostProps {
  projectId: string
  /** Rises when the files may have changed, also after `onFilesChanged`. */
  revision: number
  /** Nothing is requested while false. */
  enabled: boolean
  /** Shown at first, if it is still there. The panel is made anew when files are restored. */
  firstPath?: string
  /** A new id selects and loads the path, even if it is selected already. */
  openFileRequest?: { path: string; id: number }
  /** Receives the file's actions; without it they stand in a header above the file. */
  toolbarTarget?: HTMLElement
  onShown: (path: string | undefined) => void
  onFilesChanged: () => void
}

interface Selection {
  path: string | undefined
  /** A link named it. It stays selected although the list may leave it out, and shows its content or its error. */
  isLinked?: boolean
  /** Rises with each choice, so that choosing a file again loads it again. */
  count: number
}

/** Keeps the file list, the selected path and its content in step. */
export function CodeViewHost(props: CodeViewHostProps) {
  const { projectId, enabled, openFileRequest: request, toolbarTarget, onFilesChanged } = props
  const [refreshes, setRefreshes] = useState(0)
  const revision = props.revision + refreshes
  const [filter, setFilter] = useState('')
  const searching = useSearching(filter)

  const [selection, setSelection] = useState<Selection>(() => {
    const path = props.firstPath ?? request?.path
    return { path, isLinked: path === request?.path, count: 0 }
  })
  const select = (path: string | undefined, isLinked = false) =>
    setSelection(({ count }) => ({ path, isLinked, count: count + 1 }))
  const [handledId, setHandledId] = useState(request?.id)
  const isNewRequest = request && request.id !== handledId
  if (isNewRequest) {
    setHandledId(request.id)
    setFilter('') // it might hide the file
    select(request.path, true)
  }

  const { path } = selection
  const tellShown = useEffectEvent(props.onShown)
  useEffect(() => tellShown(path), [path])
  const list = useFileList({ projectId, revision, selectedPath: path, searching, enabled })
  const entry = list.files.find((file) => file.path === path)
  const isSettled = enabled && !list.loading && !list.error && !isNewRequest
  if (isSettled && !entry && !(path && selection.isLinked)) {
    const first = firstFile(list.files, request?.path)
    if (first !== path) select(first)
  }
  const content = useShownFile({ projectId, selection, entry, revision, enabled })

  const followMove = (move: PathMove) => {
    setSelection((before) => ({ ...before, path: followPathMove(before.path, move) }))
    onFilesChanged()
  }
  return (
    <CodeView
      {...{ projectId, revision, enabled, toolbarTarget, list, filter }}
      selectedPath={path}
      file={content.file}
      loading={content.loading || list.loading}
      error={content.error ?? list.error}
      openFileRequestId={handledId}
      onFilterChange={setFilter}
      onSelect={(next) => select(next)}
      onOpenLink={(next) => select(next, true)}
      onRefresh={() => setRefreshes(refreshes + 1)}
      onFilesChanged={followMove}
    />
  )
}

/** True once typing has paused, false as soon as the filter is empty. */
function useSearching(filter: string) {
  const [paused, setPaused] = useState(false)
  const text = filter.trim()
  if (paused && !text) setPaused(false)
  useEffect(() => {
    if (!text) return
    const timer = setTimeout(() => setPaused(true), FILTER_DELAY)
    return () => clearTimeout(timer)
  }, [text])
  return paused && text !== ''
}

function firstFile(entries: WorkspaceFile[], requested: string | undefined) {
  const paths = entries.filter(({ directory }) => !directory).map(({ path }) => path)
  if (requested && paths.includes(requested)) return requested
  return paths.find((path) => !fileNameOf(path).startsWith('.')) ?? paths[0]
}

interface ShownFileOptions extends Pick<CodeViewHostProps, 'projectId' | 'revision' | 'enabled'> {
  selection: Selection
  entry: WorkspaceFile | undefined
}

/** The old text stays while a new revision loads, which keeps the scroll position. Media are never read as text. */
function useShownFile({
  projectId,
  selection: { path, count },
  entry,
  revision,
  enabled,
}: ShownFileOptions): {
  file?: ShownFile
  error?: string
  loading?: boolean
} {
  const mediaType = path ? mediaFileInfo(path)?.mediaType : undefined
  const { data, error, loading } = useRead(
    ['file-content', projectId, path, revision, count],
    async () => ({ ...(await getProjectFileContent(projectId, path!)), path: path! }),
    { enabled: enabled && path !== undefined && !mediaType && !entry?.directory, keepPrevious: true },
  )
  if (!path) return {}
  if (entry?.directory) return { error: t('workspace.pathIsDirectory') }
  if (mediaType) return { file: { path, binary: true, mediaType } }
  return { file: !error && data?.path === path ? data : undefined, error, loading }
}
