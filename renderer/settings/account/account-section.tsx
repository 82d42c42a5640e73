import { useState } from 'react'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { useAuth, type AccountUser } from '../../shell/account/auth-context.ts'
import '../../shell/account/texts.ts'
import { ExternalLinkIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { UserAvatar } from '../../ui/kit/user-avatar.tsx'
import { BUILD_LINKS } from '../parts/build-links.ts'
import { OpenLinkFailedNotice, useOpenExternalLink } from '../parts/external-links.tsx'
import { SettingsError, SettingsGroup, SettingsIdentity, SettingsRow } from '../parts/settings-layout.tsx'
import './account-section.css'
import { RenameAccountDialog } from './rename-account-dialog.tsx'
import './texts.ts'

export function AccountSection() {
  const { state, available, openSignIn } = useAuth()
  if (!available) return <NoAccountService title={t('settings.account.signedOut')} />
  if (state.status === 'signed-in') return <SignedIn user={state.user} />

  const isLoading = state.status === 'loading'
  return (
    <SettingsGroup>
      <SettingsRow
        title={t(isLoading ? 'settings.account.loading' : 'settings.account.signedOut')}
        description={t('settings.account.signedOutHint')}
      >
        <Button variant="primary" disabled={isLoading} onClick={openSignIn}>
          {t('common.signIn')}
        </Button>
      </SettingsRow>
    </SettingsGroup>
  )
}

export function BillingSection() {
  const { open, failedUrl } = useOpenExternalLink()
  const { billing } = BUILD_LINKS
  if (!useAuth().available) return <NoAccountService title={t('settings.billing.title')} />
  return (
    <div className="settings-notes">
      <SettingsGroup>
        <SettingsRow title={t('settings.billing.title')} description={t('settings.billing.description')}>
          {billing && (
            <Button icon={<ExternalLinkIcon size="sm" />} onClick={() => open(billing)}>
              {t('settings.billing.open')}
            </Button>
          )}
        </SettingsRow>
      </SettingsGroup>
      <OpenLinkFailedNotice url={failedUrl} />
    </div>
  )
}

function NoAccountService({ title }: { title: string }) {
  return (
    <SettingsGroup>
      <SettingsRow title={title} description={t('signIn.unavailable')} />
    </SettingsGroup>
  )
}

function SignedIn({ user: { name, email, avatarUrl } }: { user: AccountUser }) {
  const { signOut, rename } = useAuth()
  const signingOut = useAction()
  const [isRenaming, setRenaming] = useState(false)
  const { open, failedUrl } = useOpenExternalLink()
  const { signInMethods } = BUILD_LINKS
  return (
    <div className="settings-notes">
      <SettingsGroup>
        <SettingsIdentity
          picture={<UserAvatar className="account-avatar" name={name} avatarUrl={avatarUrl} />}
          name={name}
          detail={email ? t('settings.account.signedInWith', { email }) : t('settings.account.signedInAs')}
        >
          {rename && <Button onClick={() => setRenaming(true)}>{t('settings.account.changeName')}</Button>}
          <Button disabled={signingOut.busy} onClick={() => signingOut.run(signOut)}>
            {t('common.signOut')}
          </Button>
        </SettingsIdentity>
        {signInMethods && (
          <SettingsRow
            title={t('settings.account.signInMethods')}
            description={t('settings.account.signInMethodsHint')}
          >
            <Button icon={<ExternalLinkIcon size="sm" />} onClick={() => open(signInMethods)}>
              {t('settings.account.manage')}
            </Button>
          </SettingsRow>
        )}
        <OpenLinkFailedNotice url={failedUrl} />
      </SettingsGroup>
      <SettingsError error={signingOut.error} />
      {isRenaming && rename && (
        <RenameAccountDialog name={name} onRename={rename} onClose={() => setRenaming(false)} />
      )}
    </div>
  )
}
