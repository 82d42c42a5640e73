import { useCallback, useState } from 'react'
import { projectSymbol, type ProjectAppearance } from '#shared/projects/project-appearance.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { getProjectCover, getProjectLogo, uploadProjectCover } from '../../client/requests/projects.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'
import { ImageLoaderStore } from '../../ui/images/image-loader-store.ts'
import { useImageLoader } from '../../ui/images/use-image-loader.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { useNearViewport } from '../media/use-near-viewport.ts'
import { PROJECT_PLACEHOLDER_ICON_MAP } from './project-icons.tsx'
import './project-cover.css'

/** The covers and logos of the whole window: a picture is fetched once for all who show it. */
export const projectImageLoader = new ImageLoaderStore()

const imageKey = (projectId: string, kind: 'cover' | 'logo') => JSON.stringify([projectId, kind])

/** Saves a picture that the window took as the project's cover, and shows it wherever the project is listed. */
export async function saveAutomaticCover(projectId: string, picture: Blob) {
  await uploadProjectCover(projectId, picture, 'auto')
  // The project's own date stays, so nothing else asks for the new cover.
  projectImageLoader.load(imageKey(projectId, 'cover'), picture, () => getProjectCover(projectId))
}

type PicturedProject = Pick<ProjectRecord, 'id' | 'updatedAt' | 'appearance'>

export function useProjectImage({ id, updatedAt }: PicturedProject, kind: 'cover' | 'logo' | undefined) {
  const generation = useReadyGeneration()
  const load = useCallback(() => (kind === 'logo' ? getProjectLogo(id) : getProjectCover(id)), [id, kind])
  const key = kind && imageKey(id, kind)
  const { url } = useImageLoader(key, `${generation}:${updatedAt}`, load, projectImageLoader)
  const [broken, setBroken] = useState<string>()
  return { url: url === broken ? undefined : url, onError: () => setBroken(url) }
}

/** The wide picture of a card. It loads when the card comes near the visible area. */
export function ProjectCoverPreview({ project }: { project: PicturedProject }) {
  const { ref, near } = useNearViewport<HTMLSpanElement>()
  const wanted = near && project.appearance?.cover !== 'template'
  const { url, onError } = useProjectImage(project, wanted ? 'cover' : undefined)
  return (
    <span ref={ref} className="project-card-preview" aria-hidden>
      {url ? (
        <img src={url} alt="" draggable={false} onError={onError} />
      ) : (
        <ProjectCoverPlaceholder projectId={project.id} appearance={project.appearance} />
      )}
    </span>
  )
}

interface ProjectCoverThumbProps {
  project: PicturedProject
  className?: string
  iconSize: number
}

/** The small picture beside a project's name: its logo, if it has one. */
export function ProjectCoverThumb({ project, className, iconSize }: ProjectCoverThumbProps) {
  const { ref, near } = useNearViewport<HTMLSpanElement>()
  const { appearance } = project
  const drawn = appearance?.icon !== undefined || appearance?.cover === 'template'
  const kind = appearance?.logo ? 'logo' : drawn ? undefined : 'cover'
  const { url, onError } = useProjectImage(project, near ? kind : undefined)
  return (
    <span ref={ref} className={classes('project-thumb', className)} aria-hidden>
      {url ? (
        <img src={url} alt="" draggable={false} onError={onError} />
      ) : (
        <ProjectCoverPlaceholder projectId={project.id} appearance={appearance} iconSize={iconSize} />
      )}
    </span>
  )
}

interface ProjectCoverPlaceholderProps {
  projectId: string
  appearance?: ProjectAppearance
  iconSize?: number
}

export function ProjectCoverPlaceholder({
  projectId,
  appearance,
  iconSize = 38,
}: ProjectCoverPlaceholderProps) {
  const { icon, tone } = projectSymbol(projectId, appearance)
  const Symbol = PROJECT_PLACEHOLDER_ICON_MAP[icon]
  return (
    <span
      className="project-cover-placeholder"
      style={{ background: `var(--project-cover-bg-${tone})` }}
      aria-hidden
    >
      <Symbol size={iconSize} />
    </span>
  )
}
