/*
 * Provides the forms for adding and editing an account profile, and the question asked before one
 * is deleted. They collect input and report it through callbacks, while requests, errors and
 * closing belong to the parent, which also disables them while it works. Adding and editing share
 * the form wrapper and the inputs, and each form moves the focus to one of its elements when it
 * appears.
 */
import { useState, type ComponentProps } from 'react'
import type { AccountProfileChange, AccountProfileStatus } from '#shared/agent/agent-runtimes-api.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { PathInput, TextInput } from '../../../ui/kit/fields.tsx'
import { Disclosure } from '../../../ui/kit/folding.tsx'
import './coding-agents.css'
import './texts.ts'

const MAX_NAME_LENGTH = 80

interface AddProfileFormProps {
  disabled: boolean
  /** Without a folder, the service creates one. */
  onAdd: (name: string, folder: string | undefined) => void
}

/**
 * A name made only of spaces keeps the submit button disabled. A folder field that is blank after
 * trimming is reported as `undefined`, because the parent tells a new folder from an imported one
 * by that.
 */
export function AddProfileForm({ disabled, onAdd }: AddProfileFormProps) {
  const [name, setName] = useState('')
  const [folder, setFolder] = useState('')
  return (
    <ProfileForm
      aria-label={t('codingAgents.profileAdd')}
      onSubmit={() => onAdd(name.trim(), folder.trim() || undefined)}
    >
      <div className="coding-agent-input-line">
        <NameInput value={name} disabled={disabled} onChange={setName} />
        <Button type="submit" variant="primary" disabled={disabled || !name.trim()}>
          {t('common.add')}
        </Button>
      </div>
      <Disclosure summary={t('codingAgents.profileImport')}>
        <FolderInput value={folder} disabled={disabled} onChange={setFolder} />
      </Disclosure>
    </ProfileForm>
  )
}

interface ProfileFormProps {
  profile: AccountProfileStatus
  disabled: boolean
  onCancel: () => void
}

/** `onSave` receives only what differs, which may be nothing. */
export function EditProfileForm({
  profile,
  disabled,
  onSave,
  onCancel,
}: ProfileFormProps & { onSave: (change: AccountProfileChange) => void }) {
  // Both states take their first value from the profile and do not follow it afterwards, so a list
  // that is read again while the form is open does not overwrite the typing.
  const [name, setName] = useState(profile.name)
  const [folder, setFolder] = useState(profile.directory)
  // Spreading `false` adds no key, so an unchanged field is absent from the change. Renaming
  // "Work" to "Work 2 " with the same folder sends just `{ name: 'Work 2' }`.
  const save = () =>
    onSave({
      ...(name.trim() !== profile.name && { name: name.trim() }),
      ...(folder.trim() !== profile.directory && { configDirectory: folder.trim() }),
    })
  // A managed profile gets no folder input, so its folder state keeps the initial value while the
  // name is edited.
  return (
    <ProfileForm aria-label={t('codingAgents.profileEditTitle', { name: profile.name })} onSubmit={save}>
      <div className="coding-agent-input-line">
        <NameInput value={name} disabled={disabled} onChange={setName} />
        <Button disabled={disabled} onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button type="submit" variant="primary" disabled={disabled || !name.trim() || !folder.trim()}>
          {t('common.save')}
        </Button>
      </div>
      {!profile.managed && <FolderInput value={folder} disabled={disabled} onChange={setFolder} />}
    </ProfileForm>
  )
}

/**
 * The focus starts on the cancel button, so pressing Enter straight away does not delete the
 * profile. `deleting` changes only the label of the other button; a second click is held off by
 * `disabled`.
 */
export function DeleteProfileQuestion({
  profile: { name, managed },
  disabled,
  deleting,
  onDelete,
  onCancel,
}: ProfileFormProps & { deleting: boolean; onDelete: () => void }) {
  return (
    <div
      className="coding-agent-account-form"
      role="group"
      aria-label={t('codingAgents.profileDelete', { name })}
    >
      <div className="coding-agent-input-line">
        <p>
          {t(managed ? 'codingAgents.profileDeleteManaged' : 'codingAgents.profileDeleteImported', { name })}
        </p>
        <Button ref={focus} disabled={disabled} onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button variant="danger" disabled={disabled} onClick={onDelete}>
          {t(deleting ? 'common.deleting' : 'common.delete')}
        </Button>
      </div>
    </div>
  )
}

/**
 * Takes a callback without an event, so the forms above need not deal with the browser's submit.
 * Other form attributes, such as the label, pass through.
 */
function ProfileForm({
  onSubmit,
  ...form
}: Omit<ComponentProps<'form'>, 'onSubmit'> & { onSubmit: () => void }) {
  return (
    <form
      {...form}
      className="coding-agent-account-form"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        onSubmit()
      }}
    />
  )
}

interface InputProps {
  value: string
  disabled: boolean
  onChange: (value: string) => void
}

/**
 * `required` rejects an empty field but accepts spaces, which is why both forms also test the
 * trimmed name before they enable their submit button.
 */
function NameInput({ onChange, ...input }: InputProps) {
  return (
    <TextInput
      {...input}
      ref={focus}
      required
      maxLength={MAX_NAME_LENGTH}
      aria-label={t('codingAgents.profileName')}
      placeholder={t('codingAgents.profileName')}
      onChange={(event) => onChange(event.target.value)}
    />
  )
}

function FolderInput(input: InputProps) {
  return (
    <div className="coding-agent-account-folder">
      <PathInput
        {...input}
        aria-label={t('codingAgents.profileDirectory')}
        placeholder={t('codingAgents.profileDirectory')}
      />
      <p className="settings-muted">{t('codingAgents.profileDirectoryHint')}</p>
    </div>
  )
}

/**
 * Kept outside the components so that the ref stays the same function between renders. React calls
 * a new ref function after each render, and that would pull the focus back to the name while the
 * person types a folder. On unmount React passes `null`.
 */
function focus(element: HTMLElement | null) {
  element?.focus()
}
