import { chmod, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { EXTERNAL_MCP_FILES, EXTERNAL_MCP_FOLDER, type LauncherCommand } from '#shared/mcp/external-mcp.ts'
import { shellQuote } from '#shared/mcp/quote-command.ts'

interface InstallOptions {
  binDirectory: string
  /** The shell's own executable. */
  executable: string
  /** What makes the executable run a script without windows. */
  scriptEnvironment: Record<string, string>
  /** The command's entry script. */
  entry: string
  dataDirectory: string
  /** What the executable is given to start the application; absent in a packaged build. */
  appPath: string | undefined
  platform?: NodeJS.Platform
}

/** Writes the `brivalto-mcp` command anew, so that clients that know it keep working after the application has moved. */
export async function installExternalMcpLauncher({
  binDirectory,
  executable,
  scriptEnvironment,
  entry,
  dataDirectory,
  appPath,
  platform = process.platform,
}: InstallOptions): Promise<LauncherCommand> {
  const args = [entry, '--data-dir', dataDirectory, ...(appPath ? ['--app', appPath] : [])]
  // Clients on Windows start no command files without a shell, so they get the executable itself.
  if (platform === 'win32') return { command: executable, args, env: scriptEnvironment }

  const variables = Object.entries(scriptEnvironment).map(([name, value]) => `${name}=${value} `)
  const script = [
    '#!/bin/sh',
    "# Starts Brivalto's MCP server for Claude Code, Codex and other agents. Brivalto rewrites this file.",
    `${variables.join('')}exec ${[executable, ...args].map(shellQuote).join(' ')} "$@"`,
    '',
  ].join('\n')
  const command = join(binDirectory, 'brivalto-mcp')
  const temporary = `${command}.${process.pid}.tmp`
  await mkdir(binDirectory, { recursive: true })
  await writeFile(temporary, script)
  await chmod(temporary, 0o755)
  await rename(temporary, command)
  return { command, args: [], env: {} }
}

/** Tells the command that the application runs. Returns what takes that back, unless a later instance has replaced it. */
export async function markExternalMcpApp(
  dataDirectory: string,
  pid: number = process.pid,
): Promise<() => Promise<void>> {
  const folder = join(dataDirectory, EXTERNAL_MCP_FOLDER)
  const path = join(folder, EXTERNAL_MCP_FILES.app)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await writeFile(path, `${JSON.stringify({ version: 1, pid })}\n`, { mode: 0o600 })
  return async () => {
    const text = await readFile(path, 'utf8').catch(() => '')
    if (asRecord(parseJson(text)).pid === pid) await rm(path, { force: true })
  }
}
