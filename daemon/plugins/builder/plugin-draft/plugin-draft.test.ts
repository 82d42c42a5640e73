import { mkdir, rename, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import {
  pluginManifest,
  skillText,
  writePlugin,
  type TestPlugin,
} from '../../../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import { draftRunKey } from './draft-summary.ts'
import {
  draftUpdate,
  inspectPluginDraft,
  inspectPluginFiles,
  pluginDraftPath,
  readPluginDraftFile,
} from './index.ts'

const PERSONAL = { id: 'personal/kit' }
const tree = async (folder: string, depth: number) =>
  mkdir(join(folder, ...Array.from({ length: depth }, () => 'a')), { recursive: true })

async function draftOf({ manifest, ...plugin }: TestPlugin = {}) {
  return writePlugin(await temporaryFolder(), { ...plugin, manifest: { ...PERSONAL, ...manifest } })
}

test('a valid draft is summarized for the person', async () => {
  const folder = await draftOf({
    manifest: {
      displayName: '%name%',
      examples: ['Roll'],
      configuration: { key: { type: 'secret', title: 'Key' } },
      capabilities: { secrets: true, network: ['dice.test'] },
      contributes: {
        skills: './skills/',
        tools: [{ name: 'roll', description: 'Rolls.', input: './input.json' }],
        commands: [
          { id: 'go', title: 'Go', run: { native: 'go' } },
          { id: 'ask', title: 'Ask', run: { prompt: 'Ask' } },
          { id: 'again', title: 'Again', run: { tool: 'roll' } },
        ],
        hooks: ['turn.completed'],
      },
    },
    native: 'export function activate() {}',
    files: {
      'locales/en.json': { name: 'Dice' },
      'input.json': { type: 'object' },
      'skills/dice/SKILL.md': skillText('dice'),
    },
  })
  const { plugin, errors, files, revision } = await inspectPluginDraft(folder, 'before')
  expect(errors).toEqual([])
  expect(revision).toMatch(/^[0-9a-f]{64}$/)
  expect(files.map(({ path }) => path)).toEqual([
    '.brivalto-plugin/plugin.json',
    'input.json',
    'locales/en.json',
    'main.js',
    'skills/dice/SKILL.md',
  ])
  expect(plugin).toMatchObject({
    ...PERSONAL,
    displayName: 'Dice',
    appWide: false,
    asks: ['native', 'network:dice.test', 'secrets'],
    settings: true,
    skills: [{ id: 'skills/dice/SKILL.md', name: 'dice', description: 'About dice.' }],
    native: {
      tools: [{ name: 'roll', description: 'Rolls.', input: { type: 'object' } }],
      commands: [
        { id: 'go', title: 'Go' },
        { id: 'again', title: 'Again' },
      ],
      hooks: ['turn.completed'],
    },
  })
})

test.each<{
  what: string
  make: (folder: string) => Promise<unknown>
  error: string | RegExp
  hasFiles?: true
}>([
  {
    what: 'an unknown field, which an installed package may have',
    make: (folder) => writePlugin(folder, { manifest: { ...PERSONAL, colour: 'red' } }),
    error: /^\/colour /,
    hasFiles: true,
  },
  {
    what: "another publisher's id",
    make: (folder) => writePlugin(folder),
    error: "The plugin's id must be personal/<name>, not acme/kit",
    hasFiles: true,
  },
  {
    what: 'a name with a blank at its end',
    make: (folder) =>
      writePlugin(folder, {
        manifest: { ...PERSONAL, displayName: '%name%' },
        files: { 'locales/en.json': { name: 'Kit ' } },
      }),
    error: /^\.\/locales\/en\.json: name displayName must be a single line/,
    hasFiles: true,
  },
  {
    what: 'a manifest that is half written',
    make: (folder) => writeFile(join(folder, '.brivalto-plugin/plugin.json'), '{"id":'),
    error: '.brivalto-plugin/plugin.json is missing or not JSON',
    hasFiles: true,
  },
  {
    what: 'an icon that is no picture',
    make: (folder) =>
      writePlugin(folder, { manifest: { ...PERSONAL, icon: './icon.png' }, files: { 'icon.png': 'x' } }),
    error: 'Choose a PNG, WebP, or static SVG plugin icon',
    hasFiles: true,
  },
  {
    what: 'folders 21 deep',
    make: (folder) => tree(folder, 21),
    error: 'folders nest too deeply',
    hasFiles: true,
  },
  {
    what: 'folders 65 deep',
    make: (folder) => tree(folder, 65),
    error: 'Plugin directory is nested too deeply',
  },
  {
    what: 'a link',
    make: (folder) => symlink('..', join(folder, 'up')),
    error: 'Plugin directories must not contain symbolic links',
  },
  {
    what: 'more than 50 MB',
    make: async (folder) => {
      await writeFile(join(folder, 'large'), '')
      await truncate(join(folder, 'large'), 50 * 1024 * 1024)
    },
    error: 'Plugin is larger than 50 MB',
  },
])('a draft with $what is refused', async ({ make, error, hasFiles = false }) => {
  const folder = await draftOf()
  await make(folder)
  const draft = await inspectPluginDraft(folder)
  expect(draft.errors).toEqual([typeof error === 'string' ? error : expect.stringMatching(error)])
  expect([draft.plugin, draft.revision !== undefined]).toEqual([undefined, hasFiles])
})

test('the revision follows names and content, and nothing else', async () => {
  const folder = await draftOf({ files: { 'ä/b.txt': 'x', 'a.txt': 'x' } })
  const revision = async () => (await inspectPluginFiles(folder)).revision
  const first = await revision()
  await mkdir(join(folder, 'empty'))
  expect(await revision()).toBe(first)
  await rename(join(folder, 'a.txt'), join(folder, 'b.txt'))
  expect(await revision()).not.toBe(first)
  await expect(inspectPluginFiles(join(folder, 'gone'))).rejects.toThrow(/^Could not open plugin directory: /)
})

test('an update lists what the person has to look at', async () => {
  const make = (capabilities: PluginManifest['capabilities'], files: Record<string, string>) =>
    draftOf({ manifest: { capabilities }, files })
  const [before, after] = await Promise.all([
    make(
      { network: ['a.test', 'b.test'], 'project.files': 'write' },
      { old: 'x', same: 'x', text: 'before' },
    ),
    make({ network: ['b.test', 'c.test'], 'project.files': 'read' }, { new: 'x', same: 'x', text: 'after' }),
  ])
  const installed = await indexPluginPackage(before)
  const { plugin, hashes } = await inspectPluginDraft(after)
  if (!installed.ok || !plugin || !hashes) throw new Error('Both packages are valid')
  const old = (await inspectPluginFiles(before)).hashes
  expect(draftUpdate(plugin, installed.entry, { draft: hashes, installed: old })).toEqual({
    version: { from: '1.0.0', to: '1.0.0' },
    asks: { added: ['network:c.test'], removed: ['network:a.test', 'project.files:write'] },
    files: { added: ['new'], removed: ['old'], changed: ['.brivalto-plugin/plugin.json', 'text'] },
  })
})

test('the run key stands for what a plugin asks for, in any order', () => {
  const key = (capabilities: object) => draftRunKey(pluginManifest({ capabilities }) as never)
  expect(key({})).toBe('4f53cda18c2baa0c0354bb5f9a3ecbe5')
  expect(key({ native: true, network: ['a', 'b'] })).toBe(key({ network: ['b', 'a'], native: true }))
  expect(key({ native: true })).not.toBe(key({ native: true, network: ['a'] }))
})

test('a path of a draft never leaves its folder, and only text is shown', async () => {
  const folder = await draftOf({
    files: { zero: 'a\0b', largest: 'x'.repeat(512 * 1024), larger: 'x'.repeat(512 * 1024 + 1) },
  })
  await symlink('/', join(folder, 'out'))
  await expect(pluginDraftPath(folder, '..')).rejects.toThrow(
    "Plugin draft must be inside this builder's workspace",
  )
  await expect(pluginDraftPath(folder, 'gone')).rejects.toMatchObject({ code: 'ENOENT' })
  const read = async (path: string) =>
    readPluginDraftFile(folder, path).then(
      ({ content }) => content.length,
      (error: Error) => error.message,
    )
  expect(
    await Promise.all(
      ['largest', 'larger', 'zero', '.brivalto-plugin', '', '/etc/hosts', 'out/etc/hosts'].map(read),
    ),
  ).toEqual([
    512 * 1024,
    'Preview supports files up to 512 KB',
    'This file cannot be previewed as text',
    'Preview supports files up to 512 KB',
    'Choose a file in the plugin draft',
    'Choose a file in the plugin draft',
    "Plugin draft must be inside this builder's workspace",
  ])
})
