/*
 * Times how fast lines of JSON reach a handler, beside plain `JSON.parse` on the same strings. The
 * output is written to a file once. In each round `cat` replays it through a pipe, then
 * `readFromMemory` feeds the same bytes to a reader in this process, then the strings are parsed
 * alone. Taking turns spreads slow moments of the machine over the three, and the fastest round of
 * each counts.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { JsonRpcProcess } from '../daemon/agent-runtimes/processes/json-rpc-process.ts'
import { LineReader } from '../daemon/core/processes/line-reader.ts'
import type { Measurement } from './run.ts'

const MB = 1024 * 1024
const READ_BYTES = 64 * 1024
const ROUNDS = 7

/** Reading a coding agent's output, from its first message to its last. */
export default async function bench(): Promise<Measurement[]> {
  // 29 characters, but 33 bytes within a message: JSON escapes the two quotes and the newline, and
  // ö takes two bytes in UTF-8. So `line(250)` repeats it 7 times (250 / 33, rounded down), which
  // gives 231 bytes of text.
  const code = 'if (fox.jumps) say("Höher!")\n'
  const line = (bytes: number) =>
    JSON.stringify({
      method: 'item/delta',
      params: { threadId: 'thread', itemId: 'item', delta: code.repeat(bytes / 33) },
    })
  const small = line(250)
  const lines = [...Array.from({ length: (30 * MB) / small.length }, () => small), line(20 * MB)]
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  const output = Buffer.from(`${lines.join('\n')}\n`)
  const [ours, withoutPipe, reference]: [number[], number[], number[]] = [[], [], []]
  try {
    await writeFile(join(folder, 'output'), output)
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(await read(folder))
      withoutPipe.push(readFromMemory(output))
      const start = performance.now()
      for (const each of lines) JSON.parse(each)
      reference.push(performance.now() - start)
    }
  } finally {
    await rm(folder, { recursive: true })
  }
  return [
    {
      what: "50 MB of a tool's lines, one of them 20 MB",
      ours: Math.min(...ours),
      reference: Math.min(...reference),
      referenceName: 'JSON.parse',
      limit: 4, // half of it is the pipe's, which no reader can make faster
    },
    {
      what: 'The same lines, without the time that the pipe takes',
      ours: Math.min(...withoutPipe),
      reference: Math.min(...reference),
      referenceName: 'JSON.parse',
      limit: 2,
    },
  ]
}

function readFromMemory(output: Buffer) {
  const start = performance.now()
  const reader = new LineReader((line) => void JSON.parse(line))
  // Pieces end anywhere, even inside a line or between the two bytes of an ö.
  for (let at = 0; at < output.length; at += READ_BYTES) reader.push(output.subarray(at, at + READ_BYTES))
  return performance.now() - start
}

async function read(cwd: string) {
  let first: number | undefined
  let last = 0
  const tool = new JsonRpcProcess(
    { binaryPath: '/bin/cat', args: ['output'], cwd, env: {}, name: 'cat' },
    {
      notification() {
        // The clock starts with the first message, which leaves out the start of the process.
        last = performance.now()
        first ??= last
      },
    },
  )
  await tool.process.exited()
  return last - first!
}
