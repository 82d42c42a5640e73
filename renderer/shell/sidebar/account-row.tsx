import type { ReactNode } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import {
  creatorRoute,
  settingsRoute,
  type PageName,
  type SettingsSection,
} from '../../navigation/hash-routes.ts'
import { formatShortcut } from '../../ui/behavior/key-presses.ts'
import { DownloadIcon, PersonIcon, RefreshIcon, WarningIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { UserAvatar } from '../../ui/kit/user-avatar.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { PopoverMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
import { Tooltip } from '../../ui/overlays/tooltip.tsx'
import { useOptionalAuth } from '../account/auth-context.ts'
import './texts.ts'
import { installingUpdateText, useUpdateState } from './use-update-state.ts'

export function openSettingsSection(section: SettingsSection) {
  window.location.hash = settingsRoute(section)
}

interface SidebarAccountButtonProps {
  active: boolean
  avatarSize: number
  onNavigate: (page: PageName) => void
}

export function SidebarAccountButton({ active, avatarSize, onNavigate }: SidebarAccountButtonProps) {
  const auth = useOptionalAuth()
  const user = auth?.state.status === 'signed-in' ? auth.state.user : undefined
  const loading = auth?.state.status === 'loading'
  // Without an account service there is nothing to sign in to, and the row is the way to the settings.
  const signedOutName = auth?.available ? t('common.signIn') : t('common.settings')
  const name = user?.name ?? (loading ? t('sidebar.loadingAccount') : signedOutName)

  const settings: MenuItem = {
    label: t('common.settings'),
    shortcut: formatShortcut(','),
    onSelect: () => onNavigate('settings'),
  }
  const about: MenuItem[] = [
    'separator',
    { label: t('sidebar.about'), onSelect: () => openSettingsSection('about') },
  ]
  const signedIn = (id: string): MenuItem[] => [
    settings,
    { label: t('sidebar.account'), onSelect: () => openSettingsSection('account') },
    { label: t('community.myGames'), onSelect: () => (window.location.hash = creatorRoute(id)) },
    ...about,
  ]
  const signedOut = (): MenuItem[] => [
    ...(auth?.available
      ? [{ label: t('sidebar.signIn'), disabled: loading, onSelect: auth.openSignIn }]
      : []),
    settings,
    ...about,
  ]
  return (
    <PopoverMenu
      placement="top-start"
      items={user ? signedIn(user.id) : signedOut()}
      trigger={(props) => (
        <button
          {...props}
          type="button"
          className={classes('sidebar-item sidebar-account', active && 'is-active')}
          aria-current={active ? 'page' : undefined}
          aria-label={name}
          title={user?.email ?? name}
        >
          <span className="sidebar-avatar" style={{ width: avatarSize, height: avatarSize }}>
            {user ? <UserAvatar name={user.name} avatarUrl={user.avatarUrl} /> : <PersonIcon size="lg" />}
          </span>
          <span>{name}</span>
        </button>
      )}
    />
  )
}

/** What the person can do about an update, or nothing. */
export function SidebarUpdateButton({ compact }: { compact: boolean }) {
  const status = useUpdateState()?.status
  const updates = desktopBridge()?.updates
  if (!status) return null
  switch (status.type) {
    case 'downloading':
      return (
        <span
          role="progressbar"
          className="sidebar-update-progress"
          aria-label={t('sidebar.downloadingUpdate')}
          title={t('sidebar.downloadProgress', { percent: status.percent })}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={status.percent}
        >
          <span style={{ width: `${status.percent}%` }} />
          {status.percent}%
        </span>
      )
    case 'available':
      return (
        <UpdateAction
          compact={compact}
          icon={<DownloadIcon />}
          name={t('sidebar.update')}
          label={t('sidebar.updateTo', { version: status.version })}
          onClick={() => void updates?.download?.()}
        />
      )
    case 'ready':
      return (
        <UpdateAction
          compact={compact}
          icon={<RefreshIcon />}
          name={t('sidebar.restart')}
          label={t('sidebar.restartToUpdate')}
          onClick={() => void updates?.install?.()}
        />
      )
    case 'error':
      return (
        <UpdateAction
          compact={compact}
          warning
          icon={<WarningIcon />}
          name={t('sidebar.updateIssue')}
          label={t('sidebar.updateFailed')}
          onClick={() => openSettingsSection('about')}
        />
      )
    case 'installing':
      return (
        <span
          className="sidebar-update"
          role="status"
          aria-busy
          aria-label={t('sidebar.installingUpdate')}
          title={installingUpdateText()}
        >
          <Spinner />
          <span>{t('sidebar.installingUpdate')}</span>
        </span>
      )
    case 'idle':
    case 'checking':
    case 'up-to-date':
      return null
  }
}

interface UpdateActionProps {
  compact: boolean
  icon: ReactNode
  name: string
  label: string
  warning?: boolean
  onClick: () => void
}

function UpdateAction({ compact, icon, name, label, warning = false, onClick }: UpdateActionProps) {
  const button = (
    <button
      type="button"
      className={classes('sidebar-update', warning && 'is-warning')}
      aria-label={label}
      title={compact ? undefined : label}
      onClick={onClick}
    >
      {icon}
      <span>{name}</span>
    </button>
  )
  if (!compact) return button
  return (
    <Tooltip content={label} placement="right">
      {button}
    </Tooltip>
  )
}
