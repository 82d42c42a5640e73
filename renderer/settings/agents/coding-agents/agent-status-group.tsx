/*
 * Renders the status part of one coding agent's settings page: the version with its recheck
 * button, rows for account, plugin and launch command that show only when they apply, and the
 * diagnostics at the end. Nothing here runs a check; the parent does that through `onRecheck` and
 * hands the new record down as `agent`. Diagnostics are first cut to one per code, then each
 * becomes a note whose wording, tone and remedy follow from its code.
 */
import type { AgentDiagnostic, AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { withKeyPlace } from '../../../i18n/agent-error.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginRoute } from '../../../navigation/hash-routes.ts'
import { ExternalLinkIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { CopyableCommand } from '../../parts/copyable-command.tsx'
import { OpenLinkFailedNotice, useOpenExternalLink } from '../../parts/external-links.tsx'
import { SettingsGroup, SettingsNote, SettingsRow } from '../../parts/settings-layout.tsx'
import { agentVersionText } from './agent-status.ts'
import './coding-agents.css'
import { RecheckButton } from './recheck-button.tsx'
import './texts.ts'
import '../../texts.ts'

interface AgentStatusGroupProps {
  agent: AgentRuntimeStatus
  /**
   * Turns the refresh icon, while `disabled` blocks the button. They are separate because another
   * action of the page, such as a save, must block a recheck without looking like one.
   */
  checking: boolean
  disabled: boolean
  onRecheck: () => void
}

export function AgentStatusGroup({ agent, checking, disabled, onRecheck }: AgentStatusGroupProps) {
  const { name, plugin, launch, diagnostics } = agent
  return (
    <SettingsGroup title={t('codingAgents.status')}>
      <SettingsRow title={t('settings.agents.version')} description={agentVersionText(agent)}>
        <RecheckButton
          label={t('codingAgents.recheck')}
          running={checking}
          disabled={disabled}
          onClick={onRecheck}
        />
      </SettingsRow>
      {agent.installed && agent.id === 'opencode-cli' && (
        <SettingsRow title={t('codingAgents.account')} description={t('codingAgents.openCodeAccounts')} />
      )}
      {plugin && (
        <SettingsRow title={t('codingAgents.plugin')} description={t('codingAgents.pluginHint', { name })}>
          <Button size="sm" onClick={() => location.assign(pluginRoute(plugin))}>
            {t('providers.plugin.open')}
          </Button>
        </SettingsRow>
      )}
      {launch && <SettingsRow title={t('codingAgents.launch')} description={<code>{launch}</code>} />}
      {diagnostics.length > 0 && (
        <section className="coding-agent-diagnostics" aria-label={t('codingAgents.diagnostics')}>
          {uniqueByCode(diagnostics).map((diagnostic) => (
            <AgentDiagnosticNote key={diagnostic.code} agent={agent} diagnostic={diagnostic} />
          ))}
        </section>
      )}
    </SettingsGroup>
  )
}

/** The version check and the model listing may both find the account signed out. */
function uniqueByCode(diagnostics: AgentDiagnostic[]) {
  // A Map keeps the last value set for a key but the place where the key first came up: signed-out
  // (A), models-unavailable, signed-out (B) becomes signed-out (B), models-unavailable. The list
  // above also needs this, since it uses the code as React key.
  return [...new Map(diagnostics.map((diagnostic) => [diagnostic.code, diagnostic])).values()]
}

interface AgentDiagnosticNoteProps {
  agent: AgentRuntimeStatus
  diagnostic: AgentDiagnostic
}

function AgentDiagnosticNote({ agent, diagnostic }: AgentDiagnosticNoteProps) {
  // What `command` holds depends on the code: for 'not-installed' it is opened as a link, for
  // 'signed-out' it is shown as text to copy. With other codes it isn't displayed.
  const { code, command } = diagnostic
  const link = useOpenExternalLink()
  // The tone and the role go together: an 'alert' is announced by screen readers at once, a
  // 'status' when they are idle.
  const isDanger = code === 'not-installed' || code === 'runtime-incompatible'
  return (
    <>
      <SettingsNote tone={isDanger ? 'danger' : 'neutral'} role={isDanger ? 'alert' : 'status'}>
        <p>{agentDiagnosticText(agent, diagnostic)}</p>
        {code === 'not-installed' && command && (
          <Button size="sm" icon={<ExternalLinkIcon size="sm" />} onClick={() => link.open(command)}>
            {t('codingAgents.installGuide')}
          </Button>
        )}
        {code === 'signed-out' && command && <CopyableCommand command={command} />}
      </SettingsNote>
      <OpenLinkFailedNotice url={link.failedUrl} />
    </>
  )
}

/**
 * The wording comes from the code and not from the diagnostic's own message. There is no default
 * case, so a new code needs a case here or its note has an empty paragraph.
 */
function agentDiagnosticText({ id, name }: AgentRuntimeStatus, { code, capability }: AgentDiagnostic) {
  switch (code) {
    case 'not-installed':
      return t('codingAgents.diagnostic.notInstalled', { name })
    case 'invalid-executable':
      return t('codingAgents.diagnostic.invalidExecutable')
    case 'runtime-incompatible':
      // A named capability gives the more exact text; without one the general text is used.
      return capability
        ? t('codingAgents.diagnostic.capabilityMissing', { name, capability })
        : t('codingAgents.diagnostic.runtimeIncompatible', { name })
    case 'signed-out':
      return withKeyPlace(t('codingAgents.diagnostic.signedOut', { name }), id)
    case 'models-unavailable':
      return t('codingAgents.diagnostic.modelsUnavailable', { name })
    case 'probe-failed':
      return t('codingAgents.diagnostic.probeFailed', { name })
  }
}
