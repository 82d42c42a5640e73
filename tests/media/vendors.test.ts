/*
 * Three tests run the service against a vendor server of their own, which supplies the start
 * options, lists the paid requests in `paid()` and holds the expected bytes in `results`. Keys go
 * in through the settings routes, then assets are made either through agent tools or, for a voice
 * sample, by a direct request. Checks compare what comes back with `results`, and what was asked
 * with `paid()`. VENDOR_KEY doubles as the text to search for in logs, files and the diagnostics
 * archive. The searches come after `stop()`, except for the diagnostics, which need a running
 * service.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { fromBufferPromise } from 'yauzl'
import { MODEL_3D_PRESETS } from '#shared/media/model3d/model3d-presets.ts'
import { defaultImageSettings, defaultVideoSettings } from '#shared/models/custom-models/index.ts'
import { glbErrors, glbJson, texturedGlb } from '../support/media/glb.ts'
import { startMediaAgent } from '../support/media/media-agent.ts'
import { jsonAnswer } from '../support/media/media-providers.ts'
import { probeAudio, probeVideo } from '../support/media/sample-media.ts'
import { CUSTOM_ORIGIN, startVendorServer, VENDOR_KEY } from '../support/media/vendor-server/index.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { logShownOnFailure, startTestService, type TestService } from '../support/test-service.ts'

const ROOT = '/settings/models/providers'
/**
 * The order matters: the first test cuts VENDOR_IDS at 4 and 6 to get the expected video, audio
 * and 3D vendors. A new path has to join its group, and the cuts then move with it.
 */
const KEY_PATHS = [
  'volcengine-ark/seedance-key',
  'byteplus-modelark/seedance-key',
  'minimax-video-cn/minimax-key',
  'minimax-video-global/minimax-key',
  'volcengine-tts',
  'elevenlabs',
  'meshy',
  'tripo',
  'hyper3d',
]
/**
 * Keeps the part before the slash, so 'volcengine-ark/seedance-key' gives 'volcengine-ark' and
 * 'meshy' stays whole. The ids keep the order of KEY_PATHS.
 */
const VENDOR_IDS = KEY_PATHS.map((path) => path.split('/')[0]!)
/**
 * Returns the response without checking its status, which lets the damaged-file test read the 400.
 */
const saveKey = (service: TestService, path: string) =>
  service.request(`${ROOT}/${path}`, { method: 'PUT', body: { apiKey: VENDOR_KEY } })
const prompt = 'A fox'

/** Keeps all that a service prints. */
function recordedLog() {
  // Text also goes on to the log shown on failure, so recording hides nothing from whoever reads a
  // failed run. Pieces are joined without a separator, so a string split over two writes is still
  // found.
  const shown = logShownOnFailure()
  let text = ''
  const line = (more: string) => {
    text += more
    shown.line(more)
  }
  const stream = () => ({ write: (chunk: Uint8Array) => line(Buffer.from(chunk).toString()), flush() {} })
  return { log: { line, stream }, text: () => text }
}

/**
 * Latin-1 turns each byte into one character, so binary files can be searched like text. A key
 * inside compressed data would not be found this way, which is why `diagnosticsText` unpacks its
 * archive first. Paths are returned, not a count, so that a failed check names the files.
 */
async function filesWithKey(folder: string) {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  const texts = await Promise.all(paths.map((path) => readFile(path, 'latin1')))
  return paths.filter((_path, index) => texts[index]!.includes(VENDOR_KEY))
}

async function diagnosticsText(service: TestService) {
  const response = await service.request('/diagnostics/export', { method: 'POST' })
  const archive = await fromBufferPromise(Buffer.from(await response.arrayBuffer()))
  let text = ''
  for await (const entry of archive.eachEntry())
    text += (await buffer(await archive.openReadStreamPromise(entry))).toString()
  return text
}

test(
  'with saved keys the agent makes an asset at every vendor, and no key is left anywhere',
  { timeout: 180_000 },
  async () => {
    await using vendors = await startVendorServer()
    const { log, text: logText } = recordedLog()
    // Both services get these same options, so the second one finds the data directory of the
    // first and writes to the same recorded log.
    const options = { ...(await vendors.serviceOptions(await temporaryFolder())), log }
    const first = await startTestService(options)
    await Promise.all(KEY_PATHS.map((path) => saveKey(first, path)))
    // The first service is stopped before the next one starts, so the keys used from here on come
    // from storage, not from memory.
    await first.stop()

    const service = await startTestService(options)
    const catalogs = await Promise.all(
      ['image', 'video', 'audio', 'model3d'].map((kind) =>
        service.ask<{ models: { provider: string }[] }>(`/${kind}-models/catalog`),
      ),
    )
    // The Set reduces many models to one entry for each provider, in order of first appearance.
    // The slices give four video vendors, two for audio and the last three for 3D.
    expect(catalogs.map(({ models }) => [...new Set(models.map(({ provider }) => provider))])).toEqual([
      ['volcengine-ark'],
      VENDOR_IDS.slice(0, 4),
      VENDOR_IDS.slice(4, 6),
      VENDOR_IDS.slice(6),
    ])

    const agent = await startMediaAgent(service)
    // Compares the number of paid requests before and after one tool call. Calls must therefore
    // run one after another; two at once would count each other's requests.
    const make = async (tool: string, args: object, paidRequests = 1) => {
      const before = vendors.paid().length
      const asset = await agent.saved(await agent.call(tool, args))
      expect(vendors.paid().length - before).toBe(paidRequests)
      return { bytes: asset.bytes, path: join(agent.project.workspacePath, asset.path) }
    }

    const imageModel = { provider: 'volcengine-ark', id: 'doubao-seedream-5-0-260128' }
    expect((await make('generate_image', { prompt, imageModel })).bytes).toEqual(vendors.results.image)
    for (const model of [
      { provider: 'byteplus-modelark', id: 'dreamina-seedance-2-5-260628' },
      { provider: 'minimax-video-cn', id: 'MiniMax-H3' },
    ])
      expect(await probeVideo((await make('generate_video', { prompt, model })).path)).toMatchObject({
        codec: 'h264',
        frames: 10,
      })
    for (const model of [
      { provider: 'elevenlabs', id: 'eleven_v4' },
      { provider: 'volcengine-tts', id: 'seed-tts-2.0' },
      { provider: 'volcengine-tts', id: 'seed-audio-1.0' },
    ]) {
      const { path } = await make('generate_audio', { prompt, model, voiceId: 'narrator' })
      // With precision 0, `closeTo` accepts a difference below 0.5, so any length between 0.5 and
      // 1.5 seconds passes.
      expect(await probeAudio(path)).toEqual({ codec: 'mp3', seconds: expect.closeTo(1, 0) })
    }
    for (const provider of ['meshy', 'tripo', 'hyper3d'] as const) {
      const model = { provider, id: MODEL_3D_PRESETS[provider][0]!.id }
      const { bytes } = await make('generate_3d_asset', { operation: 'text', prompt, model, texture: false })
      expect(bytes).toEqual(vendors.results.model)
    }

    // One rig and three batches; the same character again pays for its batch alone.
    await agent.write('fox.glb', await texturedGlb())
    // The indexes run from 0 to 24, so 'Action 30' further down is an action not yet paid for.
    const actions = Array.from({ length: 25 }, (_, index) => `Action ${index}`)
    const { bytes } = await make('animate_3d_asset', { modelPath: 'fox.glb', actions }, 4)
    expect([glbJson(bytes).animations!.length, await glbErrors(bytes)]).toEqual([25, []])
    await make('animate_3d_asset', { modelPath: 'fox.glb', actions: ['Action 30'] }, 1)

    // The vendor's error repeats the key, so the refusal shown to the agent, the log and the
    // diagnostics each have a key to redact. This has to come before the export and the searches
    // below.
    vendors.answer('POST /v1/music', jsonAnswer(401, { detail: `Unknown key ${VENDOR_KEY}` }))
    const refusal = await agent.call('generate_audio', {
      prompt,
      model: { provider: 'elevenlabs', id: 'music_v1' },
    })
    expect(refusal).toContain('ElevenLabs: Unknown key [redacted]')
    expect(await diagnosticsText(service)).not.toContain(VENDOR_KEY)
    // Stopping first means that whatever is logged or written during the stop is searched too.
    await service.stop()
    expect(logText()).toContain('Unknown key [redacted]')
    expect(logText()).not.toContain(VENDOR_KEY)
    expect([
      ...(await filesWithKey(options.dataDirectory)),
      ...(await filesWithKey(agent.project.workspacePath)),
    ]).toEqual([])
  },
)

test("a custom provider's models run on the vendors' clients", async () => {
  await using vendors = await startVendorServer()
  const service = await startTestService(await vendors.serviceOptions(await temporaryFolder()))
  const agent = await startMediaAgent(service)
  const language = {
    api: 'openai-completions',
    contextWindow: 128_000,
    maxTokens: 16_000,
    reasoning: false,
    supportsImages: false,
  }
  // One model id carries three usages. The 3D usage has a base address of its own, which is why
  // its request below goes to /v3 while the other two go to the provider's /api/v3.
  const usages = {
    image: defaultImageSettings('volcengine-images'),
    video: { ...defaultVideoSettings(), protocol: 'seedance' },
    '3d': {
      ...MODEL_3D_PRESETS.tripo[0]!.settings,
      operations: ['image', 'text'],
      baseUrl: `${CUSTOM_ORIGIN}/v3`,
    },
  }
  const { id: provider } = await service.ask<{ id: string }>(`${ROOT}/custom`, {
    name: 'Studio',
    api: 'openai-completions',
    baseUrl: `${CUSTOM_ORIGIN}/api/v3`,
    authentication: 'api_key',
    apiKey: 'studio-key',
    modelConfigurationVersion: 2,
    models: [{ id: 'own', name: 'Own', ...language, usages }],
  })
  const model = { provider, id: 'own' }
  await agent.saved(await agent.call('generate_image', { prompt, imageModel: model }))
  await agent.saved(await agent.call('generate_video', { prompt, model }))
  await agent.saved(await agent.call('generate_3d_asset', { operation: 'text', prompt, model }))
  // The three calls were awaited in turn, so the paid requests stand in the same order.
  expect(vendors.paid().map(({ line, headers }) => `${line} ${headers.authorization}`)).toEqual([
    'POST /api/v3/images/generations Bearer studio-key',
    'POST /api/v3/contents/generations/tasks Bearer studio-key',
    'POST /v3/generation/text-to-model Bearer studio-key',
  ])
})

test('a damaged key file costs only its own vendor; the others are listed, sampled, switched and removed', async () => {
  await using vendors = await startVendorServer()
  const { log, text: logText } = recordedLog()
  const options = await vendors.serviceOptions(await temporaryFolder())
  // The key is put in without quotes, which breaks the JSON but leaves the key in the file. A log
  // message that quoted the bad content would fail the last check.
  const damaged = `{"version":1,"apiKey":${VENDOR_KEY}}`
  await writeFile(join(options.dataDirectory, 'tripo.json'), damaged)
  const service = await startTestService({ ...options, log })
  // Keeps the order in which the service lists its providers, not the order of saving: meshy is
  // saved first below, yet volcengine-tts comes first.
  const connected = async () =>
    (await service.ask<{ id: string; configured: boolean }[]>('/settings/providers'))
      .filter(({ id, configured }) => configured && VENDOR_IDS.includes(id))
      .map(({ id }) => id)

  const refused = await saveKey(service, 'tripo')
  expect([refused.status, await refused.json()]).toEqual([
    400,
    { error: 'Tripo settings are unreadable; fix or update the file before changing settings' },
  ])
  for (const path of ['meshy', 'volcengine-tts', 'volcengine-ark/seedance-key']) await saveKey(service, path)
  expect(await connected()).toEqual(['volcengine-tts', 'meshy', 'volcengine-ark'])
  expect(await service.ask(`${ROOT}/meshy/models`)).toMatchObject({
    canAddCustomModel: true,
    models: { length: MODEL_3D_PRESETS.meshy.length },
  })

  const sample = () =>
    service.request(`${ROOT}/volcengine-tts/preview`, {
      body: { text: 'Boom', model: 'seed-audio-1.0', voiceId: 'v' },
    })
  const played = await sample()
  expect([played.headers.get('content-type'), Buffer.from(await played.arrayBuffer())]).toEqual([
    'audio/mpeg',
    vendors.results.audio,
  ])
  await service.ask(`${ROOT}/volcengine-tts/enabled`, { enabled: false }, 'PATCH')
  expect(await (await sample()).json()).toEqual({ error: 'Doubao Speech is disabled' })
  // One entry for two samples shows that the disabled vendor was never asked. It also shows the
  // length request put in front of 'Boom'.
  expect(vendors.paid().map(({ body }) => [body.text_prompt, body.references])).toEqual([
    ['Create audio approximately 2 seconds long. Boom', undefined],
  ])

  // `connected()` runs once, before the loop, so the deletions do not change the list being
  // walked. Tripo is not in it, and its file must come through unchanged.
  for (const id of await connected()) await service.ask(`${ROOT}/${id}`, undefined, 'DELETE')
  expect(await connected()).toEqual([])
  expect(await readFile(join(options.dataDirectory, 'tripo.json'), 'utf8')).toBe(damaged)
  await service.stop()
  expect(logText()).toContain('Could not load the tripo key file')
  expect(logText()).not.toContain(VENDOR_KEY)
})
