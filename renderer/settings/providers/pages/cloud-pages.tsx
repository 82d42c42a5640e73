/*
 * Shows the settings of providers that draw on the signed-in account's cloud quota, with or
 * without a key of the person's own beside it. Both pages get their records from one hook, which
 * looks them up in the live provider list and falls back to the record the page was opened with. A
 * refresh runs from the quota section's button into that hook: it asks for the quotas, reloads the
 * list and then changes the key that remounts the model list. The quota section itself holds no
 * data; it derives its button, note and figures from the auth state and the record it is given.
 */
import { useReducer } from 'react'
import { HYPER3D_CONNECTION_ID } from '#shared/media/model3d/cloud-models.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { getCloudQuotas } from '../../../client/requests/models.ts'
import { saveProviderKey } from '../../../client/requests/providers.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { useAuth } from '../../../shell/account/auth-context.ts'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { CloudQuotaDetails, cloudQuotaText } from '../../../widgets/media/cloud-quota-view.tsx'
import { cloudConnectionForAccount } from '../../../widgets/media/cloud-quota.ts'
import { SettingsError, SettingsGroup, SettingsNote } from '../../parts/settings-layout.tsx'
import { RefreshMark, ValueRow } from '../form-parts.tsx'
import { ProviderModelList } from '../models/provider-model-list.tsx'
import { useProviderList } from '../provider-records.ts'
import {
  ProviderDetailHeader,
  ProviderEnableToggle,
  useProviderDeletion,
  type ProviderPageProps,
} from './provider-header.tsx'
import { KeyBalance, VendorKeyForm } from './vendor-key-page.tsx'
import './texts.ts'

/** A provider that comes with the account. */
export function FreeCloudProviderPage({ provider: opened, onBack }: ProviderPageProps) {
  // The record passed in is a snapshot from when the page was opened, so the one in the list wins
  // as soon as it is there. The snapshot still serves while the list is loading or no longer has
  // this id.
  const cloud = useCloudProviders()
  const provider = cloud.find(opened.id) ?? opened
  return (
    <>
      <ProviderDetailHeader provider={provider} onBack={onBack}>
        <ProviderEnableToggle provider={provider} />
      </ProviderDetailHeader>
      <CloudAccountQuota provider={provider} refreshing={cloud.refreshing} onRefresh={cloud.refresh} />
      <SettingsError error={cloud.error} />
      <ProviderModelList key={cloud.listKey} providerId={provider.id} />
    </>
  )
}

/** The account's free credits and the person's own key on one page. In a build without accounts, only the key. */
export function Hyper3DProviderPage({ provider: opened, onBack }: ProviderPageProps) {
  const cloud = useCloudProviders()
  const { hasAccounts } = cloud
  const provider = cloud.find('hyper3d') ?? opened
  const { configured } = provider
  // Undefined without accounts, and also while the list has no such record. The quota section then
  // has no connection to show, and the model list gets no second provider. The id is part of that
  // list's key, so the list is mounted anew once the record turns up.
  const free = hasAccounts ? cloud.find(HYPER3D_CONNECTION_ID) : undefined
  const deletion = useProviderDeletion(provider, onBack)
  // Held by the page and not by the key form, because saving and deleting must shut each other
  // out: a running save disables deletion and the toggle, and a running deletion disables the form
  // and the toggle.
  const saving = useAction()
  return (
    <>
      <ProviderDetailHeader
        provider={provider}
        description={hasAccounts ? t('providers.hyper3d.description') : undefined}
        onBack={onBack}
        deletion={deletion}
        deleteDisabled={saving.busy}
      >
        {(configured || hasAccounts) && (
          <ProviderEnableToggle provider={provider} disabled={deletion.busy || saving.busy} />
        )}
      </ProviderDetailHeader>
      {hasAccounts && (
        <CloudAccountQuota provider={free} refreshing={cloud.refreshing} onRefresh={cloud.refresh} />
      )}
      <VendorKeyForm
        provider={provider}
        label={t('providers.hyper3d.yourKey')}
        hint={hasAccounts ? t('providers.hyper3d.keyHint') : undefined}
        saving={saving}
        disabled={deletion.busy}
        onSave={(key) => saveProviderKey('hyper3d', key)}
      />
      {configured && <KeyBalance providerId="hyper3d" />}
      <SettingsError error={cloud.error} />
      <ProviderModelList
        key={`${cloud.listKey} ${configured} ${free?.id}`}
        providerId="hyper3d"
        additionalProviderId={free?.id}
        sourceLabels={{
          hyper3d: t(configured ? 'providers.hyper3d.yourKey' : 'providers.hyper3d.keyRequired'),
          [HYPER3D_CONNECTION_ID]: t('providers.hyper3d.freeAccount'),
        }}
      />
    </>
  )
}

/**
 * Gives both pages the same lookup, refresh, busy flag and error. Errors of a refresh come before
 * those of the list read, and either activity counts as refreshing.
 */
function useCloudProviders() {
  const { list, userId, hasAccounts } = useProviderList()
  const quota = useAction()
  // A counter whose only use is to differ after each refresh. For user `u1` the list key goes from
  // `u1 0` to `u1 1`, and React then discards the old model list and mounts a new one. Another
  // user id changes the key in the same way.
  const [revision, raiseRevision] = useReducer((count: number) => count + 1, 0)
  // The order matters: the list is read after the quota request has finished, and the model list
  // is remounted only after that. If a step fails, the later ones are skipped, so the model list
  // stays as it was and the error is shown.
  const refresh = async () => {
    await getCloudQuotas()
    await list.reload()
    raiseRevision()
  }
  return {
    hasAccounts,
    find: (providerId: string) => list.data?.find(({ id }) => id === providerId),
    refresh: () => void quota.run(refresh),
    refreshing: quota.busy || list.loading,
    error: quota.error ?? list.error,
    /** Changes when the model list must be read anew. */
    listKey: `${userId} ${revision}`,
  }
}

/**
 * The provider may be undefined, since a page can be drawn before its record is known.
 */
interface CloudAccountQuotaProps {
  provider: ProviderSummary | undefined
  refreshing: boolean
  onRefresh: () => void
}

/**
 * Draws the account row and the quota group. The refresh button needs a signed-in user, while the
 * sign-in button can also appear for one, when the connection itself asks for a new sign-in.
 */
function CloudAccountQuota({ provider, refreshing, onRefresh }: CloudAccountQuotaProps) {
  const { state, openSignIn } = useAuth()
  const user = state.status === 'signed-in' ? state.user : undefined
  // The connection is matched against the current user's id, so it is worked out again on each
  // render and follows a change of account.
  const connection = cloudConnectionForAccount(provider?.cloud, user?.id)
  const needsSignIn = !user || connection?.availability === 'sign_in_required'
  // Picks the note under the figures, and the order of the tests decides. With a quota and `ready`
  // there is no note, as the figures say enough; with `personal_exhausted` the note says so.
  // Without a quota, a missing sign-in outranks a running refresh, so a signed-out person is not
  // told that a check is under way. What is left, such as a quota with another availability, gets
  // the general text.
  const status = () => {
    if (connection?.quota) {
      if (connection.availability === 'ready') return undefined
      if (connection.availability === 'personal_exhausted') return t('providers.quota.exhausted')
    } else if (needsSignIn) return t('providers.quota.signIn')
    else if (refreshing) return t('providers.quota.checking')
    return cloudQuotaText(connection)
  }
  const statusText = status()
  return (
    <>
      <div className="settings-card">
        <ValueRow
          label={t('providers.account')}
          value={user ? user.email || user.name : t('providers.brivaltoAccount')}
        >
          {needsSignIn && (
            <Button size="sm" onClick={openSignIn}>
              {t('common.signIn')}
            </Button>
          )}
        </ValueRow>
      </div>
      <SettingsGroup
        title={t('providers.quota.title')}
        actions={
          user && (
            <IconButton
              size="sm"
              label={t('providers.quota.refresh')}
              disabled={refreshing}
              onClick={onRefresh}
            >
              <RefreshMark spinning={refreshing} />
            </IconButton>
          )
        }
      >
        {connection?.quota && (
          <div className="settings-fields">
            <CloudQuotaDetails quota={connection.quota} />
          </div>
        )}
        {statusText && <SettingsNote role="status">{statusText}</SettingsNote>}
      </SettingsGroup>
    </>
  )
}
