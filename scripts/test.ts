// Formatting, lint and types, then all tests. The first failure ends the run.
import { spawnSync } from 'node:child_process'

for (const [program, ...parameters] of [['oxfmt', '--check'], ['oxlint'], ['vitest', 'run']] as const) {
  const { status } = spawnSync(program, parameters, { stdio: 'inherit', shell: process.platform === 'win32' })
  if (status !== 0) process.exit(status ?? 1)
}
