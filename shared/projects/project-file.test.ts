import { expect, test } from 'vitest'
import { projectTypePlugin, validateProjectFile } from './project-file.ts'

const godot = 'brivalto/godot:godot-game'

test.each([
  { type: 'general' },
  { type: 'general', later: { a: 1 }, skills: { 'level-design': false } },
  { type: godot, plugins: { 'brivalto/godot': true } },
])('%j is valid and stays as it is', (file) => expect(validateProjectFile(file)).toEqual({ ok: true, file }))

test('versions of plugins other than the type’s own are read as switches', () => {
  const plugins = { 'brivalto/godot': '1.2.0', 'acme/tiles': '2.0.0-beta.1', 'acme/off': false }
  const result = validateProjectFile({ type: godot, plugins })
  expect(result).toEqual({ ok: true, file: { type: godot, plugins: { ...plugins, 'acme/tiles': true } } })
})

test.each([
  [[], '/ must be object'],
  [{ type: 'web-game' }, '/type must match pattern'],
  [{ type: godot }, '/plugins must enable brivalto/godot, which provides the type'],
  [{ type: godot, plugins: { 'brivalto/godot': false } }, '/plugins must enable brivalto/godot'],
  [{ type: 'general', plugins: { 'a/b': 'latest' } }, '/plugins/a/b must be an exact version, true or false'],
  [{ type: 'general', plugins: { 'a/b': '1.2' } }, '/plugins/a/b must not have fewer'],
  [{ type: 'general', plugins: { 'A/b': true } }, '/plugins must not have additional properties'],
  [{ type: 'general', skills: { 'a b': true } }, '/skills must not have additional properties'],
  [{ type: 'general', skills: { a: 'no' } }, '/skills/a must be boolean'],
])('%j is refused: %s', (file, issue) => {
  expect(validateProjectFile(file)).toEqual({ ok: false, issues: [expect.stringContaining(issue)] })
})

test('a type names its plugin', () => {
  expect(['general', godot, 'a/b:c:d'].map(projectTypePlugin)).toEqual([undefined, 'brivalto/godot', 'a/b:c'])
})
