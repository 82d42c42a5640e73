import { useId, useState, type SubmitEvent } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { CommunityGame } from '#shared/publish/community.ts'
import type { GameMetadata } from '#shared/publish/published-game.ts'
import { updateCommunityGame } from '../../../client/requests/community.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { projectRoute } from '../../../navigation/hash-routes.ts'
import { FolderOpenIcon, UploadIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { FormFooter } from '../../../ui/overlays/form-footer.tsx'
import { GameDetailsFields } from '../../../widgets/publishing/details-fields.tsx'
import '../../../widgets/publishing/publish-dialog.css'
import '../../../widgets/publishing/texts.ts'
import '../texts.ts'
import { useTokenRequest } from '../use-community.ts'

interface EditGameDialogProps {
  game: CommunityGame
  /** The project that the game was published from: `null` without one, `undefined` during the lookup. */
  project: ProjectRecord | null | undefined
  onSaved: (details: GameMetadata) => void
  onRepublish: (project: ProjectRecord, details: GameMetadata) => void
  onClose: () => void
}

export function EditGameDialog({ game, project, onSaved, onRepublish, onClose }: EditGameDialogProps) {
  const [title, setTitle] = useState(game.title)
  const [description, setDescription] = useState(game.description)
  const details = { title: title.trim(), description: description.trim() }
  const requestToken = useTokenRequest()
  const { run, busy, error } = useAction()
  const canSubmit = !busy && details.title !== ''
  const formId = useId()

  const save = (event: SubmitEvent) => {
    event.preventDefault()
    if (!canSubmit) return
    void run(async () => {
      const token = await requestToken()
      if (!token) throw new Error(t('community.saveFailed'))
      onSaved(await updateCommunityGame(game.id, token, details))
      onClose()
    })
  }
  return (
    <Dialog
      open
      title={t('community.editGame')}
      closeDisabled={busy}
      onClose={onClose}
      footer={
        <FormFooter form={formId} busy={busy} disabled={!canSubmit} onCancel={onClose}>
          {t(busy ? 'common.saving' : 'common.saveChanges')}
        </FormFooter>
      }
    >
      <form id={formId} className="publish-view" onSubmit={save}>
        <GameDetailsFields
          title={title}
          description={description}
          disabled={busy}
          onTitleChange={setTitle}
          onDescriptionChange={setDescription}
        />
        {project && (
          <div className="publish-row">
            <a
              className="ui-button ui-button-secondary ui-button-sm"
              href={projectRoute(project.id)}
              onClick={onClose}
            >
              <FolderOpenIcon size="sm" />
              {t('community.openProject')}
            </a>
            <Button
              size="sm"
              icon={<UploadIcon size="sm" />}
              disabled={!canSubmit}
              onClick={() => onRepublish(project, details)}
            >
              {t('publish.update')}
            </Button>
          </div>
        )}
        {project === null && <p className="publish-note">{t('community.updateFromProject')}</p>}
        {error && <Alert tone="danger">{error}</Alert>}
      </form>
    </Dialog>
  )
}
