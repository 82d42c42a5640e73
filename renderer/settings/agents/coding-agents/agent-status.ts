/*
 * Derives what the settings show about an agent's version and state from its runtime record. The
 * functions are pure apart from looking up texts, so the list and the detail page agree on the
 * same record.
 */
import type { AgentDiagnostic, AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { isNewerPluginVersion } from '#shared/plugins/plugin-version.ts'
import { t } from '../../../i18n/translate.ts'
import './texts.ts'

export function agentVersionText({ version }: Pick<AgentRuntimeStatus, 'version'>): string {
  return version ? `v${version}` : t('codingAgents.versionUnknown')
}

export function agentStatusSummary(
  agent: Pick<AgentRuntimeStatus, 'installed' | 'version' | 'diagnostics' | 'auth'>,
): string {
  // The checks below run from most to least pressing and the first match wins: with both
  // 'signed-out' and 'probe-failed' the summary tells of the failed check.
  const has = (code: AgentDiagnostic['code']) => agent.diagnostics.some((each) => each.code === code)
  if (!agent.installed)
    return t(has('invalid-executable') ? 'codingAgents.invalidExecutable' : 'codingAgents.notFound')
  const values = { version: agentVersionText(agent) }
  if (has('runtime-incompatible')) return t('codingAgents.needsUpdate', values)
  if (has('probe-failed')) return t('codingAgents.checkFailed', values)
  if (agent.auth.status === 'signed-out') return t('codingAgents.installedSignedOut', values)
  return t('codingAgents.installed', values)
}

/** Whether the installed version is older than the one that the application was tested with. */
export function isAgentUpdateAvailable({
  version,
  testedVersion,
}: Pick<AgentRuntimeStatus, 'version' | 'testedVersion'>): boolean {
  // Keeps the leading three numbers: ' v2.0.9 (Claude Code)' gives 2.0.9, and '2.1.0-beta' gives
  // 2.1.0, which equals a tested 2.1.0 and so is no update.
  const numbers = (text = '') => /^v?(\d+\.\d+\.\d+)/.exec(text.trim())?.[1] ?? ''
  return isNewerPluginVersion(numbers(testedVersion), numbers(version))
}
