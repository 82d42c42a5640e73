import { spawnSync } from 'node:child_process'
import { mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { watchFolder } from './folder-watch.ts'

const newFolders = (folder: string) => mkdir(folder, { recursive: true })

test.each<[string, (game: string) => Promise<unknown>, heard: string[], inNew: string]>([
  [
    'a new folder brings along',
    async (game) => {
      await newFolders(join(game, 'a/b/c'))
      await writeFile(join(game, 'a/b/c/map.js'), '')
    },
    ['a', 'a/b', 'a/b/c', 'a/b/c/map.js'],
    'a/b/c',
  ],
  [
    'a renamed folder holds',
    (game) => rename(join(game, 'old'), join(game, 'new')),
    ['new', 'new/inner', 'new/inner/map.js', 'old', 'old/inner', 'old/inner/map.js'],
    'new/inner',
  ],
  [
    'a folder holds that took the place of another',
    async (game) => {
      await rm(join(game, 'old'), { recursive: true })
      await newFolders(join(game, 'old/other/deep'))
    },
    ['old', 'old/inner', 'old/inner/map.js', 'old/other', 'old/other/deep'],
    'old/other/deep',
  ],
  [
    'comes beside ignored folders and links',
    async (game) => {
      await newFolders(join(game, 'a/node_modules/b'))
      await symlink(game, join(game, 'a/loop'))
    },
    ['a', 'a/loop'],
    'a',
  ],
])('a watch hears of what %s, and of later changes there', async (_what, act, expected, inNew) => {
  const game = await temporaryFolder()
  await newFolders(join(game, 'old/inner'))
  await writeFile(join(game, 'old/inner/map.js'), '')
  const heard = new Set<string>()
  const listener = { changed: (paths: string[]) => paths.forEach((path) => heard.add(path)), lost() {} }
  const stop = await watchFolder(game, ['node_modules'], listener)

  await act(game)
  await expect.poll(() => [...heard].toSorted()).toEqual(expected)
  await writeFile(join(game, inNew, 'later.js'), '')
  await expect.poll(() => [...heard]).toContain(join(inNew, 'later.js'))
  await stop()
})

/** Runs a program that gets no inotify instance. */
const withoutInotify = (...command: string[]) =>
  spawnSync(
    'unshare',
    [
      '--user',
      '--map-root-user',
      'sh',
      '-c',
      'echo 0 >/proc/sys/user/max_inotify_instances && exec "$@"',
      'sh',
      ...command,
    ],
    { encoding: 'utf8', timeout: 30_000 },
  )

test.skipIf(withoutInotify('true').status !== 0)(
  'a watch that the computer has no room for is refused',
  () => {
    const script = `
    import { watchFolder } from ${JSON.stringify(new URL('folder-watch.ts', import.meta.url))}
    await watchFolder('.', [], {}).catch((error) => console.log(error.code))`
    expect(withoutInotify(process.execPath, '--input-type=module', '-e', script).stdout).toBe('EMFILE\n')
  },
)
