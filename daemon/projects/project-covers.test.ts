import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { ProjectCovers } from './project-covers.ts'

const image = (text: string) => Buffer.from(text)

test('an automatic cover never replaces the one that the person chose', async () => {
  const [covers, folder] = [new ProjectCovers(), join(await temporaryFolder(), '.brivalto')]
  await Promise.all([
    covers.set(folder, image('captured'), 'auto'),
    covers.set(folder, image('chosen'), 'custom'),
    covers.set(folder, image('late'), 'auto'),
  ])
  expect([await covers.state(folder), await covers.read(folder)]).toEqual(['custom', image('chosen')])
  await covers.setMode(folder, 'auto')
  expect(await covers.read(folder)).toEqual(image('captured'))
  await covers.setMode(folder, 'custom')
  expect(await covers.read(folder)).toEqual(image('chosen'))
})

test('without a chosen cover, "custom" keeps the picture of that moment', async () => {
  const [covers, folder] = [new ProjectCovers(), join(await temporaryFolder(), '.brivalto')]
  await covers.set(folder, image('1'), 'auto')
  await covers.setMode(folder, 'custom')
  await covers.set(folder, image('2'), 'auto')
  expect(await covers.read(folder)).toEqual(image('1'))
  await covers.setMode(folder, 'auto')
  await covers.set(folder, image('3'), 'auto')
  expect(await covers.read(folder)).toEqual(image('3'))
})

test('covers from beside the record move into the folder, but replace nothing', async () => {
  const [covers, root] = [new ProjectCovers(), await temporaryFolder()]
  const folder = join(root, '.brivalto')
  await mkdir(folder)
  for (const path of ['cover-auto.webp', 'logo.webp', '.brivalto/logo.webp'])
    await writeFile(join(root, path), path)
  await covers.migrate(root, folder)
  expect(await covers.read(folder)).toEqual(image('cover-auto.webp'))
  expect(await covers.readLogo(folder)).toEqual(image('.brivalto/logo.webp'))
  expect(await readdir(root)).toEqual(['.brivalto', 'logo.webp'])
})

test('a linked folder is never written into', async () => {
  const [covers, root] = [new ProjectCovers(), await temporaryFolder()]
  await symlink(await temporaryFolder(), join(root, '.brivalto'))
  await expect(covers.setLogo(join(root, '.brivalto'), image('x'))).rejects.toThrow(
    'Unsafe project cover path',
  )
})
