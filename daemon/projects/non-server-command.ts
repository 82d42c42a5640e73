const RUNNERS = new Set(['npm', 'pnpm', 'yarn', 'bun', 'npx', 'bunx'])
const RUNNER_OPTIONS = new Set(['--yes', '-y', '--no-install', '--silent', '-s'])
const SETTERS = new Set(['env', 'cross-env', 'cross-env-shell'])
const TASKS =
  /^(?:build|check|eslint|fmt|format|lint|prettier|test|typecheck|electron(?:-(?:forge|vite|builder))?|tauri|godot4?)$/
const FRAMEWORKS = /^(?:vite|next|nuxt|astro|svelte-kit|react-scripts)$/
const FRAMEWORK_TASKS = /^(?:build|check|lint|test|typecheck)$/

/** An operator that ends a command, or a word with the quoted stretches in it. */
const TOKEN = /&&|\|\||[;|]|(?:"(?:\\.|[^"\\])*"|'[^']*'|[^\s;&|])+/g

/**
 * Whether a package script builds, checks or opens an editor instead of starting a server.
 * Only what is launched counts: a word like "build" in a path or an option doesn't.
 */
export function isNonServerDevCommand(commandLine: string): boolean {
  return splitCommands(commandLine.match(TOKEN) ?? []).some(isTask)
}

function splitCommands(tokens: string[]): string[][] {
  const commands: string[][] = [[]]
  for (const token of tokens) {
    if (/^(?:&&|\|\||[;|])$/.test(token)) commands.push([])
    else commands.at(-1)!.push(token)
  }
  return commands
}

function isTask(command: string[]) {
  const words = command.map((word) => word.replace(/^(["'])(.*)\1$/s, '$2').toLowerCase())
  if (SETTERS.has(words[0] ?? '')) words.shift()
  while (/^[a-z_]\w*=/.test(words[0] ?? '')) words.shift()
  if (RUNNERS.has(words[0] ?? '')) {
    words.shift()
    while (RUNNER_OPTIONS.has(words[0] ?? '')) words.shift()
    if (['run', 'exec', 'x'].includes(words[0] ?? '')) words.shift()
  }
  const launcher = words[0]?.split('/').at(-1) ?? ''
  return TASKS.test(launcher) || (FRAMEWORKS.test(launcher) && FRAMEWORK_TASKS.test(words[1] ?? ''))
}
