/*
 * Pins the rules that decide what a plugin is called, which version or source of it is used, when
 * its parts show and what its settings may return. Several tables put a value at a limit beside
 * one just past it, so that a bound moved by one fails. The tests keep no changing state; the
 * settings tests share one view and one valid status, which they copy before changing.
 */
import { describe, expect, test } from 'vitest'
import type { PluginManifest } from './manifest/schema.ts'
import { isPluginId } from './plugin-id.ts'
import { parsePluginJson, PLUGIN_JSON_MAX_BYTES } from './plugin-json.ts'
import { panelStateIssue } from './plugin-panel-state.ts'
import { manifestAdds, pluginRoles } from './plugin-roles.ts'
import { isPluginSettingsCommand, pluginSettingsView, readPluginSettingsStatus } from './plugin-settings.ts'
import { npmPackagePluginIds, pluginDownloadOrder, releaseJoins } from './plugin-sources.ts'
import { isNewerPluginVersion, isPluginVersion, satisfiesVersionRange } from './plugin-version.ts'
import { compileWhen, matchesWhen } from './plugin-when.ts'

test('ids and versions', () => {
  const ids = ['a/b', 'my-pub/my-plugin-2', '0/0']
  // The last id has 130 characters, one over the limit. The line break fails because `$` without
  // the `m` flag matches only at the very end.
  const notIds = ['A/b', 'a--b/c', '-a/b', 'a/b/c', 'a_b/c', 'a/', 'a/b\n', `a/${'b'.repeat(128)}`]
  expect([...ids, ...notIds].filter(isPluginId)).toEqual(ids)
  const versions = ['1.0.0', '1.0.0-0a', '1.0.0+001']
  // A numeric prerelease part can't start with 0, so "01" fails, while "0a" passes for its letter
  // and build metadata such as "+001" is free of the rule.
  const notVersions = ['1.0', '01.0.0', '1.0.0-', '1.0.0-01', `1.0.0-${'a'.repeat(251)}`, 1]
  expect([...versions, ...notVersions].filter(isPluginVersion)).toEqual(versions)
})

test('versions are ordered by precedence', () => {
  // Numeric parts compare as numbers: as text, "rc.10" would come before "rc.9", and "010" before
  // "2".
  const rising =
    '1.0.0-alpha 1.0.0-alpha.1 1.0.0-alpha.beta 1.0.0-rc.9 1.0.0-rc.10 1.0.0 2.0.0 010.0.0'.split(' ')
  for (const [index, version] of rising.entries()) {
    // A version must be newer than exactly those before it, and so never newer than itself.
    expect(rising.filter((other) => isNewerPluginVersion(version, other))).toEqual(rising.slice(0, index))
  }
  expect(isNewerPluginVersion('1.0.0+2', '1.0.0+1')).toBe(false)
  expect(isNewerPluginVersion('1.0.0', 'latest') || isNewerPluginVersion('latest', '1.0.0')).toBe(false)
})

// A caret holds the first part that isn't zero, so ^0.2.3 stops before 0.3.0 and ^0.0.3 admits one
// version. The prerelease 2.41.0-beta.1 stays out even where its numbers fit, and the incomplete
// ^2.39 admits nothing.
test.each([
  ['2.39.0', ['2.39.0', '2.39.0+build-7']],
  ['~2.39.0', ['2.39.0', '2.39.0+build-7', '2.39.4']],
  ['^2.39.1', ['2.39.4', '2.40.0']],
  ['>=2.40.0', ['2.40.0', '3.0.0']],
  ['^0.2.3', ['0.2.3', '0.2.9']],
  ['^0.0.3', ['0.0.3']],
  ['^2.39', []],
])('the range %s admits %j', (range, admitted) => {
  const versions =
    '0.0.3 0.0.4 0.2.2 0.2.3 0.2.9 0.3.0 2.39.0 2.39.0+build-7 2.39.4 2.40.0 2.41.0-beta.1 3.0.0'
  expect(versions.split(' ').filter((version) => satisfiesVersionRange(version, range))).toEqual(admitted)
})

test('an npm package may hold two ids', () => {
  // The full name comes first, then the one without its prefix. A name with no scope or with a
  // capital gives no ids.
  expect(['@acme/brivalto-plugin-tiles', 'acme/tiles', '@Acme/tiles'].map(npmPackagePluginIds)).toEqual([
    ['acme/brivalto-plugin-tiles', 'acme/tiles'],
    undefined,
    undefined,
  ])
})

// Letter case doesn't count, but the owner must match as a whole: a longer name that merely starts
// the same is refused. A package without a known origin is continued by nothing.
test.each([
  [{ type: 'github', repository: 'Acme/Kit' }, 'acme/kit', true],
  [{ type: 'github', repository: 'acme/kit' }, 'other/kit', false],
  [{ type: 'npm', package: '@brivalto/kit', registry: 'npmmirror' }, 'KESTRUNE/kit', true],
  [{ type: 'npm', package: '@brivalto/kit', registry: 'npmjs' }, 'Kestrune-fan/kit', false],
  [{ type: 'npm', package: '@brivalto/kit', registry: 'own' }, 'Kestrune/kit', false],
  [{ type: 'npm', package: '@acme/kit', registry: 'npmjs' }, 'Kestrune/kit', false],
  [undefined, 'Kestrune/kit', false],
])('%j is continued by a release of %s: %s', (origin, repository, joins) => {
  expect(releaseJoins(origin, repository)).toBe(joins)
})

test.each([
  ['auto', {}, ['github', 'mirror']],
  ['auto', { language: 'zh-CN' }, ['mirror', 'github']],
  ['auto', { timeZone: 'PRC' }, ['mirror', 'github']],
  ['proxy', {}, ['proxy']],
  ['github', { isOnGitHub: false }, ['mirror']],
] as const)('downloads by %s with %j', (setting, facts, order) => {
  // The row's facts are spread last, so they replace these defaults.
  expect(pluginDownloadOrder(setting, { isOnGitHub: true, timeZone: 'UTC', ...facts })).toEqual(order)
})

describe('when', () => {
  // `project.type` and `panel.focused` are known names left without a value here, which is why
  // they equal each other.
  const context = { values: { platform: 'web', 'selection.count': 2 }, plugins: new Set(['a/b']) }
  // Equality converts nothing, so 2 is not '2'. `&&` binds before `||`: read from left to right,
  // the `true || false && …` row would be false. `||` gives true or false, not its operand. No
  // condition shows the item, and an invalid one hides it.
  test.each([
    [undefined, true],
    [`project.type == 'web-game' && !(preview.status == "error")`, false],
    ['selection.count == 2 && !selection.kind ', true],
    [`selection.count == '2'`, false],
    ['project.type == panel.focused', true],
    [`true || false && platform != 'web'`, true],
    [`(platform) == 'web' && (platform || 0) == true`, true],
    [`'' || 0 || -0.0`, false],
    [`project.plugin('a/b') && !project.plugin('a/c')`, true],
    [`${'('.repeat(20)}1${')'.repeat(20)} && ${'!'.repeat(20)}1`.padEnd(300), true],
    ['nonsense', false],
  ])('%s is %s', (expression, shows) => expect(matchesWhen(expression, context)).toBe(shows))

  // The first row is one character over the length limit, and 21 levels are one too many for
  // parentheses and for `!`. `constructor` must stay unknown although plain objects inherit a
  // property of that name.
  test.each([
    ['1'.padEnd(301), 'longer than 300 characters'],
    ['x #', 'unexpected text at 2'],
    [String.raw`'a\b'`, 'unexpected text at 1'],
    ['project.type ==', 'ends too soon'],
    ['&& 1', 'unexpected &&'],
    ['(1', 'expected )'],
    ['project.plugin(acme)', 'project.plugin takes a plugin id'],
    ['constructor', 'unknown name constructor'],
    [`${'('.repeat(21)}1${')'.repeat(21)}`, 'nested too deeply'],
    [`${'!'.repeat(21)}1`, 'nested too deeply'],
    [`platform == 'web' == true`, 'has extra text at the end'],
  ])('%s: %s', (expression, error) => expect(compileWhen(expression)).toEqual({ ok: false, error }))
})

test('a JSON setting is an object, measured in bytes', () => {
  // Spaces around JSON are allowed, so padding brings the text to exactly the limit.
  expect(parsePluginJson(' {"a":1}'.padEnd(PLUGIN_JSON_MAX_BYTES))).toEqual({ a: 1 })
  // Each é takes two bytes: 131,073 of them make 262,146 bytes, over 262,144, though the character
  // count is only half the limit.
  expect(() => parsePluginJson('é'.repeat(PLUGIN_JSON_MAX_BYTES / 2 + 1))).toThrow(
    'JSON must be at most 256 KiB',
  )
  expect(() => parsePluginJson('{')).toThrow('Enter a valid JSON object')
  expect(() => parsePluginJson('null')).toThrow('Enter a JSON object, not an array or a scalar')
})

test("a panel's state is bounded JSON", () => {
  const cycle: unknown[] = []
  cycle.push(cycle)
  // The quotes count too: 15,998 characters become 16,000. The cycle makes `JSON.stringify` throw,
  // while a symbol makes it return `undefined`; both end in the same sentence.
  expect(['x'.repeat(15_998), 'x'.repeat(15_999), cycle, Symbol()].map(panelStateIssue)).toEqual([
    undefined,
    "a panel's state is at most 16,000 characters of JSON",
    "a panel's state is JSON",
    "a panel's state is JSON",
  ])
})

// An empty list adds nothing, but a path such as "./skills" counts as one. A plugin with no other
// role falls back to tools, and an engine is never listed as a tool as well.
test.each([
  [{}, [], ['tools']],
  [{ settings: {}, inputMaps: [1] }, [], ['tools']],
  [{ providers: [1], settings: {}, tools: [] }, [], ['models']],
  [{ providers: [1, 2], agents: [1] }, [], ['agents', 'models']],
  [{ providers: [1], skills: './skills' }, [], ['models', 'tools']],
  [{ projectTypes: [1], tools: [1] }, [], ['engines']],
  [{ tools: [1] }, ['engine'], ['engines']],
])('%j in %j has the roles %j', (contributes, categories, roles) => {
  expect(pluginRoles({ adds: manifestAdds(contributes), categories })).toEqual(roles)
})

describe('settings', () => {
  const manifestWith = (changesFiles?: boolean, sessions?: boolean) =>
    ({
      entrypoints: { native: './main.js' },
      capabilities: { sessions },
      contributes: {
        commands: [{ id: 'settings-status', title: 'Status', run: { native: 'status', changesFiles } }],
        settings: {
          groups: [
            { rows: [{ widget: 'status' }, { field: 'key' }] },
            { rows: [{ title: 'Sign in', action: { command: 'sign-in' } }] },
          ],
        },
      },
    }) as PluginManifest
  // Upper case shows which texts went through `localize`.
  const view = pluginSettingsView(manifestWith(false), (text) => text.toUpperCase())!

  test('the page needs a status command or the sessions capability', () => {
    expect(view).toEqual({
      fields: ['key'],
      status: true,
      connection: false,
      actions: [{ id: 'sign-in', title: 'SIGN IN' }],
    })
    const settingsCommands = (manifest: PluginManifest) =>
      ['settings-status', 'sign-in', 'other'].filter((id) => isPluginSettingsCommand(manifest, id))
    // `changesFiles` must be false, not just absent, so the last manifest has neither a status nor
    // a connection and its commands stay ordinary.
    expect(
      [manifestWith(false), manifestWith(undefined, true), manifestWith()].map(settingsCommands),
    ).toEqual([['settings-status', 'sign-in'], ['sign-in'], []])
  })

  const link = { title: 'Open', url: 'https://example.test/', expiresAt: 1 }
  const status = {
    message: 'm'.repeat(500),
    link,
    detail: 'd',
    code: { text: 'c', expiresAt: 1 },
    actions: ['sign-in'],
  }

  test('a status keeps only known fields', () => {
    // Ten equal actions just fit the limit and then collapse into one.
    const returned = { ...status, link: { ...link, more: 1 }, actions: Array(10).fill('sign-in'), more: 1 }
    expect(readPluginSettingsStatus(returned, view)).toEqual(status)
  })

  // Only `undefined` leaves out an optional part, so a null link is refused, and `actions` is
  // required. Eleven equal actions fail because the list is counted before duplicates are dropped.
  test.each([
    { message: 'm'.repeat(501) },
    { detail: '' },
    { link: null },
    { link: { ...link, url: 'http://example.test/' } },
    { link: { ...link, url: 'https://me@example.test/' } },
    { code: { text: 'c', expiresAt: 0.5 } },
    { actions: undefined },
    { actions: ['other'] },
    { actions: Array(11).fill('sign-in') },
  ])('status %# is refused', (change) => {
    expect(() => readPluginSettingsStatus({ ...status, ...change }, view)).toThrow(
      'The plugin returned invalid settings status',
    )
  })
})
