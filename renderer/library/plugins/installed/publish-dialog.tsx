import { useState, type ReactNode } from 'react'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import type { GitHubAccountView, GitHubPublishResult } from '#shared/plugins/publishing-api.ts'
import {
  getGitHubAccount,
  publishPluginToGitHub,
  signOutGitHub,
  startGitHubSignIn,
} from '../../../client/requests/plugin-store.ts'
import { pluginParams } from '../../../client/requests/plugins.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { OpenLinkFailedNotice, useOpenExternalLink } from '../../../settings/parts/external-links.tsx'
import { CheckCircleIcon, ExternalLinkIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Avatar } from '../../../ui/kit/marks.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { PluginFact } from '../catalog/page-parts.tsx'
import { GITHUB_ADDRESS } from './update-rules.ts'
import '../catalog/texts.ts'
import './share-dialogs.css'
import './share-texts.ts'

const SIGN_IN_INTERVAL = 2000

interface PublishToGitHubDialogProps {
  /** One that the person made. */
  plugin: InstalledPluginView
  onClose: () => void
}

/** Signs the person in to GitHub, and publishes a plugin there as a repository with a release. */
export function PublishToGitHubDialog({ plugin, onClose }: PublishToGitHubDialogProps) {
  const [isWaiting, setWaiting] = useState(false)
  const account = useRead(
    ['github-account'],
    async () => {
      const view = await getGitHubAccount()
      setWaiting(view.signIn !== undefined)
      return view
    },
    { interval: isWaiting ? SIGN_IN_INTERVAL : undefined },
  )
  const [published, setPublished] = useState<GitHubPublishResult>()
  const action = useAction()
  const link = useOpenExternalLink()
  const { data: view } = account

  /** A refusal may have changed the account: a token that no longer works signs the person out. */
  const run = async (work: () => Promise<unknown>, name?: string) => {
    if (!(await action.run(work, name))) await account.reload()
  }
  const showSignIn = async ({ userCode, verificationUri }: NonNullable<GitHubAccountView['signIn']>) => {
    await navigator.clipboard.writeText(userCode).catch(() => {}) // the code is on the screen as well
    await link.open(verificationUri)
  }
  const signIn = async () => {
    const started = await startGitHubSignIn()
    account.set(started)
    setWaiting(started.signIn !== undefined)
    if (started.signIn) await showSignIn(started.signIn)
  }
  const signOut = async () => {
    await signOutGitHub()
    await account.reload()
  }
  const publish = async () => setPublished(await publishPluginToGitHub(plugin.id))

  const error = action.error ?? view?.error ?? (isWaiting ? undefined : account.error)
  const cancel = (
    <Button disabled={action.busy} onClick={onClose}>
      {t('common.cancel')}
    </Button>
  )
  let content: ReactNode = !error && <Spinner />
  let footer: ReactNode = cancel
  if (published) {
    content = <Published plugin={plugin} {...published} />
    footer = (
      <>
        <Button icon={<ExternalLinkIcon size="sm" />} onClick={() => void link.open(published.release)}>
          {t('pluginBuilder.publish.openRelease')}
        </Button>
        <Button variant="primary" onClick={onClose}>
          {t('common.done')}
        </Button>
      </>
    )
  } else if (view?.signIn) {
    const { signIn: waiting } = view
    content = (
      <>
        <p>{t('pluginBuilder.publish.enterCode')}</p>
        <code className="plugin-share-code">{waiting.userCode}</code>
        <p className="plugin-share-line" role="status">
          <Spinner size={14} />
          {t('pluginBuilder.publish.waiting')}
        </p>
      </>
    )
    footer = (
      <>
        {cancel}
        <Button
          variant="primary"
          icon={<ExternalLinkIcon size="sm" />}
          onClick={() => void showSignIn(waiting)}
        >
          {t('pluginBuilder.publish.openGitHub')}
        </Button>
      </>
    )
  } else if (view?.login) {
    content = (
      <Review plugin={plugin} login={view.login} busy={action.busy} onSignOut={() => void run(signOut)} />
    )
    footer = (
      <>
        {cancel}
        <Button
          variant="primary"
          icon={action.running === 'publish' && <Spinner size={14} />}
          disabled={action.busy}
          onClick={() => void run(publish, 'publish')}
        >
          {t(
            action.running === 'publish'
              ? 'pluginBuilder.publish.publishing'
              : 'pluginBuilder.publish.publish',
          )}
        </Button>
      </>
    )
  } else if (view) {
    content = (
      <>
        <p>{t('pluginBuilder.publish.signInHint')}</p>
        <p className="plugin-note">{t('pluginBuilder.publish.signInNote')}</p>
      </>
    )
    footer = (
      <>
        {cancel}
        <Button variant="primary" disabled={action.busy} onClick={() => void run(signIn)}>
          {t('pluginBuilder.publish.signIn')}
        </Button>
      </>
    )
  }
  return (
    <Dialog
      open
      className="plugin-publish"
      title={t('pluginBuilder.publish.title')}
      closeDisabled={action.busy}
      onClose={onClose}
      footer={footer}
    >
      {content}
      <OpenLinkFailedNotice url={link.failedUrl} />
      {error && <Alert tone="danger" title={error} />}
    </Dialog>
  )
}

function Published({ plugin, id, version }: GitHubPublishResult & { plugin: InstalledPluginView }) {
  return (
    <div className="plugin-share-done" role="status">
      <CheckCircleIcon size={28} />
      <strong>{t('pluginBuilder.publish.published', { name: plugin.displayName, version })}</strong>
      <p>{t('pluginBuilder.publish.publishedHint', { id })}</p>
    </div>
  )
}

interface ReviewProps {
  plugin: InstalledPluginView
  login: string
  busy: boolean
  onSignOut: () => void
}

function Review({ plugin: { id, displayName, version }, login, busy, onSignOut }: ReviewProps) {
  const repository = `${GITHUB_ADDRESS}${login}/${pluginParams(id).name}`
  return (
    <>
      <div className="plugin-share-line">
        <Avatar name={login} />
        <strong>{login}</strong>
        <Button size="sm" variant="ghost" disabled={busy} onClick={onSignOut}>
          {t('pluginBuilder.publish.signOut')}
        </Button>
      </div>
      <dl className="plugin-facts">
        <PluginFact term={t('pluginBuilder.publish.plugin')}>
          {displayName} {version}
        </PluginFact>
        <PluginFact term={t('plugins.repository')}>{repository.replace('https://', '')}</PluginFact>
      </dl>
      <p className="plugin-note">{t('pluginBuilder.publish.summary')}</p>
    </>
  )
}
