import { mediaFileInfo } from '#shared/media/media-files.ts'
import { useProjectFileThumbnail } from '../images/use-project-file.ts'
import { useMarkdownOptions } from './markdown-context.ts'
import { safeUrl } from './markdown-link-kind.ts'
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
  return <img src={safe || undefined} alt={alt} title={title} loading="lazy" />
}

function WorkspaceMarkdownImage({ source, alt, title }: MarkdownImageProps) {
  const { projectId, workspacePath, baseDir = '', imageRevision } = useMarkdownOptions()
  const path = resolveWorkspaceFilePath(source, workspacePath, baseDir)
  const isImage = path !== undefined && mediaFileInfo(path)?.mediaType === 'image'
  const { url } = useProjectFileThumbnail(isImage ? projectId : undefined, path ?? '', imageRevision)
  const shown = url ?? (/^(?:https?:|\/\/)/i.test(source) ? source : undefined)
  if (!shown) return <span className="workspace-markdown-image-fallback">{alt}</span>
  return <img src={shown} alt={alt} title={title} loading="lazy" />
}
