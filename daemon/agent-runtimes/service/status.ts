import type { AgentDiagnostic, AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { isAccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { AgentRuntimeDefinition } from '../definitions.ts'
import type { AgentRuntimeSettings } from '../settings.ts'

/** The part of a status that is known without looking for the tool. */
export function configuredStatus(
  { id, name, testedVersion, acp, binaries, iconRevision }: AgentRuntimeDefinition,
  settings: AgentRuntimeSettings,
): Omit<AgentRuntimeStatus, 'installed' | 'auth' | 'diagnostics'> {
  return definedOnly({
    id,
    name,
    testedVersion,
    plugin: acp?.plugin,
    launch: acp && commandLine([settings.binaryPath ?? binaries[0] ?? '', ...acp.args]),
    iconRevision,
    enabled: settings.enabled,
    autoContinue: settings.autoContinue,
    permissionMode: settings.permissionMode,
    identifyAsBrivalto: id === 'claude-code-cli' ? settings.identifyAsBrivalto : undefined,
    defaultProfileId: isAccountRuntimeId(id) ? (settings.defaultProfileId ?? 'system') : undefined,
    configuredBinaryPath: settings.binaryPath,
  })
}

export function notInstalledDiagnostic(
  { name, installUrl }: AgentRuntimeDefinition,
  configuredPath?: string,
): AgentDiagnostic {
  if (configuredPath) {
    const message = `The configured executable is missing or not executable: ${configuredPath}`
    return { code: 'invalid-executable', message }
  }
  const message = `${name} was not found on PATH or in the usual install folders`
  return { code: 'not-installed', message, ...(installUrl && { command: installUrl }) }
}

/** For the person to read, not for a shell. */
function commandLine(parts: string[]) {
  return parts.map((part) => (/^[\w@%+=:,./-]+$/.test(part) ? part : JSON.stringify(part))).join(' ')
}
