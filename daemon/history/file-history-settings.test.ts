/*
 * Checks the settings store against a real folder, made anew for each test and removed afterwards.
 * One test saves ages and reads them back; the other starts from files that the store refuses,
 * which must survive unchanged.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { FileHistorySettingsStore } from './file-history-settings.ts'

let folder: string
let path: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'brivalto-settings-'))
  path = join(folder, 'file-history-settings.json')
})
afterEach(() => rm(folder, { recursive: true }))

test('the history is kept until an age is chosen', async () => {
  const settings = new FileHistorySettingsStore(folder)
  expect(await settings.get()).toEqual({ autoClearDays: 0 })
  // Both calls start together and the later one must win, so the file ends with 30 and not 7.
  await Promise.all([settings.set(7), settings.set(30)])
  expect(await readFile(path, 'utf8')).toBe('{"version":1,"autoClearDays":30}\n')
  expect((await stat(path)).mode & 0o777).toBe(0o600)
  await expect(settings.set(14)).rejects.toThrow('Invalid file history age')
  // A second store on the same folder shows that 30 was read from disk, and that the refused 14
  // left no trace.
  expect(await new FileHistorySettingsStore(folder).get()).toEqual({ autoClearDays: 30 })
})

// Broken JSON, another version and an extra key.
test.each(['{', '{"version":2,"autoClearDays":30}', '{"version":1,"autoClearDays":30,"more":1}'])(
  'settings that cannot be read clear nothing and stay: %s',
  async (text) => {
    await writeFile(path, text)
    const settings = new FileHistorySettingsStore(folder)
    const problem =
      'File history settings cannot be read. Fix or remove file-history-settings.json before changing them.'
    expect(await settings.get()).toEqual({ autoClearDays: 0, problem })
    await expect(settings.set(7)).rejects.toThrow(problem)
    expect(await readFile(path, 'utf8')).toBe(text)
  },
)
