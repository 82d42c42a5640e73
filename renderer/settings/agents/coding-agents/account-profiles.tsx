/*
 * Manages the accounts of one coding agent, from reading the list to adding, editing, moving and
 * deleting entries. One read holds the list and one action runs the work, so a running change
 * disables the whole group and errors of changes appear in one place. Editing, moving and deleting
 * go through `changingModels`, after which the list on show is brought up to date. Choosing the
 * default and signing in are handed to the parent.
 */
import { Fragment, useState } from 'react'
import type { AccountProfileChange, AccountProfileStatus } from '#shared/agent/agent-runtimes-api.ts'
import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import {
  createAgentAccountProfile,
  deleteAgentAccountProfile,
  listAgentAccountProfiles,
  moveAgentAccountProfile,
  updateAgentAccountProfile,
} from '../../../client/requests/agent-runtimes.ts'
import { changingModels } from '../../../client/requests/models.ts'
import { useAction } from '../../../client/use-action.ts'
import { FOLLOW_MODELS, useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { CloseIcon, PlusIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import type { MenuItem } from '../../../ui/overlays/menu.tsx'
import {
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsReadError,
} from '../../parts/settings-layout.tsx'
import { AddProfileForm, DeleteProfileQuestion, EditProfileForm } from './account-profile-forms.tsx'
import { AccountProfileRow } from './account-profile-row.tsx'
import './coding-agents.css'
import { RecheckButton } from './recheck-button.tsx'
import './texts.ts'
import '../../../widgets/agent-usage/texts.ts'

/**
 * A single value stands for whichever form is open, so there is at most one: asking to delete one
 * account closes the edit form of another.
 */
type OpenForm = { kind: 'add' } | { kind: 'edit' | 'delete'; profileId: string }

interface AgentAccountProfilesProps {
  runtime: AccountRuntimeId
  defaultProfileId: string
  /** The agent's page is running an action of its own. */
  disabled: boolean
  onDefault: (profileId: string) => void
  onLogin: (profileId: string) => void
}

/** The accounts of Claude Code or Codex. Each is a configuration folder, in which the tool keeps its sign-in. */
export function AgentAccountProfiles(props: AgentAccountProfilesProps) {
  const { runtime, defaultProfileId, onDefault, onLogin } = props
  // The runtime is part of the key, so the list of one agent is not taken for that of another.
  const profiles = useRead(
    ['agent-accounts', runtime],
    () => listAgentAccountProfiles(runtime),
    FOLLOW_MODELS,
  )
  const [form, setForm] = useState<OpenForm>()
  const action = useAction()
  // Joins the page's own action with this group's, so neither can be started from here while the
  // other runs.
  const disabled = props.disabled || action.busy
  const list = profiles.data ?? []

  // Called without an argument it closes the open form. The last error is cleared too, so a failed
  // change does not stay on show beside a form it has nothing to do with.
  const show = (next?: OpenForm) => {
    setForm(next)
    action.clearError()
  }
  // The name 'recheck' lets the button show that it is the one running; during other actions it is
  // merely disabled.
  const recheck = () =>
    action.run(async () => profiles.set(await listAgentAccountProfiles(runtime, true)), 'recheck')
  // The account joins the list and the form closes before its sign-in is settled. A given folder
  // may already hold a sign-in, so the list is read again; an account without one goes straight to
  // signing in. If creating fails, the later steps are skipped and the form keeps its text.
  const add = (name: string, folder: string | undefined) =>
    action.run(async () => {
      const profile = await createAgentAccountProfile(runtime, name, folder)
      // A provisional state for the new row. `signed-out` gives a fresh account its sign-in button
      // at once, while an imported folder stays `unknown` until the list has been read.
      const auth = { status: folder ? 'unknown' : 'signed-out', billing: 'unknown' } as const
      profiles.set([...list, { ...profile, directory: profile.configDirectory ?? '', auth }])
      setForm(undefined)
      if (folder) await profiles.reload()
      else onLogin(profile.id)
    })
  const edit = (profileId: string, change: AccountProfileChange) =>
    action.run(async () => {
      // `EditProfileForm` sends an empty object when nothing differs. The form then closes without
      // a request.
      if (Object.keys(change).length > 0) {
        await changingModels(updateAgentAccountProfile(runtime, profileId, change))
        await profiles.reload()
      }
      // Comes last so that the form closes only after the change has gone through. A failed update
      // never gets here, and the typed text remains.
      setForm(undefined)
    })
  // -1 moves the account up and 1 moves it down. The new order is not worked out here but taken
  // from the next read.
  const move = (profileId: string, direction: -1 | 1) =>
    action.run(async () => {
      await changingModels(moveAgentAccountProfile(runtime, profileId, direction))
      await profiles.reload()
    })
  const remove = (profileId: string) =>
    action.run(async () => {
      await changingModels(deleteAgentAccountProfile(runtime, profileId))
      // Filters the list on show at this moment rather than the one captured when the button was
      // clicked, and saves a second read.
      profiles.update((shown) => shown.filter(({ id }) => id !== profileId))
      setForm(undefined)
    })

  const folderItems = ({ id, directory }: AccountProfileStatus): MenuItem[] => {
    const bridge = desktopBridge()
    const open = {
      label: t('codingAgents.profileOpenDirectory'),
      // Both `!` hold because this item is offered only when the bridge and its method exist. The
      // object is built in any case, but the bridge is touched only on a click.
      onSelect: () => void action.run(() => bridge!.browseAccountDirectory!(runtime, id)),
    }
    const copy = {
      label: t('codingAgents.profileCopyDirectory'),
      onSelect: () => void action.run(() => navigator.clipboard.writeText(directory)),
    }
    return bridge?.browseAccountDirectory ? [open, copy] : [copy]
  }
  const menuOf = (profile: AccountProfileStatus, index: number): MenuItem[] => {
    const { id: profileId, name } = profile
    // The `system` account cannot be renamed, moved or deleted from this menu, so it gets the
    // folder items alone.
    if (profileId === 'system') return folderItems(profile)
    // Moving up is disabled at index 0 and 1, so the first entry is never overtaken from below. In
    // a list of four, index 1 can only go down, index 2 both ways and index 3 only up.
    return [
      { label: t('codingAgents.profileEdit'), onSelect: () => show({ kind: 'edit', profileId }) },
      {
        label: t('codingAgents.profileMoveUp'),
        disabled: index <= 1,
        onSelect: () => void move(profileId, -1),
      },
      {
        label: t('codingAgents.profileMoveDown'),
        disabled: index === list.length - 1,
        onSelect: () => void move(profileId, 1),
      },
      'separator',
      ...folderItems(profile),
      'separator',
      {
        label: t('codingAgents.profileDelete', { name }),
        danger: true,
        onSelect: () => show({ kind: 'delete', profileId }),
      },
    ]
  }

  const isAdding = form?.kind === 'add'
  return (
    <SettingsGroup
      className="coding-agent-accounts"
      title={t('codingAgents.profiles')}
      actions={
        <>
          <RecheckButton
            label={t('codingAgents.profileRecheck')}
            running={action.running === 'recheck'}
            disabled={disabled}
            onClick={recheck}
          />
          <IconButton
            size="sm"
            label={t(isAdding ? 'common.cancel' : 'codingAgents.profileAdd')}
            aria-expanded={isAdding}
            disabled={disabled || !profiles.data} // the new account joins the list on show
            onClick={() => show(isAdding ? undefined : { kind: 'add' })}
          >
            {isAdding ? <CloseIcon /> : <PlusIcon />}
          </IconButton>
        </>
      }
    >
      {!profiles.data && !profiles.error && <SettingsLoading />}
      <div role="radiogroup" aria-label={t('codingAgents.profileDefault')}>
        {list.map((profile, index) => {
          const { id } = profile
          // Gives the kind of form for the account it belongs to and a falsy value for the others.
          // The `in` test is needed because the form for adding has no `profileId`.
          const kind = form && 'profileId' in form && form.profileId === id && form.kind
          const formProps = { profile, disabled, onCancel: () => show() }
          return (
            <Fragment key={id}>
              <AccountProfileRow
                runtime={runtime}
                profile={profile}
                isDefault={id === defaultProfileId}
                disabled={disabled}
                menu={menuOf(profile, index)}
                onDefault={() => onDefault(id)}
                onLogin={() => onLogin(id)}
              />
              {kind === 'edit' && <EditProfileForm {...formProps} onSave={(change) => edit(id, change)} />}
              {kind === 'delete' && (
                <DeleteProfileQuestion {...formProps} deleting={action.busy} onDelete={() => remove(id)} />
              )}
            </Fragment>
          )
        })}
      </div>
      {isAdding && <AddProfileForm disabled={disabled} onAdd={add} />}
      <SettingsError error={action.error} />
      <SettingsReadError error={profiles.error} />
    </SettingsGroup>
  )
}
