/*
 * Renders one account of a coding agent as a row, with a radio button for the default, the sign-in
 * state, the usage limits and a menu. It keeps no state and sends no requests. The parent supplies
 * the finished menu items and receives the choice of a default and the wish to sign in through
 * callbacks.
 */
import type { AccountProfileStatus, AgentAuth } from '#shared/agent/agent-runtimes-api.ts'
import { t } from '../../../i18n/translate.ts'
import { KeyIcon, MoreIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import { PopoverMenu, type MenuItem } from '../../../ui/overlays/menu.tsx'
import { AgentUsageInline } from '../../../widgets/agent-usage/agent-usage.tsx'
import { SettingsRow } from '../../parts/settings-layout.tsx'
import './texts.ts'
import '../texts.ts'
import '../../../widgets/agent-usage/texts.ts'

interface AccountProfileRowProps {
  /**
   * Becomes part of the radio button's `name`, so the accounts of one runtime form a group of
   * their own in the browser.
   */
  runtime: string
  profile: AccountProfileStatus
  isDefault: boolean
  disabled: boolean
  menu: MenuItem[]
  onDefault: () => void
  /**
   * Serves both buttons: signing in when the account is signed out, and switching the account in
   * any other state, an unknown one included.
   */
  onLogin: () => void
}

export function AccountProfileRow(props: AccountProfileRowProps) {
  const { runtime, profile, isDefault, disabled, menu, onDefault, onLogin } = props
  const { auth, limits } = profile
  // The `system` profile shows a translated name instead of its stored one. Labels below must use
  // this `name` to match the title.
  const name = profile.id === 'system' ? t('codingAgents.profileSystem') : profile.name
  // The radio button follows `isDefault`. A click only calls `onDefault`, and the mark moves once
  // the parent passes the new default.
  return (
    <SettingsRow
      icon={
        <label className="ui-check ui-radio" title={profile.directory}>
          <input
            type="radio"
            name={`${runtime}-account-default`}
            aria-label={t('codingAgents.profileUseDefault', { name })}
            checked={isDefault}
            disabled={disabled}
            onChange={onDefault}
          />
          <span className="ui-check-box" />
        </label>
      }
      title={
        <>
          {name}
          {isDefault && (
            <Badge tone="outline">
              <span title={t('codingAgents.profileDefault')}>{t('agents.default')}</span>
            </Badge>
          )}
        </>
      }
      description={accountText(auth)}
    >
      {limits && <AgentUsageInline compact limits={limits} />}
      {auth.status === 'signed-out' ? (
        <Button size="sm" disabled={disabled} onClick={onLogin}>
          {t('common.signIn')}
        </Button>
      ) : (
        <IconButton size="sm" label={t('codingAgents.switchAccount')} disabled={disabled} onClick={onLogin}>
          <KeyIcon />
        </IconButton>
      )}
      <PopoverMenu
        placement="bottom-end"
        items={menu}
        trigger={(trigger) => (
          <IconButton
            {...trigger}
            size="sm"
            label={t('codingAgents.profileActions', { name })}
            disabled={disabled}
          >
            <MoreIcon />
          </IconButton>
        )}
      />
    </SettingsRow>
  )
}

/**
 * An account text wins over the status, even over `signed-out`. Without one the status decides,
 * and a status that is neither signed in nor signed out is shown as unknown.
 */
function accountText({ account, status }: AgentAuth) {
  if (account) return account
  if (status === 'signed-out') return t('codingAgents.signedOut')
  return t(status === 'signed-in' ? 'codingAgents.signedIn' : 'codingAgents.accountUnknown')
}
