import { useState } from 'react'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import { getSkillFile, type SkillReference } from '../../../client/requests/skills.ts'
import { useRead } from '../../../client/use-read.ts'
import { ImageIcon } from '../../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../../ui/images/use-blob-url.ts'
import { classes } from '../../../ui/kit/classes.ts'
import { ModelPreview } from '../../../widgets/media/models3d/model-preview.tsx'
import './skill-media.css'

/** Where files are read from. */
export interface SkillFolder extends SkillReference {
  /** Changes with the Skill's files, so that they are read again. */
  revision: string
}

/** The address of one file of a Skill, for as long as the component shows it. */
export function useSkillFileUrl(folder: SkillFolder, path: string | undefined) {
  const { scope, project, name, revision } = folder
  const { data, error } = useRead(
    ['skill-file', scope, project, name, revision, path],
    (signal) => getSkillFile(folder, path!, signal),
    { enabled: path !== undefined },
  )
  return { url: useBlobUrl(data), error }
}

interface SkillMediaProps {
  folder: SkillFolder
  path: string
  alt?: string
  /** A small picture without controls. */
  compact?: boolean
}

/** A picture, video, sound or 3D model of a Skill. */
export function SkillMedia({ folder, path, alt, compact = false }: SkillMediaProps) {
  const kind = mediaFileInfo(path)?.mediaType
  const { url, error } = useSkillFileUrl(folder, kind && path)
  const [brokenUrl, setBrokenUrl] = useState<string>()
  const label = alt || path
  if (!kind || error || (url && url === brokenUrl)) return <MissingSkillFile text={label} title={error} />
  if (!url) return <span className={`skill-media is-${kind} is-loading`} aria-busy />

  const fail = () => setBrokenUrl(url)
  const className = classes('skill-media', `is-${kind}`)
  switch (kind) {
    case 'image':
      return <img className={className} src={url} alt={alt ?? ''} onError={fail} />
    case 'video':
      return compact ? (
        <video
          className={className}
          src={url}
          aria-label={label}
          muted
          loop
          autoPlay
          playsInline
          onError={fail}
        />
      ) : (
        // oxlint-disable-next-line jsx-a11y/media-has-caption -- a Skill brings no captions
        <video className={className} src={url} aria-label={label} controls playsInline onError={fail} />
      )
    case 'audio':
      // oxlint-disable-next-line jsx-a11y/media-has-caption -- a Skill brings no captions
      return <audio className={className} src={url} aria-label={label} controls onError={fail} />
    case 'model':
      return (
        <ModelPreview
          source={url}
          label={label}
          minHeight={compact ? 120 : 320}
          interactive={!compact}
          controls={!compact}
        />
      )
  }
}

/** Stands where a document shows a file that isn't there, or that lies outside the Skill. */
export function MissingSkillFile({ text, title }: { text: string; title?: string }) {
  return (
    <span className="skill-media-missing" title={title}>
      <ImageIcon size="sm" />
      {text}
    </span>
  )
}
