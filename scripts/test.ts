// What `npm run check` does, then all tests. The first failure ends the run.
import { spawnSync } from 'node:child_process'

for (const [program, ...parameters] of [
  ['oxfmt', '--check'],
  ['oxlint'],
  ['knip'],
  ['node', 'scripts/check-changelog.ts'],
  ['vitest', 'run'],
] as const) {
  const { status } = spawnSync(program, parameters, { stdio: 'inherit', shell: process.platform === 'win32' })
  if (status === 0) continue
  // Vitest prints its own total. CI reads it from the last line, so an earlier failure needs one too.
  if (program !== 'vitest') console.log('0 passed, 1 failed')
  process.exit(status ?? 1)
}
