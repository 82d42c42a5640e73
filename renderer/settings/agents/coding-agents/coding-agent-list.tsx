/*
 * Lists the coding agents in the settings, with their state, usage and an enable switch, and ends
 * with a row that leads to the agent plugins. The agents come from `useAgentRuntimes`; a switch
 * saves its change and puts the returned record back into that list through `changed`. A rescan
 * asks the service for the whole list again, wrapped in `changingModels`. Opening an agent is left
 * to the parent.
 */
import type { AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { listAgentRuntimes, updateAgentRuntime } from '../../../client/requests/agent-runtimes.ts'
import { changingModels } from '../../../client/requests/models.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginsSectionRoute } from '../../../navigation/hash-routes.ts'
import { ChevronRightIcon, DownloadIcon, PlugIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import { AgentUsageInline } from '../../../widgets/agent-usage/agent-usage.tsx'
import { AgentMark } from '../../../widgets/providers/agent-mark.tsx'
import { SettingsError, SettingsGroup, SettingsLoading, SettingsRow } from '../../parts/settings-layout.tsx'
import { AgentEnableSwitch } from './agent-enable-switch.tsx'
import { agentStatusSummary, isAgentUpdateAvailable } from './agent-status.ts'
import './coding-agents.css'
import { RecheckButton } from './recheck-button.tsx'
import './texts.ts'
import { useAgentRuntimes } from './use-agent-runtimes.ts'
import '../texts.ts'
import '../../texts.ts'

interface CodingAgentListProps {
  /** The agent of the default model. */
  defaultAgent: string | undefined
  /**
   * Called from the row, the chevron and, for an agent that isn't installed, the install button:
   * its guide is on the detail page.
   */
  onOpen: (id: string) => void
}

export function CodingAgentList({ defaultAgent, onOpen }: CodingAgentListProps) {
  // `changed` swaps the entry with the same id and then announces that the models changed, so
  // other views that follow the models can read again.
  const { agents, error, changed } = useAgentRuntimes()
  // Kept apart from `saving`, so a running rescan doesn't disable the switches and a save doesn't
  // turn the rescan icon. The group has one place for errors: a failed save is shown first, then a
  // failed rescan, then a failed read.
  const rescan = useAction()
  const saving = useAction()
  // The agent's id serves as the action's name, so only the switch of that row shows that it is
  // saving. The other switches are disabled meanwhile through `saving.busy`.
  const setEnabled = (id: string, enabled: boolean) =>
    saving.run(async () => changed(await updateAgentRuntime(id, { enabled })), id)

  return (
    <SettingsGroup
      className="coding-agents-group"
      title={t('codingAgents.title')}
      actions={
        <RecheckButton
          label={t('agents.rescan')}
          running={rescan.busy}
          disabled={rescan.busy}
          onClick={() => rescan.run(() => changingModels(listAgentRuntimes(true)))}
        />
      }
    >
      {!agents && !error && <SettingsLoading label={t('codingAgents.checking')} />}
      {agents?.map((agent) => (
        <SettingsRow
          key={agent.id}
          className="settings-agent-row"
          icon={<AgentMark id={agent.id} iconRevision={agent.iconRevision} />}
          title={<AgentTitle agent={agent} isDefault={agent.id === defaultAgent} />}
          description={agentStatusSummary(agent)}
          onClick={() => onOpen(agent.id)}
        >
          {agent.installed && agent.enabled && agent.limits && (
            <AgentUsageInline compact limits={agent.limits} />
          )}
          {agent.installed ? (
            <AgentEnableSwitch
              agent={agent}
              saving={saving.running === agent.id}
              disabled={saving.busy}
              onChange={(enabled) => setEnabled(agent.id, enabled)}
            />
          ) : (
            <Button size="sm" icon={<DownloadIcon size="sm" />} onClick={() => onOpen(agent.id)}>
              {t('codingAgents.installGuide')}
            </Button>
          )}
          <IconButton
            size="sm"
            label={t(agent.installed ? 'codingAgents.manage' : 'codingAgents.setUp', { name: agent.name })}
            onClick={() => onOpen(agent.id)}
          >
            <ChevronRightIcon />
          </IconButton>
        </SettingsRow>
      ))}
      {agents && (
        <SettingsRow
          icon={<PlugIcon size="lg" />}
          title={t('codingAgents.more')}
          description={t('codingAgents.moreHint')}
        >
          <Button size="sm" onClick={() => location.assign(pluginsSectionRoute('agent'))}>
            {t('codingAgents.browsePlugins')}
          </Button>
        </SettingsRow>
      )}
      <SettingsError error={saving.error ?? rescan.error ?? error} />
    </SettingsGroup>
  )
}

/**
 * The update badge needs an installed agent. Its hint asserts that `testedVersion` is set, which
 * relies on `isAgentUpdateAvailable` being false without one; keep that when changing the
 * comparison.
 */
function AgentTitle({ agent, isDefault }: { agent: AgentRuntimeStatus; isDefault: boolean }) {
  return (
    <>
      {agent.name}
      {isDefault && <Badge tone="outline">{t('agents.default')}</Badge>}
      {agent.installed && isAgentUpdateAvailable(agent) && (
        <Badge tone="outline">
          <span title={t('codingAgents.updateAvailableHint', { version: agent.testedVersion! })}>
            {t('codingAgents.updateAvailable')}
          </span>
        </Badge>
      )}
    </>
  )
}
