import { useState, type SyntheticEvent } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { InstalledSkill, SkillInspection, SkillInstallSource, SkillTarget } from '#shared/skills/api.ts'
import {
  inspectSkillArchive,
  inspectSkillSource,
  installSkillArchive,
  installSkillSource,
} from '../../client/requests/skills.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import { FilePickerField } from '../../ui/kit/file-picker-field.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Tabs } from '../../ui/kit/tabs.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { FolderField } from '../plugins/folder-field.tsx'
import { SkillChecklist } from './skill-checklist.tsx'
import './add-skill.css'
import './texts.ts'

const FORM_ID = 'skill-add-form'
const EVERY_PROJECT = '*'
/** Above this the person ticks what they need: agents are told of each Skill with every message. */
const MANY_SKILLS = 10
/** The first ones say what was left out. The others stand below the Skills: a collection can have hundreds. */
const NOTES_ABOVE = 2

export type AddSkillKind = 'github' | 'local'

interface AddSkillDialogProps {
  /** The tab that is shown first. */
  kind: AddSkillKind
  projects: readonly Pick<ProjectRecord, 'id' | 'name' | 'type'>[]
  /** The project that the Skills are for, unless the person chooses otherwise. */
  project?: string
  onClose: () => void
  /** The caller closes the dialog. */
  onInstalled: (installed: InstalledSkill[], target: SkillTarget) => void
}

/** Adds Skills in two steps: naming a source, and choosing among what was found there. */
export function AddSkillDialog({ kind, projects, project, onClose, onInstalled }: AddSkillDialogProps) {
  const [form, setForm] = useState<SourceForm>({
    tab: kind,
    address: '',
    folder: '',
    where: project ?? EVERY_PROJECT,
  })
  const [review, setReview] = useState<SkillInspection>()
  const [chosen, setChosen] = useState<readonly string[]>([])
  const { run, busy, error, clearError } = useAction()
  const source = chosenSource(form)
  const target: SkillTarget =
    form.where === EVERY_PROJECT ? { scope: 'global' } : { scope: 'project', project: form.where }
  const replaces = review !== undefined && chosen.some((name) => review.taken.includes(name))

  const inspect = async (from: SkillInstallSource | File) => {
    const found = await (from instanceof File
      ? inspectSkillArchive(from, target)
      : inspectSkillSource(from, target))
    setReview(found)
    setChosen(found.skills.length > MANY_SKILLS ? [] : found.skills.map(({ name }) => name))
  }
  const install = async (from: SkillInstallSource | File) => {
    const options = { names: [...chosen], ...(replaces && { replace: true }) }
    const { installed } = await (from instanceof File
      ? installSkillArchive(from, target, options)
      : installSkillSource(from, target, options))
    onInstalled(installed, target)
  }
  const isInstalling = busy && review !== undefined // reading a source changes nothing, and may take minutes
  const canSubmit = !busy && source !== undefined && (!review || chosen.length > 0)
  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    if (canSubmit) void run(() => (review ? install(source) : inspect(source)))
  }
  const back = () => {
    setReview(undefined)
    clearError()
  }
  const submitLabel = !review ? 'continue' : replaces ? 'replace' : 'install'
  return (
    <Dialog
      open
      title={review ? t('skillAdd.reviewTitle', { count: review.skills.length }) : t('skillAdd.title')}
      description={!review && t('skillAdd.description')}
      closeDisabled={isInstalling}
      onClose={onClose}
      footer={
        <>
          <Button disabled={isInstalling} onClick={review ? back : onClose}>
            {t(review ? 'skillAdd.back' : 'common.cancel')}
          </Button>
          <Button
            key={review ? 'install' : 'continue'} // a new element, so that a held Enter doesn't go on from Continue
            type="submit"
            form={FORM_ID}
            variant="primary"
            disabled={!canSubmit}
            icon={busy && <Spinner size="sm" />}
          >
            {t(`skillAdd.${submitLabel}`, { count: chosen.length || 1 })}
          </Button>
        </>
      }
    >
      <form id={FORM_ID} className="skill-add-form" noValidate onSubmit={submit}>
        {review ? (
          <Review
            review={review}
            where={
              target.project === undefined
                ? t('skillAdd.toEveryProject')
                : t('skillAdd.toProject', { project: projects.find(({ id }) => id === target.project)?.name })
            }
            chosen={chosen}
            busy={busy}
            onChoose={setChosen}
          />
        ) : (
          <SourceFields
            form={form}
            projects={projects}
            busy={busy}
            onChange={(change) => {
              setForm((last) => ({ ...last, ...change }))
              clearError()
            }}
          />
        )}
        {error && <Alert tone="danger" title={error} />}
      </form>
    </Dialog>
  )
}

interface SourceForm {
  tab: AddSkillKind
  address: string
  folder: string
  file?: File
  /** A project's id, or `EVERY_PROJECT`. */
  where: string
}

/** `undefined` while the form names nothing to read. */
function chosenSource({ tab, address, folder, file }: SourceForm): SkillInstallSource | File | undefined {
  const [url, path] = [address.trim(), folder.trim()]
  if (tab === 'github') return url ? { type: 'github', url } : undefined
  return path ? { type: 'directory', path } : file
}

interface SourceFieldsProps extends Pick<AddSkillDialogProps, 'projects'> {
  form: SourceForm
  busy: boolean
  onChange: (change: Partial<SourceForm>) => void
}

function SourceFields({ form, projects, busy, onChange }: SourceFieldsProps) {
  const places = projects
    .filter(({ type }) => type !== 'plugin')
    .map(({ id, name }) => ({ value: id, label: name }))
  return (
    <>
      <Tabs
        variant="pills"
        label={t('skillAdd.source')}
        value={form.tab}
        tabs={[
          { value: 'github', label: 'GitHub' },
          { value: 'local', label: t('skillAdd.local') },
        ]}
        onChange={(tab) => busy || onChange({ tab })}
      />
      {form.tab === 'github' ? (
        <Field label={t('skillAdd.address')} hint={t('skillAdd.addressHint')}>
          {(control) => (
            <TextInput
              {...control}
              type="url"
              data-modal-initial-focus
              spellCheck={false}
              placeholder="https://github.com/owner/skills"
              value={form.address}
              readOnly={busy}
              onChange={(event) => onChange({ address: event.target.value })}
            />
          )}
        </Field>
      ) : (
        <>
          <FolderField
            label={t('skillAdd.folder')}
            chooseLabel={t('skillAdd.chooseFolder')}
            emptyLabel={t('skillAdd.noFolder')}
            hint={t('skillAdd.folderHint')}
            placeholder="/Users/me/skills/pixel-16"
            folder={form.folder}
            busy={busy}
            onChange={(folder) => onChange(folder ? { folder, file: undefined } : { folder })}
          />
          <FilePickerField
            label={t('skillAdd.zip')}
            chooseLabel={t('skillAdd.chooseZip')}
            emptyLabel={t('skillAdd.noZip')}
            accept=".zip,application/zip"
            file={form.file}
            disabled={busy}
            onChange={(file) => onChange(file ? { file, folder: '' } : { file })}
          />
        </>
      )}
      <Field label={t('skillAdd.where')}>
        {({ id }) => (
          <Select
            id={id}
            label={t('skillAdd.where')}
            value={form.where}
            options={[{ value: EVERY_PROJECT, label: t('skills.everyProject') }, ...places]}
            disabled={busy}
            onChange={(where) => onChange({ where })}
          />
        )}
      </Field>
    </>
  )
}

interface ReviewProps {
  review: SkillInspection
  /** Says for which projects the Skills are. */
  where: string
  chosen: readonly string[]
  busy: boolean
  onChoose: (names: readonly string[]) => void
}

function Review({ review: { skills, taken, notes }, where, chosen, busy, onChoose }: ReviewProps) {
  return (
    <>
      <p className="skill-add-where">{where}</p>
      <Notes notes={notes.slice(0, NOTES_ABOVE)} />
      {skills.length > MANY_SKILLS && <p>{t('skillAdd.chooseFew')}</p>}
      <SkillChecklist
        skills={skills}
        chosen={chosen}
        busy={busy}
        remark={({ name }) => taken.includes(name) && t('skillAdd.replaces')}
        onChoose={onChoose}
      />
      <Notes notes={notes.slice(NOTES_ABOVE)} />
    </>
  )
}

function Notes({ notes }: { notes: readonly string[] }) {
  if (notes.length === 0) return null
  return (
    <ul className="skill-add-notes">
      {notes.map((note, at) => (
        <li key={at}>{note}</li>
      ))}
    </ul>
  )
}
