/*
 * Shows whether image generation through the local Codex tool is ready, and lets the person check
 * again or sign in. The page keeps its own copy of the provider record, which only a recheck
 * replaces. Signing in ends either in an opened link or in a command to copy; neither updates the
 * record, so a recheck has to follow. Both actions share one busy state and one error, so they
 * cannot overlap.
 */
import { useState } from 'react'
import { knownErrorText } from '../../../client/known-errors.ts'
import { notifyModelsChanged } from '../../../client/models-changed.ts'
import { agentRuntimeLogin, recheckCodexImages } from '../../../client/requests/agent-runtimes.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { CopyableCommand } from '../../parts/copyable-command.tsx'
import { OpenLinkFailedNotice, useOpenExternalLink } from '../../parts/external-links.tsx'
import { SettingsError, SettingsGroup, SettingsNote } from '../../parts/settings-layout.tsx'
import { RefreshMark } from '../form-parts.tsx'
import { ImageModelsSection } from '../models/media-model-sections.tsx'
import { ProviderDetailHeader, ProviderEnableToggle, type ProviderPageProps } from './provider-header.tsx'
import './texts.ts'
import '../../texts.ts'

/** Image generation through the Codex tool on this computer. */
export function CodexImagesProviderPage({
  provider: opened,
  onBack,
  onOpenAgents,
}: ProviderPageProps & { onOpenAgents: () => void }) {
  // The prop only seeds this state. A later change of the prop does not reach the page; the result
  // of a recheck does.
  const [provider, setProvider] = useState(opened)
  // The login command the person has to run, undefined while there is none to show.
  const [command, setCommand] = useState<string>()
  const { run, busy, error } = useAction()
  const link = useOpenExternalLink()

  // The new record is stored first, then the rest of the app is told that models may have changed,
  // whatever the check found. If the request fails, neither happens and the old record stays on
  // show.
  const recheck = async () => {
    const checked = await recheckCodexImages()
    setProvider(checked)
    // The command goes away only once the sign-in is confirmed. After a recheck that comes too
    // early it is still there to copy.
    if (checked.authStatus === 'signed-in') setCommand(undefined)
    notifyModelsChanged()
  }
  // An old command is cleared before the request, so that it does not stand beside a newly opened
  // link or a failure.
  const signIn = async () => {
    setCommand(undefined)
    const login = await agentRuntimeLogin('codex-cli')
    // The answer has one of two shapes, told apart by the presence of `url`. A link that does not
    // open is reported by the notice at the end of the group, not by the action's error.
    if ('url' in login) await link.open(login.url)
    else setCommand(login.command)
  }
  return (
    <>
      <ProviderDetailHeader provider={provider} onBack={onBack}>
        <ProviderEnableToggle provider={provider} label={t('codexImages.enable')} disabled={busy} />
      </ProviderDetailHeader>
      <SettingsGroup title={t(provider.configured ? 'codexImages.ready' : 'codexImages.unavailable')}>
        <div className="settings-fields">
          <p className="settings-muted">{t('codexImages.managedOptions')}</p>
          {provider.error && <p>{knownErrorText(provider.known, provider.error)}</p>}
          <div className="provider-inline">
            <Button
              size="sm"
              icon={<RefreshMark spinning={busy} />}
              disabled={busy}
              onClick={() => void run(recheck)}
            >
              {t('codexImages.checkAgain')}
            </Button>
            {provider.authStatus === 'signed-out' && (
              <Button size="sm" variant="primary" disabled={busy} onClick={() => void run(signIn)}>
                {t('common.signIn')}
              </Button>
            )}
            <Button size="sm" variant="ghost" onClick={onOpenAgents}>
              {t('agents.open')}
            </Button>
          </div>
        </div>
        {command && (
          <SettingsNote role="status">
            <p>{t('codingAgents.loginCommand')}</p>
            <CopyableCommand command={command} />
          </SettingsNote>
        )}
        <SettingsError error={error} />
        <OpenLinkFailedNotice url={link.failedUrl} />
      </SettingsGroup>
      <ImageModelsSection providerId={provider.id} />
    </>
  )
}
