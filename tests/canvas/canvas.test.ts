import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Ajv2020 } from 'ajv/dist/2020.js'
import { expect, test } from 'vitest'
import type { CanvasAsset, CanvasEvent, CanvasWorkspace } from '#shared/canvas/api.ts'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { PROJECT_ARCHIVE_CONTENT_TYPE } from '#shared/projects/project-archive.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { boardFile, libraryRef, node } from '../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../support/canvas/canvas-store.ts'
import { connectModel } from '../support/connected-model.ts'
import { follow } from '../support/follow-stream.ts'
import { startMediaProviders } from '../support/media/media-providers.ts'
import { solidImage } from '../support/media/sample-media.ts'
import type { ScriptedStep } from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

const BOARD = '/projects/:projectId/canvas/boards/:boardId'
const addText = (id: string): CanvasOp[] => [{ op: 'add-node', node: node(id, 'text') }]
const editing = (...edits: object[]): ScriptedStep[] => [
  { calls: [{ name: 'canvas_edit', args: { edits } }] },
  { text: 'Done.' },
]

async function startWithProject(service?: TestService) {
  service ??= await startTestService()
  const { id: projectId, workspacePath } = await service.ask<ProjectRecord>('/projects', { name: 'Fox' })
  const params = { projectId, boardId: 'main' }
  const nodeIds = async (from = service) =>
    (await from.call(`GET ${BOARD}`, { params }))!.board.nodes.map(({ id }) => id)
  return { service, params, nodeIds, url: `/projects/${projectId}/canvas`, ...canvasFolder(workspacePath) }
}

async function startConversation(service: TestService, projectId: string) {
  const model = await connectModel(service, { aside: 'Fox' })
  const { id } = await service.ask<{ id: string }>(`/projects/${projectId}/conversations`, {})
  const url = `/projects/${projectId}/conversations/${id}`
  const events = await follow(service, `/projects/${projectId}/events`)
  /** Runs a turn to its end, and returns the address of its checkpoint. */
  const turn = async (request: object, steps: ScriptedStep[]) => {
    model.reply(...steps)
    await service.ask(`${url}/turns`, request)
    for (;;) {
      const { data: event } = await events.next<RuntimeEvent | undefined>()
      if (event?.type === 'checkpoint.completed') return `${url}/checkpoints/${event.data.checkpointId}`
    }
  }
  return {
    turn,
    lastRequest: () => JSON.stringify(model.requests.findLast(({ body }) => body.tools)!.body.messages),
  }
}

async function filesIn(folder: string) {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  return new Map(await Promise.all(paths.map(async (path) => [path, await readFile(path, 'utf8')] as const)))
}

test('the agent designs a game: a stream hears it, the next turn knows it, and undo and reapply restore every byte', async () => {
  const { service, params, url, path } = await startWithProject()
  const { turn, lastRequest } = await startConversation(service, params.projectId)
  const stream = await follow(service, `${url}/events`)
  await stream.next()
  expect((await stream.next()).frame).toBe('data: ["workspace","board","jobs"]')

  const checkpoint = await turn(
    { prompt: 'Design a game about a fox' },
    editing(
      { op: 'add', type: 'document', title: 'Fox Run', markdown: 'The fox jumps twice.' },
      { op: 'add', type: 'text', id: 'note', title: 'Draft', width: 200 },
      { op: 'update', id: 'note', title: null, width: null, parentId: null },
    ),
  )
  let event: CanvasEvent = []
  while (Array.isArray(event)) event = (await stream.next<CanvasEvent>()).data
  const board = { ...params, boardId: event.boardId }
  const opened = (await service.call(`GET ${BOARD}`, { params: board }))!
  expect(event).toMatchObject({ revision: opened.revision, ops: { length: 3 } })
  expect(opened.board.nodes[1]).toEqual(node('note', 'text', {}, { position: { x: 656, y: 96 } }))
  const written = await filesIn(path(''))
  const json = (name: string) => JSON.parse(written.get(path(name))!)
  for (const [schema, file] of Object.entries({ index: 'index', board: `boards/${board.boardId}` }))
    expect(
      new Ajv2020({ strict: false }).validate(json(`schemas/${schema}.schema.json`), json(`${file}.json`)),
    ).toBe(true)

  const context = { kind: 'design-document', label: 'Design', text: 'stale' }
  await turn({ prompt: 'How does it play?', contexts: [context] }, [
    { calls: [{ name: 'canvas_read', args: {} }] },
    { text: 'Well.' },
  ])
  for (const told of ['Game design: ', 'Fox Run', 'The fox jumps twice.', ': 2 nodes'])
    expect(lastRequest()).toContain(told)

  // The person pans, and the client sends its keys in another order.
  const { nodes, ...rest } = opened.board
  await service.call(`PUT ${BOARD}`, { params: board, body: { ...opened, board: { nodes, ...rest } } })
  await service.ask(`${checkpoint}/undo`, {})
  expect(existsSync(path(''))).toBe(false) // an empty folder would be refused for its missing index
  await service.ask(`${checkpoint}/reapply`, {})
  expect(await filesIn(path(''))).toEqual(written)
})

test('undo and reapply of a turn that generated a picture restore the board, the records and the picture', async () => {
  const { service, params, url, workspace, path, writeBoard } = await startWithProject()
  const { turn } = await startConversation(service, params.projectId)
  await writeBoard([])
  const { customProvider } = await startMediaProviders()
  const { id: provider } = await service.ask<{ id: string }>(
    '/settings/models/providers/custom',
    customProvider,
  )
  await service.ask('/image-models/default', { provider, id: 'openai-images' }, 'PUT')
  const state = async () => {
    const { assets, unavailableAssets } = await service.ask<CanvasWorkspace>(`${url}/workspace`)
    const pictures = assets.map(async ({ id, path }) => [id, await readFile(join(workspace, path), 'base64')])
    return { files: await filesIn(path('')), pictures: await Promise.all(pictures), unavailableAssets }
  }

  const before = await state()
  const checkpoint = await turn({ prompt: 'Draw a fox' }, [
    { calls: [{ name: 'generate_image', args: { prompt: 'A fox' } }] },
    { text: 'Done.' },
  ])
  const after = await state()
  expect(after.pictures).toHaveLength(1)
  await service.ask(`${checkpoint}/undo`, {})
  expect(await state()).toEqual(before)
  await service.ask(`${checkpoint}/reapply`, {})
  expect(await state()).toEqual(after)
})

test.each(['removed and opened again', 'exported and imported', 'duplicated'])(
  'what a canvas shows of a message is still there when its project is %s',
  async (fate) => {
    const service = await startTestService()
    const workspacePath = await temporaryFolder()
    const { id: projectId } = await service.ask<ProjectRecord>('/projects', { workspacePath })
    const local = async (path: string, content: string | Promise<Buffer>) => {
      await mkdir(dirname(join(workspacePath, '.brivalto/local', path)), { recursive: true })
      await writeFile(join(workspacePath, '.brivalto/local', path), await content)
      return `.brivalto/local/${path}`
    }
    const picture = (tone: string) => solidImage(2, 2, tone).png().toBuffer()
    const sent = await local('references/fox.png', picture('red'))
    const [older, linked, notes] = await Promise.all([
      local('references/older.png', picture('blue')),
      local('attachments/a/files/map (1).png', picture('green')),
      local('attachments/a/files/notes.txt', 'Notes'),
    ])
    const { write, writeBoard } = canvasFolder(workspacePath)
    await writeBoard(
      [
        node('older', 'asset', { assetId: 'older', mediaType: 'image' }),
        node('notes', 'file', { path: notes }),
      ],
      { documents: ['gone', 'huge', 'design'].map((id) => ({ id, title: id })) },
    )
    await write('documents/huge.md', 'x'.repeat(3_000_000))
    await write('documents/design.md', `![Map](../../${linked.replace(' ', '%20')})`)
    const assets = { older: { name: 'older.png', path: older } }
    await writeFile(join(workspacePath, '.brivalto/assets.json'), JSON.stringify({ version: 2, assets }))

    const putOnBoard = () =>
      service.call('POST /projects/:projectId/canvas/assets/media', {
        params: { projectId },
        body: { projectId, path: sent },
      })
    const { id: assetId } = await putOnBoard()
    expect((await putOnBoard()).id).toBe(assetId)
    const fox = node('fox', 'image', { images: [libraryRef(assetId)] })
    await service.call(`POST ${BOARD}/ops`, {
      params: { projectId, boardId: 'main' },
      body: { ops: [{ op: 'add-node', node: fox }] },
    })

    const next = async () => {
      if (fate === 'duplicated') return service.ask<ProjectRecord>(`/projects/${projectId}/duplicate`, {})
      if (fate === 'removed and opened again') {
        await service.ask(`/projects/${projectId}?keep=1`, undefined, 'DELETE')
        return service.ask<ProjectRecord>('/projects', { workspacePath })
      }
      const archive = await service.request(`/projects/${projectId}/export`, { method: 'POST' })
      const headers = { 'content-type': PROJECT_ARCHIVE_CONTENT_TYPE }
      const body = new Uint8Array(await archive.arrayBuffer())
      return (await service.request('/projects/import', { body, headers })).json() as Promise<ProjectRecord>
    }
    const copy = await next()
    const canvas = await service.ask<CanvasWorkspace>(`/projects/${copy.id}/canvas/workspace`)
    expect([canvas.assets.length, canvas.unavailableAssets]).toEqual([2, []])
    const opened = await service.call(`GET ${BOARD}`, { params: { projectId: copy.id, boardId: 'main' } })
    const shown = opened!.board.nodes.flatMap(({ type, data }) => (type === 'file' ? data.path : []))
    const [, link] = /\(\.\.\/\.\.\/(.*)\)$/.exec(canvas.documents[0]!.markdown)!
    for (const path of [...shown, decodeURIComponent(link!)])
      expect((await readFile(join(copy.workspacePath, path))).length, path).toBeGreaterThan(0)
  },
)

test('a person, the agent and an editor change one board, and nothing is lost', async () => {
  const { service, params, nodeIds, read, write, writeBoard } = await startWithProject()
  const { turn } = await startConversation(service, params.projectId)
  await writeBoard([])
  const stale = (await service.call(`GET ${BOARD}`, { params }))!
  const mine = ['__proto__', 'constructor', 'a', 'b', 'c', 'd']
  const sendMine = () =>
    mine.map((id) => service.call(`POST ${BOARD}/ops`, { params, body: { ops: addText(id) } }))
  const [edit, done] = editing({ op: 'add', type: 'text', id: 'agent' })
  let sent: Promise<unknown>[] = []
  const withMine = () => {
    sent = sendMine()
    return edit as object
  }
  await turn({ prompt: 'Add a note' }, [withMine, done!])
  await Promise.all(sent)
  await write(
    'boards/main.json',
    boardFile([...JSON.parse(await read('boards/main.json')).nodes, node('editor', 'text')]),
  )

  const refused = await service.request(`/projects/${params.projectId}/canvas/boards/main`, {
    method: 'PUT',
    body: stale,
  })
  expect([refused.status, await refused.json()]).toEqual([
    409,
    { error: 'The board changed. Reload the latest board before saving.' },
  ])
  await service.call(`PUT ${BOARD}`, { params, body: (await service.call(`GET ${BOARD}`, { params }))! })
  expect((await nodeIds()).sort()).toEqual([...mine, 'agent', 'editor'].sort())
})

test('killed in the middle of its writes, the canvas opens with every change that was answered', async () => {
  const doomed = await startTestService()
  const { service, params, nodeIds, writeBoard } = await startWithProject(doomed)
  await writeBoard([])
  const answered: string[] = []
  const send = async (id: string) => {
    await service.call(`POST ${BOARD}/ops`, { params, body: { ops: addText(id) } })
    if (answered.push(id) === 10) void doomed.kill()
  }
  await Promise.allSettled(Array.from({ length: 40 }, (_, at) => send(`n${at}`)))
  await service.stop()

  const restarted = await startTestService({ dataDirectory: service.dataDirectory })
  expect(await nodeIds(restarted)).toEqual(expect.arrayContaining(answered))
})

test('media is uploaded, shared between projects, and leaves the canvas with its file', async () => {
  const { service, params, url, nodeIds, writeBoard } = await startWithProject()
  const other = await startWithProject(service)
  await writeBoard([])
  const upload = (path: string, body?: Uint8Array) =>
    service.request(url + path, {
      method: 'POST',
      body,
      headers: body && { 'content-type': 'application/octet-stream' },
    })

  const response = await upload(
    '/assets?name=art/hero.png&mediaType=image/png',
    await solidImage(3, 2).png().toBuffer(),
  )
  const asset = (await response.json()) as CanvasAsset
  expect([response.status, asset]).toMatchObject([
    201,
    { name: 'hero.png', mediaType: 'image', width: 3, height: 2 },
  ])
  const source = { projectId: params.projectId, path: asset.path }
  expect(await service.ask(`${url}/assets/media`, source)).toEqual(asset)
  expect(await service.ask(`${other.url}/assets/media`, source)).toMatchObject({
    size: asset.size,
    id: asset.id, // what is known of it goes along
  })
  const { path: directory } = await service.ask<{ path: string }>(`${url}/folders`, { name: 'pack' })
  expect(await (await upload(`/files?name=empty.txt&directory=${directory}`)).json()).toEqual({
    path: '.brivalto/media/files/pack/empty.txt',
  })

  const ops: CanvasOp[] = [{ op: 'add-node', node: node('hero', 'asset', { assetId: asset.id }) }]
  await service.call(`POST ${BOARD}/ops`, { params, body: { ops } })
  await service.call('DELETE /projects/:projectId/assets', { params, query: { path: asset.path } })
  expect(await nodeIds()).toEqual([])
})

test('each route answers with its status, and a refusal with a sentence', async () => {
  const { service, params, url, writeBoard } = await startWithProject()
  await writeBoard([])
  const { board, revision } = (await service.call(`GET ${BOARD}`, { params }))!
  const listing = await service.ask<{ revision: string }>(`${url}/workspace`)
  const cases: [request: string, body: unknown, status: number, error?: string][] = [
    ['PUT /boards/main/view', { x: 1, y: 2, zoom: 3 }, 204],
    [`GET /boards/main?knownRevision=${revision}`, undefined, 204],
    [`GET /workspace?knownRevision=${listing.revision}`, undefined, 204],
    ['GET /workspace?knownRevision=a&knownRevision=b', undefined, 200],
    ['PUT /boards/none/view', { x: 1, y: 2, zoom: 3 }, 404, 'Canvas board not found'],
    ['PUT /boards/other', { board, revision }, 400, 'Invalid canvas board update'],
    ['PUT /boards/main', { board: { ...board, more: 1 }, revision }, 400, 'Invalid canvas board update'],
    [
      'POST /boards/main/ops',
      { ops: [{ op: 'remove-node', id: 'a', more: 1 }] },
      400,
      'Invalid canvas operations',
    ],
    ['PATCH /boards/main', { name: 'A', direction: 1 }, 400],
    ['PATCH /boards/main', {}, 400],
    ['PATCH /boards/main', { direction: -1 }, 200],
    ['PATCH /boards/main', { name: 'A' }, 200],
    ['DELETE /boards/main', undefined, 409, 'Keep at least one board'],
    ['POST /boards', { name: 'B' }, 201],
    ['GET ', undefined, 200],
    ['GET ?documentId=a/b', undefined, 400, 'Invalid document ID'],
    ['PUT ', { revision }, 400, 'Invalid canvas document update'],
    ['POST /documents', { title: `e${'\u0301'.repeat(300)}` }, 400],
    ['POST /documents', { title: '' }, 201],
    ['PUT /main-document', { documentId: 'none' }, 404, 'Document not found'],
    [
      'POST /documents/none/images',
      { assetId: 'a' },
      400,
      'Asset a is not recorded in .brivalto/assets.json',
    ],
    ['POST /documents/none/generate', { instruction: 'Write', revision }, 404, 'Document not found'],
    ['POST /tables', { title: '' }, 201],
    ['GET /tables/none', undefined, 404, 'Table not found'],
    ['PUT /tables/none', { revision }, 400, 'Invalid canvas table update'],
    ['POST /assets?name=a.png&mediaType=image/png', undefined, 400, 'File is empty'],
    ['POST /assets/media', { projectId: 'none', path: 'a.png' }, 404, 'Project not found'],
    ['POST /assets/media', { projectId: params.projectId, path: 'a.png' }, 500, 'File not found'],
    ['POST /files?name=a.txt', {}, 415, 'Send the file as application/octet-stream'],
  ]
  for (const [request, body, status, error] of cases) {
    const [method, path] = request.split(' ')
    const response = await service.request(url + path, { method, body })
    expect([request, response.status, error && (await response.json())]).toEqual([
      request,
      status,
      error && expect.objectContaining({ error }),
    ])
  }

  const stale = await service.request(`${url}/boards`, {
    body: { name: 'C' },
    headers: { 'x-workspace-version': 'old' },
  })
  expect([stale.status, await stale.json()]).toMatchObject([409, { code: 'workspace_stale' }])
  for (const path of ['workspace', 'events'])
    expect((await service.request(`/projects/none/canvas/${path}`)).status).toBe(404)
})
