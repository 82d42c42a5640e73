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

/** Runs a program that gets only so much of the system's room for watches. */
const withLimit = (limit: string, count: number, ...command: string[]) =>
  spawnSync(
    'unshare',
    [
      '--user',
      '--map-root-user',
      'sh',
      '-c',
      `echo ${count} >/proc/sys/user/${limit} && exec "$@"`,
      'sh',
      ...command,
    ],
    { encoding: 'utf8', timeout: 30_000 },
  )

test.skipIf(withLimit('max_inotify_instances', 0, 'true').status !== 0).each([
  ['max_inotify_instances', 0, 'refused: EMFILE'],
  ['max_inotify_watches', 1, 'lost: ENOSPC'],
])('a watch that the computer has no room for says so: %s is %i', async (limit, count, said) => {
  const script = `
    import { mkdirSync } from 'node:fs'
    import { watchFolder } from ${JSON.stringify(new URL('folder-watch.ts', import.meta.url))}
    const say = (how) => ({ code }) => process.exit(console.log(how + ': ' + code))
    await watchFolder('.', [], { changed() {}, lost: say('lost') }).catch(say('refused'))
    mkdirSync('new')
    setInterval(() => {}, 1000)`
  const folder = await temporaryFolder()
  const command = ['sh', '-c', 'cd "$0" && exec "$@"', folder, process.execPath]
  expect(withLimit(limit, count, ...command, '--input-type=module', '-e', script).stdout).toBe(`${said}\n`)
})

test.skipIf(withLimit('max_inotify_instances', 0, 'true').status !== 0)(
  'without room for every folder, the others are watched',
  async () => {
    const script = `
    import { mkdirSync, writeFileSync } from 'node:fs'
    import { watchFolder } from ${JSON.stringify(new URL('folder-watch.ts', import.meta.url))}
    for (const name of ['a', 'b']) mkdirSync(name)
    const changed = (paths) => process.exit(console.log('heard ' + paths.length))
    await watchFolder('.', [], { changed, lost() {}, unwatched: () => console.log('unwatched') })
    for (const name of ['a', 'b']) writeFileSync(name + '/map.js', '')
    setInterval(() => {}, 1000)`
    const folder = await temporaryFolder()
    const command = ['sh', '-c', 'cd "$0" && exec "$@"', folder, process.execPath]
    expect(withLimit('max_inotify_watches', 2, ...command, '--input-type=module', '-e', script).stdout).toBe(
      'unwatched\nheard 1\n',
    )
  },
)
