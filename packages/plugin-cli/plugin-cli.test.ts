import { spawnSync } from 'node:child_process'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PLUGIN_HOST_API_VERSION } from '../../shared/plugins/manifest/index.ts'
import { pluginTemplate } from '../../shared/plugins/template/index.ts'
import { writePlugin } from '../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import packageInfo from './package.json' with { type: 'json' }

const PROGRAM = join(import.meta.dirname, packageInfo.bin['brivalto-plugin'])

test('prints findings, fails on errors, and writes a tarball only without any', async () => {
  const files = pluginTemplate({ publisher: 'acme', name: 'kit', displayName: 'Kit', description: 'A kit.' })
  const folder = await writePlugin(await temporaryFolder(), { files })
  const out = join(await temporaryFolder(), 'out')
  const run = (...args: string[]) => {
    const { status, stdout } = spawnSync(process.execPath, [PROGRAM, ...args], {
      cwd: folder,
      encoding: 'utf8',
      env: { ...process.env, npm_execpath: '/yarn/bin/yarn.js' }, // as Yarn runs it
    })
    return [status, stdout]
  }
  expect(run('--help')).toEqual([0, expect.stringContaining('brivalto-plugin check [folder]')])
  expect(run('check')).toEqual([0, ''])
  expect(run('pack', '--out', out)).toEqual([0, 'acme-kit-0.1.0.tgz\n'])
  expect(await readdir(out)).toEqual(['acme-kit-0.1.0.tgz'])

  await writePlugin(folder, { files: { ...files, 'package.json': { name: '@acme/kit', version: '0.2.0' } } })
  const finding = "error: package.json: The package's version 0.2.0 isn't the plugin's 0.1.0\n"
  expect(run('pack', folder, '--out', join(out, 'none'))).toEqual([1, finding])
  await rm(join(folder, 'package.json'))
  const missing = expect.stringMatching(/^error: .*package.json: add one that says { "name": "@acme\/kit"/)
  expect(run('pack', '--out', join(out, 'none'))).toEqual([1, missing])
  expect(await readdir(out)).toHaveLength(1)
  expect(packageInfo.version).toBe(PLUGIN_HOST_API_VERSION)
})
