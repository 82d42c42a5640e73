/*
 * Writes plugins into temporary folders, runs the folder check on them and compares the findings
 * as lines of text. The helper starts from the plugin template, which passes without findings, so
 * a case states just what it changes and whatever is reported comes from that change. Lists are
 * compared whole, which fixes the order of the findings as well as their wording. The last test
 * feeds the text readers long runs of unfinished syntax to hold their running time down.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { pluginTemplate } from '#shared/plugins/template/index.ts'
import { PLUGIN_TEMPLATE_PARTS } from '#shared/plugins/template/parts.ts'
import { writePlugin, type TestPlugin } from '../../../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { checkFolder, type PluginCheckFinding } from './index.ts'
import { markupOf, scriptsIn, tagsIn, withoutComments } from './page-text.ts'

/**
 * The contract is the real one from the interface package, so the component, attribute, token and
 * part names in the cases depend on what it declares.
 */
const CONTRACT = new URL('../../../../packages/plugin-ui/ui/1/custom-elements.json', import.meta.url)
const KIT = { publisher: 'acme', name: 'kit', displayName: 'Kit', description: 'A kit.' }

async function check({ manifest = {}, files = {} }: TestPlugin, packing = false) {
  const template = pluginTemplate({ ...KIT, parts: ['panel'] })
  // The merge is shallow: a case that gives contributes replaces all of the template's
  // contributions, and an undefined value overrides the template's.
  const written = { ...JSON.parse(template['.brivalto-plugin/plugin.json']!), ...manifest }
  // Later spreads win, so a manifest among a case's own files replaces the merged one.
  const folder = await writePlugin(await temporaryFolder(), {
    files: { ...template, '.brivalto-plugin/plugin.json': written, ...files },
  })
  // The requested major is ignored and the same contract is returned for any of them.
  const components = async () => JSON.parse(await readFile(CONTRACT, 'utf8'))
  return (await checkFolder(folder, { packing, components })).map(line)
}

function line({ level, file, message }: PluginCheckFinding) {
  // Findings without a file, such as those on the display name, lose that part instead of printing
  // an empty one.
  return [level, file, message].filter(Boolean).join(': ')
}

test('the template passes with every part', async () => {
  // The files include the full template's own manifest, which replaces the one written for a
  // single panel.
  expect(await check({ files: pluginTemplate({ ...KIT, parts: PLUGIN_TEMPLATE_PARTS }) })).toEqual([])
})

// An empty contributes leaves no panels, which keeps page findings out of the first two cases. In
// the page case the commented-out script for components 7 must not count as loaded. In the scripts
// case brv-submit is quoted like a tag but is an event, so just brv-row is reported. There the
// page has no script element, so it lacks a loader although assets/more.js imports one.
test.each<[string, TestPlugin, string[]]>([
  [
    'the manifest',
    { manifest: { icon: undefined, color: 'red', displayName: 'Kit ', contributes: {} } },
    [
      "warning: .brivalto-plugin/plugin.json: /color isn't known to this version of Brivalto, so it's ignored",
      'warning: /displayName displayName must be a single line of 1 to 80 characters without surrounding whitespace',
      'warning: .brivalto-plugin/plugin.json: There is no icon, so the Plugins page shows the plugin\'s first letter: set "icon" to a square PNG, WebP or SVG in the package',
    ],
  ],
  [
    'a file that npm leaves out',
    {
      manifest: { contributes: {} },
      files: { '.npmignore': 'icon.svg', 'package.json': { name: '@acme/kit', version: '0.1.0' } },
    },
    [
      'error: /icon ./assets/icon.svg is not in the package, as npm leaves it out of what it publishes: check files in package.json, .npmignore and .gitignore',
    ],
  ],
  [
    'the npm package',
    { files: { 'package.json': { name: '@acme/brivalto-plugin-bar' } } },
    [
      'error: package.json: @acme/brivalto-plugin-bar can only hold the plugin acme/bar, not acme/kit; name it @acme/kit',
      "error: package.json: The package's version undefined isn't the plugin's 0.1.0",
    ],
  ],
  ['a private npm package', { files: { 'package.json': { private: true } } }, []],
  [
    'a page',
    {
      manifest: { ui: undefined },
      files: {
        'panel/index.html': `<!-- <script src="/_brivalto/ui/7/index.js"></script> --><script type="importmap">{}</script>
          <script type="application/json">{}</script><script src="https://a.test/a.js"></script>
          <script src="../_brivalto/ui/1/index.js"></script>
          <body onload="go()"><brv-button colour="red" aria-label="A" onclick="go()">A</brv-button><brv-buton></brv-buton>
          <style>a:hover { color: #fff; --own: #123456; border-color: var(--own); background: url("#a") var(--color-none) }
          brv-list::part(row cell) { color: red }</style>`,
      },
    },
    [
      'warning: .brivalto-plugin/plugin.json: Say which components the pages use with "ui": { "major": 1 }, so an app without them can tell the person to update',
      "error: panel/index.html: The page's policy allows no inline scripts; put the script in a file next to it",
      "error: panel/index.html: The page's policy allows no remote scripts: https://a.test/a.js",
      'error: panel/index.html: ../_brivalto/ui/1/index.js is a module, so it loads only with type="module"',
      "error: panel/index.html: The page's policy allows no inline event handlers: onload",
      "error: panel/index.html: The page's policy allows no inline event handlers: onclick",
      'warning: panel/index.html: <brv-button> has no attribute colour',
      'error: panel/index.html: There is no component <brv-buton>',
      "warning: panel/index.html: color: #fff is a fixed colour, so it won't follow the app's themes; use a colour token",
      "warning: panel/index.html: --color-none isn't one of the app's tokens",
      'warning: panel/index.html: No component has a part named cell',
    ],
  ],
  [
    'scripts',
    {
      files: {
        'panel/index.html': '<brv-page></brv-page>',
        'panel/main.js': `import 'https://a.test/a.js'
          // import '/_brivalto/ui/1/index.js'
          list.addEventListener('brv-submit', () => list.append(document.createElement('brv-row')))
          page.innerHTML = \`<brv-badge tone="\${a ? "b" : 'c'}" big>It's</brv-badge>\``,
        'assets/more.js': "import('/_brivalto/ui/2/index.js')",
      },
    },
    [
      "error: assets/more.js: Page components 2 aren't served by this version of Brivalto",
      'warning: assets/more.js: The page loads components 2, but ui.major says 1',
      "error: panel/main.js: The page's policy allows no remote scripts: https://a.test/a.js",
      'warning: panel/main.js: <brv-badge> has no attribute big',
      'warning: panel/main.js: There is no component <brv-row>',
      'error: panel/index.html: The page uses page components but no script loads /_brivalto/ui/<major>/index.js',
    ],
  ],
])('finds what is wrong with %s', async (_, plugin, findings) =>
  expect(await check(plugin)).toEqual(findings),
)

test('a display name stops a release, and so does a folder without a package', async () => {
  // The same name gives a warning in the table above; packing raises it to an error.
  expect(await check({ manifest: { displayName: 'Kit ' } }, true)).toEqual([
    expect.stringMatching(/^error: \/displayName/),
  ])
  // The line has no separate file part, unlike npm findings, which would print as error:
  // package.json: and then the message. The check ends there, so nothing else is listed.
  expect(await check({ files: { 'package.json': '[]' } })).toEqual(["error: package.json isn't an object"])
})

// Each part opens something that it never closes, so a reader that searches to the end for the
// closing sign at each opening would do so hundreds of thousands of times.
test.each(['<brv-a "', '<brv-a x="${', '<script>', '<style', '<!--', '/*', '"${', '<a x=" '])(
  'two megabytes of %s are read once',
  (part) => {
    // repeat drops the fraction: the part of 12 characters is repeated 166,666 times, just under
    // two million characters.
    const text = part.repeat(2_000_000 / part.length)
    // Read under both names, since the file's extension decides what counts as a comment.
    withoutComments('a.js', text)
    withoutComments('a.html', text)
    expect([tagsIn(text), scriptsIn(text), markupOf(text)]).toHaveLength(3) // quadratic reading runs out of time
  },
)
