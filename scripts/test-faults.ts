// Runs the tests of faults for longer than `npm test` does, the random ones with a new seed.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

const vitest = join(import.meta.dirname, '../node_modules/vitest/vitest.mjs')
const longer = { TEST_KILLS: '30', TEST_TURNS: '60', TEST_DAMAGED_AT_ONCE: '1' }
const env = { TEST_SEED: String(Date.now() % 1_000_000), ...longer, ...process.env }
const parameters = ['run', '--project', 'main', 'tests/faults', '/crash.test.ts', ...process.argv.slice(2)]
process.exit(spawnSync(process.execPath, [vitest, ...parameters], { stdio: 'inherit', env }).status ?? 1)
