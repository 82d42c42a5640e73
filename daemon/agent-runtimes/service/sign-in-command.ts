import { isAccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { agentRuntimeDefinition } from '../definitions.ts'
import { configVariable } from './accounts.ts'

/** What the person runs in a terminal (PowerShell on Windows) to sign in the account that `env` names. */
export function signInCommand(
  runtime: string,
  binaryPath: string,
  env: Record<string, string>,
  platform = process.platform,
): string {
  const isWindows = platform === 'win32'
  const quote = (text: string) => `'${text.replaceAll("'", isWindows ? "''" : "'\\''")}'`
  const program = isWindows ? `& ${quote(binaryPath)}` : quote(binaryPath)
  if (!isAccountRuntimeId(runtime)) return agentRuntimeDefinition(runtime).loginCommand ?? program

  const command = `${program} ${runtime === 'claude-code-cli' ? 'auth login' : 'login'}`
  const variable = configVariable(runtime)
  const folder = env[variable]
  // For the System default the variable is removed, since the person's terminal may set it.
  if (isWindows) return `$env:${variable} = ${folder ? quote(folder) : '$null'}; ${command}`
  return folder ? `${variable}=${quote(folder)} ${command}` : `env -u ${variable} ${command}`
}
