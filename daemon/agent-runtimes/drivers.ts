import { CodexDriver } from './codex/driver.ts'
import { codexServerIdentity } from './codex/server-pool.ts'
import { agentRuntimeDefinition } from './definitions.ts'
import type { DriverContext, NativeDriver } from './session/driver.ts'

/** An agent that speaks the Agent Client Protocol. */
export interface AcpAgent {
  name: string
  args: readonly string[]
  loginCommand?: string
}

/** A tool that is started only to be asked something, in a private folder that the caller removes. */
export interface ProbeTarget {
  binaryPath: string
  env: Record<string, string>
  privateDirectory: string
}

/** Everything that the service and its probes ask of the drivers. */
export interface Drivers {
  claudeCode?: (context: DriverContext) => NativeDriver

  codex: (context: DriverContext) => NativeDriver
  /** Names the app server that Codex sessions with the same executable, environment and Skills share. */
  codexServerIdentity: typeof codexServerIdentity

  openCode?: (context: DriverContext) => NativeDriver
  /** OpenCode's raw model list. It holds API keys: never log or store it. */
  openCodeCatalog?: (target: ProbeTarget) => Promise<unknown>

  acp?: (context: DriverContext, agent: AcpAgent) => NativeDriver
  acpModels?: (
    target: ProbeTarget,
    agent: AcpAgent,
    timeoutMs: number,
  ) => Promise<{ models: { id: string; name: string; levels: string[] }[]; signedOut?: boolean }>
}

export const DRIVERS: Drivers = {
  // Claude Code
  claudeCode: undefined,

  // Codex
  codex: (context) => new CodexDriver(context),
  codexServerIdentity,

  // OpenCode
  openCode: undefined,
  openCodeCatalog: undefined,

  // The plugins' agents
  acp: undefined,
  acpModels: undefined,
}

export function driverFor(drivers: Drivers, runtime: string, context: DriverContext): NativeDriver {
  const { name, acp, loginCommand } = agentRuntimeDefinition(runtime)
  if (runtime === 'claude-code-cli') return adapter(name, drivers.claudeCode)(context)
  if (runtime === 'codex-cli') return drivers.codex(context)
  if (runtime === 'opencode-cli') return adapter(name, drivers.openCode)(context)

  const { args, sealed } = adapter(name, acp)
  const create = adapter(name, drivers.acp)
  if (!context.sealed) return create(context, { name, args, loginCommand })
  if (!sealed) throw new Error(`${name} cannot run without its own tools`)
  return create(
    { ...context, env: { ...context.env, ...sealed.env } },
    { name, args: sealed.args, loginCommand },
  )
}

/** Throws when the agent lacks this way of being run. */
export function adapter<T>(name: string, found: T | undefined): T {
  if (found === undefined) throw new Error(`${name} has no protocol adapter`)
  return found
}
