import { useState, type ReactNode } from 'react'
import type { AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { t } from '../../../i18n/translate.ts'
import { CopyableCommand } from '../../../settings/parts/copyable-command.tsx'
import { OpenLinkFailedNotice } from '../../../settings/parts/external-links.tsx'
import { BrandLogoIcon } from '../../../shell/sidebar/brand-logo.tsx'
import { CheckIcon, ChevronDownIcon, RefreshIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import type { CatalogModel } from '../../../widgets/models/catalog-model.ts'
import { PROVIDER_MARKS } from '../../../widgets/providers/provider-marks.ts'
import { OnboardingList, OnboardingRow } from './onboarding-list.tsx'
import { OnboardingProviderMark } from './provider-picker.tsx'
import { agentNeedsRecheck, isSignedOut, useCodingAgents } from './use-coding-agents.ts'
import '../texts.ts'
import '../../../settings/texts.ts'

interface OnboardingAgentListProps {
  busy: boolean
  models: readonly CatalogModel[]
  /** Agents whose models are still being read. */
  loadingAgents?: readonly string[]
  selected: string
  onSelect: (agentId: string) => void
  onBusyChange: (busy: boolean) => void
  /** The provider picker, between what is installed and what isn't. */
  children: ReactNode
}

/** The coding agents of this computer, around the providers of the built-in one. */
export function OnboardingAgentList({
  busy,
  models,
  loadingAgents = [],
  selected,
  onSelect,
  onBusyChange,
  children,
}: OnboardingAgentListProps) {
  const coding = useCodingAgents({ busy, onSelect, onBusyChange })
  const { agents, error, acting } = coding
  const isBusy = busy || acting !== undefined
  const installed = agents?.filter((agent) => agent.installed) ?? []
  const missing = agents?.filter((agent) => !agent.installed) ?? []

  const tray = (agent: AgentRuntimeStatus) => {
    const signIn = coding.signIn?.agentId === agent.id ? coding.signIn : undefined
    const failedUrl = agent.id === selected ? coding.failedUrl : undefined
    if (!signIn && !failedUrl) return null
    return (
      <div className="onboarding-tray">
        {signIn?.command && (
          <>
            <span>{t('codingAgents.loginCommand')}</span>
            <CopyableCommand command={signIn.command} />
          </>
        )}
        <OpenLinkFailedNotice url={failedUrl} />
        <div>
          {signIn?.url && (
            <Button size="sm" onClick={() => coding.openLink(signIn.url!)}>
              {t('codingAgents.openAgain')}
            </Button>
          )}
          <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => coding.recheck(agent)}>
            {t('codingAgents.recheck')}
          </Button>
        </div>
      </div>
    )
  }
  return (
    <>
      {installed.length > 0 && (
        <section className="onboarding-section" aria-label={t('onboarding.detectedAgents')}>
          <header>
            <h2>{t('onboarding.detectedAgents')}</h2>
          </header>
          <OnboardingList>
            {installed.map((agent) => {
              const isReady = agent.enabled && models.some(({ provider }) => provider === agent.id)
              const isLoading = acting === agent.id || loadingAgents.includes(agent.id)
              const state = agentState(agent, isLoading, isReady)
              return (
                <div key={agent.id}>
                  <OnboardingRow
                    mark={<AgentMark id={agent.id} />}
                    name={agent.name}
                    note={AGENT_NOTES[state] && t(AGENT_NOTES[state])}
                    pressed={agent.id === selected}
                    disabled={isBusy || isLoading}
                    onClick={() => coding.choose(agent)}
                  >
                    {state === 'loading' ? (
                      <Spinner size="sm" />
                    ) : state === 'ready' && agent.id === selected ? (
                      <CheckIcon alt={t('onboarding.selected')} />
                    ) : (
                      <Button
                        size="sm"
                        variant={state === 'recheck' ? 'ghost' : 'secondary'}
                        aria-label={`${t(AGENT_ACTIONS[state])} · ${agent.name}`}
                        disabled={isBusy}
                        onClick={() => coding.choose(agent)}
                      >
                        {t(AGENT_ACTIONS[state])}
                      </Button>
                    )}
                  </OnboardingRow>
                  {tray(agent)}
                </div>
              )
            })}
          </OnboardingList>
        </section>
      )}
      {children}
      {missing.length > 0 && (
        <MissingAgents
          names={missing.map(({ name }) => name)}
          open={missing.some(({ id }) => id === selected)}
        >
          {missing.map((agent) => {
            const guide = agent.diagnostics.find(({ code }) => code === 'not-installed')?.command
            return (
              <div key={agent.id}>
                <OnboardingRow
                  mark={<AgentMark id={agent.id} />}
                  name={agent.name}
                  note={t('codingAgents.notInstalled')}
                >
                  {guide && (
                    <Button size="sm" disabled={isBusy} onClick={() => coding.openGuide(agent, guide)}>
                      {t('codingAgents.installGuide')}
                    </Button>
                  )}
                  <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => coding.recheck(agent)}>
                    {acting === agent.id && <Spinner size="xs" />}
                    {t('codingAgents.recheck')}
                  </Button>
                </OnboardingRow>
                {tray(agent)}
              </div>
            )
          })}
        </MissingAgents>
      )}
      {!agents && !error && (
        <p className="onboarding-empty" role="status">
          {t('codingAgents.checking')}
        </p>
      )}
      {error && (
        <Alert
          tone="danger"
          action={
            <Button
              size="sm"
              variant="ghost"
              icon={<RefreshIcon size="sm" />}
              disabled={isBusy}
              onClick={() => void coding.rescan()}
            >
              {t('agents.rescan')}
            </Button>
          }
        >
          {error}
        </Alert>
      )}
    </>
  )
}

type AgentState = 'loading' | 'signed-out' | 'recheck' | 'ready' | 'off'

function agentState(agent: AgentRuntimeStatus, isLoading: boolean, isReady: boolean): AgentState {
  if (isLoading) return 'loading'
  if (isSignedOut(agent)) return 'signed-out'
  if (agentNeedsRecheck(agent)) return 'recheck'
  return isReady ? 'ready' : 'off'
}

const AGENT_NOTES: Record<AgentState, string | undefined> = {
  loading: 'common.loading',
  'signed-out': 'onboarding.agentSignedOut',
  recheck: 'codingAgents.recheck',
  ready: 'onboarding.agentReady',
  off: undefined,
}
const AGENT_ACTIONS: Record<Exclude<AgentState, 'loading'>, string> = {
  'signed-out': 'common.signIn',
  recheck: 'codingAgents.recheck',
  ready: 'onboarding.useAgent',
  off: 'onboarding.useAgent',
}

function AgentMark({ id }: { id: string }) {
  return PROVIDER_MARKS.has(id) ? <OnboardingProviderMark id={id} /> : <BrandLogoIcon size={20} />
}

function MissingAgents({ names, open, children }: { names: string[]; open: boolean; children: ReactNode }) {
  const [toggled, setToggled] = useState(false)
  const isOpen = toggled || open
  return (
    <section className="onboarding-section" aria-label={t('onboarding.localAgents')}>
      <button
        type="button"
        className="onboarding-more"
        aria-expanded={isOpen}
        onClick={() => setToggled(!isOpen)}
      >
        <ChevronDownIcon />
        {t('onboarding.otherAgents', { names: names.join(' · ') })}
      </button>
      {isOpen && <OnboardingList>{children}</OnboardingList>}
    </section>
  )
}
