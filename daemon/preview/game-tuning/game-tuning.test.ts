/*
 * Tests live tuning against real files in temporary folders: drafts, saving, broken files, the
 * choice between two file locations, and the parser's messages. `tuned` sets up a project with one
 * number and one switch, plus a mock listener whose calls show what games and the interface would
 * receive. Tests change the file behind the service's back, then call `state` or `refresh` to have
 * it read again.
 */
import { mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { GameTuning } from './index.ts'
import { parseGameTuning } from './tuning-file.ts'

const jump = { id: 'jump', label: 'Jump', value: 400, min: 100, max: 800 }
const flies = { id: 'flies', label: 'Flies', value: false }
/**
 * The plainest `write` argument for `save`: it runs the change at once, with nothing around it.
 */
const run = (change: () => Promise<void>) => change()

async function tuned(values: object[] = [jump, flies], file = 'tuning.json') {
  const workspacePath = await temporaryFolder()
  await mkdir(join(workspacePath, 'public'))
  const project = { id: 'p1', workspacePath }
  const write = (content: unknown, name = file) =>
    writeFile(join(workspacePath, name), JSON.stringify(content))
  await write({ schemaVersion: 1, values })
  const listener = { push: vi.fn(), publish: vi.fn() }
  return { tuning: new GameTuning(listener), project, write, workspacePath, ...listener }
}

test('values are tried out, kept in range and saved where they were', async () => {
  const { tuning, project, write, workspacePath, push } = await tuned()
  // Adds fields that tuning doesn't use, to show below that a save keeps them.
  await write({ note: 'ours', schemaVersion: 1, values: [{ ...jump, unit: 'px' }, flies] })
  // 1000 is clamped to the maximum of 800, 1 isn't a boolean and so sets no draft, and "other"
  // matches no value in the file.
  const state = await tuning.setDraft(project, { jump: 1000, flies: 1, other: 3 })
  expect(state).toMatchObject({ file: 'tuning.json', draft: { jump: 800 }, connected: false })
  // Games get a complete set: the draft where there is one, otherwise the saved value.
  expect(push).toHaveBeenLastCalledWith(project, { jump: 800, flies: false })
  expect((await tuning.setDraft(project, { jump: null, flies: true })).draft).toEqual({ flies: true })

  await tuning.save(project, run)
  expect(await readFile(join(workspacePath, 'tuning.json'), 'utf8')).toBe(
    `${JSON.stringify(
      {
        note: 'ours',
        schemaVersion: 1,
        values: [
          { ...jump, unit: 'px' },
          { ...flies, value: true },
        ],
      },
      null,
      2,
    )}\n`,
  )
  expect((await tuning.state(project)).draft).toEqual({})
  // Shows that the save leaves no extra file behind.
  expect(await readdir(workspacePath)).toEqual(['public', 'tuning.json'])
})

test('a value moved during a save stays a draft', async () => {
  const { tuning, project } = await tuned()
  await tuning.setDraft(project, { jump: 500, flies: true })
  // One move comes before the file is written and one after. The save works on a copy of the
  // drafts taken at its start, so the file gets 500 and `true`, and both later moves come back as
  // drafts.
  await tuning.save(project, async (change) => {
    await tuning.setDraft(project, { jump: 600 })
    await change()
    await tuning.setDraft(project, { flies: false })
  })
  const { values, draft } = await tuning.state(project)
  expect(values.map(({ value }) => value)).toEqual([500, true])
  expect(draft).toEqual({ jump: 600, flies: false })
})

test('a broken file keeps what was in force, and says why', async () => {
  const { tuning, project, write, workspacePath, publish } = await tuned()
  await tuning.setDraft(project, { jump: 500 })
  await writeFile(join(workspacePath, 'tuning.json'), '{')
  const { error, draft, values } = await tuning.state(project)
  expect(error).toMatch(/^It isn't valid JSON: /)
  // A failed read replaces neither the values nor the drafts, so the game can go on with them.
  expect({ draft, values }).toEqual({ draft: { jump: 500 }, values: [jump, flies] })
  // Saving reads the file again itself, finds no usable document and throws before it writes.
  await expect(tuning.save(project, run)).rejects.toThrow(/^It isn't valid JSON: /)

  // The draft of 500 survives the repair, but is fitted to the new range and becomes 300.
  await write({ schemaVersion: 1, values: [{ ...jump, value: 200, max: 300 }] })
  expect((await tuning.state(project)).draft).toEqual({ jump: 300 })
  const published = publish.mock.calls.length
  // Nothing changed except the sequence number, which is left out when deciding whether to
  // publish.
  await tuning.refresh(project)
  expect(publish).toHaveBeenCalledTimes(published)
})

test('the public file goes first, even when it can’t be used', async () => {
  const { tuning, project, workspacePath } = await tuned()
  // The link leads to a valid file, yet it is refused, and the service doesn't fall back to the
  // one in the root folder.
  await symlink(join(workspacePath, 'tuning.json'), join(workspacePath, 'public/tuning.json'))
  expect(await tuning.state(project)).toMatchObject({
    file: 'public/tuning.json',
    error: 'It must be a regular file, not a link or a folder.',
  })
  const empty = { id: 'p2', workspacePath: await temporaryFolder() }
  await expect(tuning.save(empty, run)).rejects.toThrow('There is no tuning file.')
})

// A case gives either a whole `content` or just `values`, which are then wrapped in a valid
// document. The 101 entries share one id, so that case also shows that the size limit is checked
// before duplicates.
test.each([
  { content: [], problem: 'It must be a JSON object.' },
  { content: { schemaVersion: 2 }, problem: '"schemaVersion" must be 1.' },
  { values: {}, problem: '"values" must be a list.' },
  { values: Array(101).fill(jump), problem: '"values" can hold at most 100 entries.' },
  { values: [null], problem: 'values[0] must be an object.' },
  { values: [{ ...jump, id: '1' }], problem: /^values\[0\]\.id must start with a letter/ },
  { values: [jump, jump], problem: 'The id "jump" is used twice.' },
  { values: [{ ...jump, label: ' ' }], problem: '"jump" needs a label of at most 80 characters.' },
  { values: [{ ...jump, value: '4' }], problem: '"jump" needs a value that is a number or true or false.' },
  { values: [{ ...jump, min: 800 }], problem: '"jump" needs a "min" below its "max".' },
  { values: [{ ...jump, value: 5 }], problem: '"jump" has the value 5, outside 100 to 800.' },
  { values: [{ ...jump, step: 0 }], problem: '"jump" needs a "step" above 0.' },
])('a file is refused: $problem', ({ values, content = { schemaVersion: 1, values }, problem }) => {
  expect(() => parseGameTuning(JSON.stringify(content))).toThrow(problem)
})
