import { useState } from 'react'
import type { CoverMode } from '#shared/projects/api.ts'
import type { ProjectAppearance } from '#shared/projects/project-appearance.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  getProjectCoverState,
  setProjectAppearance,
  setProjectCoverState,
  setProjectLogo,
  uploadProjectCover,
} from '../../client/requests/projects.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { updateSidebarProject } from '../../shell/sidebar/sidebar-projects.ts'
import { prepareCustomCover, squareCoverThumbnail } from '../../ui/images/cover-pictures.ts'

type CoverChoice = CoverMode | 'template'

/** A project's icon and cover. Each change is saved at once, one after the other. */
export function useAppearance(opened: ProjectRecord) {
  const [project, setProject] = useState(opened)
  const { id, appearance = {} } = project
  // If the read fails, the cover counts as automatic.
  const { data: mode, set: setMode } = useRead(
    ['cover-mode', id],
    async () => (await getProjectCoverState(id)).mode,
  )
  const { run, busy: isBusy, error } = useAction()

  const change = (save: () => Promise<ProjectRecord>) =>
    run(async () => {
      const saved = await save()
      setProject(saved)
      updateSidebarProject(saved)
    })

  /** The logo is saved separately. */
  const saveWith = (changed: Partial<ProjectAppearance>) => {
    const { icon, tone, cover } = { ...appearance, ...changed }
    return setProjectAppearance(id, {
      ...(icon && { icon }),
      ...(tone !== undefined && { tone }),
      ...(cover && { cover }),
    })
  }
  const removeLogo = async () => {
    if (appearance.logo) await setProjectLogo(id)
  }
  return {
    project,
    appearance,
    cover: (appearance.cover ?? mode ?? 'auto') as CoverChoice,
    hasCustomCover: mode === 'custom',
    isBusy,
    error,
    chooseIcon: (icon: ProjectAppearance['icon']) =>
      void change(async () => {
        await removeLogo()
        return saveWith({ icon })
      }),
    chooseTone: (tone: number) => void change(() => saveWith({ tone })),
    uploadLogo: (file: File) => void change(async () => setProjectLogo(id, await squareCoverThumbnail(file))),
    reset: () =>
      void change(async () => {
        await removeLogo()
        return saveWith({ icon: undefined, tone: undefined })
      }),
    chooseCover: (choice: CoverChoice) =>
      void change(async () => {
        if (choice === 'template') return saveWith({ cover: choice })
        if (choice !== mode) await setProjectCoverState(id, choice)
        setMode(choice)
        return saveWith({ cover: undefined })
      }),
    uploadCover: (file: File) =>
      void change(async () => {
        await uploadProjectCover(id, await prepareCustomCover(file))
        setMode('custom')
        return saveWith({ cover: undefined })
      }),
  }
}
