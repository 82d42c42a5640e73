import { useState } from 'react'
import {
  getProject,
  getProjectCover,
  setProjectAppearance,
  getProjectCoverState,
  setProjectCoverState,
  uploadProjectCover,
} from '../../client/requests/projects.ts'
import type { Action } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { prepareCustomCover } from '../../ui/images/cover-pictures.ts'

export type CoverEditor = ReturnType<typeof useCoverEditor>

/** The project's cover while the form shows. Changes run through the dialog's `action`, so one runs at a time. */
export function useCoverEditor(projectId: string, isShown: boolean, action: Action) {
  const [chosen, setChosen] = useState<Blob>()
  const [isApplied, setApplied] = useState(false)
  const saved = useRead(
    ['publish-cover', projectId],
    async () => {
      const [picture, { mode }] = await Promise.all([
        getProjectCover(projectId),
        getProjectCoverState(projectId),
      ])
      return { picture, mode }
    },
    { enabled: isShown },
  )

  return {
    picture: chosen ?? saved.data?.picture,
    mode: saved.data?.mode,
    loading: saved.loading,
    error: saved.error,
    /** A chosen picture waits to be applied. */
    isWaiting: chosen !== undefined,
    isApplied,

    choose(file: File) {
      setApplied(false)
      void action.run(async () => setChosen(await prepareCustomCover(file)), 'process')
    },
    discard() {
      setChosen(undefined)
      action.clearError()
    },
    apply() {
      if (!chosen) return
      void action.run(async () => {
        await uploadProjectCover(projectId, chosen)
        await dropTemplateCover(projectId)
        saved.set({ picture: chosen, mode: 'custom' })
        setChosen(undefined)
        setApplied(true)
      }, 'apply')
    },
    setAutomatic(isAutomatic: boolean) {
      const mode = isAutomatic ? 'auto' : 'custom'
      setApplied(false)
      void action.run(async () => {
        await setProjectCoverState(projectId, mode)
        await dropTemplateCover(projectId)
        saved.update((cover) => ({ ...cover, mode }))
        saved.set({ picture: await getProjectCover(projectId), mode })
      }, 'mode')
    },
    clearNotice: () => setApplied(false),
  }
}

/** While a project shows the template cover, its picture is neither served nor published. */
async function dropTemplateCover(projectId: string) {
  const { cover, icon, tone } = (await getProject(projectId)).appearance ?? {}
  if (cover === 'template') await setProjectAppearance(projectId, { icon, tone })
}
