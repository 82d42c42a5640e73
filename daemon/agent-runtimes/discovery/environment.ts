import { dirname, join } from 'node:path'
import { EXTERNAL_MCP_DISABLED_ENV } from '#shared/mcp/external-mcp.ts'
import { withoutNpm } from '../../core/processes/project-environment.ts'

/** The computer that the service runs on. */
export interface Host {
  environment: Record<string, string | undefined>
  home: string
  platform: NodeJS.Platform
}

/**
 * An allow-list keeps the service's token, unrelated secrets and provider API keys from the tools. A tool that finds an
 * API key bills it instead of the person's plan.
 */
const SHARED = `
  PATH HOME USER LOGNAME SHELL TMPDIR TEMP TMP LANG LANGUAGE TZ
  XDG_CONFIG_HOME XDG_DATA_HOME XDG_STATE_HOME XDG_CACHE_HOME XDG_RUNTIME_DIR
  GIT_CEILING_DIRECTORIES
  HTTP_PROXY HTTPS_PROXY ALL_PROXY NO_PROXY NODE_EXTRA_CA_CERTS SSL_CERT_FILE SSL_CERT_DIR
  SYSTEMROOT SYSTEMDRIVE WINDIR COMSPEC PATHEXT USERPROFILE APPDATA LOCALAPPDATA PROGRAMDATA
  PROGRAMFILES PROGRAMFILES(X86) HOMEDRIVE HOMEPATH USERNAME`
  .trim()
  .split(/\s+/)

/** Not `CLAUDE_CONFIG_DIR` or `CODEX_HOME`: an inherited one would only echo the account of some terminal. */
const RUNTIME_KEEP: Record<string, string[]> = {
  'claude-code-cli': ['CLAUDE_CODE_OAUTH_TOKEN', 'CLAUDE_CODE_GIT_BASH_PATH'],
  'opencode-cli': ['OPENCODE_CONFIG_DIR', 'OPENCODE_CONFIG'],
}

/** The whole environment of a tool. */
export function agentEnvironment(
  host: Host,
  { runtime, binaryPath, loginPath }: { runtime: string; binaryPath: string; loginPath?: string },
): Record<string, string> {
  const kept = new Set([...SHARED, ...(RUNTIME_KEEP[runtime] ?? [])])
  const env: Record<string, string> = {}
  for (const [name, value] of Object.entries(withoutNpm(host.environment))) {
    const upper = name.toUpperCase()
    if (value !== undefined && (kept.has(upper) || upper.startsWith('LC_'))) env[name] = value
  }
  const pathName = pathVariable(env)
  // The tool's own folder comes first, so that a tool installed by npm finds the `node` beside it.
  const lists = [dirname(binaryPath), loginPath, env[pathName], ...commonBinaryDirectories(host)]
  const folders = new Set(lists.flatMap((list) => pathFolders(host, list)))
  return { ...env, [pathName]: [...folders].join(separator(host)), [EXTERNAL_MCP_DISABLED_ENV]: '1' }
}

/** Windows spells it "Path". */
export function pathVariable(environment: Host['environment']): string {
  return Object.keys(environment).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH'
}

export function pathFolders(host: Host, list = ''): string[] {
  return list.split(separator(host)).filter(Boolean)
}

function separator({ platform }: Host) {
  return platform === 'win32' ? ';' : ':'
}

/** Where the tools are usually installed. */
export function commonBinaryDirectories({ environment, home, platform }: Host): string[] {
  const under = (root: string | undefined, ...folders: string[]) =>
    root ? folders.map((folder) => join(root, folder)) : []
  if (platform === 'win32') {
    return [
      ...under(environment.APPDATA, 'npm'),
      ...under(environment.LOCALAPPDATA, 'Programs/claude', 'Microsoft/WinGet/Links'),
      ...under(home, '.local/bin', '.bun/bin', '.opencode/bin'),
    ]
  }
  return [
    ...under(
      home,
      '.local/bin',
      '.claude/local',
      '.opencode/bin',
      '.bun/bin',
      '.npm-global/bin',
      '.volta/bin',
    ),
    '/opt/homebrew/bin',
    '/usr/local/bin',
  ]
}

/** The folder of the "System default" account. */
export function systemConfigDirectory(runtime: string, home: string): string {
  return join(home, runtime === 'claude-code-cli' ? '.claude' : '.codex')
}
