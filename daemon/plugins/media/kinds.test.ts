import sharp, { type Sharp } from 'sharp'
import { expect, test } from 'vitest'
import type { AudioRequest } from '#shared/media/audio/audio.ts'
import { glbJson, makeGlb } from '../../../tests/support/media/glb.ts'
import { PROVIDER, startMediaPlugin } from '../../../tests/support/media/media-plugin.ts'
import { solidImage } from '../../../tests/support/media/sample-media.ts'
import type { Model3DGenerationInput } from '../../media/model3d/model3d.ts'

/** Refuses every request with what the adapter was given, so that nothing is made. */
const ECHO = 'start: (input) => ({ error: JSON.stringify(input) })'
const model = (id: string) => ({ provider: PROVIDER, id })

/** What the adapter was given, or the sentence of the refusal. */
async function outcome(generation: Promise<unknown>): Promise<unknown> {
  const { message } = await generation.then(
    () => expect.unreachable(),
    (error: Error) => error,
  )
  return message.startsWith('Acme: {') ? JSON.parse(message.slice('Acme: '.length)) : message
}

const sized = { resolutions: ['1K'], aspectRatios: ['1:1'] }
const grain = { type: 'number', title: 'Grain', minimum: 1, maximum: 5 }
const IMAGES = [
  { id: 'plain', resolutions: ['1K'], aspectRatios: [], supportsAspectRatio: false, data: { tier: 1 } },
  { id: 'pixels', ...sized, maxReferenceImages: 2, maxReferenceImageDimension: 16, params: { grain } },
]

test('a picture is asked for only with what its model takes', async () => {
  const { providers } = await startMediaPlugin({
    media: { image: { models: IMAGES } } as never,
    adapter: `{ image: { ${ECHO} } }`,
  })
  const [listed] = await providers.images.imageProviders('en')
  const size = { resolution: '1K', aspectRatio: '1:1' }
  const generate = (index: number, input: object = {}) =>
    outcome(providers.images.generateImage(listed!.models[index]!, { prompt: 'A fox', ...size, ...input }))

  expect(await generate(0)).toEqual({
    model: 'plain',
    prompt: 'A fox',
    resolution: '1K',
    references: [],
    modelData: { tier: 1 },
  })
  expect(await generate(0, { params: { grain: 1 } })).toBe('plain has no setting grain. It has no settings.')
  expect(await generate(1, { params: { grain: 9 } })).toBe('Grain must be between 1 and 5')

  const jpeg = async (image: Sharp) => ({
    mediaType: 'image/jpeg' as const,
    data: (await image.jpeg().toBuffer()).toString('base64'),
  })
  // The first is stored lying on its side, as a phone does.
  const images = [
    await jpeg(solidImage(32, 8).withMetadata({ orientation: 6 })),
    await jpeg(solidImage(16, 8)),
  ]
  const { references, params } = (await generate(1, { images })) as {
    references: { mediaType: string; base64: string }[]
    params: object
  }
  const scaled = await sharp(Buffer.from(references[0]!.base64, 'base64')).metadata()
  expect([params, references[0]!.mediaType, scaled.width, scaled.height, references[1]!.base64]).toEqual([
    { grain: 1 },
    'image/png',
    4,
    16,
    images[1]!.data,
  ])
})

const SPEECH = {
  id: 'reader',
  kinds: ['speech'],
  readsText: true,
  maxTextCharacters: 20,
  speedRange: [-20, 20],
}
const VOICES = [
  { id: 'fox', name: 'Fox' },
  { id: 'owl', name: 'Owl' },
]
const UNSTORABLE_VOICE = { id: 'Radio Host (US)', name: 'Radio host' }

test.each<[Partial<AudioRequest>, unknown]>([
  [{}, { model: 'reader', kind: 'speech', prompt: 'Hello', format: 'mp3', voiceId: 'fox' }],
  [
    { voiceId: 'owl', speed: 5, pitch: 3, output: { sampleRate: 8000 } },
    expect.objectContaining({ voiceId: 'owl', speed: 5 }),
  ],
  [{ prompt: ' ' }, 'Audio needs a prompt'],
  [{ prompt: 'x'.repeat(21) }, 'The selected audio model takes up to 20 characters'],
  [{ speed: 1.5 }, 'The selected audio model takes a speed from -20 to 20'],
  [{ voiceId: 'cat' }, "The selected voice isn't one this model speaks in"],
  [{ output: { format: 'wav' } }, 'The selected audio model does not support wav. Supported formats: mp3.'],
  [{ output: { channels: 2 } }, 'The selected audio model does not support this channel count'],
])('speech with %o', async (request, result) => {
  const { providers } = await startMediaPlugin({
    media: { audio: { models: [{ ...SPEECH, voices: [...VOICES, UNSTORABLE_VOICE] }] } } as never,
    adapter: `{ audio: { ${ECHO} } }`,
  })
  const [adapter] = await providers.audioAdapters(() => true)
  expect([adapter!.defaultVoiceId!(), await adapter!.voices!({})]).toEqual(['fox', { voices: VOICES }])
  expect(await outcome(adapter!.generate({ prompt: 'Hello', ...request, model: model('reader') }))).toEqual(
    result,
  )
})

test.each([
  ['{ voices: [{ id: "fox", name: "Fox", previewUrl: "https://b.test/a" }] }', { voices: [VOICES[0]] }],
  [
    '{ voices: [{ id: "fox", name: "A" }, { id: "fox", name: "B" }] }',
    'The plugin returned an invalid or repeated voice',
  ],
  ['{ voices: [], nextPageToken: "2" }', 'The plugin returned an invalid next voice page token'],
  ['host.fetch("https://api.acme.test/", { method: "POST" })', /Voice queries must be read-only$/],
])('the voices %s', async (answer, result) => {
  const { providers, log } = await startMediaPlugin({
    media: { audio: { listVoices: true, models: [SPEECH] } } as never,
    adapter: `{ audio: { voices: async (query, host) => (${answer}) } }`,
  })
  const [adapter] = await providers.audioAdapters(() => true)
  const page = adapter!.voices!({ pageToken: '2' })
  if (typeof result === 'string' || result instanceof RegExp) return expect(page).rejects.toThrow(result)
  expect(await page).toEqual(result)
  return expect(log).toEqual([
    "Media adapter: Left out the preview of voice fox: https://b.test isn't a host the plugin declares",
  ])
})

const polycount = { min: 100, max: 1000, default: 500 }
const PNG = 'iVBORw0KGgo='
const picture = { mediaType: 'image/png', data: PNG }

test.each<[string, Partial<Model3DGenerationInput>, unknown]>([
  [
    'maker',
    { operation: 'text', prompt: ' A fox ' },
    expect.objectContaining({ prompt: 'A fox', targetPolycount: 500, texture: true, pbr: false }),
  ],
  [
    'maker',
    { images: [picture] },
    expect.objectContaining({ operation: 'image', references: [expect.objectContaining({ byteLength: 8 })] }),
  ],
  ['maker', { images: [picture, picture] }, 'The selected 3D model takes 1 to 1 pictures'],
  ['maker', { operation: 'text' }, 'Text-to-3D needs a prompt'],
  [
    'maker',
    { operation: 'text', prompt: 'A fox', targetPolycount: 7 },
    '3D poly count must be between 100 and 1000',
  ],
  [
    'maker',
    { images: [{ mediaType: 'image/jpeg', data: PNG }] },
    '3D reference must be a PNG, JPEG or WebP image up to 20 MB',
  ],
  ['changer', { operation: 'remesh' }, 'Processing needs a source GLB and inputFiles'],
  ['changer', { operation: 'remesh', source: Buffer.from('not a model') }, 'The source must be a GLB model'],
  [
    'changer',
    { operation: 'retexture', source: Buffer.alloc(12) },
    'Retexture needs a prompt or one reference image',
  ],
])('the 3D model %s with %o', async (id, input, result) => {
  const { providers } = await startMediaPlugin({
    media: {
      '3d': {
        inputFiles: true,
        models: [{ id: 'maker', operations: ['text', 'image'], polycount, texture: true }],
        processing: { id: 'changer', operations: ['remesh', 'retexture'], polycount },
      },
    } as never,
    adapter: `{ '3d': { ${ECHO} } }`,
  })
  const [listed] = await providers.models3D.model3DProviders()
  const selected = id === 'maker' ? listed!.models[0]! : listed!.processing!
  const generation = providers.models3D.generate3D(selected, { model: model(id), images: [], ...input })
  expect(await outcome(generation)).toEqual(result)
})

test('animation batches must be rigged, and share one axis', async () => {
  const { providers } = await startMediaPlugin({
    media: {
      '3d': {
        inputFiles: true,
        models: [{ id: 'maker', operations: ['text'], polycount }],
        processing: { id: 'rig', operations: ['animate'], polycount },
      },
    } as never,
    // An action's id is the name of its file, and the axis that the output names.
    adapter: `{ '3d': { start: ({ actionIds }) => ({ outputs: actionIds.map((id) => {
      const [name, forwardAxis] = id.split(' ')
      return { url: 'https://api.acme.test/' + name, forwardAxis }
    }) }) } }`,
    async answer(url) {
      const name = new URL(url).pathname.slice(1)
      return new Response(new Uint8Array(await makeGlb(name === 'still' ? undefined : [name])))
    },
  })
  const source = await makeGlb()
  const animate = (...actionIds: string[]) =>
    providers.models3D.animate3D(model('rig') as never, { model: source, actionIds })

  const { bytes, metadata } = await animate('walk +Z', 'run +Z')
  expect([glbJson(bytes).animations?.map(({ name }) => name), metadata]).toEqual([
    ['walk', 'run'],
    { forwardAxis: '+Z' },
  ])
  await expect(animate('walk +X', 'run +Z')).rejects.toThrow(
    'The plugin returned inconsistent animation axes',
  )
  await expect(animate('walk', 'still')).rejects.toThrow('a model without rigged animation clips')
  await expect(animate('walk', 'walk')).rejects.toThrow('Choose 1 to 30 different animations')
})
