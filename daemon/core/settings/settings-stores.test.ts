/*
 * Runs two settings stores against real files in temporary folders, with contents that are
 * missing, outdated or invalid. A store reads its file only when asked to load, so each changed
 * file is given to a new store instance.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { OnboardingStore } from './onboarding-store.ts'
import { QuestionnaireSettingsStore } from './questionnaire-settings.ts'

test('the question delay is kept, and a file that another version wrote is left alone', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'questionnaire-settings.json')
  const store = new QuestionnaireSettingsStore(folder)
  // The elements are evaluated in order: 0 before loading, then `get` loads the initial 180, which
  // `seconds` gives from then on.
  expect([store.seconds, await store.get(), store.seconds]).toEqual([0, { delaySeconds: 180 }, 180])
  expect(await store.set(60)).toEqual({ delaySeconds: 60 })
  expect(await readFile(file, 'utf8')).toBe('{"version":1,"delaySeconds":60}\n')
  await expect(store.set(45)).rejects.toThrow('Invalid question timeout')

  // Version 2 fails the schema, so the 60 in it must not be used.
  await writeFile(file, '{"version":2,"delaySeconds":60}')
  const later = new QuestionnaireSettingsStore(folder)
  const problem =
    'Question settings cannot be read. Fix or remove questionnaire-settings.json before changing them.'
  expect(await later.get()).toEqual({ delaySeconds: 0, problem })
  // Even a valid delay is refused, since writing it would replace the other version's file.
  await expect(later.set(0)).rejects.toThrow(problem)
  expect(await readFile(file, 'utf8')).toBe('{"version":2,"delaySeconds":60}')
})

test('onboarding goes on where it was, also after an older version or a damaged file', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'onboarding.json')
  await writeFile(file, '{"version":1,"status":"pending","step":"media"}')
  const store = new OnboardingStore(folder)
  await store.load()
  expect([store.initialized, store.get()]).toEqual([true, { version: 1, status: 'pending', step: 'connect' }])
  // Loading also writes the converted step back, not just into memory.
  expect(await readFile(file, 'utf8')).toContain('"connect"')

  await writeFile(file, '{"version":1,"status":"lost","step":"welcome"}')
  const damaged = new OnboardingStore(folder)
  await expect(damaged.load()).rejects.toThrow('Invalid onboarding state')
  // The failed load left `initialized` false, so the first call may replace the damaged file. The
  // second waits its turn, finds a state and returns that instead of its own.
  const [first, second] = await Promise.all([
    damaged.initialize('completed', 'connect'),
    damaged.initialize('pending', 'welcome'),
  ])
  expect([first.status, second.status]).toEqual(['completed', 'completed'])
})
