/*
 * Runs both browser stores against real files in temporary folders. Saved values are read back
 * through a second store, because a store keeps its content in memory and wouldn't show what
 * reached the disk.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { BrowserSettingsStore, DEFAULT_BROWSER_SETTINGS, ProjectBrowserStore } from './index.ts'

const url = 'https://example.com/'
const tab = { id: 'a', url, title: 'A' }

test('settings are stored trimmed, each hidden key once', async () => {
  const folder = await temporaryFolder()
  const key = `acme/art ${url}`
  const given = {
    searchEngine: 'baidu',
    shortcuts: [{ title: ' A ', url, more: 1 }],
    hiddenPluginShortcuts: [key, key],
  }
  await new BrowserSettingsStore(folder).set(given)
  // The extra field `more` is gone, since the parser builds new objects from the fields it knows.
  expect(await new BrowserSettingsStore(folder).get()).toEqual({
    searchEngine: 'baidu',
    shortcuts: [{ title: 'A', url }],
    hiddenPluginShortcuts: [key],
  })
})

test.each([
  { shortcuts: [{ title: ' ', url }] },
  { shortcuts: [{ title: 'A', url: 'https://me@example.com' }] },
  { shortcuts: Array(25).fill({ title: 'A', url }) },
  { searchEngine: 'other' },
  { hiddenPluginShortcuts: [`Acme ${url}`] },
  { hiddenPluginShortcuts: ['acme/art file:///a'] },
])('bad settings are refused (%#)', async (change) => {
  const settings = new BrowserSettingsStore(await temporaryFolder())
  // The rest comes from the valid defaults, so the changed field alone must cause the refusal.
  await expect(settings.set({ ...DEFAULT_BROWSER_SETTINGS, ...change })).rejects.toMatchObject({
    statusCode: 400,
  })
})

test('a file of a newer version is reported and never written over', async () => {
  const folder = await temporaryFolder()
  const path = join(folder, 'browser-settings.json')
  await writeFile(path, '{"version":2}')
  const settings = new BrowserSettingsStore(folder)
  expect(await settings.get()).toEqual({
    ...DEFAULT_BROWSER_SETTINGS,
    problem: `${path} isn't a file this version of Brivalto can read.`,
  })
  // These settings pass the parser, so the 409 comes from the unreadable file and not from the
  // input.
  await expect(settings.set(DEFAULT_BROWSER_SETTINGS)).rejects.toMatchObject({ statusCode: 409 })
  expect(await readFile(path, 'utf8')).toBe('{"version":2}')
})

test('visits are counted, the oldest fall off, and saving tabs keeps them', async () => {
  const folder = await temporaryFolder()
  const store = new ProjectBrowserStore()
  // Without a file both changes hand back undefined, which skips the write, so the folder stays
  // empty.
  await Promise.all([store.forget(folder, url), store.clearVisits(folder)])
  expect(await readdir(folder)).toEqual([])

  // A full list, so the new address has to push out the last of the 200.
  const old = Array.from({ length: 200 }, (_, index) => ({ url: url + index, title: '', count: 1, last: '' }))
  await writeFile(join(folder, 'browser.json'), JSON.stringify({ version: 1, tabs: [], visits: old }))
  // The first store still holds the empty content it read, so it takes a new one to see the file
  // just written.
  const again = new ProjectBrowserStore()
  // Started together, the three updates run in call order on the same record. The second visit has
  // no title and must not wipe the first one's. The active id `gone` matches no tab and is
  // dropped.
  await Promise.all([
    again.visit(folder, url, 'First'),
    again.visit(folder, url, ''),
    again.setTabs(folder, { tabs: [tab, { id: 'b', url: '' }], active: 'gone' }),
  ])
  expect(await new ProjectBrowserStore().get(folder)).toEqual({
    tabs: [tab, { id: 'b', url: '', title: '' }],
    visits: [{ url, title: 'First', count: 2, last: expect.any(String) }, ...old.slice(0, 199)],
  })
})

// Two tabs with one id, an id with a slash, a file address, and no list at all.
test.each([[[tab, tab]], [[{ ...tab, id: 'a/b' }]], [[{ ...tab, url: 'file:///a' }]], [undefined]])(
  'bad tabs are refused (%#)',
  async (tabs) => {
    await expect(new ProjectBrowserStore().setTabs(await temporaryFolder(), { tabs })).rejects.toThrow(
      'Tabs need an id and a web address or none, at most 20 of them.',
    )
  },
)
