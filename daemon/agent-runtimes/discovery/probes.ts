import type { AgentAuth } from '#shared/agent/agent-runtimes-api.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { runProgram, type RunResult } from '../../core/processes/run-program.ts'
import { agentRuntimeDefinition, parseVersion } from '../definitions.ts'
import { launchCommand } from '../processes/npm-shim.ts'

export const PROBE_TIMEOUT_MS = 15_000
export const UNKNOWN_AUTH: AgentAuth = { status: 'unknown', billing: 'unknown' }
const SIGNED_OUT: AgentAuth = { status: 'signed-out', billing: 'unknown' }

type Environment = Record<string, string>

/** Runs one of a tool's commands to its end. Never rejects. */
export function runCli(
  binaryPath: string,
  args: readonly string[],
  env: Environment,
  cwd?: string,
): Promise<RunResult> {
  const launch = launchCommand(binaryPath, args, env)
  return runProgram(launch.file, launch.args, { env, cwd, timeoutMs: PROBE_TIMEOUT_MS })
}

export async function probeVersion(
  binaryPath: string,
  runtime: string,
  env: Environment,
): Promise<string | undefined> {
  const { code, stdout, stderr } = await runCli(binaryPath, agentRuntimeDefinition(runtime).versionArgs, env)
  return code === 0 ? parseVersion(`${stdout}\n${stderr}`) : undefined
}

/** What the tool's own status command says. The application never opens a tool's credential store. */
export async function probeAuth(binaryPath: string, runtime: string, env: Environment): Promise<AgentAuth> {
  if (runtime === 'claude-code-cli') return claudeAuth(await runCli(binaryPath, ['auth', 'status'], env))
  if (runtime === 'codex-cli') return codexAuth(await runCli(binaryPath, ['login', 'status'], env))
  // A plugin's agent tells only when a session is opened; OpenCode's sign-ins belong to its model providers.
  return agentRuntimeDefinition(runtime).acp ? UNKNOWN_AUTH : { status: 'unknown', billing: 'provider' }
}

function claudeAuth({ stdout }: RunResult): AgentAuth {
  const answer = parseJson(stdout)
  if (answer === undefined || answer === null) return UNKNOWN_AUTH
  const { loggedIn, apiProvider, authMethod, email } = asRecord(answer)
  if (loggedIn !== true) return SIGNED_OUT
  const hasPlan = authMethod === 'claude.ai' || authMethod === 'oauth_token'
  return {
    status: 'signed-in',
    billing: apiProvider && apiProvider !== 'firstParty' ? 'provider' : hasPlan ? 'subscription' : 'api-key',
    ...(typeof email === 'string' && { account: email }),
  }
}

function codexAuth({ stdout, stderr }: RunResult): AgentAuth {
  const text = `${stdout}\n${stderr}`
  if (/not logged in/i.test(text)) return SIGNED_OUT
  if (/logged in using chatgpt/i.test(text)) return { status: 'signed-in', billing: 'subscription' }
  if (/logged in using an api key|api key configured/i.test(text))
    return { status: 'signed-in', billing: 'api-key' }
  return UNKNOWN_AUTH
}
