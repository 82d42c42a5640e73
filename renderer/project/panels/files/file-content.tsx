import { useRef } from 'react'
import { createPortal } from 'react-dom'
import type { MediaKind } from '#shared/media/media-files.ts'
import type { WorkspaceFileContent } from '#shared/projects/workspace-files.ts'
import { getProjectFileBlob } from '../../../client/requests/project-files.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { BlankIcon } from '../../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../../ui/images/use-blob-url.ts'
import { useProjectFileThumbnail } from '../../../ui/images/use-project-file.ts'
import { MarkdownContent } from '../../../ui/markdown/markdown-content.tsx'
import '../../../ui/markdown/texts.ts'
import { fileNameOf } from '../../../ui/markdown/workspace-path.ts'
import { MediaPreview } from '../../../widgets/media/media-preview.tsx'
import { PanelStatusCard } from '../panel-status-card.tsx'
import { CodeHighlightView } from './code-highlight-view.tsx'
import { isMarkdownFile } from './file-kinds.ts'
import { parentFolder } from './file-tree.ts'
import { canOpenExternally, OpenWithMenu } from './open-with.tsx'
import './texts.ts'

export interface ShownFile extends Omit<WorkspaceFileContent, 'size'> {
  mediaType?: MediaKind
}

interface FileBodyProps {
  projectId: string
  revision: number
  file: ShownFile
  onOpenFile: (path: string) => void
}

/** A file in the viewer for its kind. Its actions go into the toolbar where there is one, else into a header. */
export function FileContent({ toolbarTarget, ...body }: FileBodyProps & { toolbarTarget?: HTMLElement }) {
  const { path, truncated } = body.file
  const tools = (
    <>
      {truncated && <span className="code-hint">{t('workspace.truncated')}</span>}
      {canOpenExternally() && <OpenWithMenu projectId={body.projectId} path={path} />}
    </>
  )
  return (
    <>
      {toolbarTarget ? (
        createPortal(tools, toolbarTarget)
      ) : (
        <div className="code-header">
          <FilePath path={path} />
          {tools}
        </div>
      )}
      <FileBody {...body} />
    </>
  )
}

export function FilePath({ path }: { path: string }) {
  const name = fileNameOf(path)
  return (
    <span className="code-path" title={path}>
      {path.slice(0, -name.length)}
      <strong>{name}</strong>
    </span>
  )
}

function FileBody({ projectId, revision, file, onOpenFile }: FileBodyProps) {
  const { path, mediaType, content = '' } = file
  if (mediaType) return <MediaFilePreview {...{ projectId, path, mediaType, revision }} />
  if (file.binary)
    return <PanelStatusCard icon={<BlankIcon size="lg" />} label={t('workspace.binaryUnavailable')} />
  if (!isMarkdownFile(path)) return <CodeHighlightView path={path} content={content} />
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by keyboard
    <div className="code-document" tabIndex={0}>
      <MarkdownContent
        text={content}
        projectId={projectId}
        baseDir={parentFolder(path)}
        imageRevision={revision}
        onOpenWorkspaceFile={onOpenFile}
      />
    </div>
  )
}

interface MediaFilePreviewProps {
  projectId: string
  path: string
  mediaType: MediaKind
  revision: number
}

function MediaFilePreview({ projectId, path, mediaType, revision }: MediaFilePreviewProps) {
  const isImage = mediaType === 'image'
  const image = useProjectFileThumbnail(isImage ? projectId : undefined, path, revision)
  const other = useUnchangedFile(projectId, path, { revision, enabled: !isImage })
  const { url, error } = isImage ? image : other
  if (!url) return <PanelStatusCard loading={!error} error={error} label={t('workspace.loadingPreview')} />
  return (
    <div className="code-media">
      <MediaPreview mediaType={mediaType} url={url} label={fileNameOf(path)} />
    </div>
  )
}

/** Its address changes only with its bytes: what plays would begin anew whenever the file was read again. */
function useUnchangedFile(
  projectId: string,
  path: string,
  { revision, enabled }: { revision: number; enabled: boolean },
) {
  const last = useRef<Blob>(undefined)
  const { data, error } = useRead(
    ['media-file', projectId, path, revision],
    async (signal) => {
      const blob = await getProjectFileBlob(projectId, path, signal)
      if (!last.current || !(await hasSameBytes(last.current, blob))) last.current = blob
      return last.current
    },
    { enabled, keepPrevious: true },
  )
  return { url: useBlobUrl(data), error }
}

async function hasSameBytes(one: Blob, other: Blob) {
  if (one.size !== other.size) return false
  const [first, second] = await Promise.all([one.arrayBuffer(), other.arrayBuffer()])
  return indexedDB.cmp(first, second) === 0 // the browser's own comparison of bytes
}
