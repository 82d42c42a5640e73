import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import type { AudioRequest } from '#shared/media/audio/audio.ts'
import { jsonAnswer, redirectTo, type Answer } from '../../../../tests/support/media/media-providers.ts'
import { failureOf, startVendorClients } from '../../../../tests/support/media/vendor-clients.ts'
import { CUSTOM_ORIGIN, VENDOR_KEY } from '../../../../tests/support/media/vendor-server/index.ts'
import type { ElevenLabsAudioProvider } from './elevenlabs-provider.ts'

async function setUp() {
  const { server, clients } = await startVendorClients()
  const provider = clients.audio[1] as ElevenLabsAudioProvider
  const generate = (id: string, input: Partial<AudioRequest> = {}) =>
    provider.generate({ model: { provider: 'elevenlabs', id }, prompt: ' Hi ', voiceId: 'a/b', ...input })
  return { server, provider, generate }
}

function endless(response: ServerResponse) {
  const block = Buffer.alloc(1 << 20)
  new Readable({
    read() {
      this.push(block)
    },
  }).pipe(response)
}

test('each kind of model has its own endpoint and body', async () => {
  const { server, generate } = await setUp()
  const { metadata } = await generate('eleven_v4', { speed: 5, language: 'Chinese' })
  await generate('eleven_flash_v2_5', { speed: 100, language: 'zh-cn' })
  await generate('eleven_text_to_sound_v3', { durationSeconds: 0.5, loop: true })
  await generate('music_v1', { durationSeconds: 12.3456, instrumental: false })
  expect(metadata).toEqual({
    durationMs: expect.closeTo(1050, -2),
    sampleRate: 44_100,
    channels: 1,
    codec: 'mp3',
  })
  expect(server.paid()[0]!.query).toBe('?output_format=mp3_44100_128')
  expect(server.paid().map(({ line, body }) => [line, body])).toEqual([
    ['POST /v1/text-to-speech/a%2Fb', { text: 'Hi', model_id: 'eleven_v4' }],
    [
      'POST /v1/text-to-speech/a%2Fb',
      { text: 'Hi', model_id: 'eleven_flash_v2_5', language_code: 'zh', voice_settings: { speed: 1.2 } },
    ],
    [
      'POST /v1/sound-generation',
      { text: 'Hi', model_id: 'eleven_text_to_sound_v3', duration_seconds: 0.5, loop: true },
    ],
    [
      'POST /v1/music',
      { prompt: 'Hi', model_id: 'music_v1', force_instrumental: false, music_length_ms: 12_346 },
    ],
  ])
})

test('what a model does not take is refused before anything is sent', async () => {
  const { server, generate } = await setUp()
  const cases: [string, Partial<AudioRequest>, string][] = [
    ['scribe_v2', {}, "The selected ElevenLabs model can't generate audio"],
    [
      'eleven_v4',
      { output: { format: 'wav' } },
      'The selected audio model does not support wav. Supported formats: mp3.',
    ],
    ['eleven_v4', { prompt: 'a'.repeat(10_001) }, 'Speech text is empty or too long'],
    ['eleven_v4', { voiceId: ' ' }, 'Choose an ElevenLabs voice'],
    ['music_v1', { prompt: ' ' }, 'Add a prompt before generating'],
    ['music_v1', { durationSeconds: Number.NaN }, 'Eleven Music v1 makes audio from 3 to 600 seconds long'],
  ]
  for (const [id, input, message] of cases)
    expect(await failureOf(generate(id, input))).toBe(`400 ${message}`)
  expect(server.requests).toEqual([])
})

test.each<[Answer, string | RegExp]>([
  [
    jsonAnswer(401, { detail: { message: `Unknown key ${VENDOR_KEY}` } }),
    '503 ElevenLabs: Unknown key [redacted]',
  ],
  [jsonAnswer(422, { detail: [{ msg: 'x'.repeat(800) }] }), /^400 ElevenLabs: x{500}$/],
  [503, '502 ElevenLabs: ElevenLabs request failed (503)'],
  [redirectTo(`${CUSTOM_ORIGIN}/v1/music`), '502 Could not reach ElevenLabs: The request was redirected'],
  [200, '502 ElevenLabs returned invalid audio'],
  [endless, '502 ElevenLabs returned invalid audio'],
  [Buffer.from('<html>'), '502 Invalid mp3 audio: '],
])('fails, case %#', async (answer, failure) => {
  const { server, generate } = await setUp()
  server.answer('POST /v1/music', answer)
  expect(await failureOf(generate('music_v1'))).toMatch(failure)
  expect(server.requests).toHaveLength(1)
})

test('lists the voices that can be used', async () => {
  const { server, provider } = await setUp()
  const voices = [
    null,
    { voice_id: 'x' },
    { voice_id: 'a', name: 'A', preview_url: 'http://a.test', labels: { age: 'old', rank: 1 } },
  ]
  server.answer('GET /v2/voices', { voices, has_more: true, next_page_token: 'next' }, Buffer.from('<html>'))
  expect(await provider.voices({ search: ' old ', pageToken: 'p' })).toEqual({
    voices: [{ id: 'a', name: 'A', labels: { age: 'old' } }],
    nextPageToken: 'next',
  })
  expect(server.requests[0]!.query).toBe(
    '?page_size=100&include_total_count=false&search=old&next_page_token=p',
  )
  expect(await failureOf(provider.voices({}))).toBe('502 ElevenLabs returned an invalid voice list')
})

test('transcribes a file', async () => {
  const { server, provider } = await setUp()
  const model = { provider: 'elevenlabs', id: 'scribe_v2' }
  const input = {
    model,
    bytes: server.results.audio,
    mediaType: 'audio/mpeg',
    name: 'a.mp3',
    language: 'EN_us',
  }
  expect(await provider.transcribe(input)).toEqual({ text: 'Hello there.', language: 'en', model })
  expect(Object.fromEntries(server.paid()[0]!.body)).toMatchObject({
    model_id: 'scribe_v2',
    file: { name: 'a.mp3' },
    language_code: 'en',
  })
  expect(await failureOf(provider.transcribe({ ...input, bytes: Buffer.alloc(0) }))).toBe(
    '413 The audio is empty or too large to transcribe',
  )
})
