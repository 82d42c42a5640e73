import type { AcpAgent } from './acp/connection.ts'
import { AcpDriver } from './acp/index.ts'
import { probeAcpModels } from './acp/probe.ts'
import { ClaudeCodeDriver } from './claude-code/index.ts'
import { CodexDriver } from './codex/driver.ts'
import { codexServerIdentity } from './codex/server-pool.ts'
import { agentRuntimeDefinition } from './definitions.ts'
import { discoverOpenCodeModels } from './opencode/catalog.ts'
import { OpenCodeDriver } from './opencode/index.ts'
import type { ProbeTarget } from './probe-target.ts'
import type { DriverContext, NativeDriver } from './session/driver.ts'

/** Everything that the service and its probes ask of the drivers. */
export interface Drivers {
  claudeCode: (context: DriverContext) => NativeDriver

  codex: (context: DriverContext) => NativeDriver
  /** Names the app server that Codex sessions with the same executable, environment and Skills share. */
  codexServerIdentity: typeof codexServerIdentity

  openCode: (context: DriverContext) => NativeDriver
  /** OpenCode's raw model list. It holds API keys: never log or store it. */
  openCodeCatalog: (target: ProbeTarget) => Promise<unknown>

  acp: (context: DriverContext, agent: AcpAgent) => NativeDriver
  acpModels: typeof probeAcpModels
}

export const DRIVERS: Drivers = {
  claudeCode: (context) => new ClaudeCodeDriver(context),
  codex: (context) => new CodexDriver(context),
  codexServerIdentity,
  openCode: (context) => new OpenCodeDriver(context),
  openCodeCatalog: discoverOpenCodeModels,
  acp: (context, agent) => new AcpDriver(context, agent),
  acpModels: probeAcpModels,
}

export function driverFor(drivers: Drivers, runtime: string, context: DriverContext): NativeDriver {
  const { name, acp, loginCommand } = agentRuntimeDefinition(runtime)
  if (runtime === 'claude-code-cli') return drivers.claudeCode(context)
  if (runtime === 'codex-cli') return drivers.codex(context)
  if (runtime === 'opencode-cli') return drivers.openCode(context)

  if (!acp) throw new Error(`${name} has no protocol adapter`)
  const { args, sealed } = acp
  if (!context.sealed) return drivers.acp(context, { name, args, loginCommand })
  if (!sealed) throw new Error(`${name} cannot run without its own tools`)
  return drivers.acp(
    { ...context, env: { ...context.env, ...sealed.env } },
    { name, args: sealed.args, loginCommand },
  )
}
