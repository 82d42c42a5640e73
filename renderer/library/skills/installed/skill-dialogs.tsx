/*
 * Dialogs that ask before Skills are moved or removed, all built on one shared frame. Each hands
 * the frame a single async function made of the request and the callback that follows it. The
 * callback stands after the await, so a failed request never reaches it. The frame runs the
 * function, locks itself meanwhile and shows the error. It calls onClose for cancelling and
 * dismissal but not after success, so the owner has to take the dialog away in onMoved or
 * onRemoved.
 */
import { useState, type ReactNode } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { SkillTarget } from '#shared/skills/api.ts'
import { deleteSkill, deleteSkills, moveSkill } from '../../../client/requests/skills.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Field } from '../../../ui/kit/fields.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { humanizeId } from '../../../widgets/composer/mentions/humanize-id.ts'
import { SkillChecklist } from '../../../widgets/skills/skill-checklist.tsx'
import type { LibrarySkill } from './inventory.ts'
import '../texts.ts'

interface MoveSkillDialogProps {
  /** One that is there for every project. */
  skill: LibrarySkill
  /**
   * May hold projects of the type 'plugin'; the dialog leaves them out of the choice.
   */
  projects: readonly ProjectRecord[]
  onClose: () => void
  /**
   * Gets the Skill's new place, after the request has succeeded.
   */
  onMoved: (target: SkillTarget) => void
}

export function MoveSkillDialog({ skill, projects, onClose, onMoved }: MoveSkillDialogProps) {
  const options = projects
    .filter(({ type }) => type !== 'plugin')
    .map(({ id, name }) => ({ value: id, label: name }))
  // The state stays undefined until the person picks, and the default fills in the first option on
  // each render. With the options a and b this is a, and b after b is picked. Without options it
  // stays undefined, which disables the submit button and shows a text in place of the field.
  const [project = options[0]?.value, setProject] = useState<string>()
  return (
    <SkillActionDialog
      title={t('skills.moveTitle', { name: humanizeId(skill.name) })}
      description={t('skills.moveHint')}
      submitLabel={t('skills.move')}
      onSubmit={
        project === undefined
          ? undefined
          : async () => {
              await moveSkill(skill, project)
              onMoved({ scope: 'project', project })
            }
      }
      onClose={onClose}
    >
      {options.length > 0 ? (
        <Field label={t('skills.project')}>
          {({ id }) => (
            <Select
              id={id}
              label={t('skills.project')}
              value={project}
              options={options}
              onChange={setProject}
            />
          )}
        </Field>
      ) : (
        <p>{t('skills.noProjects')}</p>
      )}
    </SkillActionDialog>
  )
}

interface RemoveSkillDialogProps {
  skill: LibrarySkill
  /** The project whose own Skill it is. */
  project?: { name: string }
  onClose: () => void
  onRemoved: () => void
}

/**
 * The project changes the wording of the question and nothing else; what gets deleted is decided
 * by the Skill alone.
 */
export function RemoveSkillDialog({ skill, project, onClose, onRemoved }: RemoveSkillDialogProps) {
  return (
    <SkillActionDialog
      title={t('skills.removeTitle', { name: humanizeId(skill.name) })}
      description={
        project
          ? t('skills.removeFromProject', { project: project.name })
          : t('skills.removeFromEveryProject')
      }
      submitLabel={t('skills.remove')}
      danger
      onSubmit={async () => {
        await deleteSkill(skill)
        onRemoved()
      }}
      onClose={onClose}
    />
  )
}

interface RemoveSkillsDialogProps {
  /** The Skill that the person began with. It is chosen at first, with all of its collection. */
  skill: LibrarySkill
  /** All that are in the same place. */
  skills: readonly LibrarySkill[]
  /** The project whose own Skills they are. */
  project?: { name: string }
  onClose: () => void
  onRemoved: () => void
}

export function RemoveSkillsDialog({ skill, skills, project, onClose, onRemoved }: RemoveSkillsDialogProps) {
  // Without the check for undefined, two Skills that have no collection would count as related,
  // and all loose Skills would be chosen from the start. The comparison by name keeps the Skill
  // itself in when it has no collection.
  const isRelated = ({ name, collection }: LibrarySkill) =>
    name === skill.name || (collection !== undefined && collection === skill.collection)
  // Sorted once, when the dialog opens, so rows don't jump while the person ticks them. If b and d
  // share a collection and b was the start, then a, b, d is shown as b, d, a.
  const [shown] = useState(() => [...skills.filter(isRelated), ...skills.filter((each) => !isRelated(each))])
  // Names are enough to tell the Skills apart here, because all of them are in the same place.
  const [chosen, setChosen] = useState<readonly string[]>(() =>
    skills.filter(isRelated).map(({ name }) => name),
  )
  return (
    <SkillActionDialog
      title={t('skills.removeSeveralTitle')}
      description={
        project
          ? t('skills.removeSeveralFromProject', { project: project.name })
          : t('skills.removeSeveralFromEveryProject')
      }
      submitLabel={t('skills.removeCount', { count: chosen.length })}
      danger
      onSubmit={
        chosen.length === 0
          ? undefined
          : async () => {
              // The names don't say where the Skills are, so the Skill the person began with goes
              // along; it has the scope and project they share.
              await deleteSkills([...chosen], skill)
              onRemoved()
            }
      }
      onClose={onClose}
    >
      <SkillChecklist skills={shown} chosen={chosen} busy={false} onChoose={setChosen} />
    </SkillActionDialog>
  )
}

interface SkillActionDialogProps {
  title: string
  description: string
  submitLabel: string
  /**
   * Also gives the initial focus to Cancel, so that a quick Enter doesn't confirm the removal.
   */
  danger?: boolean
  /** `undefined` while there is nothing to submit. */
  onSubmit: (() => Promise<void>) | undefined
  /**
   * For Cancel and for dismissing the dialog, both of which are blocked while the request runs.
   */
  onClose: () => void
  children?: ReactNode
}

/** A question whose request runs, and may fail, before the dialog closes. */
function SkillActionDialog(props: SkillActionDialogProps) {
  const { title, description, submitLabel, danger = false, onSubmit, onClose, children } = props
  // While busy, both buttons and the dialog's own closing are disabled, so the request can't be
  // started twice or lose its dialog midway. An error appears below the content, and the dialog
  // stays open for another try.
  const { run, busy, error } = useAction()
  return (
    <Dialog
      open
      size="sm"
      title={title}
      description={description}
      closeDisabled={busy}
      onClose={onClose}
      footer={
        <>
          <Button disabled={busy} data-modal-initial-focus={danger || undefined} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button
            variant={danger ? 'danger' : 'primary'}
            disabled={busy || !onSubmit}
            icon={busy && <Spinner size="sm" />}
            onClick={() => onSubmit && void run(onSubmit)}
          >
            {submitLabel}
          </Button>
        </>
      }
    >
      {children}
      {error && <Alert tone="danger" title={error} />}
    </Dialog>
  )
}
