import { expect, test } from 'vitest'
import { parseProjectAppearance, projectSymbol } from './project-appearance.ts'
import { projectSettings, projectSettingsFileText } from './project-archive.ts'
import { isProjectDataPath, isProjectMediaPath } from './project-layout.ts'
import type { PluginProjectType, ProjectType } from './project-record.ts'
import { pluginAppliesTo, supportsWebPreview, webPreviewSettingsChanged } from './project-runtime.ts'

function pluginType(preview: PluginProjectType['preview']): PluginProjectType {
  return { id: 'brivalto/godot:godot-game', plugin: 'brivalto/godot', preview }
}

test('a project shows its chosen icon and tone, and picks the others by its id', () => {
  expect(projectSymbol('a')).toEqual({ icon: 'cat', tone: 0 })
  expect(projectSymbol('abc', { icon: 'rocket' })).toEqual({ icon: 'rocket', tone: 3 })
  expect(projectSymbol('abc', { tone: 0 })).toEqual({ icon: 'palette', tone: 0 })
})

test('an appearance is taken whole or not at all', () => {
  expect(JSON.stringify(parseProjectAppearance({ logo: true, icon: 'fire' }))).toBe(
    '{"icon":"fire","logo":true}',
  )
  expect(parseProjectAppearance({})).toEqual({})
  const refused = [
    { tone: 4 },
    { tone: 1.5 },
    { tone: '1' },
    { icon: 'dragon' },
    { cover: 'image' },
    { logo: false },
  ]
  for (const value of [...refused, { icon: 'cat', color: 'red' }, [], null])
    expect(parseProjectAppearance(value)).toBeUndefined()
})

test('a folder carries its settings, and the kind that its project file can not name', () => {
  const settings = projectSettings({ previewPort: 0, name: 'Game', previewArguments: [], type: 'web-game' })
  expect(projectSettingsFileText(settings)).toBe(
    '{\n  "version": 1,\n  "name": "Game",\n  "previewArguments": [],\n  "previewPort": 0,\n  "kind": "web-game"\n}\n',
  )
  expect(projectSettings({ name: 'A', type: 'general' })).toEqual({ name: 'A' })
  expect(projectSettings({ name: 'A', type: 'godot-game', pluginType: pluginType('native') })).toEqual({
    name: 'A',
  })
})

test.each<[{ type: ProjectType; webPreviewEnabled?: boolean; pluginType?: PluginProjectType }, boolean]>([
  [{ type: 'web-game' }, true],
  [{ type: 'asset-canvas' }, false],
  [{ type: 'general' }, false],
  [{ type: 'general', webPreviewEnabled: true }, true],
  [{ type: 'web-game', pluginType: pluginType('native') }, false],
  [{ type: 'godot-game', pluginType: pluginType('web-build') }, true],
])('%j has a web preview: %s', (project, expected) => expect(supportsWebPreview(project)).toBe(expected))

test.each([
  ['auto', { previewCommand: 'x' }, false],
  ['auto', { previewArguments: [] }, true],
  ['static', { startupScript: 'x' }, false],
  ['command', { previewCommand: ' run ' }, false],
  ['command', { previewCommand: 'walk' }, true],
  ['command', { startupDirectory: '.' }, false],
  ['command', { previewIdleMinutes: 5, previewPath: '/a' }, false],
] as const)('in mode "%s" the change %j restarts the preview: %s', (previewMode, change, expected) => {
  const before = { type: 'web-game', previewMode, previewCommand: 'run' } as const
  const after = { ...before, ...change } as Parameters<typeof webPreviewSettingsChanged>[1]
  expect(webPreviewSettingsChanged(before, after)).toBe(expected)
})

test('a plugin suits a type under either of its names', () => {
  expect(pluginAppliesTo(['godot-game'], 'brivalto/godot:godot-game')).toBe(true)
  expect(pluginAppliesTo(['brivalto/godot:godot-game'], 'godot-game')).toBe(true)
  expect(pluginAppliesTo(['web-game'], 'general')).toBe(false)
  expect(pluginAppliesTo(undefined, 'general')).toBe(true)
})

test('the data folder is told from folders that only look like it', () => {
  const paths = ['.brivalto', '.brivalto/x', '.brivalto-old', 'a/.brivalto']
  expect(paths.map(isProjectDataPath)).toEqual([true, true, false, false])
  const media = [
    '.brivalto/media/generated/a.png',
    '.brivalto/local/references/a',
    '.brivalto/local/references',
  ]
  expect(media.map(isProjectMediaPath)).toEqual([true, true, false])
})
