import { execFileSync, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { seeded, testSeeds } from '../../../tests/support/seeded.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { checkpointDirectory, CheckpointStore } from './index.ts'

const KILLS = Number(process.env.TEST_KILLS ?? 5)
const LONGEST_RUN = 250

/** Two states of a game that differ in every way: content, missing files, files in place of folders. */
const STATES = [
  { ...files('levels', 30, 'first'), art: 'a file', 'music/a/b': 'deep', same: 'same' },
  { ...files('levels', 20, 'second'), 'art/hero': 'in a folder', music: 'a file', same: 'same' },
]

test.each(testSeeds(1))(
  'a process killed at any moment loses nothing (seed %i)',
  { timeout: 60_000 + KILLS * 15_000 },
  async (seed) => {
    const random = seeded(seed)
    const storagePath = await temporaryFolder()
    const project = { storagePath, workspacePath: join(storagePath, 'game') }
    const commits: string[] = []
    for (const state of STATES) {
      await rm(project.workspacePath, { recursive: true, force: true })
      for (const [path, content] of Object.entries(state)) {
        await mkdir(dirname(join(project.workspacePath, path)), { recursive: true })
        await writeFile(join(project.workspacePath, path), content)
      }
      commits.push(await new CheckpointStore().snapshot(project))
    }

    for (let kill = 0; kill < KILLS; kill++) {
      const child = fork(new URL('crashing-process.ts', import.meta.url), [storagePath, ...commits], {
        execArgv: [],
      })
      await once(child, 'message')
      const moment = random() * LONGEST_RUN
      await delay(moment)
      child.kill('SIGKILL')
      await once(child, 'exit')

      const context = `killed after ${moment} ms`
      const git = (...args: string[]) =>
        execFileSync('git', ['--git-dir', checkpointDirectory(project), ...args], { encoding: 'utf8' })
      expect(git('fsck', '--full', '--no-dangling', '--no-reflogs', ...commits, 'HEAD^{tree}'), context).toBe(
        '',
      )

      const checkpoints = new CheckpointStore()
      const unfinished = await checkpoints.unfinished(project)
      if (unfinished) await checkpoints.restore(project, unfinished)
      expect(STATES, context).toContainEqual(await filesOf(project.workspacePath))
      for (const [index, commit] of commits.entries()) {
        await checkpoints.restore(project, commit)
        expect(await filesOf(project.workspacePath), context).toEqual(STATES[index])
      }
    }
  },
)

function files(folder: string, count: number, content: string): Record<string, string> {
  return Object.fromEntries(
    Array.from({ length: count }, (_, index) => [`${folder}/${index}`, content.repeat(index * 50)]),
  )
}

/** All but what the process itself kept writing. */
async function filesOf(folder: string): Promise<Record<string, string>> {
  const found: Record<string, string> = {}
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    if (entry.isFile() && entry.name !== 'passing') {
      found[path.slice(folder.length + 1)] = await readFile(path, 'utf8')
    }
  }
  return found
}
