/*
 * Runs the Azure id migration against real files in a temporary folder that serves as both agent
 * and data directory. Each table row writes one file and compares its content afterwards, then a
 * second run must leave it untouched; a last test covers a damaged file beside a good one.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { migrateAzureProviderId } from './azure-provider-migration.ts'

const OLD = 'azure-openai-responses'
let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'azure-'))
})
afterEach(() => rm(folder, { recursive: true }))

// The rows cover a byte order mark with a comment, an entry under both ids, a nested key, patterns
// and lists. In the last row defaultSpeechModel keeps the old id.
test.each([
  ['auth.json', `\uFEFF{\n  // mine\n  "${OLD}": {"key": 1}, "x": 2\n}`, { azure: { key: 1 }, x: 2 }],
  ['auth.json', `{"${OLD}": 1, "azure": 2}`, { azure: 2 }],
  ['models.json', `{"providers": {"${OLD}": {"models": []}}}`, { providers: { azure: { models: [] } } }],
  [
    'settings.json',
    JSON.stringify({
      defaultProvider: OLD,
      enabledModels: [`${OLD}/a`, 'openai/b', 1],
      modelThinkingLevels: { [`${OLD}/a`]: 'low', 'azure/a': 'high', [`${OLD}/b`]: 'low' },
    }),
    {
      defaultProvider: 'azure',
      enabledModels: ['azure/a', 'openai/b', 1],
      modelThinkingLevels: { 'azure/a': 'high', 'azure/b': 'low' },
    },
  ],
  [
    'model-visibility.json',
    JSON.stringify({
      hidden: { [OLD]: ['a'] },
      disabled: ['x', OLD, 'azure'],
      defaultImageModel: { provider: OLD, id: 'a' },
      defaultSpeechModel: { provider: OLD, id: 'a' },
    }),
    {
      hidden: { azure: ['a'] },
      disabled: ['x', 'azure'],
      defaultImageModel: { provider: 'azure', id: 'a' },
      defaultSpeechModel: { provider: OLD, id: 'a' },
    },
  ],
])('%s: %s', async (name, before, after) => {
  const path = join(folder, name)
  await writeFile(path, before)
  await migrateAzureProviderId(folder, folder)
  const text = await readFile(path, 'utf8')
  expect(text.startsWith('\uFEFF')).toBe(before.startsWith('\uFEFF'))
  expect(text.includes('// mine')).toBe(before.includes('// mine'))
  // JSON.parse accepts neither the mark nor a comment, so both are taken out first.
  expect(JSON.parse(text.replace('\uFEFF', '').replace('// mine', ''))).toEqual(after)
  // An unchanged modification time shows that the second run wrote nothing.
  const { mtimeMs } = await stat(path)
  await migrateAzureProviderId(folder, folder)
  expect((await stat(path)).mtimeMs).toBe(mtimeMs)
})

test('a damaged file stays as it is and keeps no other from moving', async () => {
  // The text is cut off inside a key but still holds the old id, which is what gets it as far as
  // the parser.
  await writeFile(join(folder, 'settings.json'), `{"${OLD}`)
  await writeFile(join(folder, 'auth.json'), `{"${OLD}": 1}`)
  await expect(migrateAzureProviderId(folder, folder)).rejects.toMatchObject({
    message: 'Could not migrate some Azure provider settings',
    errors: [{ message: 'Could not migrate Azure settings in invalid settings.json' }],
  })
  expect(JSON.parse(await readFile(join(folder, 'auth.json'), 'utf8'))).toEqual({ azure: 1 })
  expect(await readFile(join(folder, 'settings.json'), 'utf8')).toBe(`{"${OLD}`)
})
