/*
 * Shows the settings page of one coding agent, picked by id from the list that `useAgentRuntimes`
 * reads. Saves, rechecks and sign-ins run through one shared action, so the page has one busy
 * state and one error. A save or recheck returns a fresh agent record, which goes through
 * `onChanged` into the list and comes back as the `agent` prop; the page keeps no copy of it.
 */
import { useState, type ReactNode } from 'react'
import type { AgentLogin, AgentRuntimeChange, AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { isAccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import {
  agentRuntimeLogin,
  recheckAgentRuntime,
  updateAgentRuntime,
} from '../../../client/requests/agent-runtimes.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { AgentUsageDetails } from '../../../widgets/agent-usage/agent-usage.tsx'
import { AgentMark } from '../../../widgets/providers/agent-mark.tsx'
import { CopyableCommand } from '../../parts/copyable-command.tsx'
import { OpenLinkFailedNotice, useOpenExternalLink } from '../../parts/external-links.tsx'
import {
  SettingsDetailHeader,
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsNote,
  SettingsReadError,
} from '../../parts/settings-layout.tsx'
import { AgentAccountProfiles } from './account-profiles.tsx'
import { AgentConfiguration } from './agent-configuration.tsx'
import { AgentEnableSwitch } from './agent-enable-switch.tsx'
import { AgentStatusGroup } from './agent-status-group.tsx'
import { agentStatusSummary } from './agent-status.ts'
import './coding-agents.css'
import './texts.ts'
import { useAgentRuntimes } from './use-agent-runtimes.ts'
import '../texts.ts'
import '../../../widgets/agent-usage/texts.ts'
import '../../texts.ts'
import '../../../navigation/texts.ts'

interface CodingAgentDetailProps {
  id: string
  onBack: () => void
  /** Shown when the service knows no such agent, e.g. after its plugin was removed. */
  notFound: ReactNode
}

export function CodingAgentDetail({ id, onBack, notFound }: CodingAgentDetailProps) {
  const { agents, error, changed } = useAgentRuntimes()
  // Until the list has arrived this is undefined as well, so `notFound` waits for `agents`. Once
  // there is a list it takes precedence over `error`, which is shown only when there is nothing
  // else to render.
  const agent = agents?.find((each) => each.id === id)
  if (agent) return <AgentPage agent={agent} onChanged={changed} onBack={onBack} />
  if (agents) return notFound
  return (
    <>
      <SettingsDetailHeader
        mark={<AgentMark id={id} />}
        title={t('settings.nav.agents')}
        backLabel={t('settings.agents.back')}
        onBack={onBack}
      />
      {error ? <SettingsReadError error={error} /> : <SettingsLoading label={t('codingAgents.checking')} />}
    </>
  )
}

interface AgentPageProps {
  agent: AgentRuntimeStatus
  /**
   * Takes the complete record, because it replaces the list entry with the same id instead of
   * being merged into it.
   */
  onChanged: (agent: AgentRuntimeStatus) => void
  onBack: () => void
}

function AgentPage({ agent, onChanged, onBack }: AgentPageProps) {
  const { id, name, installed, limits } = agent
  // The sign-in started last. It stays on the page until another one replaces it, so the link can
  // be opened again or the command copied.
  const [login, setLogin] = useState<AgentLogin>()
  // `busy` disables the controls of the whole page, while `running` holds the name of the action
  // under way and tells which control shows progress.
  const action = useAction()
  // Shared by the sign-in and the button that opens its page again. When opening fails, the
  // failure notice takes the place of the login notice.
  const link = useOpenExternalLink()

  // The first key of the change names the action: `{ enabled: true }` runs as 'enabled', the name
  // that the switch in the header compares with. A renamed field therefore needs the same change
  // there.
  const save = (change: AgentRuntimeChange) =>
    action.run(async () => onChanged(await updateAgentRuntime(id, change)), Object.keys(change)[0])
  const recheck = () => action.run(async () => onChanged(await recheckAgentRuntime(id)), 'recheck')
  const signIn = (profileId: string) =>
    action.run(async () => {
      const started = await agentRuntimeLogin(id, profileId)
      // Stored before the link is opened, so the notice doesn't have to wait for the browser. A
      // login without a `url` carries a command instead, and there is nothing to open.
      setLogin(started)
      if ('url' in started) await link.open(started.url)
    })

  return (
    <>
      <SettingsDetailHeader
        mark={<AgentMark id={id} iconRevision={agent.iconRevision} />}
        title={name}
        description={agentStatusSummary(agent)}
        backLabel={t('settings.agents.back')}
        onBack={onBack}
      >
        {installed && (
          <AgentEnableSwitch
            agent={agent}
            saving={action.running === 'enabled'}
            disabled={action.busy}
            onChange={(enabled) => save({ enabled })}
          />
        )}
      </SettingsDetailHeader>
      <AgentStatusGroup
        agent={agent}
        checking={action.running === 'recheck'}
        disabled={action.busy}
        onRecheck={recheck}
      />
      {isAccountRuntimeId(id) && (
        <AgentAccountProfiles
          runtime={id}
          defaultProfileId={agent.defaultProfileId ?? 'system'}
          disabled={action.busy}
          onDefault={(defaultProfileId) => save({ defaultProfileId })}
          onLogin={signIn}
        />
      )}
      {login && !link.failedUrl && <AgentLoginNotice login={login} onOpen={link.open} />}
      <OpenLinkFailedNotice url={link.failedUrl} />
      {installed && id !== 'opencode-cli' && !agent.plugin && (
        <SettingsGroup title={t('agentUsage.title')}>
          {limits ? (
            <div className="settings-fields">
              <AgentUsageDetails limits={limits} />
            </div>
          ) : (
            <SettingsNote>{t('agentUsage.empty', { name })}</SettingsNote>
          )}
        </SettingsGroup>
      )}
      <AgentConfiguration agent={agent} disabled={action.busy} onSave={save} />
      {action.error && (
        // The page is longer than the window, and the failure may belong to its first control.
        <div ref={scrollIntoView} className="settings-notes">
          <SettingsError error={action.error} />
        </div>
      )}
    </>
  )
}

/**
 * Used as a ref, so React calls it with the element when the error appears and with null when it
 * goes. Being defined outside the component it stays the same function between renders; an inline
 * one would run again on each render and could pull the page back while the user scrolls.
 * 'nearest' leaves the page still if the error is in view already.
 */
function scrollIntoView(element: HTMLElement | null) {
  element?.scrollIntoView({ block: 'nearest' })
}

/**
 * The button opens the URL already received and starts no new sign-in.
 */
function AgentLoginNotice({ login, onOpen }: { login: AgentLogin; onOpen: (url: string) => void }) {
  return 'url' in login ? (
    <SettingsNote role="status">
      {t('codingAgents.loginOpened')}
      <Button size="sm" onClick={() => onOpen(login.url)}>
        {t('codingAgents.openAgain')}
      </Button>
    </SettingsNote>
  ) : (
    <SettingsNote role="status">
      <p>{t('codingAgents.loginCommand')}</p>
      <CopyableCommand command={login.command} />
    </SettingsNote>
  )
}
