/*
 * Checks the plugin template from outside, through pluginTemplate and pluginTemplateIssue: which
 * files a package holds with no parts and with all of them, how texts are escaped, and which names
 * are refused. The tests share OPTIONS and spread it into a new object when they need a variation,
 * so none of them changes it for the next.
 */
import { expect, test } from 'vitest'
import { pluginTemplate, pluginTemplateIssue } from './index.ts'
import { PLUGIN_TEMPLATE_PARTS } from './parts.ts'

/**
 * The quotes, ampersand and angle brackets are there on purpose: the panel's HTML has to escape
 * them, while the readme's heading must show them unchanged.
 */
const OPTIONS = {
  publisher: 'acme',
  name: 'levels',
  displayName: 'Levels & "more"',
  description: 'Makes <levels>.',
}

const readJson = (text = '') => JSON.parse(text)

test('a package without parts is a manifest, its icon and texts, and what a release needs', () => {
  const files = pluginTemplate(OPTIONS)
  // Comparing the key list with toEqual pins the order of the files as well as their names.
  expect(Object.keys(files)).toEqual([
    '.brivalto-plugin/plugin.json',
    'assets/icon.svg',
    'locales/en.json',
    'locales/zh-CN.json',
    'package.json',
    'README.md',
    '.github/workflows/release.yml',
    '.gitignore',
  ])
  expect(readJson(files['.brivalto-plugin/plugin.json'])).toMatchObject({
    id: 'acme/levels',
    contributes: {},
  })
  expect(readJson(files['package.json'])).toMatchObject({
    name: '@acme/levels',
    version: '0.1.0',
    files: ['.brivalto-plugin', 'assets', 'locales'],
  })
})

test('all parts together', () => {
  // The reversed list shows that the order in which parts are chosen doesn't reach the output.
  // toReversed copies, so the shared constant keeps its order.
  const files = pluginTemplate({ ...OPTIONS, parts: PLUGIN_TEMPLATE_PARTS.toReversed() })
  expect(readJson(files['package.json']).files).toEqual(
    '.brivalto-plugin assets locales mcp native panel skills template tools'.split(' '),
  )
  expect(readJson(files['.brivalto-plugin/plugin.json'])).toMatchObject({
    ui: { major: 1 },
    entrypoints: { native: './native/index.mjs' },
    capabilities: { native: true, processes: ['node'] },
    contributes: { commands: [{ id: 'open' }, { id: 'hello' }] },
  })
  expect(files['panel/index.html']).toContain(
    '<brv-page heading="Levels &amp; &quot;more&quot;" description="Makes &lt;levels&gt;.">',
  )
  expect(files['panel/index.html']).toContain('command="hello"')
  // With the panel as the only part the page must not offer the hello command, since that button
  // depends on another part being present.
  expect(pluginTemplate({ ...OPTIONS, parts: ['panel'] })['panel/index.html']).not.toContain(
    'command="hello"',
  )
  expect(files['README.md']).toContain('# Levels & "more"\n')
})

test.each([
  ['acme-2', '2048', undefined],
  ['personal', 'levels', 'The publisher personal is kept for Brivalto; use your GitHub name, lowercased'],
  ['Acme', 'levels', expect.stringMatching(/^Acme isn't a publisher/)],
  ['acme', 'a--b', "a--b isn't a plugin name: use lowercase letters, digits and hyphens"],
])('%s/%s can be published: %s', (publisher, name, issue) => {
  expect(pluginTemplateIssue({ publisher, name })).toEqual(issue)
})

test('a display name that the application would refuse is refused', () => {
  expect(() => pluginTemplate({ ...OPTIONS, displayName: ' Levels' })).toThrow('displayName must be')
})
