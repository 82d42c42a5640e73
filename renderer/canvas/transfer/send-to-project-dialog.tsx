/*
 * Copies one media file into another project, then offers to open that project. The dialog shows
 * one of three views: the result once a copy has succeeded, otherwise an error, otherwise the
 * searchable list of projects. Choosing a project runs the copy through `useAction` under the
 * project's id, and that id comes back as `sending.running` to mark the busy row.
 */
import { useState } from 'react'
import { errorText } from '../../client/api-error.ts'
import { copyProjectMedia } from '../../client/requests/project-files.ts'
import { listProjects } from '../../client/requests/projects.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t, translateWithElements } from '../../i18n/translate.ts'
import { projectRoute } from '../../navigation/hash-routes.ts'
import { runAfterPendingSave } from '../../navigation/pending-save.ts'
import { CheckCircleIcon, SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import { Button, PlainButton } from '../../ui/kit/button.tsx'
import { SearchInput } from '../../ui/kit/fields.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { ProjectTypeIcon } from '../../widgets/project-list/project-type-marks.tsx'
import { projectTypeLabel } from '../../widgets/project-list/project-types.ts'
import '../../widgets/project-list/texts.ts'
import type { MediaSource } from '../model/node-views.ts'
import './texts.ts'
import './transfer.css'

interface SendToProjectDialogProps {
  from: MediaSource
  name: string
  onClose: () => void
}

type Project = Awaited<ReturnType<typeof listProjects>>[number]

export function SendToProjectDialog({ from, name, onClose }: SendToProjectDialogProps) {
  const projects = useRead(['send-targets'], listTargets)
  const sending = useAction()
  // Set only after the copy has succeeded. It is tested first when rendering, so from then on the
  // result replaces both list and errors.
  const [sent, setSent] = useState<{ project: Project; path: string }>()
  const send = async (project: Project) => {
    // The `catch` covers only the request. It rethrows with the project's name in the message,
    // because the error view replaces the list and would otherwise not show which project failed;
    // the original error stays available as `cause`.
    const { path } = await copyProjectMedia(project.id, { projectId: from.projectId, path: from.path }).catch(
      (cause: unknown) => {
        throw new Error(t('sendToProject.failed', { name: project.name, error: errorText(cause) }), { cause })
      },
    )
    setSent({ project, path })
  }
  const open = ({ id }: Project) => {
    // Closes the dialog before navigation is requested; the change of address itself is handed to
    // `runAfterPendingSave`.
    onClose()
    runAfterPendingSave(() => location.assign(projectRoute(id)))
  }

  // A failed copy takes precedence over a failed read, and the retry button follows the same
  // order: it clears the copy's error, which brings back the list without sending again, or else
  // reloads the projects.
  const error = sending.error ?? projects.error
  return (
    <Dialog
      open
      className="send-to-project nokey"
      title={t('sendToProject.title', { name })}
      description={t('sendToProject.hint')}
      onClose={onClose}
    >
      {sent ? (
        <div className="transfer-state" role="status">
          <CheckCircleIcon size={24} />
          <p>
            {translateWithElements('sendToProject.added', {
              name: <strong>{sent.project.name}</strong>,
              path: <code>{sent.path}</code>,
            })}
          </p>
          <Button variant="primary" ref={(button) => button?.focus()} onClick={() => open(sent.project)}>
            {t('common.openName', { name: sent.project.name })}
          </Button>
        </div>
      ) : error ? (
        <div className="transfer-state" role="alert">
          <p>{error}</p>
          <Button onClick={sending.error ? sending.clearError : projects.reload}>{t('common.retry')}</Button>
        </div>
      ) : (
        <ProjectChoices
          projects={projects.data}
          sendingTo={sending.running}
          onChoose={(project) => sending.run(() => send(project), project.id)}
        />
      )}
    </Dialog>
  )
}

async function listTargets() {
  const projects = await listProjects()
  // Leaves out asset canvases and puts the most recently updated projects first.
  return projects
    .filter(({ type }) => type !== 'asset-canvas')
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
}

interface ProjectChoicesProps {
  /**
   * Undefined until the projects have been read, which shows as loading and not as an empty list.
   */
  projects: Project[] | undefined
  /**
   * The id of the project being copied to. While it is set all rows are disabled, so a second copy
   * can't be started from the list.
   */
  sendingTo: string | undefined
  onChoose: (project: Project) => unknown
}

function ProjectChoices({ projects, sendingTo, onChoose }: ProjectChoicesProps) {
  // Lives only as long as the list: an error view unmounts it, so the search is empty again after
  // a retry.
  const [search, setSearch] = useState('')
  // Trimmed and lowercased like the names it is matched with: `Sky ` finds `Blue Sky`. An empty
  // query matches every name, so an empty result then means there are no projects to choose from.
  const query = search.trim().toLowerCase()
  const shown = projects?.filter(({ name }) => name.toLowerCase().includes(query))
  const label = t('projects.search')
  return (
    <>
      <SearchInput initialFocus value={search} label={label} placeholder={label} onChange={setSearch} />
      {shown?.length ? (
        <div className="send-to-project-list">
          {shown.map((project) => (
            <PlainButton
              key={project.id}
              className="ui-option"
              disabled={sendingTo !== undefined}
              onClick={() => void onChoose(project)}
            >
              {sendingTo === project.id ? <SpinnerIcon size={14} /> : <ProjectTypeIcon type={project.type} />}
              <span>{project.name}</span>
              <small>{projectTypeLabel(project.type)}</small>
            </PlainButton>
          ))}
        </div>
      ) : (
        <p className="transfer-state" role="status">
          {!shown && <SpinnerIcon />}
          {t(!shown ? 'projects.loading' : query ? 'sendToProject.noMatch' : 'sendToProject.none')}
        </p>
      )}
    </>
  )
}
