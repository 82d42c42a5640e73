/*
 * Checks the decoding, inspection and bounded reading of what audio vendors send back. Real files
 * are made by FFmpeg, which has to be on the path, so the demuxer sees true containers. Streams
 * that never end prove that the readers stop by themselves. Error cases compare the message and
 * the status together.
 */
import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { audioHttpError, decodeAudioBase64, inspectAudio, readAudioJson } from './audio-media.ts'

/** Half a second of a tone, as FFmpeg writes it with these arguments. */
async function tone(name: string, options = '') {
  const path = join(await temporaryFolder(), name)
  const input = '-f lavfi -i sine=duration=0.5:sample_rate=48000'
  // The options follow the input, so FFmpeg applies them to the output, or takes a further input
  // from them. Trimming avoids an empty argument when there are none, and splitting at spaces
  // means that no option may contain one.
  await promisify(execFile)('ffmpeg', [...`${input} ${options}`.trim().split(' '), path])
  return readFile(path)
}

/**
 * Delivers 1 MiB at a time and never closes. A reader without a limit would hang or run out of
 * memory.
 */
const endless = () => new ReadableStream({ pull: (stream) => stream.enqueue(Buffer.alloc(2 ** 20, 'x')) })

test('base64 may be split over lines', () => {
  // Without the whitespace this is SUQzBA==, the four bytes of ID3 and 0x04.
  expect(decodeAudioBase64(' SUQz\r\nBA==\n')).toEqual(Buffer.from('ID3\x04'))
})

// In order: nothing at all, the URL-safe alphabet, too few characters for a byte, missing padding,
// leftover bits that aren't zero (AAB= encodes back as AAA=), and padding in the middle.
test.each(['', '-_-_', 'A===', 'AAAAAA', 'AAB=', 'AA==AA=='])('%j is no audio data', (text) => {
  expect(() => decodeAudioBase64(text)).toThrow('Provider returned invalid audio data')
})

test.each([
  { name: 'a.mp3', expected: 'mp3', codec: 'mp3' },
  { name: 'a.wav', expected: 'wav', codec: 'pcm-s16' },
  { name: 'a.opus', expected: 'ogg_opus', codec: 'opus' },
  { name: 'a.ogg', options: '-c:a libvorbis', expected: undefined, codec: 'vorbis' },
] as const)('$name is $codec', async ({ name, options, expected, codec }) => {
  // Vorbis is inspected with no expected format, since none of the three output formats allows it.
  const found = await inspectAudio(await tone(name, options), expected)
  expect(found).toMatchObject({ codec, sampleRate: 48_000, channels: 1 })
  // Lossy encoders work in whole frames and may pad the sound, so the length only has to be within
  // 60 ms of the 500.
  expect(Math.abs(found.durationMs - 500)).toBeLessThan(60)
})

// An Ogg file with Vorbis shows that the container alone isn't enough for ogg_opus. `-frames:a 0`
// writes a WAV without samples, and the second input adds a picture track beside the sound.
test.each([
  { name: 'a.wav', expected: 'mp3', message: 'Invalid mp3 audio: Expected mp3 audio' },
  {
    name: 'a.ogg',
    options: '-c:a libvorbis',
    expected: 'ogg_opus',
    message: 'Invalid ogg_opus audio: Expected ogg_opus audio',
  },
  {
    name: 'a.wav',
    options: '-frames:a 0',
    expected: 'wav',
    message: 'Invalid wav audio: Audio contains no playable samples',
  },
  {
    name: 'a.mp4',
    options: '-f lavfi -i color=size=16x16:duration=0.1',
    expected: undefined,
    message: 'Invalid reference audio: Expected an audio-only file',
  },
] as const)('$message', async ({ name, options, expected, message }) => {
  // Passing 502 shows that the caller's status replaces the default 400.
  await expect(inspectAudio(await tone(name, options), expected, 502)).rejects.toMatchObject({
    message,
    statusCode: 502,
  })
})

test('an error page is no audio', async () => {
  // The rest of the message comes from the demuxer, so only the prefix and the presence of a
  // reason are checked.
  await expect(inspectAudio(Buffer.from('<html>'), 'mp3')).rejects.toThrow(/^Invalid mp3 audio: ./)
})

// The array is valid JSON and still refused, and the endless body is stopped by the size limit.
test.each([
  { body: null, message: 'Provider returned an empty response' },
  { body: '[]', message: 'Could not read audio response: Expected a JSON object' },
  { body: endless(), message: 'Could not read audio response: Audio response is too large' },
])('$message', async ({ body, message }) => {
  await expect(readAudioJson(new Response(body))).rejects.toMatchObject({ message, statusCode: 502 })
})

// HTTP 403 decides by itself. Quota and access texts beat both the code and the HTTP status, and a
// code beginning with 5 turns HTTP 400 into 502. An empty body falls back to the status, and an
// endless one is cut at 2048 characters.
test.each([
  { status: 403, body: '{"message":"No access"}', statusCode: 503, reason: 'No access' },
  {
    status: 400,
    body: '{"code":45000000,"message":"Quota exceeded"}',
    statusCode: 429,
    reason: 'Quota exceeded',
  },
  {
    status: 500,
    body: '{"code":45000000,"message":"Access denied"}',
    statusCode: 503,
    reason: 'Access denied',
  },
  { status: 400, body: '{"code":55000000,"message":"Busy"}', statusCode: 502, reason: 'Busy' },
  { status: 500, body: null, statusCode: 502, reason: 'request failed (500)' },
  { status: 422, body: endless(), statusCode: 400, reason: 'x'.repeat(2048) },
])('HTTP $status with $body is $statusCode', async ({ status, body, statusCode, reason }) => {
  expect(await audioHttpError(new Response(body, { status }), 'Vendor')).toMatchObject({
    statusCode,
    message: `Vendor: ${reason}`,
  })
})
