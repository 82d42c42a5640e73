/*
 * Exercises the Doubao adapter against a local vendor server, from the request it sends to the
 * audio, metadata or error it gives back. Most tests call `setUp`, optionally replace the server's
 * answer for one endpoint, generate, and then inspect what the server recorded. The last two work
 * without that server: one feeds hand-made streams straight to the chunk parser, the other builds
 * a provider with a key for a single service.
 */
import { expect, test } from 'vitest'
import type { AudioRequest } from '#shared/media/audio/audio.ts'
import {
  brokenOff,
  jsonAnswer,
  redirectTo,
  type Answer,
} from '../../../../tests/support/media/media-providers.ts'
import { failureOf, startVendorClients } from '../../../../tests/support/media/vendor-clients.ts'
import { CUSTOM_ORIGIN, VENDOR_KEY } from '../../../../tests/support/media/vendor-server/index.ts'
import { DoubaoSpeechProvider } from './doubao-speech-provider.ts'
import { parseChunkedResponse } from './speech-stream.ts'

const TTS = 'seed-tts-2.0'
const SEED = 'seed-audio-1.0'
/**
 * Maps a model id to the request line under which `server.answer` replaces the reply, so a test
 * can name the model alone.
 */
const LINES = { [TTS]: 'POST /api/v3/tts/unidirectional', [SEED]: 'POST /api/v3/tts/create' }
const RYAN = 'en_male_ryan_uranus_bigtts'
const entry = { word: 'GIF', replacement: 'jif' }

/**
 * Starts a new server for each test, so `server.requests` and `server.paid()` hold only that
 * test's calls. The prompt has spaces around it on purpose: the bodies expected below contain the
 * trimmed 'Hi'.
 */
async function setUp() {
  const { server, clients } = await startVendorClients()
  const generate = (id: string, input: Partial<AudioRequest> = {}) =>
    clients.audio[0]!.generate({ model: { provider: 'volcengine-tts', id }, prompt: ' Hi ', ...input })
  return { server, generate }
}

test('speech is joined from its pieces, in the default voice', async () => {
  const { server, generate } = await setUp()
  const { bytes, metadata } = await generate(TTS, { voiceId: ' ' })
  const { body, headers } = server.paid()[0]!
  expect(bytes).toEqual(server.results.audio)
  // No voice was given but a blank one, and no vendor log id is expected, so `providerRequestId`
  // has to equal the id the client itself put in the request header.
  expect(metadata).toMatchObject({
    codec: 'mp3',
    channels: 1,
    usageCharacters: 12,
    providerRequestId: headers['x-api-request-id'],
  })
  expect(body).toEqual({
    req_params: { text: 'Hi', speaker: 'my_voice', audio_params: { format: 'mp3', sample_rate: 24_000 } },
  })
})

test("a cloned voice has its own resource, and options travel as the additions' text", async () => {
  const { server, generate } = await setUp()
  await generate(TTS, {
    voiceKind: 'cloned',
    dialect: 'yue',
    pitch: 0,
    speed: 10,
    pronunciation: [entry],
    output: { bitRate: 32_000 },
  })
  const { body, headers } = server.paid()[0]!
  expect(headers['x-api-resource-id']).toBe('seed-icl-2.0')
  // `additions` is compared as one string, so the order of its keys matters here. Pitch 0 must
  // still appear in it, which guards against treating zero as an option left out.
  expect(body.req_params).toMatchObject({
    model: 'seed-tts-2.0-standard',
    audio_params: { bit_rate: 32_000, speech_rate: 10 },
    additions:
      '{"explicit_dialect":"yue","post_process":{"pitch":0},"pronunciation_dict":{"tone":["GIF/jif"]},"disable_default_bit_rate":true}',
  })
})

test('Seed Audio gets its instructions as sentences', async () => {
  const { server, generate } = await setUp()
  // The success code comes as text here, so a strict comparison with the number would fail this
  // test.
  server.answer(LINES[SEED], {
    code: '20000000',
    audio: server.results.audio.toString('base64'),
    duration: 3.2,
    original_duration: 4,
  })
  const { metadata } = await generate(SEED, {
    durationSeconds: 2.5,
    language: 'en',
    style: ' calm ',
    silenceMs: 0,
  })
  // The request asks for 48,000 Hz while the metadata must say 44,100, so the sample rate can't
  // simply be copied from the request. The 3.2 and 4 seconds of the answer become 3200 and 4000
  // milliseconds.
  expect(metadata).toMatchObject({ durationMs: 3200, originalDurationMs: 4000, sampleRate: 44_100 })
  expect(server.paid()[0]!.body).toEqual({
    model: SEED,
    text_prompt: 'Create audio approximately 2.5 seconds long. Language: en. Delivery: calm. Hi',
    audio_config: { format: 'mp3', sample_rate: 48_000, pitch_rate: 0, speech_rate: 0, loudness_rate: 0 },
    watermark: { aigc_watermark: false, aigc_metadata: { enable: true } },
  })
})

test('what a model does not take is refused before anything is sent', async () => {
  const { server, generate } = await setUp()
  // Each case holds a model id, the input that differs from the valid default, and the message
  // expected. Limits are tested just past their edge, such as 10,001 characters where 10,000 are
  // allowed.
  const cases: [string, Partial<AudioRequest>, string][] = [
    ['other', {}, 'The selected Doubao Speech model is unavailable'],
    [TTS, { prompt: 'a'.repeat(10_001) }, 'Speech text must be 10,000 characters or fewer'],
    [TTS, { voiceId: 'a b' }, 'Choose a Volcengine Speaker ID or configure a default voice'],
    [TTS, { speed: 1.5 }, 'Speech rate must be an integer between -50 and 100'],
    [TTS, { output: { format: 'wav' } }, 'Doubao Speech supports MP3 or Ogg Opus output'],
    [
      TTS,
      { output: { format: 'ogg_opus', sampleRate: 24_000 } },
      'Unsupported Doubao Speech format or sample rate',
    ],
    [TTS, { output: { channels: 2 } }, 'Doubao Speech currently returns mono audio'],
    [TTS, { language: 'xx' }, 'Unsupported speech language'],
    [TTS, { voiceKind: 'cloned', style: ' ' }, 'Voice instructions are unavailable for cloned voices'],
    [TTS, { voiceId: RYAN, style: 'calm' }, 'Ryan does not follow voice instructions'],
    [TTS, { voiceModel: 'expressive' }, 'A voice model can only be selected for cloned voices'],
    [TTS, { voiceId: RYAN, dialect: 'yue' }, 'Ryan does not support dialects'],
    [TTS, { ssml: '<speak/>', pronunciation: [entry] }, 'Use SSML or a pronunciation dictionary separately'],
    [
      TTS,
      { voiceId: 'ja_female_bv024_uranus_bigtts', ssml: '<speak/>' },
      'SSML is available for Chinese and English voices only',
    ],
    [TTS, { pronunciation: [entry, entry] }, 'Invalid or duplicate pronunciation entry'],
    [
      SEED,
      { prompt: 'a'.repeat(2745) },
      'Seed Audio prompt must be 2744 characters or fewer, including linked text',
    ],
    [
      SEED,
      { durationSeconds: 0 },
      'Seed Audio target duration must be greater than 0 and no more than 120 seconds',
    ],
    [SEED, { output: { channels: 1 } }, 'Seed Audio does not expose channel selection'],
    [SEED, { dialect: 'yue' }, 'The selected Seed Audio model does not support these TTS-specific options'],
    [SEED, { output: { sampleRate: 40_000 } }, 'Unsupported Seed Audio format or sample rate'],
    [
      SEED,
      { prompt: 'a'.repeat(2744), style: 'b'.repeat(300) },
      'The combined prompt, style and instructions exceed 3000 characters',
    ],
  ]
  // `failureOf` gives the status and the message as one text, so this also fixes the status at 400
  // for every case.
  for (const [id, input, message] of cases)
    expect(await failureOf(generate(id, input))).toBe(`400 ${message}`)
  // Checked once after the whole table: a single case that reached the network would leave an
  // entry here.
  expect(server.requests).toEqual([])
})

// Covers failures by HTTP status, by a code inside a successful answer, by malformed content and
// by a broken connection. Code 55 becomes 429 when its message speaks of a quota but 502 without a
// message. Where the vendor repeats the key, the text must arrive redacted.
test.each<[keyof typeof LINES, Answer, string]>([
  [TTS, jsonAnswer(401, { message: `Bad ${VENDOR_KEY}` }), '503 Doubao Speech: Bad [redacted]'],
  [TTS, redirectTo(CUSTOM_ORIGIN), '502 Could not reach Doubao Speech: The request was redirected'],
  [TTS, { code: 55, message: `quota exceeded for ${VENDOR_KEY}` }, '429 quota exceeded for [redacted]'],
  [TTS, { code: 45 }, '400 Doubao Speech failed with code 45'],
  [TTS, { code: 20_000_000 }, '502 Doubao Speech returned no audio'],
  [TTS, { data: 'a-b' }, '502 Provider returned invalid audio data'],
  [TTS, [], '502 Invalid speech stream event'],
  [TTS, Buffer.from('<html>'), '502 Doubao Speech returned an invalid streaming response'],
  [TTS, brokenOff, '502 Could not read the speech stream'],
  [SEED, { code: 55 }, '502 Seed Audio request failed with code 55'],
  [SEED, { audio: 7 }, '502 Seed Audio returned no audio'],
  [SEED, Buffer.from('null'), '502 Could not read audio response: Expected a JSON object'],
  [
    SEED,
    redirectTo(CUSTOM_ORIGIN),
    '502 Could not complete Seed Audio generation: The request was redirected',
  ],
])('%s fails, case %#', async (id, answer, failure) => {
  const { server, generate } = await setUp()
  server.answer(LINES[id], answer)
  expect(await failureOf(generate(id))).toBe(failure)
  // Exactly one request shows that a failed call is not retried, which matters because generation
  // is paid.
  expect(server.requests).toHaveLength(1)
})

test('a stream may be cut anywhere, and one without end is given up', async () => {
  // One byte per chunk is the hardest split: it cuts through JSON, line ends and the multi-byte
  // characters of the Chinese message below, so the parser must carry incomplete pieces over to
  // the next chunk.
  const byteByByte = (text: string) =>
    parseChunkedResponse(
      new Response(ReadableStream.from([...Buffer.from(text)].map((byte) => Uint8Array.of(byte)))),
    )
  // Mixes a CRLF, an empty line, audio after the closing event and a last line without a line end.
  // 'YQ==' and 'Yg==' decode to 'a' and 'b', so the result 'ab' shows that neither piece is lost.
  const text = '{"data":"YQ=="}\r\n\n{"code":20000000,"usage":{"text_words":2}}\n{"data":"Yg=="}'
  expect(await byteByByte(text)).toEqual({ bytes: Buffer.from('ab'), usageCharacters: 2 })
  expect(await failureOf(byteByByte('{"code":5,"message":"失败"}'))).toBe('502 失败')

  // Delivers the same chunk whenever more is wanted and never closes, so the parser's own limits
  // are all that can end the read.
  const endless = (chunk: Buffer) =>
    parseChunkedResponse(new Response(new ReadableStream({ pull: (stream) => stream.enqueue(chunk) })))
  // Without a line end the buffered line grows until its limit stops it. The next stream has
  // complete lines, each carrying 786,432 decoded bytes, so there it is the total audio size that
  // runs over.
  expect(await failureOf(endless(Buffer.alloc(1 << 20, 'a')))).toBe('502 Speech response line is too large')
  expect(await failureOf(endless(Buffer.from(`{"data":"${'A'.repeat(1 << 20)}"}\n`)))).toBe(
    '502 Speech audio is too large',
  )
})

test('each service needs its own key', async () => {
  const key = (service: string) => (service === 'volcengine-seed-audio' ? 'key' : undefined)
  const provider = new DoubaoSpeechProvider({
    key,
    defaultVoiceId: () => undefined,
    enabled: () => true,
    request: fetch,
  })
  // Only the service with a key is listed. The speech call below has neither key nor voice, and
  // the 503 shows that the missing key is reported first, before the real `fetch` could be used.
  expect(provider.models().map(({ id }) => id)).toEqual([SEED])
  const speech = provider.generate({ model: { provider: 'volcengine-tts', id: TTS }, prompt: 'Hi' })
  expect(await failureOf(speech)).toBe('503 Doubao Speech is not connected')
})
