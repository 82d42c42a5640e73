// The MCP server for agents outside the application: what the service, the shell and the launcher agree on.

export const EXTERNAL_MCP_PATH = '/external-mcp'
/** The version of the tools that every client sees, and of their schemas. */
export const EXTERNAL_MCP_CONTRACT_VERSION = 1
/** Not "brivalto", which is the tool bridge of the agents that the application runs: a client may load both. */
export const EXTERNAL_MCP_SERVER_NAME = 'brivalto-studio'
/** A JSON list of the folders in which the client works, as paths or "file:" addresses. */
export const EXTERNAL_MCP_ROOTS_HEADER = 'x-brivalto-roots'
/** Makes the launcher refuse: an agent that the application runs gets its tools directly. */
export const EXTERNAL_MCP_DISABLED_ENV = 'BRIVALTO_EXTERNAL_MCP_DISABLED'

/** In the data folder. The service writes the first three files, the shell the last, and the launcher only reads. */
export const EXTERNAL_MCP_FOLDER = 'external-mcp'
export const EXTERNAL_MCP_FILES = {
  settings: 'settings.json',
  catalogue: 'tools.json',
  endpoint: 'endpoint.json',
  app: 'app.json',
} as const

/** How a client starts the launcher. */
export interface LauncherCommand {
  command: string
  args: string[]
  env: Record<string, string>
}

/** What a client's own command takes to add the server. */
export function externalClientAddArguments(
  client: 'claude-code' | 'codex',
  { command, args, env }: LauncherCommand,
): string[] {
  const [scope, flag] = client === 'claude-code' ? [['--scope', 'user'], '-e'] : [[], '--env']
  const variables = Object.entries(env).flatMap(([name, value]) => [flag, `${name}=${value}`])
  return ['mcp', 'add', ...scope, EXTERNAL_MCP_SERVER_NAME, ...variables, '--', command, ...args]
}
