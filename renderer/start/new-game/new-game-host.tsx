/*
 * Listens on the window for requests to begin a project and holds the state of the two dialogs
 * that follow. The new-game dialog leads to a blank project, an imported folder or a first
 * message; the latter two go on to the creation dialog. With a first message the new-game dialog
 * stays open underneath, so the prompt is still there if creation is given up. Once a project
 * exists, both dialogs close and the parent is told to open it or to send its message.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { projectTypeForCreation } from '#shared/projects/project-runtime.ts'
import { useAction } from '../../client/use-action.ts'
import { defaultProjectView, type ProjectView } from '../../navigation/hash-routes.ts'
import { flushPendingSave, runAfterPendingSave } from '../../navigation/pending-save.ts'
import type { FirstMessage } from '../../widgets/composer/home/first-message.ts'
import { createProject } from '../../widgets/project-list/create-project.ts'
import {
  DEFAULT_PROJECT_TYPE,
  NEW_GAME_EVENT,
  projectTypeRequest,
  type NewGameRequest,
} from '../../widgets/project-list/project-types.ts'
import { CreateProjectDialog } from './create-project-dialog.tsx'
import { readHomeProjectType, storeHomeProjectType } from './home-project-type.ts'
import { NewGameDialog } from './new-game-dialog.tsx'
import type { StartedConversation } from './project-creation.ts'
import { pickProjectFolder } from './project-folder.ts'

interface NewGameHostProps {
  /** A project whose first message is to be sent. */
  onCreate: (project: ProjectRecord, started: StartedConversation) => void
  onOpen: (projectId: string, view?: ProjectView) => void
}

interface OpenNewGame {
  type: string
  from?: NewGameRequest['from']
}

/**
 * A creation has either a folder or a first message, depending on how it began. clearDraft comes
 * with the message and is called only after success.
 */
interface OpenCreation {
  workspacePath?: string
  firstMessage?: FirstMessage
  clearDraft?: () => void
}

/** Opens the dialogs in which a project begins, for the whole window. */
export function NewGameHost({ onCreate, onOpen }: NewGameHostProps) {
  const [newGame, setNewGame] = useState<OpenNewGame>()
  const [creation, setCreation] = useState<OpenCreation>()
  const { run, busy: starting, error, fail, clearError } = useAction()
  // A pending first message counts as sending, so the dialog underneath stays locked until the
  // creation dialog closes.
  const sending = starting || creation?.firstMessage !== undefined

  // An effect event sees the latest state, although the listener is added only once.
  const show = useEffectEvent((event: Event) => {
    const { type, from } = (event as CustomEvent<NewGameRequest>).detail
    // At once, so that the next letter goes into the dialog and not into what had the focus.
    flushSync(() => {
      clearError()
      // A request without a type, such as one from a plugin starter, opens with the type last used
      // on Home.
      setNewGame({ type: type ? projectTypeForCreation(type) : readHomeProjectType(), from })
    })
  })
  useEffect(() => {
    // Navigation closes the new-game dialog but leaves a creation that has begun.
    const close = () => setNewGame(undefined)
    window.addEventListener(NEW_GAME_EVENT, show)
    window.addEventListener('hashchange', close)
    return () => {
      window.removeEventListener(NEW_GAME_EVENT, show)
      window.removeEventListener('hashchange', close)
    }
  }, [])

  const closeAll = () => {
    setNewGame(undefined)
    setCreation(undefined)
  }
  const openExisting = (projectId: string) => {
    closeAll()
    runAfterPendingSave(() => onOpen(projectId))
  }
  const openNew = ({ id, type }: ProjectRecord) => {
    closeAll()
    onOpen(id, defaultProjectView(type))
  }

  // The pending save is flushed before the project is made. If that throws, no project is created
  // and run handles the error.
  const startBlank = async (type: string) => {
    if (sending) return
    await run(async () => {
      await flushPendingSave()
      openNew(await createProject(projectTypeRequest(type)))
    })
  }
  const importFolder = async () => {
    clearError()
    try {
      const folder = await pickProjectFolder()
      if (!folder) return
      // The folder already belongs to a project, so that project is opened and no second one is
      // made for it.
      if ('owner' in folder) return openExisting(folder.owner.id)
      setNewGame(undefined)
      setCreation({ workspacePath: folder.path })
    } catch (failure) {
      // The dialog may have been closed while the picker was open. It is opened again then,
      // because the error is shown inside it.
      setNewGame((open) => open ?? { type: DEFAULT_PROJECT_TYPE })
      fail(failure)
    }
  }
  const finishCreation = (project: ProjectRecord, started?: StartedConversation) => {
    // Without a started conversation there is no message to send, so the project just opens.
    // Otherwise the draft is cleared here and not on submit, so a failed creation does not lose
    // the prompt.
    if (!started) return openNew(project)
    closeAll()
    creation?.clearDraft?.()
    onCreate(project, started)
  }
  return (
    <>
      {newGame && (
        <NewGameDialog
          type={newGame.type}
          from={newGame.from}
          sending={sending}
          error={error}
          onTypeChange={(type) => {
            storeHomeProjectType(type)
            setNewGame({ ...newGame, type })
          }}
          onSubmit={(firstMessage, clearDraft) => setCreation({ firstMessage, clearDraft })}
          onStartBlank={() => void startBlank(newGame.type)}
          onImportFolder={() => void importFolder()}
          onClose={() => setNewGame(undefined)}
        />
      )}
      {creation && (
        <CreateProjectDialog
          initialWorkspacePath={creation.workspacePath}
          firstMessage={creation.firstMessage}
          direct={creation.firstMessage !== undefined}
          onClose={() => setCreation(undefined)}
          onCreated={finishCreation}
          onOpenProject={openExisting}
        />
      )}
    </>
  )
}
