/*
 * Checks how ProviderAudio picks a model, trims the request and refuses what can't be done, along
 * with the option helpers it relies on. setUp builds three fake providers, one switched off, one
 * without a key and one ready, which all offer the same models from one table. Requests that reach
 * a provider are collected in `sent`, so a test can compare what was asked with what was passed
 * on. Table order matters, because several expectations depend on which suitable model comes
 * first.
 */
import { expect, test } from 'vitest'
import type { AudioCapabilities, AudioDefaults } from '#shared/media/audio/audio-catalog.ts'
import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'
import type { AudioRequest } from '#shared/media/audio/audio.ts'
import { ProviderAudio, type AudioAdapter } from './audio-generation.ts'
import { ignoredAudioOptions, validateAudioOutputFormat, validateControl } from './audio-options.ts'

/**
 * scribe stands first yet produces nothing, so choosing a model to generate with has to skip it.
 * scene's speedRange of [0, 0] leaves one possible speed, while reader has no range at all.
 */
const MODELS: Record<string, Omit<AudioCapabilities, 'formats'>> = {
  scribe: { produces: [], transcribes: true },
  effects: { produces: ['sound-effect'], supportsLoop: true },
  scene: {
    produces: ['speech', 'music'],
    maxDurationSeconds: 30,
    speedRange: [0, 0],
    supportsInstrumental: true,
  },
  reader: { produces: ['speech'], readsText: true, supportsSpeaker: true },
  songs: { produces: ['music'] },
}
/**
 * The default provider is the only ready one, so a bare ref(id) names a model that is in the
 * catalog.
 */
const ref = (id: string, provider = 'volcengine-tts') => ({ provider, id })
const model = (id: string) => ({ capabilities: { ...MODELS[id]!, formats: ['mp3', 'wav'] as const } })

/**
 * `ids` narrows the models that every provider offers; ['scribe'], for example, leaves nothing
 * that can generate.
 */
function setUp(defaults: AudioDefaults = {}, ids = Object.keys(MODELS)) {
  const sent: AudioRequest[] = []
  // `changes` is spread last, so a case overrides just the parts that make its provider different.
  const adapter = (id: string, name: string, changes: Partial<AudioAdapter> = {}): AudioAdapter => ({
    id,
    name,
    configured: () => true,
    enabled: () => true,
    // The providers that aren't ready offer models as well. If the catalog asked them, their
    // entries would show up in the result.
    models: () =>
      ids.map((modelId) => ({
        ...ref(modelId, id),
        ...model(modelId),
        name: modelId,
        providerName: name,
        protocol: 'plugin',
      })),
    // Echoes the model it was given, which lets a test see which one was chosen.
    transcribe: async ({ model }) => ({ text: 'Hello', model }),
    async generate(request) {
      sent.push(request)
      return { bytes: Buffer.of(1), mediaType: 'audio/mpeg', model: request.model }
    },
    ...changes,
  })
  const voices = async () => ({ voices: [] })
  // The first two have a voice list so that their refusals come from being off or without a key.
  // The ready one has none, which gives the 404 case.
  const adapters = [
    adapter('off', 'Off', { enabled: () => false, voices }),
    adapter('keyless', 'Keyless', { configured: () => false, voices }),
    adapter('volcengine-tts', 'Doubao Speech', { defaultVoiceId: () => 'vivi' }),
  ]
  return {
    audio: new ProviderAudio(
      async () => adapters,
      () => defaults,
    ),
    sent,
  }
}

test('the catalog lists every provider, and the models of those that are ready', async () => {
  // A default set to undefined must count as no default. `rest` would otherwise hold an empty
  // defaultModels object and fail the comparison.
  const { models, ...rest } = await setUp({ music: undefined }).audio.catalog()
  expect(models).toMatchObject(Object.keys(MODELS).map((id) => ref(id)))
  expect(rest).toEqual({
    providers: [
      { provider: 'off', name: 'Off', listsVoices: true, configured: true, state: 'disabled' },
      {
        provider: 'keyless',
        name: 'Keyless',
        listsVoices: true,
        configured: false,
        state: 'not_configured',
        message: 'Connect Keyless before generating audio.',
      },
      {
        provider: 'volcengine-tts',
        name: 'Doubao Speech',
        defaultVoiceId: 'vivi',
        configured: true,
        state: 'ready',
      },
    ],
  })
})

// In order: the first model that produces anything; a global default used although no kind was
// asked for; reader preferred to the earlier scene for speech; a default at a switched-off
// provider passed over for scene; and a project default that beats the global one.
test.each<{ kind?: AudioKind; global?: AudioDefaults; project?: AudioDefaults; chosen: string }>([
  { chosen: 'effects' },
  { global: { speech: ref('scene') }, chosen: 'scene' },
  { kind: 'speech', chosen: 'reader' },
  { kind: 'music', global: { music: ref('songs', 'off') }, chosen: 'scene' },
  { kind: 'music', global: { music: ref('scene') }, project: { music: ref('songs') }, chosen: 'songs' },
])('$kind with the defaults $global and $project uses $chosen', async ({ kind, global, project, chosen }) => {
  expect((await setUp(global).audio.resolveModel(undefined, kind, project))?.id).toBe(chosen)
})

// All three get the same request. effects makes one kind, so `kind` is dropped, and loop stays.
// scene makes two kinds and has a maximum length, so both options stay, while speed 20 becomes its
// fixed 0. reader keeps the voice and the speed.
test.each([
  { id: 'effects', kept: { loop: true, speed: 20 } },
  { id: 'scene', kept: { kind: 'music', durationSeconds: 5, instrumental: true, speed: 0 } },
  { id: 'reader', kept: { voiceId: 'vivi', speed: 20 } },
])('$id is sent only the options that it takes', async ({ id, kept }) => {
  const { audio, sent } = setUp()
  // forModel passes these through for every model, even where the capabilities don't mention
  // pitch.
  const always = { prompt: 'Rain', pitch: 2 }
  const options = {
    kind: 'music',
    durationSeconds: 5,
    loop: true,
    instrumental: true,
    voiceId: 'vivi',
    speed: 20,
  } as const
  // The request names another provider ID than the catalog does, yet the adapter must receive the
  // catalog's own reference.
  await audio.generate({ ...always, ...options, model: ref(id, 'volcengine-seed-audio') })
  // The strict comparison also fails on keys that are present but undefined, so dropped options
  // have to be gone altogether.
  expect(sent).toStrictEqual([{ ...always, ...kept, model: ref(id) }])
})

test('transcription uses the first model that transcribes', async () => {
  const recording = { bytes: Buffer.of(1), mediaType: 'audio/mpeg', name: 'line.mp3' }
  const { audio } = setUp()
  expect(await audio.transcribe(recording)).toEqual({ text: 'Hello', model: ref('scribe') })
  // songs is in the catalog but doesn't transcribe. Naming an unsuitable model is the caller's
  // mistake, hence 400, while having no transcriber at all gives 503.
  await expect(audio.transcribe({ ...recording, model: ref('songs') })).rejects.toMatchObject({
    statusCode: 400,
  })
  await expect(setUp({}, ['songs']).audio.transcribe(recording)).rejects.toMatchObject({ statusCode: 503 })
})

// Each case runs against a catalog that holds only scribe, so both generate calls fail before an
// adapter is reached. The last two call the validators directly and ignore `audio`. 1.5 lies
// within the range and fails only for not being whole.
test.each<[string, number, (audio: ProviderAudio) => Promise<unknown>]>([
  [
    'The selected audio model is unavailable',
    400,
    (audio) => audio.generate({ prompt: '', model: ref('scribe') }),
  ],
  [
    'No sound effect audio model is available. Connect an audio provider first.',
    503,
    (audio) => audio.generate({ prompt: '', kind: 'sound-effect' }),
  ],
  ['This audio provider has no voice list', 404, (audio) => audio.voices('volcengine-tts', {})],
  ['Off is disabled', 503, (audio) => audio.voices('off', {})],
  ['Connect Keyless before listing its voices', 503, (audio) => audio.voices('keyless', {})],
  [
    'The selected audio model does not support ogg_opus. Supported formats: mp3, wav.',
    400,
    async () => validateAudioOutputFormat(model('songs'), 'ogg_opus'),
  ],
  ['Pitch must be an integer between -12 and 12', 400, async () => validateControl(1.5, -12, 12, 'Pitch')],
])('%s', async (message, statusCode, ask) => {
  await expect(ask(setUp({}, ['scribe']).audio)).rejects.toMatchObject({ message, statusCode })
})

test("the options that a model won't use are named", () => {
  // Zeros count as given, so silenceMs, speed and pitch are reported. `instrumental: false` asks
  // for nothing and is not.
  const request = {
    output: { bitRate: 64_000 },
    silenceMs: 0,
    speed: 0,
    pitch: 0,
    loop: true,
    instrumental: false,
  } as const
  // The order is part of the result: the general options as the helper's table has them, then the
  // speech options, then the bit rate.
  expect(ignoredAudioOptions(model('songs'), request)).toEqual([
    'loop',
    'pitch',
    'speed',
    'silenceMs',
    'output.bitRate',
  ])
})
