/*
 * Holds the Skill's texts to what the code really offers. The first tests compare its file list,
 * tokens, links and names with the schema and the page SDK's types; the later ones take the
 * examples, check each one, and run the native and MCP ones for real. The Skill and the examples
 * are loaded once, before any test, and shared by them.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { expect, onTestFinished, test } from 'vitest'
import { THEME_TOKENS } from '#shared/plugins/theme-tokens.ts'
import { writePlugin } from '../../../../tests/plugins/plugin-folders.ts'
import { pluginRuntime } from '../../../../tests/plugins/plugin-runtime.ts'
import { PAGE_SDK, skillExamples } from '../../../../tests/plugins/skill-examples.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { checkPlugin } from '../check/index.ts'
import { pluginCreatorSkill } from './index.ts'

const examples = await skillExamples()
const skill = await pluginCreatorSkill(PAGE_SDK)

test('the files, and what is left out without the page SDK', async () => {
  const references = 'manifest skills panels assistant native mcp project-types'.split(' ')
  const files = ['SKILL.md', ...references.map((name) => `references/${name}.md`)]
  expect(Object.keys(skill)).toEqual([
    ...files,
    'references/page-api.d.ts',
    'references/page-components.d.ts',
  ])
  // An empty folder has no type files. Their failed reads become empty texts, which are left out
  // instead of failing the whole Skill.
  expect(Object.keys(await pluginCreatorSkill(await temporaryFolder()))).toEqual(files)
  expect(skill['SKILL.md']).toContain('"brivalto-api": "^2.39.0"')
  const tokens = THEME_TOKENS.filter((token) => !/^--gray-\d/.test(token))
  // Comparing the list of missing tokens with an empty one makes a failure name them.
  expect(tokens.filter((token) => !skill['SKILL.md']!.includes(`\`${token}\``))).toEqual([])
  const headings = skill['references/manifest.md']!.match(/^## .*/gm)!
  // One heading per manifest field, with `contributes` split into its kinds, which come last. A
  // field added to the schema changes the count.
  expect([headings.length, headings.at(0), headings.at(-1)]).toEqual([
    39,
    '## $schema',
    '## contributes.browserShortcuts',
  ])
})

test('links lead to files of the Skill, and every host and component name exists', async () => {
  const known = await sdkNames()
  for (const [path, text] of Object.entries(skill).filter(([path]) => path.endsWith('.md'))) {
    // Links are resolved against the folder of the text that holds them, so `../SKILL.md` in
    // `references/mcp.md` becomes `SKILL.md`. A web address or a `#heading` suffix would fail, as
    // neither is a key of the Skill.
    const links = Array.from(text.matchAll(/\]\(([^)]+)\)/g), ([, link]) =>
      posix.join(posix.dirname(path), link!),
    )
    expect(links.filter((link) => !(link in skill))).toEqual([])
    // The lookbehind keeps `localhost.port` from being read as a member of `host`. At most two
    // levels are taken, as in `host.a.b`, which is as deep as `sdkNames` goes.
    const names = text.match(/(?<![-\w])(?:brv-[a-z-]+|host\.\w+(?:\.\w+)?)/g) ?? []
    expect(names.filter((name) => !known.has(name))).toEqual([])
  }
})

/** The components and events, and the members of `host`, as the SDK's types declare them. */
async function sdkNames() {
  const read = (file: string) => readFile(join(PAGE_SDK, file), 'utf8')
  const names = new Set((await read('ui/1/index.d.ts')).match(/(?<=^ +')brv-[a-z-]+/gm))
  // The lazy match ends at the first `}` that starts a line, which closes the interface.
  const [host] = /^export interface Host \{[^]*?^\}/m.exec(await read('index.d.ts'))!
  let family = ''
  // Relies on the declaration file's indentation: two spaces for a member of `host`, four for a
  // member of that member. Deeper lines don't match.
  for (const [, indent, name] of host.matchAll(/^( {2}| {4})(?:readonly )?(\w+)\b/gm)) {
    // A four-space line belongs to the last two-space name before it, so `a` followed by an
    // indented `b` gives `host.a` and `host.a.b`.
    if (indent === '  ') family = name!
    names.add(indent === '  ' ? `host.${name}` : `host.${family}.${name}`)
  }
  return names
}

test.each(Object.entries(examples))('the example "%s" passes the checks', async (_, example) => {
  const folder = await writePlugin(await temporaryFolder(), example)
  const components = async () =>
    JSON.parse(await readFile(join(PAGE_SDK, 'ui/1/custom-elements.json'), 'utf8'))
  // The list must match exactly, so any finding besides this one about `package.json` fails the
  // example.
  expect(await checkPlugin(folder, { packing: true, components })).toEqual([
    { level: 'error', file: 'package.json', message: expect.stringContaining('add one') },
  ])
})

test('the native examples run', async () => {
  const { services, folder, install } = await pluginRuntime()
  const run = async (name: 'native' | 'guard' | 'sounds') => {
    const id = `personal/${name}`
    const { manifest, files } = examples[name]!
    // Every example gets the sound file, though only the `sounds` assertions below depend on it.
    const entry = await install({
      manifest: { ...manifest, id },
      files: { ...files, 'sounds/Boom.wav': 'RIFF' },
    })
    await services.setEveryProject(id, true)
    return entry
  }
  const { id } = await run('native')
  expect(await services.native.callTool(`${id}:hello`, { folder, input: { name: 'Ada' } })).toBe(
    `Hello, Ada, from ${folder}`,
  )
  expect(await services.native.runCommand(`${id}:hello`, { folder })).toBe(`Hello from ${folder}`)

  const guard = await run('guard')
  const write = (path: string) =>
    services.native.hook(guard.id, 'tool.beforeCall', { folder, input: { tool: 'write', args: { path } } })
  // Both writes are in `levels`, so the guard must judge by the path and not refuse every write.
  expect([await write('levels/final/1.txt'), await write('levels/2.txt')]).toEqual([
    { decision: 'deny', reason: 'This level is finished.' },
    { decision: 'allow' },
  ])

  const sounds = `${(await run('sounds')).id}:sounds`
  const ask = (handler: 'search' | 'fetch', input: object) =>
    services.native.runAssetSource(folder, sounds, handler, { input })
  // The lower-case query has to find `Boom.wav`, so the example's search must ignore case.
  expect(await ask('search', { query: 'boom' })).toEqual({
    items: [{ id: 'Boom.wav', name: 'Boom.wav', mediaType: 'audio' }],
  })
  expect(await ask('fetch', { id: 'Boom.wav', mediaType: 'audio' })).toMatchObject({ file: 'Boom.wav' })
})

test('the MCP example answers a real client', async () => {
  const folder = await temporaryFolder()
  // Only this file is written, so the example must run without packages installed beside it.
  await writeFile(join(folder, 'server.mjs'), examples.mcp!.files['mcp/server.mjs']!)
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(
    new StdioClientTransport({ command: process.execPath, args: ['server.mjs'], cwd: folder }),
  )
  // Registered before the assertions, so the server's process is ended even when one of them
  // fails.
  onTestFinished(() => client.close())
  expect((await client.listTools()).tools).toMatchObject([{ name: 'echo' }])
  expect(await client.callTool({ name: 'echo', arguments: { text: 'Hi' } })).toEqual({
    content: [{ type: 'text', text: 'Hi' }],
  })
  // An unknown tool must be a JSON-RPC error, "method not found", and not an ordinary result.
  await expect(client.callTool({ name: 'other' })).rejects.toMatchObject({ code: -32601 })
})
