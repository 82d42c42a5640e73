/*
 * Runs the package checks on real folders in temporary places and compares the outcome with exact
 * issue lists. `entryOf` serves the tests that need a valid package and throws its issues
 * otherwise, while `issuesOf` flattens a result into strings that a table row can state. Besides
 * the manifest, the cases cover the digest, the limits on entries, bytes and depth, and the
 * separate reader of Skill content. The file system must allow symbolic links, and the `mkfifo`
 * command must exist.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdir, readFile, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  localizePluginString,
  pluginAdds,
  pluginDisplayNameIssues,
  PLUGIN_MANIFEST_PATH,
} from '#shared/plugins/plugin-package.ts'
import {
  EXAMPLE_PLUGIN,
  skillText,
  writePlugin,
  type TestPlugin,
} from '../../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { indexPluginPackage, matchesPluginPackageDigest } from './index.ts'
import { readPluginSkillContent } from './skill-content.ts'

const MIB = 1024 * 1024
/**
 * `nested(2)` gives `[[]]`, which is valid in both JSON and YAML, so the helper serves manifests,
 * schemas and frontmatter.
 */
const nested = (levels: number) => '['.repeat(levels) + ']'.repeat(levels)
const item = (fields: object) => ({ id: 'a', title: 'A', ...fields })

async function entryOf(folder: string) {
  const result = await indexPluginPackage(folder)
  if (!result.ok) throw new Error(JSON.stringify(result.issues))
  return result.entry
}

/**
 * An empty array stands for a valid package. `trim` removes the leading space when an issue has an
 * empty path, as with a missing manifest.
 */
async function issuesOf(folder: string) {
  const result = await indexPluginPackage(folder)
  return result.ok ? [] : result.issues.map(({ path, message }) => `${path} ${message}`.trim())
}

test('the example package is valid, and says what it adds', async () => {
  const entry = await entryOf(EXAMPLE_PLUGIN)
  expect(entry).toMatchObject({
    id: 'example/level-kit',
    root: EXAMPLE_PLUGIN,
    skills: [{ name: 'level-design', path: './skills/level-design/SKILL.md' }],
    toolSchemas: { './schemas/make-room.json': { type: 'object' } },
  })
  // `toStrictEqual` tells an absent key from one set to `undefined`, so this fails if the entry
  // holds anything that JSON would drop or change.
  expect(entry).toStrictEqual(JSON.parse(JSON.stringify(entry)))
  expect(pluginAdds(entry, (text) => localizePluginString(entry, text, 'zh-CN'))).toMatchObject({
    commands: ['新建关卡'],
    panels: [],
    tools: 1,
    skills: 1,
    hooks: ['tool.beforeCall'],
  })
  // The same folder, checked as a project's copy, may differ in `source` alone.
  expect(await indexPluginPackage(EXAMPLE_PLUGIN, { project: true })).toEqual({
    ok: true,
    entry: { ...entry, source: 'project' },
  })
})

test("texts fall back to English, and only a table's own keys count", async () => {
  // Written as JSON text, because `__proto__` in an object literal would set the prototype, while
  // `JSON.parse` makes it an own key.
  const files = {
    'locales/en.json': '{"__proto__":"Kit","b":"B"}',
    'locales/zh-CN.json': '{"__proto__":" 包"}',
  }
  const entry = await entryOf(
    await writePlugin(await temporaryFolder(), { manifest: { displayName: '%__proto__%' }, files }),
  )
  // In turn: found in the Chinese table, found only in English, an own key of neither table, and a
  // text in which the key is not the whole string. The last two come back as written.
  const texts = ['%__proto__%', '%b%', '%constructor%', 'a %b%']
  expect(texts.map((text) => localizePluginString(entry, text, 'zh-CN'))).toEqual([
    ' 包',
    'B',
    '%constructor%',
    'a %b%',
  ])
  // The English name `Kit` passes, so the one issue names the Chinese table and its key.
  expect(pluginDisplayNameIssues(entry)).toEqual([
    { path: './locales/zh-CN.json: __proto__', message: expect.stringContaining('a single line of 1 to 80') },
  ])
})

test('the digest covers the names and bytes of the files, and nothing else', async () => {
  // `a.b` comes before `a/b` in the digest, as `.` sorts just before `/`. The `é` is one character
  // but two bytes, which shows that lengths are counted in bytes.
  const folder = await writePlugin(await temporaryFolder(), { files: { 'a/b': 'é', 'a.b': '' } })
  const manifest = await readFile(join(folder, PLUGIN_MANIFEST_PATH), 'utf8')
  // Each file adds its name, its length and its content, with a NUL after the name and after the
  // length only. Content runs straight into the next name, which is why the manifest and `./a.b`
  // share an element, and why nothing stands between the 0 of the empty file and `./a/b`.
  // `manifest.length` counts characters, so it fits only while the manifest is ASCII.
  const parts = [`./${PLUGIN_MANIFEST_PATH}`, manifest.length, `${manifest}./a.b`, 0, './a/b', 2, 'é']
  const digest = createHash('sha256').update(parts.join('\0')).digest('hex')
  expect((await entryOf(folder)).digest).toBe(digest)

  // A folder without files leaves the digest as it is.
  await mkdir(join(folder, 'empty'))
  expect(await matchesPluginPackageDigest(folder, digest)).toBe(true)
  await writeFile(join(folder, 'a.b'), '.')
  expect(await matchesPluginPackageDigest(folder, digest)).toBe(false)
  // The two functions differ on a missing root: the comparison answers false, while indexing
  // rejects with the error of the file system.
  expect(await matchesPluginPackageDigest(join(folder, 'gone'), digest)).toBe(false)
  await expect(indexPluginPackage(join(folder, 'gone'))).rejects.toMatchObject({ code: 'ENOENT' })
})

// Each function gets the path `a` inside a valid package and creates something there. `a` is
// itself the first level, so 19 more make 20, the deepest that passes. The pipe needs a command
// because Node's `fs` can't create one.
test.each<[string, (path: string) => unknown, string[]]>([
  ['a link', (path) => symlink('.brivalto-plugin', path), ["./a packages can't contain links"]],
  ['a pipe', (path) => execFileSync('mkfifo', [path]), ['./a packages can only contain files and folders']],
  ['20 levels', (path) => mkdir(path + '/a'.repeat(19), { recursive: true }), []],
  ['21 levels', (path) => mkdir(path + '/a'.repeat(20), { recursive: true }), ['folders nest too deeply']],
])('a package with %s', async (_, make, issues) => {
  const folder = await writePlugin(await temporaryFolder())
  await make(join(folder, 'a'))
  expect(await issuesOf(folder)).toEqual(issues)
})

test('a package holds 5,000 entries and 50 MiB, and no more', async () => {
  const folder = await writePlugin(await temporaryFolder())
  // With `large` and the two entries that `writePlugin` makes, these come to exactly 5,000.
  await Promise.all(Array.from({ length: 4997 }, (_, index) => mkdir(join(folder, `${index}`))))
  // The manifest counts towards the 50 MiB too, so `large` may only fill what it leaves.
  const room = 50 * MIB - (await readFile(join(folder, PLUGIN_MANIFEST_PATH))).length
  await writeFile(join(folder, 'large'), '')
  // `truncate` also lengthens a file, which gives the exact size without 50 MiB of data in memory
  // here. One byte over is refused, and the exact size passes below.
  await truncate(join(folder, 'large'), room + 1)
  expect(await issuesOf(folder)).toEqual(['package is too large'])
  await truncate(join(folder, 'large'), room)
  expect(await issuesOf(folder)).toEqual([])
  // Entry 5,001. Folders count towards this limit although the digest leaves them out.
  await mkdir(join(folder, 'more'))
  expect(await issuesOf(folder)).toEqual(['too many files'])
})

/**
 * Each name becomes one tool and its input file. The position in this list is the index in the
 * expected paths, so the messages below must keep the same order, and `gone` has to stay without a
 * file.
 */
const schemaNames = ['gone', 'large', 'text', 'list', 'deep']

// Each row holds a name, what to write, and the full list of issues in order. A newer API puts its
// advice before the schema's complaint, while an older one is mentioned only once the manifest is
// valid. Sizes are tried on both sides of a limit: a screenshot of 1,048,576 bytes passes and one
// byte more fails, and `large.json` is one byte over 32,768. The empty icon passes because it only
// has to exist.
test.each<[string, TestPlugin, unknown[]]>([
  [
    'a broken manifest',
    { files: { [PLUGIN_MANIFEST_PATH]: '{' } },
    [`${PLUGIN_MANIFEST_PATH} is missing or not JSON`],
  ],
  [
    'a manifest nested 100,000 deep',
    { files: { [PLUGIN_MANIFEST_PATH]: nested(100_000) } },
    ['nests too deeply'],
  ],
  [
    'a newer API and a value of it',
    { manifest: { engines: { 'brivalto-api': '^9.0.0' }, beta: 1 } },
    [expect.stringMatching(/^\/engines\/brivalto-api This plugin needs a newer/), '/beta must be boolean'],
  ],
  [
    'an older API and a wrong value',
    { manifest: { engines: { 'brivalto-api': '^1.0.0' }, beta: 1 } },
    ['/beta must be boolean'],
  ],
  [
    'an older API and newer pages',
    { manifest: { engines: { 'brivalto-api': '^1.0.0' }, ui: { major: 9 } } },
    [
      expect.stringMatching(/^\/engines\/brivalto-api .* older/),
      expect.stringMatching(/^\/ui\/major .* newer/),
    ],
  ],
  [
    'missing and large files',
    {
      manifest: {
        icon: './empty.svg',
        screenshots: [{ path: './fits.png' }, { path: './large.png' }],
        capabilities: { network: ['a.test'] },
        contributes: {
          projectTypes: [item({ preview: 'web', template: './empty.svg' })],
          providers: [
            item({ media: { adapter: './a.js', audio: { models: [{ id: 'm', kinds: ['music'] }] } } }),
          ],
          panels: [item({ area: 'left', entry: './a.html' })],
        },
      },
      files: {
        'empty.svg': '',
        'fits.png': Buffer.alloc(MIB),
        'large.png': Buffer.alloc(MIB + 1),
        'a.js': Buffer.alloc(MIB),
      },
    },
    [
      '/screenshots/1/path ./large.png is larger than 1 MB',
      '/contributes/projectTypes/0/template ./empty.svg is not a folder in the package',
      '/contributes/providers/0/media/adapter ./a.js is larger than 512 KB',
      '/contributes/panels/0/entry ./a.html is not in the package',
    ],
  ],
  [
    'bad tool schemas',
    {
      native: '',
      manifest: {
        contributes: {
          tools: schemaNames.map((name) => ({ name, description: 'D', input: `./${name}.json` })),
        },
      },
      files: {
        'large.json': '{}'.padEnd(32_769),
        'text.json': 'a',
        'list.json': { type: 'array' },
        'deep.json': `{"const":${nested(16_000)}}`,
      },
    },
    [
      './gone.json is not in the package',
      './large.json is larger than 32 KB',
      './text.json is not JSON',
      './list.json: /type must be object',
      './deep.json: /const nests too deeply',
    ].map((message, index) => `/contributes/tools/${index}/input ${message}`),
  ],
  [
    'no Skills folder',
    { manifest: { contributes: { skills: './s/' } } },
    ['/contributes/skills ./s is not a folder in the package'],
  ],
  [
    'Skills at other depths',
    {
      manifest: { contributes: { skills: './s', commands: [item({ run: { prompt: 'P', skill: 'b' } })] } },
      files: { 's/SKILL.md': skillText('s'), 's/a/b/SKILL.md': skillText('b') },
    },
    ['/contributes/skills no skills found', '/contributes/commands/0/run/skill no skill named b'],
  ],
  ...[
    [skillText('a').padEnd(MIB / 2 + 1), 'SKILL.md is too large'],
    [`---\nname: ${nested(100_000)}\n---\n`, 'SKILL.md frontmatter is not valid YAML'],
    [skillText('b'), "the skill's name must match its folder"],
    ['---\nname: a\n---\n', 'the skill needs a description'],
  ].map(([text, issue]): [string, TestPlugin, string[]] => [
    `a Skill: ${issue}`,
    { manifest: { contributes: { skills: './s' } }, files: { 's/a/SKILL.md': text! } },
    [`/contributes/skills/a ${issue}`],
  ]),
  [
    'bad locales',
    {
      manifest: { displayName: '%toString%', description: '%a%', examples: ['%a%'] },
      files: { 'locales/en.json': { a: 'A', b: '' } },
    },
    ['must be an object of non-empty strings', 'missing %toString%', 'missing %a%'].map(
      (issue) => `./locales/en.json ${issue}`,
    ),
  ],
])('a package with %s', async (_, plugin, issues) => {
  // The whole array is compared, so an extra, missing or moved issue fails the row.
  expect(await issuesOf(await writePlugin(await temporaryFolder(), plugin))).toEqual(issues)
})

test('only a listed, regular SKILL.md inside the package is read', async () => {
  // The plugin's root is `kit` inside this folder, so `../SKILL.md` is a real file that lies
  // outside the root.
  const outside = await writePlugin(await temporaryFolder(), {
    files: {
      'SKILL.md': 'outside',
      'kit/a/SKILL.md': 'a'.repeat(MIB / 2),
      'kit/a/notes.md': 'notes',
      'kit/large/SKILL.md': 'a'.repeat(MIB / 2 + 1),
      'kit/unlisted/SKILL.md': 'unlisted',
    },
  })
  const root = join(outside, 'kit')
  const refused = ['../SKILL.md', 'a/notes.md', 'gone/SKILL.md']
  // The refused ids are listed as well, so it is not the list that keeps them out.
  // `unlisted/SKILL.md` is the reverse: a real file in the right place that the plugin doesn't
  // list.
  const plugin = { skills: ['a/SKILL.md', 'large/SKILL.md', ...refused].map((id) => ({ id })) }
  const read = (id: string) => readPluginSkillContent(plugin, id, root)

  // 524,288 bytes is still read; the large file has one more and rejects with a status instead of
  // resolving to `undefined`.
  expect(await read('a/SKILL.md')).toHaveLength(MIB / 2)
  await expect(read('large/SKILL.md')).rejects.toMatchObject({
    statusCode: 413,
    message: 'Skill content is larger than 512 KB',
  })
  // The listed path now leads to `notes.md` beside it. The target is inside the package, so it is
  // the link itself that is refused.
  await rm(join(root, 'a/SKILL.md'))
  await symlink('notes.md', join(root, 'a/SKILL.md'))
  for (const id of [...refused, 'unlisted/SKILL.md', 'a/SKILL.md']) expect(await read(id)).toBeUndefined()
})
