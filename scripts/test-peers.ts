// Installs the real coding-agent tools when they are missing, then runs the tests that use them.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const peers = join(import.meta.dirname, '../tests/peers')
const stamp = join(peers, 'node_modules/.brivalto-setup')

installTools()
const vitest = join(import.meta.dirname, '../node_modules/vitest/vitest.mjs')
const parameters = ['run', '--config', 'tests/peers/vitest.config.ts', ...process.argv.slice(2)]
process.exit(spawnSync(process.execPath, [vitest, ...parameters], { stdio: 'inherit' }).status ?? 1)

function installTools() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(peers, 'package-lock.json')))
    .digest('hex')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return
  console.error('Installing the coding-agent tools (1.4 GB)…')
  const install = 'npm ci --ignore-scripts --no-audit --no-fund --loglevel=error'
  if (spawnSync(install, { cwd: peers, stdio: ['ignore', 2, 2], shell: true }).status === 0)
    return writeFileSync(stamp, wanted)
  console.error('The tools could not be installed. Check the network connection and try again.')
  console.log('0 passed, 1 failed') // CI reads the total from the last line
  process.exit(1)
}
