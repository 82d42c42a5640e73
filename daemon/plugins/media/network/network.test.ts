import { expect, test } from 'vitest'
import { startMediaPlugin } from '../../../../tests/support/media/media-plugin.ts'
import type { HostFetchRequest } from '../sandbox/index.ts'
import { audioResponseEncoding, readEncodedAudio } from './audio-response.ts'
import { allowedUrl, AdapterNetwork } from './index.ts'
import { MediaInputFiles } from './input-files.ts'

const KEY = 'acme/key+"0123456789'
const URL_ = 'https://api.acme.test/jobs'

async function setUp(
  answer: (init: RequestInit) => Response | Promise<Response> = () => new Response('{}'),
  auth?: object,
) {
  const { item } = await startMediaPlugin({ media: {}, adapter: '{}' })
  if (auth) Object.assign(item.media, { auth })
  const sent: [string, RequestInit][] = []
  const network = new AdapterNetwork(
    { everyProject: async () => [], values: { secret: () => KEY, view: () => ({}) } },
    async (url, init = {}) => {
      sent.push([new Request(url).url, init])
      return answer(init)
    },
  )
  const send = (init: Partial<HostFetchRequest>, options: object = {}) =>
    network.fetch(item as never, { url: URL_, ...init }, { signal: new AbortController().signal, ...options })
  return { item, sent, send }
}

test.each([
  ['https://api.acme.test:8443/', undefined],
  ['http://localhost:9000/', undefined],
  ['http://localhost:9001/', /approved local HTTP port, without a user name$/],
  ['http://api.acme.test/', /approved local HTTP port, without a user name$/],
  ['https://me@api.acme.test/', /without a user name$/],
  ['https://elsewhere.test:1/', "elsewhere.test:1 isn't in the plugin's capabilities.network"],
  ['jobs', 'host.fetch needs HTTPS or an approved local HTTP port'],
])('%s is reached only when the plugin declares it', async (url, refusal) => {
  const { item } = await setUp()
  item.entry.manifest.capabilities!.network = ['api.acme.test', 'localhost:9000']
  if (refusal) expect(() => allowedUrl(item as never, url)).toThrow(refusal)
  else expect(allowedUrl(item as never, url).href).toBe(url)
})

test('the key is sent where the manifest says, and an answer shows neither it nor rounded numbers', async () => {
  const spelled = KEY.replace('a', '\\u0061').replace('"', '\\"')
  const answer = `{ "id": 1234567890123456789, "key": "${spelled}", "in url": "${encodeURIComponent(KEY)}" }`
  const { send, sent } = await setUp(() => new Response(answer, { headers: { location: `/?key=${KEY}` } }))
  const { body, headers } = await send({ auth: true, method: 'post', headers: { cookie: 'a=1', 'x-a': 'b' } })
  expect(body).toBe('{ "id": 1234567890123456789, "key": "[key]", "in url": "[key]" }')
  expect(headers.location).toBe('/?key=[key]')
  const [, { headers: sentHeaders, method, redirect }] = sent[0]!
  expect([method, redirect, Object.fromEntries(new Headers(sentHeaders))]).toEqual([
    'POST',
    'manual',
    { authorization: `Bearer ${KEY}`, 'x-a': 'b' },
  ])
  expect((await send({})).body).toBe(answer)

  const byQuery = await setUp(undefined, { query: 'key' })
  await byQuery.send({ auth: true })
  expect(new URL(byQuery.sent[0]![0]).searchParams.get('key')).toBe(KEY)
})

test.each([
  [{ method: 'connect' }, "host.fetch can't send CONNECT"],
  [{ responseType: 'file' }, 'Binary responses require host.submit in a recoverable audio generation'],
  [{ decode: {} }, 'Audio decoding and request IDs require a recoverable file response'],
  [{ submission: 'a' }, 'host.submit is only available during a recoverable generation'],
  [{ multipart: [] }, 'Multipart needs generation-owned input files'],
])('%o is refused', async (init, message) => {
  const { send, sent } = await setUp()
  await expect(send(init)).rejects.toThrow(message)
  expect(sent).toEqual([])
})

test('an answer that is too large, or never comes, names only the host', async () => {
  const large = await setUp(() => new Response(new Uint8Array(20 * 2 ** 20 + 1)), { query: 'key' })
  await expect(large.send({ auth: true })).rejects.toThrow('api.acme.test answered with more than 20 MB')
  const never = ({ signal }: RequestInit) =>
    new Promise<Response>((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)))
  const slow = await setUp(never, { query: 'key' })
  await expect(slow.send({ auth: true }, { timeoutMs: 50 })).rejects.toThrow(
    /^api\.acme\.test could not be reached in time$/,
  )
})

test('input files are named by their content, and only their own generation can send them', async () => {
  const files = new MediaInputFiles()
  const fox = await files.add(Buffer.from('fox'), 'image/png', 'fox.png')
  expect(await files.add(Buffer.from('fox'), 'image/png', 'other.png')).toEqual(fox)
  expect(files.json({ list: [{ $mediaFile: fox.file }], id: 1 })).toBe(
    '{"list":["data:image/png;base64,Zm94"],"id":1}',
  )
  const form = files.multipart([
    { name: 'a', file: fox.file },
    { name: 'a', value: 'b' },
  ])
  expect(form.getAll('a')).toEqual([expect.objectContaining({ name: 'fox.png', type: 'image/png' }), 'b'])

  const deep = Array.from({ length: 65 }).reduce((inner) => [inner], {})
  const refused: [() => unknown, string][] = [
    [() => files.json({ $mediaFile: fox.file, more: 1 }), 'Invalid media file placeholder'],
    [() => files.json({ $mediaFile: fox.file, mediaType: 'png' }), 'Invalid media file type'],
    [() => new MediaInputFiles().json({ $mediaFile: fox.file }), 'Media input file is not available'],
    [() => files.json(deep), 'Media request JSON is too complex'],
    [() => files.multipart([{ name: 'a', file: fox.file, filename: '../a' }]), 'Invalid multipart filename'],
  ]
  for (const [send, message] of refused) expect(send).toThrow(message)
})

const events = {
  format: 'jsonl',
  audioField: 'sound',
  eventField: 'event',
  audioEvent: 'sound',
  errorEvent: 'error',
  finalEvent: 'end',
}
const status = { format: 'jsonl', audioField: ['data', 'sound'], statusField: 'code', successCodes: [0] }
const single = { ...status, format: 'json', encoding: 'hex', statusOnlyOnError: true }

test.each([
  [events, '{"event":"start","n":1}\n{"event":"sound","sound":"Zm"}', /invalid audio data/],
  [
    events,
    '{"event":"sound","sound":"Zm94"}\n{"event":"end","n":1}',
    { sound: 'fox', metadata: { event: 'end', n: 1 } },
  ],
  [events, '{"event":"sound","sound":"Zm94"}', 'Audio response ended before it finished'],
  [events, '{"event":"error","message":"No voice"}', 'Audio response failed: No voice'],
  [
    status,
    '{"code":0,"data":{"sound":"Zm94","a":1}}\n\n{"code":0,"data":{"sound":"Zm94"}}',
    { sound: 'foxfox', metadata: { code: 0, data: {} } },
  ],
  [
    status,
    '{"code":0,"data":{"sound":"Zm94"}}\n{"code":7,"message":"Busy"}',
    'Audio response failed with code 7: Busy',
  ],
  [status, '{"code":0}', 'Encoded audio response contains no audio'],
  [status, '<html>', 'Invalid encoded audio JSON'],
  [single, '{"data":{"sound":"666F78"}}', { sound: 'fox', metadata: { data: {} } }],
  [single, '{"data":{"sound":"666"}}', 'Invalid hexadecimal audio field'],
  [single, '{"data":{"sound":null}}', 'Invalid encoded audio field'],
  [single, '\n', 'Encoded audio response contains no audio'],
])('%o reads %s', async (encoding, text, outcome) => {
  // One byte at a time, so that lines and characters are cut everywhere.
  const answer = new Response(ReadableStream.from([...Buffer.from(text)].map((byte) => Uint8Array.of(byte))))
  const reading = readEncodedAudio(answer, audioResponseEncoding(encoding))
  if (typeof outcome === 'string' || outcome instanceof RegExp)
    return expect(reading).rejects.toThrow(outcome)
  const { bytes, metadata } = await reading
  return expect({ sound: bytes.toString(), metadata }).toEqual(outcome)
})

test.each([
  { ...events, format: 'json' },
  { ...events, errorEvent: 'sound' },
  { ...status, audioField: ['code', 'sound'] },
  { ...status, successCodes: [1.5] },
  { ...status, statusOnlyOnError: true },
  { ...status, audioField: ['constructor'] },
  { ...status, more: 1 },
])('%o describes no audio', (encoding) => {
  expect(() => audioResponseEncoding(encoding)).toThrow('Invalid audio response encoding')
})
