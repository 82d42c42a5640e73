/*
 * Tests the installed command by running it, and the record of a running application by when its
 * file disappears. Each test has a temporary folder to itself.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { installExternalMcpLauncher, markExternalMcpApp } from './external-mcp-install.ts'

/**
 * Prints what reached the script after the shell had parsed the command, so that a quoting mistake
 * shows up as a changed value.
 */
const PRINT = 'console.log(JSON.stringify([process.env.AS_SCRIPT, ...process.argv.slice(2)]))'

test('the command passes every path on as it is, and Windows starts the executable itself', async () => {
  const folder = await temporaryFolder()
  // The quotes, the space and `$HOME` would each be altered or split by a shell if the path
  // weren't quoted.
  const entry = join(folder, `it's $HOME "here".cjs`)
  await writeFile(entry, PRINT)
  const options = {
    binDirectory: join(folder, 'bin'),
    executable: process.execPath,
    scriptEnvironment: { AS_SCRIPT: '1' },
    entry,
    dataDirectory: "/data/it's $(touch x)",
    appPath: '/repo/start.mjs',
  }
  const args = ['--data-dir', options.dataDirectory, '--app', options.appPath]
  const { command, ...rest } = await installExternalMcpLauncher({ ...options, platform: 'linux' })
  expect(rest).toEqual({ args: [], env: {} })
  // `a b` must stay one argument, after the ones written into the script.
  expect(JSON.parse(execFileSync(command, ['a b'], { encoding: 'utf8' }))).toEqual(['1', ...args, 'a b'])

  expect(await installExternalMcpLauncher({ ...options, platform: 'win32' })).toEqual({
    command: process.execPath,
    args: [entry, ...args],
    env: { AS_SCRIPT: '1' },
  })
})

test('a later instance keeps its record when an earlier one quits', async () => {
  const dataDirectory = await temporaryFolder()
  const clearFirst = await markExternalMcpApp(dataDirectory, 1)
  const clearSecond = await markExternalMcpApp(dataDirectory, 2)
  const isThere = () => existsSync(join(dataDirectory, 'external-mcp', 'app.json'))
  // The file names pid 2 by now, so the first instance, which looks for its own pid 1, leaves it
  // alone.
  await clearFirst()
  expect(isThere()).toBe(true)
  await clearSecond()
  expect(isThere()).toBe(false)
})
