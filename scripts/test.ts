// What `npm run check` does, then all tests. The first failure ends the run.
import { spawnSync } from 'node:child_process'

for (const command of ['oxfmt --check', 'oxlint', 'knip', 'node scripts/check-changelog.ts', 'vitest run']) {
  const { status } = spawnSync(command, { stdio: 'inherit', shell: true })
  if (status === 0) continue
  // Vitest prints its own total. CI reads it from the last line, so an earlier failure needs one too.
  if (command !== 'vitest run') console.log('0 passed, 1 failed')
  process.exit(status ?? 1)
}
