/*
 * Pins down what the manifest validator answers for good, newer and faulty manifests. Manifests
 * are built by laying fields over one minimal valid manifest, so that an issue can be traced to
 * the fields a case adds. The cases follow the validator's own order: unknown fields are dropped
 * with a note, the schema checks what is left, and the rules that compare fields with each other
 * run only when the schema found nothing. The schema table therefore holds values of the wrong
 * shape, and the rule table holds well-shaped values that contradict each other.
 */
import { expect, test } from 'vitest'
import { IGNORED } from './known-fields.ts'
import { validatePluginManifest } from './validate.ts'

/**
 * Has to stay valid by itself, since the tables below blame each issue on the fields laid over it.
 * It has no icon and no capabilities, so a case that needs either must bring it.
 */
const BASE = {
  id: 'acme/kit',
  version: '1.0.0',
  engines: { 'brivalto-api': '^2.0.0' },
  displayName: 'Kit',
  description: 'A kit.',
}
/**
 * The two belong together: an entrypoint without the capability is an issue, and so is the
 * capability without an entrypoint. The "native code" case below takes only the first half for
 * that reason.
 */
const NATIVE = { entrypoints: { native: './main.js' }, capabilities: { native: true } }

/**
 * The given fields come last and win over the defaults. Two items left at the default id collide
 * in one list, which the duplicate cases use, and a reference to "a" finds an item that kept its
 * default id.
 */
const item = (fields: object = {}) => ({ id: 'a', title: 'A', ...fields })
/**
 * Fields that sit beside the contributions, such as `icon` or `configuration`, go in the second
 * argument. `contributes` is spread last, so one inside `fields` would be overwritten.
 */
const adding = (contributes: object, fields?: object) => ({ ...fields, contributes })
/**
 * Its id is "a", the default of `item`, so `ready: { panel: 'a' }` finds it in the full manifest,
 * while the project types case leaves it out and gets "no panel named a".
 */
const panel = item({ area: 'left', entry: './a.html' })
/**
 * Names no panel to answer it, so it is accepted only beside a native entrypoint.
 */
const tool = { name: 'a', description: 'A', input: './a.json' }
const field = (type: string, fields?: object) => ({ type, title: 'T', ...fields })
/**
 * Shares the id "m" with `model3d`, and the media case gives its background removal that id too,
 * to provoke the message about differing from generation model IDs.
 */
const imageModel = { id: 'm', resolutions: ['1K'], aspectRatios: ['1:1'] }
/**
 * The lowest, highest and default count are all 48, a range of a single value. The media case
 * spreads this model into `processing` as well, which repeats the id "m" and so breaks the rule on
 * distinct IDs.
 */
const model3d = { id: 'm', operations: ['text'], polycount: { min: 48, max: 48, default: 48 } }

/**
 * Gives an empty list for a valid manifest. The `ignored` notes are dropped here, so a misspelt
 * field in a case doesn't show as an issue: the validator leaves it out, and the case just lacks
 * the issue it expected.
 */
function issuesOf(fields: object) {
  // The spread is shallow: a case that sets `engines` or `capabilities` replaces the whole object
  // and doesn't merge into it.
  const result = validatePluginManifest({ ...BASE, ...fields })
  return result.ok ? [] : result.issues
}

test('a manifest that uses every kind of contribution comes back as it is', () => {
  // Many values sit close to a limit. The 80 emoji are 160 UTF-16 units but 80 code points, and
  // the length check counts code points once the units exceed the maximum. "./..icon.svg" starts
  // with two dots without being a parent folder. `capabilities` replaces the one from `NATIVE`, so
  // it has to repeat `native: true`. The field `host` has no default, so there is no host to look
  // up in `capabilities.network`; the MCP case below gives it one and gets an issue. `setup` may
  // hold "${config.none}" although no such field exists.
  const manifest = {
    ...BASE,
    ...NATIVE,
    icon: './..icon.svg',
    displayName: '😀'.repeat(80),
    activation: { files: ['*.godot', '.config/my game.json'] },
    appliesTo: ['web-game', 'a/b:c'],
    capabilities: {
      native: true,
      secrets: true,
      'project.files': 'read',
      network: ['a.test'],
      processes: ['node'],
    },
    ui: { major: 1, accent: { dark: '#aabbcc' }, projectModules: ['./fx/'] },
    configuration: { key: field('secret'), host: field('text'), more: field('json', { default: '{}' }) },
    contributes: {
      projectTypes: [
        item({
          preview: 'native',
          gameUse: { operations: ['act'], input: ['touch'] },
          ready: { command: 'a', panel: 'a' },
        }),
      ],
      skills: './skills',
      instructions: ' x',
      tools: [tool],
      commands: [item({ run: { native: 'check' }, slots: [{ slot: 'panel.toolbar', when: 'platform' }] })],
      settings: {
        groups: [
          { rows: [{ field: 'key' }, { title: 'Go', action: { command: 'a' } }, { widget: 'quota' }] },
        ],
      },
      themes: [item({ dark: { '--gray-0': ' oklch(50% 0.1 20 / 1) ' } })],
      providers: [
        item({
          apiKey: 'key',
          media: {
            adapter: './a.js',
            auth: { query: 'key' },
            image: {
              models: [imageModel],
              recoverable: true,
              configuration: ['more'],
              backgroundRemoval: { id: 'b', data: { any: [] } },
            },
          },
        }),
      ],
      agents: [item({ command: 'node', sealed: { env: { A: '' } } })],
      panels: [panel],
      mcpServers: [
        item({ tools: ['a'], command: 'node', env: { A: '${HOME}${config.key}' }, setup: '${config.none}' }),
        item({
          id: 'b',
          tools: ['a'],
          url: 'https://${config.host}/',
          headers: { 'X-Key': '${config.key}' },
        }),
      ],
      previewDevices: [item({ width: 240, height: 4096 })],
      previewFilters: [item({ source: 'S', colorSpace: 'sRGB', matrix: Array(3).fill([1, 0, -4]) })],
      inputMaps: [item({ sticks: { left: { up: 'KeyW' } } })],
      hooks: ['tool.afterCall'],
      canvasNodes: [item({ inputs: [], output: 'text', run: { native: 'run' } })],
      assetSources: [item({ media: ['image'], search: 's', fetch: 'f', cacheSeconds: 0 })],
      browserShortcuts: [item({ url: 'https://a.test' })],
    },
  }
  // Strict equality also proves that there is no `ignored` key, because the validator adds it only
  // when there are notes. A new note for any value above would fail here.
  expect(validatePluginManifest(manifest)).toStrictEqual({ ok: true, manifest })
})

// Covers unknown fields at the top level and deeper, unknown entries of a list, and unknown
// colours of a theme. None of them makes the manifest invalid.
test('what a newer version may define is left out with a note', () => {
  // The odd keys go through `JSON.parse` because `__proto__` in an object literal would set the
  // prototype, whereas parsing makes it an ordinary own key, and the spread keeps it one.
  const written = {
    ...BASE,
    ...JSON.parse('{"a/~":1,"__proto__":{"beta":true},"constructor":1}'),
    categories: ['art', 'physics'],
    contributes: {
      hooks: ['later'],
      commands: [item({ run: { prompt: 'P', later: 1 } })],
      themes: [
        item({ dark: { '--later': 'x' } }),
        item({ id: 'b', light: { '--gray-1': '#fff', '--later': 'x' } }),
      ],
      settings: { groups: [{ rows: [{ widget: 'status' }] }] },
    },
  }
  // Taken before the call, to show at the end that the validator works on a copy and leaves its
  // input alone.
  const before = JSON.stringify(written)
  // Paths are JSON Pointers into the manifest as written: "a/~" becomes "a~1~0", and theme "b"
  // keeps index 1 in its note although it ends up first. A list or theme with nothing known left
  // goes entirely, as `hooks` and the first theme do. The "status" row gets a note but stays in
  // `settings`. The order of the notes is fixed: first those on fields, then on settings rows,
  // then on colours.
  expect(validatePluginManifest(written)).toStrictEqual({
    ok: true,
    manifest: {
      ...BASE,
      categories: ['art'],
      contributes: {
        commands: [item({ run: { prompt: 'P' } })],
        themes: [item({ id: 'b', light: { '--gray-1': '#fff' } })],
        settings: written.contributes.settings,
      },
    },
    ignored: [
      ...['/a~1~0', '/__proto__', '/constructor'].map((path) => ({ path, message: IGNORED })),
      { path: '/categories/1', message: `"physics" ${IGNORED}` },
      { path: '/contributes/hooks/0', message: `"later" ${IGNORED}` },
      { path: '/contributes/commands/0/run/later', message: IGNORED },
      { path: '/contributes/settings/groups/0/rows/0', message: expect.stringContaining('settings-status') },
      { path: '/contributes/themes/0/dark/--later', message: `--later ${IGNORED}` },
      { path: '/contributes/themes/1/light/--later', message: `--later ${IGNORED}` },
      {
        path: '/contributes/themes/0',
        message: "sets no colour this version of Brivalto knows, so it's ignored",
      },
    ],
  })
  expect(JSON.stringify(written)).toBe(before)
})

/**
 * Nested 100,000 levels deep, enough to exhaust the call stack of a plain recursive walk. The
 * parser builds it without trouble, so a validator of parsed JSON can be handed such a value.
 */
const DEEP: unknown = JSON.parse('['.repeat(100_000) + ']'.repeat(100_000))

// `test.for` hands over each pair as one argument, hence the destructuring below. In the first
// case the missing native capability would be reported at "/capabilities/native", which sorts
// before "/version", so the expected path shows that the rules stayed out. The display name is one
// visible character but 81 code points, one more than the 80 accepted above. A bad key in
// `configuration` is refused, unlike an unknown field at the top level, which is only left out.
// The values with `DEEP` in a known field are refused at the root, whose path is empty.
test.for<[string, object]>([
  ['/version', { version: '1.0', entrypoints: { native: './a.js' } }], // the rules don't run after a schema issue
  ['/engines/brivalto-api', { engines: { 'brivalto-api': '2.39.0-beta.1' } }],
  ['/displayName', { displayName: `a${'\u0301'.repeat(80)}` }],
  ['/icon', { icon: './../a.svg' }],
  ['/icon', { icon: './a\n/../../a.svg' }],
  ['/icon', { icon: './a\\b.svg' }],
  ['/projectFiles/0', { projectFiles: ['./a/..'] }],
  ['/activation', { activation: { files: ['*.tar.gz', 'a/../b', 'C:/a'] } }],
  ['/categories', { categories: [] }],
  ['/screenshots', { screenshots: [{ path: './a.png' }, { path: './a.png' }] }],
  ['/capabilities/network/0', { capabilities: { network: ['https://a.test'] } }],
  ['/configuration', { configuration: { api_key: field('text') } }],
  ['/configuration', { configuration: JSON.parse('{"__proto__":{"type":"text","title":"T"}}') }],
  ['/contributes/tools', adding({ tools: [] })],
  ['/contributes/instructions', adding({ instructions: ' \n' })],
  ['/contributes/commands/0/run', adding({ commands: [item({ run: { tool: 'a', prompt: 'P' } })] })],
  ['/contributes/mcpServers/0', adding({ mcpServers: [item({ tools: ['a'], command: 'a', url: 'a' })] })],
  ['', adding({ commands: [item({ run: { tool: 'a', input: DEEP } })] })],
  ['', { keywords: [DEEP, DEEP] }],
])('the schema refuses "%s" (%#)', ([path, fields]) => {
  // One fault can give several issues, so only the first path in sorted order counts; a parent
  // sorts before its children. If the manifest passed, this would be undefined, which differs even
  // from the empty path.
  expect(
    issuesOf(fields)
      .map((issue) => issue.path)
      .toSorted()[0],
  ).toBe(path)
})

test('no value makes it throw, and every issue is reported', () => {
  // An id of 40 million characters, to show that sheer length ends in a refusal and not in an
  // exception.
  const huge = { ...BASE, id: 'a-'.repeat(20_000_000) }
  // The validator takes `unknown`, so values that aren't objects must come back as refused, just
  // like a manifest with faults.
  for (const value of [null, 1, 'a', [], DEEP, huge]) expect(validatePluginManifest(value).ok).toBe(false)
  // The same deep value is harmless under an unknown field, because that field is dropped before
  // the schema looks at the manifest.
  expect(validatePluginManifest({ ...BASE, later: DEEP }).ok).toBe(true)
  // Twenty different numbers where text is expected give one issue each, so reporting doesn't stop
  // at the first issue or at a smaller limit.
  expect(issuesOf({ appliesTo: Array.from({ length: 20 }, (_, index) => index) })).toHaveLength(20)
})

test("a project's own plugin needs no icon for its panels", () => {
  const manifest = { ...BASE, ...adding({ panels: [panel] }) }
  // The same manifest is checked twice, and only the option differs. It is off by default, so a
  // caller that forgets it gets the stricter answer.
  expect(validatePluginManifest(manifest, { project: true }).ok).toBe(true)
  expect(issuesOf(manifest)).toEqual([
    { path: '/icon', message: 'a plugin with panels needs an icon for their tabs' },
  ])
})

// Every value here must pass the schema, or its issues would replace the expected ones. Some sizes
// are just over a limit: 16,000 letters of panel state are 16,002 characters of JSON with the
// quotes, and `{ a: … }` with 5,000 letters is 5,008 bytes against 4 KB. The names "constructor"
// and "toString" exist on every plain object, so a lookup that doesn't insist on own keys would
// wrongly find a configuration field.
test.each<[string, object, string]>([
  [
    'the plugin',
    {
      version: '1.0.0.0',
      ui: { projectModules: ['./a', './.git'] },
      capabilities: { native: true, sessions: true, game: true },
    },
    `/version must be a semantic version
    /ui/projectModules pages import the project's modules with the project.files capability
    /ui/projectModules only pages import modules, and the plugin has no panels
    /ui/projectModules/1 pages can't import modules from a hidden folder
    /capabilities/native the native capability needs a native entrypoint
    /capabilities/sessions only native code accesses app sessions
    /capabilities/game only native code plays the game`,
  ],
  [
    'native code',
    { entrypoints: NATIVE.entrypoints },
    '/capabilities/native a native entrypoint needs the native capability',
  ],
  [
    'configuration',
    {
      configuration: {
        a: field('json', { default: '[]' }),
        b: field('secret', { default: 'x', options: ['x'] }),
        c: field('select'),
        d: field('select', { options: ['true'], default: true }),
        e: field('boolean', { default: 'x' }),
      },
    },
    `/configuration/a/default Enter a JSON object, not an array or a scalar
    /configuration/b/default a secret can't have a default
    /configuration/b/options only a select has options
    /configuration/c/options a select needs options
    /configuration/d/default must be a string
    /configuration/e/default must be a boolean`,
  ],
  [
    'tools',
    adding({ tools: [tool, tool, { ...tool, name: 'a'.repeat(54), panel: 'b' }], hooks: ['asset.added'] }),
    `/tools/1/name duplicate tool a
    /tools tools run in the native entrypoint unless they name the panel that answers them
    /hooks hooks run in the native entrypoint
    /tools/2/name with the plugin id it must fit in 64 characters
    /tools/2/panel no panel b`,
  ],
  [
    'project types',
    adding({
      projectTypes: [
        item({
          preview: 'web',
          gameUse: { operations: ['act', 'captureFrame'] },
          ready: { command: 'a', panel: 'a' },
        }),
        item({ preview: 'native', gameUse: { operations: ['inspect'], input: ['touch'], maxFrame: 1 } }),
      ],
    }),
    `/projectTypes/1/id duplicate id a
    /projectTypes/0/gameUse only a "native" type runs its game through its plugin
    /projectTypes/0/gameUse needs a native entrypoint
    /projectTypes/0/gameUse/input act needs the input it takes
    /projectTypes/0/gameUse/maxFrame captureFrame needs the highest frame it can capture
    /projectTypes/1/gameUse needs a native entrypoint
    /projectTypes/1/gameUse/input only act takes input
    /projectTypes/1/gameUse/maxFrame only captureFrame takes a frame
    /projectTypes/0/ready/command must name a native command without input
    /projectTypes/0/ready/panel no panel named a`,
  ],
  [
    'commands',
    adding({
      commands: [
        item({ slash: 's', run: { tool: 'a' } }),
        item({ id: 'b', slash: 's', run: { openPanel: 'a', state: 'x'.repeat(16_000) } }),
        item({
          id: 'c',
          run: { native: 'c', input: './a.json' },
          slots: [{ slot: 'panel.toolbar', when: '!' }],
        }),
      ],
    }),
    `/commands/0/run/tool no tool named a
    /commands/1/run/openPanel no panel named a
    /commands/1/run/state a panel's state is at most 16,000 characters of JSON
    /commands/1/slash duplicate slash command s
    /commands/2/run/native needs a native entrypoint
    /commands/2/slots/0/when ends too soon
    /commands/2/slots/0/slot panel.toolbar needs a panel
    /commands/2/slots/0/slot a toolbar button has no input to give this command`,
  ],
  [
    'the smaller kinds',
    adding(
      {
        browserShortcuts: [item({ url: 'https://me@a.test' })],
        inputMaps: [item({ buttons: { select: 'KeyA' } })],
        assetSources: [item({ media: ['image'], search: 's', fetch: 'f', collections: [item(), item()] })],
        canvasNodes: [
          item({
            output: 'text',
            run: { native: 'a' },
            inputs: ['a', 'a', 'constructor'].map((id) => item({ id, accepts: 'text' })),
            params: { a: field('select') },
          }),
        ],
        panels: [{ ...panel, when: 'x' }],
        settings: {
          groups: [{ rows: [{ field: 'constructor' }, { title: 'T', action: { command: 'a' } }] }],
        },
        themes: [item(), item({ id: 'b', dark: { '--gray-0': 'url(a)' } })],
        agents: [item({ command: 'sh' })],
      },
      { icon: './a.svg', configuration: {} },
    ),
    `/browserShortcuts/0/url must be a web address without credentials
    /inputMaps/0 presses no keys
    /assetSources/0/search needs a native entrypoint
    /assetSources/0/collections/1/id duplicate collection a
    /canvasNodes/0/run/native needs a native entrypoint
    /canvasNodes/0/inputs/1/id duplicate input a
    /canvasNodes/0/inputs/2/id constructor is a reserved name
    /canvasNodes/0/params/a/options a select needs options
    /panels/0/when unknown name x
    /settings/groups/0/rows/0/field no configuration field constructor
    /settings/groups/0/rows/1/action/command no command a
    /themes/0 a theme needs dark or light values
    /themes/1/dark/--gray-0 must be a colour
    /agents/0/command sh must be listed in capabilities.processes`,
  ],
  [
    'providers',
    adding({
      providers: [
        item({ apiKey: 'key', baseUrl: 'https://a.test' }),
        item({ id: 'b', discoverModels: true }),
        item({ id: 'c', media: { adapter: './a.js' } }),
      ],
    }),
    `/providers/0/apiKey must name a secret configuration field
    /providers/0 chat needs both api and baseUrl
    /providers/0 list models or discover them
    /providers/1 models and discoverModels are for chat, which needs api and baseUrl
    /providers/1 a provider needs chat (api and baseUrl) or media
    /providers/2/media list what it makes: image, video, audio or 3d
    /providers/2/media media needs capabilities.network, the hosts its adapter reaches`,
  ],
  [
    'media',
    adding(
      {
        providers: [
          item({
            media: {
              adapter: './a.js',
              image: {
                models: [imageModel],
                configuration: ['key'],
                maxMinutes: 1,
                backgroundRemoval: { id: 'm', data: { a: 'x'.repeat(5000) } },
              },
              audio: { models: [{ id: 'm', kinds: [] }], listVoices: true, defaultVoiceSetting: 'key' },
              '3d': {
                models: [model3d],
                processing: { ...model3d, operations: ['remesh'], animationSourceAxis: '+Z' },
              },
            },
          }),
        ],
      },
      { capabilities: { network: ['a.test'] }, configuration: { key: field('secret') } },
    ),
    `/providers/0/media/audio/defaultVoiceSetting must name a text or select configuration field
    /providers/0/media/audio/defaultVoiceSetting account voices require an explicit voice selection
    /providers/0/media/audio/models/0/kinds needs an audio kind or transcribes: true
    /providers/0/media/image/configuration requires recoverable image generation
    /providers/0/media/image/configuration key must name a text, select, boolean or json setting
    /providers/0/media/image/maxMinutes requires recoverable image generation
    /providers/0/media/image/backgroundRemoval/id must differ from generation model IDs
    /providers/0/media/image/backgroundRemoval/data must be at most 4 KB as JSON
    /providers/0/media/3d/processing processing requires inputFiles
    /providers/0/media/3d/processing/animationSourceAxis requires animate
    /providers/0/media/3d/processing/id must differ from generation model IDs`,
  ],
  [
    'MCP servers',
    adding(
      {
        mcpServers: [
          item({
            tools: ['a'],
            url: 'https://${config.host}/',
            headers: { A: '${config.key}${config.toString}' },
          }),
          item({ id: 'b', tools: ['a'], url: '${config.key}' }),
          item({
            id: 'c',
            tools: ['a'],
            command: 'sh',
            args: ['$env:KEY'],
            env: { brivalto_plugin_data_dir: '${config.key}' },
          }),
        ],
      },
      { configuration: { key: field('secret'), host: field('text', { default: 'b.test' }) } },
    ),
    `/mcpServers/0/url an HTTP server needs capabilities.network
    /mcpServers/0/headers key is a secret, which needs capabilities.secrets
    /mcpServers/0/headers no configuration field toString
    /mcpServers/0/url https://b.test/ is on b.test, which capabilities.network doesn't list
    /mcpServers/1/url an HTTP server needs capabilities.network
    /mcpServers/1/url key is a secret, which a URL can't carry; send it in a header
    /mcpServers/2/command sh must be listed in capabilities.processes
    /mcpServers/2 args and cwd can't name environment variables
    /mcpServers/2/env BRIVALTO_PLUGIN_DATA_DIR is set by the app
    /mcpServers/2 key is a secret, which needs capabilities.secrets`,
  ],
])('the rules of %s', (_, fields, expected) => {
  // In a case with contributions, the expected paths leave out their common start: "/tools/1/name"
  // stands for "/contributes/tools/1/name". Such a case can't expect an issue outside
  // `contributes`.
  const prefix = 'contributes' in fields ? '/contributes' : ''
  // Compares the whole list in order, so an extra issue, a reworded message or a changed order of
  // the rules fails the case. Trimming removes the indentation of the expected lines.
  expect(issuesOf(fields).map(({ path, message }) => `${path} ${message}`)).toEqual(
    expected.split('\n').map((line) => prefix + line.trim()),
  )
})
