/*
 * Checks that moving a global Skill into a project still works when the two folders lie on
 * different file systems, where a plain rename fails with EXDEV.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { SkillLibrary } from './index.ts'

/** A disk of its own on Linux. */
const OTHER_DISK = '/dev/shm'

test.runIf(existsSync(OTHER_DISK))('a Skill moves to a project on another disk', async () => {
  // The project goes on the shared memory disk while the library uses the usual temporary folder,
  // so the move has to cross between them.
  const folder = await mkdtemp(join(OTHER_DISK, 'skill-move-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const library = new SkillLibrary({ directory: await temporaryFolder(), gitHub: {} as never })
  await mkdir(join(library.globalRoot, 'art'), { recursive: true })
  const text = '---\nname: art\ndescription: Draws.\n---\n'
  await writeFile(join(library.globalRoot, 'art/SKILL.md'), text)

  await library.move('art', { scope: 'global' }, { scope: 'project', folder })
  expect((await library.list(folder)).global).toEqual([])
  expect(await readFile(join(folder, '.agents/skills/art/SKILL.md'), 'utf8')).toBe(text)
})
