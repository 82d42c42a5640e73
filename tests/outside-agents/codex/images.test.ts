import { mkdir, readdir, readFile, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  CodexImageProvider,
  type CodexConnection,
} from '../../../daemon/agent-runtimes/codex/image-provider.ts'
import { readCodexImage } from '../../../daemon/agent-runtimes/codex/images.ts'
import { solidImage } from '../../support/media/sample-media.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'
import { endOf, itemsOf, startConversation, turnOn } from '../conversation.ts'
import { startRig } from './driver-rig.ts'
import { installFakeCodex, type FakeTurn } from './fake-codex.ts'

const PNG = await solidImage(8, 8).png().toBuffer()
const IMAGE = { id: 'image', type: 'imageGeneration', status: 'completed', result: PNG.toString('base64') }
const MAX_BYTES = 32 * 1024 * 1024

test("an image is read from its item, or from its own thread's folder only", async () => {
  const HOME = await temporaryFolder()
  const images = join(HOME, '.codex/generated_images')
  const inThread = (name: string) => join(images, 'thread', name)
  await mkdir(inThread(''), { recursive: true })
  for (const path of [inThread('fox.png'), inThread('huge.png'), join(HOME, 'private.png')])
    await writeFile(path, PNG)
  await truncate(inThread('huge.png'), MAX_BYTES + 1)
  await symlink(join(HOME, 'private.png'), inThread('link.png'))
  await symlink(HOME, join(images, 'linked'))

  for (const [item, expected, threadId = 'thread'] of [
    [{ result: `data:image/png;base64,${Buffer.concat([PNG], MAX_BYTES).toString('base64')}` }, 'image/png'],
    [{ result: '', savedPath: inThread('fox.png') }, 'image/png'],
    [{ result: `data:image/gif;base64,${IMAGE.result}` }, 'invalid or oversized image data'],
    [{ result: 'AAAA' }, 'unsupported or invalid image'],
    [{ savedPath: inThread('huge.png') }, 'invalid or oversized image file'],
    [{ savedPath: inThread('link.png') }, "outside this thread's generated-images directory"],
    [{ savedPath: join(HOME, 'private.png') }, 'resolves outside this thread', 'linked'],
    [{ savedPath: join(HOME, 'private.png') }, 'no usable generated image', '../..'],
  ] as const) {
    const read = readCodexImage(item, threadId, { HOME })
    expect(await read.then(({ mediaType }) => mediaType, String)).toContain(expected)
  }
})

test("through the service, Codex's pictures reach a project from its own turn and from our tool", async () => {
  const bin = await temporaryFolder()
  const codex = await installFakeCodex(bin)
  onTestFinished(() => codex.close())
  const service = await startTestService({ environment: { BRIVALTO_AGENT_PATH: bin } })
  expect(await service.call('POST /settings/models/providers/codex-cli/images/recheck')).toMatchObject({
    status: 'connected',
  })
  await turnOn(service, 'codex-cli')
  const chat = await startConversation(service, { provider: 'codex-cli', id: 'sol' })
  const [started] = [codex.nextTurn(), await chat.send('Draw a fox')]
  const turn = await started

  void codex.nextTurn().then((job) => job.complete(IMAGE)) // the job doesn't wait for its turn's end
  const answer = await turn.ask('item/tool/call', {
    tool: 'brivalto_generate_image',
    callId: 'call',
    arguments: { prompt: 'A hare' },
  })
  expect(answer).toMatchObject({ success: true })
  expect(codex.sent('thread/start').at(-1)).toMatchObject({
    permissions: 'brivalto-image',
    config: { 'features.image_generation': true, 'features.shell_tool': false },
  })

  turn.complete(IMAGE)
  turn.end()
  const finished = await chat.finished()
  expect(endOf(finished).status).toBe('completed')
  const [path] = /[^" ]*codex-\w{24}\.png/.exec(JSON.stringify(itemsOf(finished, 'dynamicToolCall')))!
  expect(await readFile(join(chat.project.workspacePath, path))).toEqual(PNG)
})

test('a picture in a planning turn is not saved, and fails the turn', async () => {
  const saveGeneratedImage = vi.fn()
  const { begin } = await (await startRig()).open({ saveGeneratedImage })
  const { turn, outcome } = await begin({ readOnly: true })
  turn.complete(IMAGE)
  turn.end()
  expect(await outcome).toMatchObject({
    error: 'Codex image could not be delivered: Cannot import generated images during a planning turn',
  })
  expect(saveGeneratedImage).not.toHaveBeenCalled()
})

test.each<[string, number | undefined, (turn: FakeTurn, stop: AbortController) => void]>([
  ['Codex returned no image', 502, (turn) => turn.end()],
  ['Over the limit', 502, (turn) => turn.end('failed', { error: { message: 'Over the limit' } })],
  ['Check account access', 502, (turn) => (turn.complete({ ...IMAGE, status: 'failed' }), turn.end())],
  ['unsupported or invalid image', 503, (turn) => (turn.complete({ ...IMAGE, result: 'AAAA' }), turn.end())],
  ['Codex exited with code 3', 502, (turn) => turn.server.die()],
  ['Stopped', undefined, (_turn, stop) => stop.abort(new Error('Stopped'))],
])('a job fails with "%s", and leaves nothing behind', async (message, statusCode, act) => {
  const { codex, folder } = await startRig()
  const { path } = codex
  const provider = new CodexImageProvider(folder, async () => ({
    path,
    realPath: path,
    env: {},
    auth: { status: 'signed-in' },
  }))
  const stop = new AbortController()
  void codex.nextTurn().then((turn) => act(turn, stop))
  const failure = await provider.generate({ prompt: 'A fox' }, stop.signal).catch((error) => error)
  expect([failure.message, failure.statusCode]).toEqual([expect.stringContaining(message), statusCode])
  expect(await readdir(join(folder, 'sessions'))).toEqual([])
  await expect.poll(() => codex.servers[0]!.isRunning).toBe(false)
})

test('status checks are shared, a recheck sees a later sign-in, and a bad reference starts nothing', async () => {
  const first = Promise.withResolvers<CodexConnection | undefined>()
  const connect = vi.fn(async (recheck: boolean) =>
    recheck ? { path: '', realPath: '', env: {}, auth: { status: 'signed-in' as const } } : first.promise,
  )
  const provider = new CodexImageProvider('', connect)
  expect(provider.summarySnapshot(true)).toMatchObject({ authStatus: 'unknown', configured: false })
  const [catalog, rechecked] = [provider.catalog(), provider.recheck(true)]
  first.resolve(undefined)
  expect(await catalog).toMatchObject({
    models: [],
    providers: [{ message: expect.stringContaining('not found') }],
  })
  expect(await rechecked).toEqual(provider.summarySnapshot(true))
  expect(await rechecked).toMatchObject({ status: 'connected' })

  const images = [{ mediaType: 'image/png' as const, data: btoa('GIF89a') }]
  await expect(provider.generate({ prompt: 'A fox', images })).rejects.toMatchObject({ statusCode: 400 })
  expect(connect.mock.calls).toEqual([[false], [true]])
})
