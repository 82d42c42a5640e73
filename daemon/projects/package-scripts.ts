import { ownEntry } from '#shared/core/record.ts'
import { LOOPBACK } from '../core/http/loopback.ts'

// What the scripts of a game's package.json start, as far as their commands tell.

const plainOptions = (port: string) => ['--host', LOOPBACK, '--port', port]
/** How the usual development servers are told where to listen; others read it from the environment. */
const DEV_TOOLS: [pattern: RegExp, options: (port: string) => string[]][] = [
  [/(?:^|[\s/])vite(?:\s|$)/, (port) => [...plainOptions(port), '--strictPort']],
  [/(?:^|[\s/])next\s+(?:dev|start)(?:\s|$)/, (port) => ['--hostname', LOOPBACK, '--port', port]],
  [/(?:^|[\s/])(?:astro|nuxt|nuxi)\s+(?:dev|start|preview)(?:\s|$)/, plainOptions],
  [/webpack(?:-dev-server|\s+serve)/, plainOptions],
]
const TASK =
  /^(?:build|check|eslint|fmt|format|lint|prettier|test|typecheck|electron(?:-(?:forge|vite|builder))?|tauri|godot4?|(?:vite|next|nuxt|astro|svelte-kit|react-scripts)\s+(?:build|check|lint|test|typecheck))(?:\s|$)/i

/** Variables, and what looks for a program among the packages. */
const BEFORE_PROGRAM =
  /^(?:(?:env|cross-env(?:-shell)?|\w+=(?:"[^"]*"|'[^']*'|[^\s"'])*|npx|bunx|-y|--yes|--no-install)\s+)+/i
const PACKAGE_MANAGER = /^(?:npm|pnpm|yarn|bun)\s+(?:(?:-s|--silent)\s+)*(?:(?:run|exec|x)\s+)?/i
const SCRIPT_RUNNER = /^(?:npm|pnpm|yarn|bun|concurrently|npm-run-all|run-[ps])$/
/** One of the commands that run after each other. An operator in quotes doesn't end it. */
const COMMAND = /(?:"(?:\\.|[^"\\])*"|'[^']*'|[^;&|]|(?<!&)&(?!&))+/g

/** The package script that starts a game: the one that the person named, else the first that may start a server. */
export function startupScriptName(scripts: Record<string, unknown>, chosen = 'dev'): string {
  if (chosen !== 'dev') return chosen
  const isServer = (name: string) => {
    const command = ownEntry(scripts, name)
    return typeof command === 'string' && command.trim() !== '' && !isNonServerDevCommand(command)
  }
  return ['dev', 'start', 'serve'].find(isServer) ?? chosen
}

/**
 * Whether a package script builds, checks or opens an editor instead of starting a server.
 * Only what is launched counts: a word like "build" in a path or an option doesn't.
 */
export function isNonServerDevCommand(commandLine: string): boolean {
  const commands = commandLine.match(COMMAND) ?? []
  return commands.some((command) => TASK.test(launched(command).replace(PACKAGE_MANAGER, '')))
}

/** Only serves the files of a folder, as the preview does by itself. */
export function isFileServer(command: string): boolean {
  const reloadsPages = /^(?:live-server|lite-server|five-server|browser-sync)(?![\w.-])/.test(
    launched(command),
  )
  return reloadsPages || isPlainFileServer(command)
}

/** A file server whose pages must be loaded again when a file has changed. */
export function isPlainFileServer(command: string): boolean {
  // Also "http-server-spa" and "sirv-cli", but not a script of the game's own such as "serve-local.sh".
  return /^(?:serve|http-server|sirv)(?:-[\w-]+)?(?![\w.-])|^py\S*(?:\s+-\S+)*?\s+-m\s+http\.server\b/.test(
    launched(command),
  )
}

/** Compiles, and may watch the files for it, or opens the page in the person's own browser. */
export function isWithoutServer(command: string): boolean {
  return /^(?:tsc|sass|babel|webpack|open|xdg-open|start)(?:\s(?!.*\bserve)[^&|;]*)?$/.test(launched(command))
}

/** May make the page itself. */
export function isPageTool(command: string): boolean {
  return /(?:^|[\s/"'])(?:vite|next|nuxt|nuxi|astro|gatsby|parcel|ng|webpack-dev-server|webpack\s+serve)(?:[\s"'@]|$)/.test(
    command,
  )
}

/** Starts a server that brings changed files into its pages by itself. */
export function isDevTool(command: string): boolean {
  return !/\bvite\s+build\b/.test(command) && DEV_TOOLS.some(([pattern]) => pattern.test(command))
}

/** The arguments with which a development server listens on a port. */
export function devToolArguments(command: string, port: number): string[] {
  return DEV_TOOLS.find(([pattern]) => pattern.test(command))?.[1](String(port)) ?? []
}

/** Whether arguments that are added to a script reach its development server. */
export function endsInDevTool(command: string): boolean {
  const last = command.split(/[&|;]/).at(-1)!.trim()
  return isDevTool(last) && !/["'`]/.test(last) && !SCRIPT_RUNNER.test(last.split(/\s/)[0]!)
}

/** The programs of a command line, each as its words, also those that other scripts of the package start. */
export function startedPrograms(command: string, scripts: Record<string, unknown>, depth = 3): string[][] {
  return command.split(/\\?["'`]|[&|;()]/).flatMap((part) => {
    const words = launched(part).split(/\s+/)
    if (!words[0]) return []
    const named = words.map((word) => word.replace(/^(?:npm|pnpm|yarn|bun):/, ''))
    const isRunner = SCRIPT_RUNNER.test(words[0]) || named[0] !== words[0]
    const called = isRunner && depth > 0 ? named.flatMap((name) => scriptsNamed(name, scripts)) : []
    return called.length > 0
      ? called.flatMap((name) => startedPrograms(String(scripts[name]), scripts, depth - 1))
      : [words]
  })
}

/** "dev:*" names every script that begins with "dev:". */
function scriptsNamed(name: string, scripts: Record<string, unknown>) {
  if (name.endsWith(':*'))
    return Object.keys(scripts).filter((script) => script.startsWith(name.slice(0, -1)))
  return Object.hasOwn(scripts, name) ? [name] : []
}

/** A command from its program's name on, without quotes and folder. */
function launched(command: string): string {
  return command
    .trim()
    .replace(BEFORE_PROGRAM, '')
    .replace(/^(["']?)(?:[^\s"']*\/)?([^\s"']+)\1/, '$2')
}
