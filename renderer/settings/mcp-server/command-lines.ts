import { externalClientAddArguments, type LauncherCommand } from '#shared/mcp/external-mcp.ts'
import { quoteCommandWord } from '#shared/mcp/quote-command.ts'

const PROGRAMS = { 'claude-code': 'claude', codex: 'codex' } as const

/** The line that adds the server to an agent, for the terminal of the launcher's computer. */
export function addCommandLine(client: keyof typeof PROGRAMS, launcher: LauncherCommand): string {
  const isWindows = /^[a-z]:\\/i.test(launcher.command)
  return [PROGRAMS[client], ...externalClientAddArguments(client, launcher)]
    .map((word) => quoteCommandWord(word, isWindows))
    .join(' ')
}
