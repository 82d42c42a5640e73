import { useState, type ReactNode } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { errorText } from '../../client/api-error.ts'
import { deleteProject, duplicateProject, renameProject } from '../../client/requests/projects.ts'
import { t } from '../../i18n/translate.ts'
import { useLongWork, useToast } from '../../ui/overlays/toast.tsx'
import { RemoveProjectDialog } from './remove-project-dialog.tsx'
import { RenameDialog } from './rename-dialog.tsx'
import './texts.ts'

export interface ProjectActions {
  rename: () => void
  duplicate: () => void
  remove: () => void
}

interface ProjectActionsState {
  actionsFor: (project: ProjectRecord) => ProjectActions
  /** Render these on the page. */
  dialogs: ReactNode
  error: string | undefined
}

/** Renames, duplicates and removes projects of a page. Afterwards the page reads its list again. */
export function useProjectActions(afterChange: () => Promise<void> | void): ProjectActionsState {
  const [renaming, setRenaming] = useState<ProjectRecord>()
  const [removing, setRemoving] = useState<ProjectRecord>()
  const [error, setError] = useState<string>()
  const follow = useLongWork()
  const toast = useToast()

  const run = async (change: () => Promise<unknown>) => {
    setError(undefined)
    try {
      await change()
      await afterChange()
    } catch (failure) {
      setError(errorText(failure))
    }
  }
  const rename = (project: ProjectRecord, typed: string) => {
    setRenaming(undefined)
    const name = typed.trim()
    if (name && name !== project.name) void run(() => renameProject(project.id, name))
  }
  const remove = (project: ProjectRecord) => {
    setRemoving(undefined)
    void run(async () => setError(await deleteProject(project.id)))
  }
  const duplicate = ({ id, name }: ProjectRecord) => {
    const running = t('projectCard.duplicatingName', { name })
    const done = t('projectCard.duplicatedName', { name })
    void run(async () => {
      const missing = await follow({ subject: name, running, done }, () => duplicateProject(id))
      if (missing) toast({ title: name, description: missing, tone: 'warning', stays: true })
    })
  }
  return {
    error,
    actionsFor: (project) => ({
      rename: () => setRenaming(project),
      duplicate: () => duplicate(project),
      remove: () => setRemoving(project),
    }),
    dialogs: (
      <>
        {renaming && (
          <RenameDialog
            name={renaming.name}
            onClose={() => setRenaming(undefined)}
            onConfirm={(name) => rename(renaming, name)}
          />
        )}
        <RemoveProjectDialog project={removing} onClose={() => setRemoving(undefined)} onConfirm={remove} />
      </>
    ),
  }
}
