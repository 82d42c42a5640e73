/*
 * Measures the media side of plugins in this process: one adapter step beside the bare QuickJS
 * engine, requests to a local server while four adapters loop forever, and the decoding of 64 MiB
 * of streamed audio. `runStep` supplies the adapter runs with a fixed `fetch` answer, so no
 * network time enters them. The audio is decoded in two shapes, many short lines and a single huge
 * one, each beside a plain parse of the same bytes.
 */
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { EvalFlags, QuickJS } from 'quickjs-wasi'
import { closeServer, listen } from '../daemon/core/http/loopback.ts'
import { readEncodedAudio } from '../daemon/plugins/media/network/audio-response.ts'
import { runMediaAdapter } from '../daemon/plugins/media/sandbox/index.ts'
import { EXAMPLE_MEDIA_PLUGIN } from '../tests/plugins/plugin-folders.ts'
import type { Bench, Measurement } from './run.ts'
import { timed } from './support/timing.ts'

const STEPS = 40
const RUNS = 5
const AUDIO_BYTES = 64 * 2 ** 20
const CHUNK_BYTES = 64 * 1024

const bench: Bench = async () => [
  await adapterStep(),
  await requestsBesideSpinningAdapters(),
  await encodedAudio('in lines of 64 KiB', 64 * 1024),
  await encodedAudio('as one line', AUDIO_BYTES),
]
export default bench

/** A step that does nothing, beside the engine on its own. */
async function adapterStep(): Promise<Measurement> {
  const source = await readFile(join(EXAMPLE_MEDIA_PLUGIN, 'adapter.js'), 'utf8')
  // This module has no `require` of its own, so one is made to find the engine's binary in the
  // installed package.
  const path = createRequire(import.meta.url).resolve('quickjs-wasi/quickjs.wasm')
  // Compiled once and outside the timing, so the reference pays for creating an engine and
  // evaluating the module, not for compiling WebAssembly.
  const wasm = await WebAssembly.compile(await readFile(path))
  const ours: number[] = []
  const bare: number[] = []
  for (let run = 0; run < STEPS; run++) {
    ours.push(await timed(() => runStep(source, 'cancel')))
    bare.push(
      await timed(async () => {
        const vm = await QuickJS.create({ wasm })
        const module = vm.evalCode(source, 'adapter.js', EvalFlags.TYPE_MODULE)
        // The module's promise settles through the engine's job queue, so the pending jobs have to
        // run before it is awaited.
        vm.executePendingJobs()
        await vm.resolvePromise(module)
      }),
    )
  }
  // The fastest runs are compared, as they hold the least disturbance from the rest of the
  // machine.
  return {
    what: "A step of a plugin's media adapter",
    ours: Math.min(...ours),
    reference: Math.min(...bare),
    referenceName: 'the bare engine evaluating the same module',
    limit: 2,
  }
}

async function requestsBesideSpinningAdapters(): Promise<Measurement> {
  const server = createServer((_request, response) => response.end('ok'))
  const origin = await listen(server, 0)
  const ask = async () => (await fetch(origin)).text()
  // An untimed request first, so that setting up `fetch` and the connection is not taken for a
  // delay by the adapters.
  await ask()
  // The adapters never return by themselves, so this ends only when `runMediaAdapter` gives them
  // up. `allSettled` accepts their rejections as the expected end.
  const spinning = Promise.allSettled(
    Array.from({ length: 4 }, () =>
      runStep('export default { video: { cancel() { for (;;); } } }', 'cancel'),
    ),
  )
  let isOver = false
  void spinning.then(() => (isOver = true))
  let worst = 0
  // Requests follow one another without a pause while the adapters run, and the slowest is kept. A
  // blocked event loop here would show up as one long request.
  while (!isOver) worst = Math.max(worst, await timed(ask))
  await closeServer(server)
  return { what: 'The slowest request while four adapters spin', ours: worst, limit: 50 }
}

/**
 * Runs one step of a video adapter from its source text, with a fixed empty JSON answer for
 * whatever it fetches.
 */
function runStep(source: string, step: string) {
  const fetch = () => Promise.resolve({ status: 200, headers: {}, body: '{}' })
  return runMediaAdapter({ source, file: 'adapter.js', kind: 'video', step, args: ['job'], fetch })
}

/**
 * `pieceBytes` is the sound in one line, before encoding. At 64 KiB there are 1,024 lines with
 * 87,384 base64 characters each, and at `AUDIO_BYTES` there is one line with all of it.
 */
async function encodedAudio(form: string, pieceBytes: number): Promise<Measurement> {
  const sound = Buffer.alloc(AUDIO_BYTES, 'speech')
  const lines: string[] = []
  for (let at = 0; at < sound.length; at += pieceBytes)
    lines.push(JSON.stringify({ code: 0, data: sound.subarray(at, at + pieceBytes).toString('base64') }))
  const stream = Buffer.from(lines.join('\n'))
  // The chunks are cut by size and not at line ends, so a reader has to join lines across them.
  // They are views of `stream`, not copies.
  const chunks = Array.from({ length: Math.ceil(stream.length / CHUNK_BYTES) }, (_, index) =>
    stream.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES),
  )
  // A response's body can be read once, so every run gets a new response over the same chunks.
  const answer = () => new Response(ReadableStream.from(chunks))
  const encoding = { format: 'jsonl', audioField: 'data', statusField: 'code', successCodes: [0] } as const
  // The reference collects the whole text first. It decodes line by line, because each line's
  // base64 ends with its own padding and the lines cannot be joined before decoding.
  const plain = async () => {
    const text = Buffer.from(await answer().arrayBuffer()).toString()
    return Buffer.concat(text.split('\n').map((line) => Buffer.from(JSON.parse(line).data, 'base64')))
  }
  const ours: number[] = []
  const reference: number[] = []
  for (let run = 0; run < RUNS; run++) {
    ours.push(await timed(() => readEncodedAudio(answer(), { ...encoding, successCodes: [0] })))
    reference.push(await timed(plain))
  }
  return {
    what: `64 MiB of encoded audio ${form}`,
    ours: Math.min(...ours),
    reference: Math.min(...reference),
    referenceName: 'parsing and decoding it',
    limit: 1.5,
  }
}
