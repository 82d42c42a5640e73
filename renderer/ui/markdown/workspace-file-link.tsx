/*
 * Draws a link to a workspace file with an icon, a preview and a context menu. The project, the
 * workspace folder and the callback that opens files come from the Markdown options, while the
 * kind read from the path picks the icon and decides whether the preview holds a picture. One
 * timer and one flag control the preview: the pointer or keyboard focus starts the timer, and
 * leaving, blur, a click or the context menu clears both.
 */
import { useEffect, useRef, useState, type MouseEvent, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import {
  BoxIcon,
  CopyIcon,
  ExternalLinkIcon,
  FileCodeIcon,
  FileTextIcon,
  FolderOpenIcon,
  ImageIcon,
  MusicIcon,
  VideoIcon,
  WarningIcon,
} from '../icons/icon-set.tsx'
import { useProjectFileImage } from '../images/use-project-file.ts'
import { Spinner } from '../kit/waiting.tsx'
import { useContextMenu, type MenuItem } from '../overlays/menu.tsx'
import { usePopoverPosition } from '../overlays/placement.ts'
import { copyText } from './copy-text.ts'
import { useMarkdownOptions } from './markdown-context.ts'
import { fileKindOfPath, fileNameOf, fullPathFor } from './workspace-path.ts'
import './texts.ts'

/**
 * Milliseconds, for the pointer alone; keyboard focus asks for the preview with a delay of 0.
 */
const FILE_PREVIEW_DELAY = 350

/**
 * Needs an entry for each kind that `fileKindOfPath` can return; `file` is what it falls back to
 * for an unknown extension.
 */
export const FILE_KIND_ICONS = {
  code: FileCodeIcon,
  text: FileTextIcon,
  image: ImageIcon,
  video: VideoIcon,
  audio: MusicIcon,
  model: BoxIcon,
  file: FileTextIcon,
}

/** A link to a workspace file: a click opens it in the application, and hovering previews it. */
export function WorkspaceFileLink({
  href,
  path,
  children,
}: {
  href: string
  path: string
  children: ReactNode
}) {
  const { projectId, onOpenWorkspaceFile } = useMarkdownOptions()
  const link = useRef<HTMLAnchorElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [previewed, setPreviewed] = useState(false)
  const { onContextMenu, menu } = useContextMenu(useFileMenu(path), { contained: true })
  // A link that is removed during the delay must not leave a timer running that sets its state.
  useEffect(() => () => clearTimeout(timer.current), [])

  // Starts over with each call, so at most one timer is pending: a focus with delay 0 replaces a
  // pointer's wait of 350.
  const showAfter = (delay: number) => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setPreviewed(true), delay)
  }
  // Cancels a preview that is still to come as well as the shown one. Without the first step, a
  // pointer that leaves after 100 ms would still get its preview at 350 ms.
  const hide = () => {
    clearTimeout(timer.current)
    setPreviewed(false)
  }
  const open = (event: MouseEvent) => {
    // The application opens the file, so the browser must not also follow `href`.
    event.preventDefault()
    hide()
    // The `!` is a precondition: draw this link only where the options have `onOpenWorkspaceFile`.
    onOpenWorkspaceFile!(path)
  }
  const kind = fileKindOfPath(path)
  const KindIcon = FILE_KIND_ICONS[kind]
  return (
    <>
      <a
        ref={link}
        href={href}
        className="workspace-file-link"
        data-file-kind={kind}
        onPointerEnter={() => showAfter(FILE_PREVIEW_DELAY)}
        onPointerLeave={hide}
        onFocus={({ currentTarget }) => currentTarget.matches(':focus-visible') && showAfter(0)}
        onBlur={hide}
        onClick={open}
        onContextMenu={(event) => {
          // The preview goes first, or it would stay up together with the menu.
          hide()
          onContextMenu(event)
        }}
      >
        <KindIcon size={13} />
        {children}
      </a>
      {menu}
      {previewed && <FileLinkPreview link={link} projectId={projectId} path={path} />}
    </>
  )
}

/**
 * Two entries need the desktop bridge and a project, and the full path needs the workspace folder.
 * With none of them, Open and Copy path remain.
 */
function useFileMenu(path: string): MenuItem[] {
  const { projectId, workspacePath, onOpenWorkspaceFile } = useMarkdownOptions()
  const bridge = desktopBridge()
  // Makes a handler for one mode. Its `!`s hold because the entries that use it are listed only
  // when the bridge has `openProjectFile` and there is a `projectId`.
  const openWith = (mode: 'default' | 'reveal') => () => {
    void bridge!.openProjectFile!(projectId!, path, mode).catch(() => {}) // the system has said what was wrong
  }
  const KindIcon = FILE_KIND_ICONS[fileKindOfPath(path)]
  return [
    { label: t('markdown.openFile'), icon: <KindIcon />, onSelect: () => onOpenWorkspaceFile!(path) },
    ...(bridge?.openProjectFile && projectId
      ? [
          {
            label: t('markdown.openInDefaultApp'),
            icon: <ExternalLinkIcon />,
            onSelect: openWith('default'),
          },
          { label: t('workspace.showInFolder'), icon: <FolderOpenIcon />, onSelect: openWith('reveal') },
        ]
      : []),
    'separator',
    { label: t('workspace.copyPath'), icon: <CopyIcon />, onSelect: () => copyText(path) },
    ...(workspacePath
      ? [{ label: t('markdown.copyFullPath'), onSelect: () => copyText(fullPathFor(workspacePath, path)) }]
      : []),
  ]
}

interface FileLinkPreviewProps {
  link: React.RefObject<HTMLAnchorElement | null>
  projectId: string | undefined
  path: string
}

function FileLinkPreview({ link, projectId, path }: FileLinkPreviewProps) {
  const preview = useRef<HTMLDivElement>(null)
  const position = usePopoverPosition(true, link, preview, 'top-start')
  const kind = fileKindOfPath(path)
  const KindIcon = FILE_KIND_ICONS[kind]
  // In the body, so that an ancestor of the link that clips its overflow can't cut the preview
  // off.
  return createPortal(
    <div
      ref={preview}
      role="tooltip"
      className="ui-popover file-link-preview"
      style={position}
      data-native-preview-overlay
    >
      {kind === 'image' && projectId && <PreviewImage projectId={projectId} path={path} />}
      <strong>
        <KindIcon size="sm" />
        {fileNameOf(path)}
      </strong>
      <span>{path}</span>
      <small>{t('markdown.fileLinkHint')}</small>
    </div>,
    document.body,
  )
}

function PreviewImage({ projectId, path }: { projectId: string; path: string }) {
  // A `url` wins over an `error`; while there is neither, the spinner stands in.
  const { url, error } = useProjectFileImage(projectId, path)
  return (
    <div className="file-link-preview-media">
      {url ? (
        <img src={url} alt="" />
      ) : error ? (
        <>
          <WarningIcon color="var(--color-danger)" />
          {t('markdown.fileUnavailable')}
        </>
      ) : (
        <Spinner label={t('workspace.loadingPreview')} />
      )}
    </div>
  )
}
