/*
 * Tests asset sources from the HTTP routes and agent tools down to the stored file and its credit
 * line. `setUp` builds real projects, media services and a server around a fake plugin, whose
 * `search` and `fetch` are mocks that a test can replace and count. Requests go through `post`,
 * which gives the status and body as a pair. Two temporary folders keep the plugin's data apart
 * from the projects, so tests can see what a fetch leaves behind and whether it reaches outside.
 * The agent tests reuse the same fixture through `AssetSearch` or `conversationTools`.
 */
import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ApprovalDecision } from '#shared/agent/requests.ts'
import type { LibrarySource } from '#shared/media/library-sources.ts'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { createHttpServer } from '../../core/http/http-server.ts'
import { createToolServices } from '../../tools/index.ts'
import { createLocalMediaServices } from '../local-media-services.ts'
import { AssetSearch } from './asset-search.ts'
import type { AssetSourcePlugins, WorkspaceWrites } from './library-sources.ts'

/**
 * The PNG signature alone passes the check of a file's data. With `latin1`, `\x89` stays one byte;
 * UTF-8 would write two and spoil the signature.
 */
const PNG = Buffer.from('\x89PNG\r\n\x1A\n', 'latin1')
const source = 'acme/art:sprites'
/**
 * The refusals below rest on what is absent here: no `video` or `model`, no collection but `new`,
 * and no embed host but `art.test`.
 */
const SOURCE: LibrarySource = {
  id: source,
  plugin: 'acme/art',
  pluginName: 'Art',
  title: 'Sprites',
  description: 'Free sprites',
  media: ['image', 'audio'],
  collections: [{ id: 'new', title: 'New' }],
  embedHosts: ['art.test'],
}
/**
 * Runs the operation at once, with no gate to wait for.
 */
const writes: WorkspaceWrites = { write: (_project, operation) => operation() }
const HERO = { id: '7', name: 'Hero', mediaType: 'image', author: 'Ann', license: 'CC BY' } as const
const STORED = '.brivalto/media/imported/hero.png'
const HEADER = '# Credits\n\nAssets from others, with the credit their licenses ask for.\n\n'

/** The real routes and projects around a plugin whose two commands a test can replace. */
async function setUp(sources = [SOURCE]) {
  const [dataDirectory, data] = [await temporaryFolder(), await temporaryFolder()]
  const projects = projectManager(dataDirectory)
  await projects.load(() => {})
  const project = await projects.create('Game')
  type Command = (options: { input: object; signal?: AbortSignal }) => Promise<unknown>
  // The default fetch saves a new `download` in the data folder on each call, under a name that
  // differs from the `hero.png` it reports. An add must therefore take its name from the answer,
  // and a leftover download shows up in the folder.
  const commands = {
    search: vi.fn<Command>(async () => ({ items: [HERO] })),
    fetch: vi.fn<Command>(
      async () => (await writeFile(join(data, 'download'), PNG), { file: 'download', name: 'hero.png' }),
    ),
  }
  const plugins: AssetSourcePlugins = {
    // Only English keeps the original title, so a translated one proves that the locale got
    // through.
    assetSources: async (_, locale) =>
      sources.map((one) => (locale === 'en' ? one : { ...one, title: '精灵' })),
    runAssetSource: (_folder, _source, handler, options) => commands[handler](options),
    dataFolder: () => data,
  }
  const media = createLocalMediaServices({ root: data, environment: {}, projects, writes, plugins })
  const server = createHttpServer()
  media.routes(server)
  const url = `${await server.listen({ host: '127.0.0.1', port: 0 })}/projects/${project.id}`
  // Connections go first: `close` waits for open ones, and the test that aborts a request may
  // leave one behind.
  onTestFinished(() => (server.server.closeAllConnections(), server.close()))
  const post = async (path: string, body: object, signal?: AbortSignal) => {
    const headers = { 'content-type': 'application/json' }
    // The body is spread after `source`, so a test can name another source, such as `x`.
    const response = await fetch(url + path, {
      method: 'POST',
      headers,
      body: JSON.stringify({ source, ...body }),
      signal,
    })
    return [response.status, await response.json()]
  }
  return {
    media,
    project,
    commands,
    data,
    dataDirectory,
    url,
    search: (body = {}, signal?: AbortSignal) =>
      post('/asset-sources/search', { query: '', ...body }, signal),
    add: (body = {}) => post('/assets/source', { id: '7', mediaType: 'image', ...body }),
    creditsFile: join(project.workspacePath, 'CREDITS.md'),
  }
}

test('sources are listed in the language asked for, and their results are cleaned', async () => {
  const { search, commands, url } = await setUp()
  expect(await (await fetch(`${url}/asset-sources?locale=zh-CN`)).json()).toMatchObject([{ title: '精灵' }])
  const sound = { id: '8', name: 'Jump', mediaType: 'audio', preview: 'https://art.test/8.mp3' }
  // Each item loses something. The first loses its preview, kept for audio only, and the unknown
  // `extra`, while the default port 443 goes from its embed address. The second is a video, which
  // the source doesn't offer. The third loses its embed, as `other.test` isn't among the source's
  // hosts.
  commands.search.mockResolvedValue({
    items: [
      { ...HERO, preview: sound.preview, embed: 'https://art.test:443/7', extra: 1 },
      { ...HERO, mediaType: 'video' },
      { ...sound, embed: 'https://other.test/' },
    ],
    next: '2',
  })
  const items = [{ ...HERO, embed: 'https://art.test/7' }, sound]
  expect(await search({ query: 'hero', collection: 'new' })).toEqual([200, { items, next: '2' }])
  // The source id is not part of the command's input, and filters that weren't given are absent.
  expect(commands.search.mock.lastCall?.[0].input).toEqual({ query: 'hero', collection: 'new' })
})

test('a search is refused for what the source lacks, and for what it must not return', async () => {
  const { search, commands } = await setUp()
  // These three are refused before the plugin's command runs: an unknown source with 404, a kind
  // or collection that the source lacks with 400.
  expect(await search({ source: 'x' })).toEqual([404, { error: expect.stringContaining("isn't available") }])
  expect(await search({ media: 'model' })).toEqual([400, { error: 'Sprites has no model' }])
  expect(await search({ collection: 'old' })).toEqual([400, { error: 'Sprites has no collection old' }])
  // One bad item, or too many good ones, refuses the whole page. Nothing is cut down to fit.
  for (const items of [Array(101).fill(HERO), [{ ...HERO, thumbnail: 'data:image/svg+xml;base64,AA' }]]) {
    commands.search.mockResolvedValue({ items })
    expect(await search()).toEqual([502, { error: "Sprites returned results Brivalto can't read" }])
  }
  // The plugin's own message reaches the client, with 502 as its status.
  commands.search.mockRejectedValue(new Error('The site is down'))
  expect(await search()).toEqual([502, { error: 'The site is down' }])
})

test("a client that leaves stops the plugin's work", async () => {
  const { search, commands } = await setUp()
  const client = new AbortController()
  // The client leaves while the command runs, and the command never settles, so only the signal
  // can tell it to stop.
  commands.search.mockImplementation(() => (client.abort(), new Promise(() => {})))
  await expect(search({}, client.signal)).rejects.toThrow('aborted')
  // Polled, because the server learns of the closed connection some time after the client's
  // `fetch` has rejected.
  await expect.poll(() => commands.search.mock.lastCall?.[0].signal?.aborted).toBe(true)
})

test('a result is fetched and credited once, and again after its file was deleted', async () => {
  const { add, commands, data, project, creditsFile } = await setUp()
  const credit = { author: 'Ann\r\nLee', license: 'CC\nBY', url: 'https://art.test/\n7' }
  const added = [201, { path: STORED, name: 'hero.png' }]
  // Both adds start together but take turns in the plugin's queue. The second finds the file that
  // the first stored, so there is one fetch and one credit line, and both get the same answer.
  expect(await Promise.all([add(credit), add(credit)])).toEqual([added, added])
  expect([commands.fetch.mock.calls.length, await readdir(data)]).toEqual([1, []])
  // Each run of line breaks becomes one space, so `Ann\r\nLee` gives `Ann Lee` and a credit can't
  // spill onto a second line.
  expect(await readFile(creditsFile, 'utf8')).toBe(
    `${HEADER}- \`${STORED}\`: hero.png by Ann Lee, CC BY, <https://art.test/ 7>\n`,
  )
  // The registry may still know the result, but with its file gone the next add has to fetch
  // again.
  await rm(join(project.workspacePath, STORED))
  await add()
  expect(commands.fetch).toHaveBeenCalledTimes(2)
})

test('credits follow what the person wrote, and never go through a link', async () => {
  const { add, data, creditsFile } = await setUp()
  // The text has no final line break, so one is added before the credit. The header is written
  // only when the file is missing.
  await writeFile(creditsFile, 'Thanks')
  await add({ license: 'CC0' })
  expect(await readFile(creditsFile, 'utf8')).toBe(`Thanks\n- \`${STORED}\`: hero.png, CC0\n`)
  await rm(creditsFile)
  // The link's target doesn't exist, yet the add fails: the check looks at the link itself. The
  // error isn't an asset source's, hence 500 and not 502.
  await symlink(join(data, 'outside'), creditsFile)
  expect(await add({ license: 'CC0' })).toEqual([500, { error: 'CREDITS.md is not a file in the project' }])
})

// `deleted` names the downloads that must be gone afterwards. A path that fails to resolve inside
// the data folder is left alone, as deleting it could remove someone else's file; once a file is
// located there, a failed check still removes it.
test.each([
  { fetched: {}, error: "a file Brivalto can't read" },
  { fetched: { file: '../x.png' }, error: 'a file outside its data folder' },
  { fetched: { file: 'link.png' }, error: 'a file outside its data folder' },
  { fetched: { file: 'folder' }, error: "something that isn't a file" },
  {
    fetched: { file: 'a.png', name: 'x/clip.mp4' },
    error: "clip.mp4, which isn't image",
    deleted: ['a.png'],
  },
  {
    fetched: { file: 'a.png', name: 'a.jpg' },
    error: "a.jpg, whose data isn't image/jpeg",
    deleted: ['a.png'],
  },
  {
    fetched: { file: 'empty.png' },
    error: 'a file that is empty or larger than 200 MB',
    deleted: ['empty.png'],
  },
])('a fetch that answers $fetched is refused', async ({ fetched, error, deleted = [] }) => {
  const { add, commands, data, dataDirectory } = await setUp()
  // `link.png` lies in the data folder but leads out of it, so only resolving the link uncovers
  // it. The missing `../x.png` ends in the same error, as a path that can't be resolved counts as
  // outside.
  await Promise.all([
    writeFile(join(data, 'a.png'), PNG),
    writeFile(join(data, 'empty.png'), ''),
    writeFile(join(dataDirectory, 'private.png'), PNG),
    symlink(join(dataDirectory, 'private.png'), join(data, 'link.png')),
    mkdir(join(data, 'folder')),
  ])
  const before = await readdir(data)
  commands.fetch.mockResolvedValue(fetched)
  expect(await add()).toEqual([502, { error: `Sprites returned ${error}` }])
  expect(await readdir(data)).toEqual(before.filter((name) => !deleted.includes(name)))
})

test("an agent's searches are paged, cached, and limited for each conversation", async () => {
  const { media, project, commands } = await setUp()
  // A clock set by hand, so the minute's limit and the cache's lifetime are tested without
  // waiting.
  let now = 0
  const assets = new AssetSearch(media.librarySources, writes, () => now)
  const search = (query: string, conversation = 'a') =>
    assets.search(project.workspacePath, conversation, { source, query })
  const item = { ...HERO, width: 4, height: 2, duration: 2.46, thumbnail: 'data:image/png;base64,AA' }
  // 35 results are cut to the 20 an agent gets, and `next` is passed on as the source gave it.
  commands.search.mockResolvedValue({ items: Array(35).fill(item), next: '2' })
  // The blank line splits the answer in two: JSON text written without indentation has no line
  // breaks of its own.
  const [summary, json] = (await search('0')).split('\n\n')
  expect(summary).toMatch(
    /^Sprites \(acme\/art:sprites, from the Art plugin\): 20 results; pass next as cursor for more\. Names/,
  )
  expect(JSON.parse(json!)).toEqual({
    items: Array(20).fill({ ...HERO, size: '4x2', seconds: 2.5 }),
    next: '2',
  })

  // With query `0` this makes ten searches for conversation `a`, so the eleventh is refused before
  // it reaches the plugin.
  for (let query = 1; query < 10; query++) await search(String(query))
  await expect(search('10')).rejects.toThrow('Sprites was searched 10 times in the last minute')
  // Trimmed to `0`, it is answered from the cache and doesn't count against the limit, which is
  // already used up.
  await search(' 0 ')
  // Conversation `b` has a count of its own, so this is the plugin's eleventh call.
  await search('10', 'b')
  // A search exactly 60,000 ms old is no longer recent, so `11` goes through as the twelfth call.
  // The answer to `0` lasts until 600,000 and still comes from the cache.
  now = 60_000
  await search('11')
  await search('0')
  expect(commands.search).toHaveBeenCalledTimes(12)
  // An answer expires at its very last millisecond, not after it, so `0` is asked again: the
  // thirteenth call.
  now = 600_000
  await search('0')
  expect(commands.search).toHaveBeenCalledTimes(13)
})

async function conversationTools({ media, project, dataDirectory }: Awaited<ReturnType<typeof setUp>>) {
  // Denies unless a test says otherwise, so an add never goes through by accident.
  const askApproval = vi.fn(async (): Promise<ApprovalDecision> => 'deny')
  const agents = { askApproval, askQuestionnaire: vi.fn() }
  // Only what building these tools touches is filled in; the cast hides the rest from the type
  // checker.
  const services = createToolServices({
    plugins: {},
    pluginPanels: {},
    dataDirectory,
    invalidateSessions() {},
    localMedia: media,
    browserUse: () => undefined,
    gameUse: async () => undefined,
    canvasTools: () => [],
    gameServices: () => ({}),
    later: () => ({ agents }),
    media: {}, // nothing is generated here
    mediaMigrations: {},
  } as unknown as Parameters<typeof createToolServices>[0])
  return { askApproval, tools: await services.forConversation(project, 'talk') }
}

test('a project without sources has no asset tools', async () => {
  const { tools } = await conversationTools(await setUp([]))
  expect(tools.filter(({ name }) => name.startsWith('asset_'))).toEqual([])
})

test('an agent adds only what it was shown and the person allows', async () => {
  const fixture = await setUp()
  const { tools, askApproval } = await conversationTools(fixture)
  const call = async (name: string, input: object) => {
    const { content } = await tools
      .find((tool) => tool.name === name)!
      .execute('call-1', input, undefined, undefined, undefined as never)
    return content.map((part) => (part.type === 'text' ? part.text : '')).join('')
  }
  const use = () => call('asset_use', { source, item: '7' })
  // Without a source the tool only lists sources. That shows the agent no item, so the use that
  // follows is still refused.
  expect(await call('asset_search', {})).toContain(
    '\n- acme/art:sprites: Sprites (image, audio); collection: new - Free sprites',
  )
  await expect(use()).rejects.toThrow('Search Sprites with asset_search first')
  expect(await call('asset_search', { source })).toContain('plugin): 1 result. ')

  expect(await use()).toMatch(/^The person didn't allow adding Hero\./)
  expect(fixture.commands.fetch).not.toHaveBeenCalled()
  // The agent passed just a source and an id. The name, author and license come from the result
  // that was remembered when the search showed it.
  const request = {
    kind: 'tool',
    tool: 'asset_use',
    title: 'Add Hero from Sprites',
    reason: 'Downloads it from Sprites into this project. By Ann, CC BY.',
    input: JSON.stringify({ source, item: '7', mediaType: 'image' }),
    libraryAdd: { name: 'Hero', source: 'Sprites', author: 'Ann', license: 'CC BY' },
  }
  // The approval is tied to the project, the conversation and the tool call that asked.
  expect(askApproval).toHaveBeenLastCalledWith(fixture.project.id, 'talk', 'asset:call-1', request, undefined)

  askApproval.mockResolvedValue('allow')
  expect(await use()).toMatch(
    /^hero\.png is at \.brivalto.*\nCredit: Ann, CC BY\. Added to CREDITS\.md; show/,
  )
  // The second use is approved again, but the project still holds the file and its path is in the
  // credits, so no line is added.
  expect(await use()).toContain('Already in CREDITS.md')
})
