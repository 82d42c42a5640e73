import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import {
  packageManagerRunArguments,
  resolvePackageManager,
  resolvePackageManagerExecutable,
} from './package-manager.ts'

test.each([
  [{ 'yarn.lock': '', 'package-lock.json': '' }, 'yarn', 'yarn.lock'],
  [
    { 'pnpm-lock.yaml': '', 'package.json': '{"packageManager":"yarn@4.1.0"}' },
    'yarn',
    'package.json: yarn@4.1.0',
  ],
  [{ 'bun.lock': '', 'package-lock.json': '' }, 'npm', 'package-lock.json'],
  [{ 'bun.lock': '', 'pnpm-workspace.yaml': '', 'package.json': '{}' }, 'bun', 'bun.lock'],
  [{}, 'npm', 'Default: no package manager declaration or lockfile'],
])('a folder with %j uses %s', async (files, manager, source) => {
  const folder = await temporaryFolder()
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text)
  expect(await resolvePackageManager(folder)).toEqual({ manager, source })
  expect(await resolvePackageManager(folder, 'pnpm')).toEqual({ manager: 'pnpm', source: 'Project setting' })
})

test('an unknown declaration is refused, and so is a broken package file', async () => {
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'package.json'), '{"packageManager":"deno@2"}')
  await expect(resolvePackageManager(folder)).rejects.toThrow('Unsupported package manager: deno@2')
  await writeFile(join(folder, 'package.json'), '{')
  await expect(resolvePackageManager(folder)).rejects.toThrow(SyntaxError)
})

test.skipIf(process.platform === 'win32')('the first executable on the path is found', async () => {
  const folder = await temporaryFolder()
  for (const name of ['one', 'two']) {
    await mkdir(join(folder, name))
    await writeFile(join(folder, name, 'pnpm'), '')
  }
  await chmod(join(folder, 'two', 'pnpm'), 0o755)
  const Path = `"${join(folder, 'one')}"::${join(folder, 'two')}`
  expect(await resolvePackageManagerExecutable('pnpm', { Path })).toBe(join(folder, 'two', 'pnpm'))
  await expect(resolvePackageManagerExecutable('bun', { Path })).rejects.toThrow(
    /^This project uses bun, but bun/,
  )
})

test('only npm needs a mark before extra arguments', () => {
  expect(packageManagerRunArguments('npm', 'dev', ['--port', '1'])).toEqual([
    'run',
    'dev',
    '--',
    '--port',
    '1',
  ])
  expect(packageManagerRunArguments('pnpm', 'dev', ['--port', '1'])).toEqual(['run', 'dev', '--port', '1'])
  expect(packageManagerRunArguments('npm', 'dev')).toEqual(['run', 'dev'])
})
