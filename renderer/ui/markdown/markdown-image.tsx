import { useState, type MouseEvent } from 'react'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import { t } from '../../i18n/translate.ts'
import { ImageIcon } from '../icons/icon-set.tsx'
import { useProjectFileThumbnail } from '../images/use-project-file.ts'
import { Button } from '../kit/button.tsx'
import { useMarkdownOptions } from './markdown-context.ts'
import { safeUrl } from './markdown-link-kind.ts'
import './texts.ts'
import { resolveWorkspaceFilePath } from './workspace-path.ts'

interface MarkdownImageProps {
  source: string
  alt: string
  title?: string
}

export function MarkdownImage({ source, alt, title }: MarkdownImageProps) {
  const { projectId, workspacePath, baseDir, renderImage } = useMarkdownOptions()
  const inProject = projectId !== undefined && workspacePath !== undefined && !renderImage
  const safe = safeUrl(source, inProject)
  if (renderImage) return renderImage(safe, alt)
  if (projectId !== undefined || baseDir !== undefined) {
    return <WorkspaceMarkdownImage source={safe} alt={alt} title={title} />
  }
  return <RemoteImage key={safe} source={safe} alt={alt} title={title} />
}

function WorkspaceMarkdownImage({ source, alt, title }: MarkdownImageProps) {
  const { projectId, workspacePath, baseDir = '', imageRevision } = useMarkdownOptions()
  const path = resolveWorkspaceFilePath(source, workspacePath, baseDir)
  const isImage = path !== undefined && mediaFileInfo(path)?.mediaType === 'image'
  const { url } = useProjectFileThumbnail(isImage ? projectId : undefined, path ?? '', imageRevision)
  if (url) return <img src={url} alt={alt} title={title} loading="lazy" />
  return <RemoteImage key={source} source={source} alt={alt} title={title} />
}

/** Loads on a click only: a misled model can send text away in the address of a picture. */
export function RemoteImage({ source, alt, title }: MarkdownImageProps) {
  const [state, setState] = useState<'waiting' | 'shown' | 'failed'>('waiting')
  const url = /^(?:https?:|\/\/)/i.test(source) ? URL.parse(source, 'https://localhost') : null
  if (!url) return <span className="workspace-markdown-image-fallback">{alt}</span>
  if (state === 'shown') {
    return (
      <img
        src={url.href}
        alt={alt}
        title={title}
        referrerPolicy="no-referrer"
        onError={() => setState('failed')}
      />
    )
  }
  const load = (event: MouseEvent) => {
    // The picture may stand inside a link, which this click must not follow.
    event.preventDefault()
    event.stopPropagation()
    setState('shown')
  }
  return (
    <Button size="sm" title={alt || title} onClick={load}>
      <ImageIcon size="sm" />
      {t(state === 'failed' ? 'markdown.imageFailed' : 'markdown.loadImage', { host: url.host })}
    </Button>
  )
}
