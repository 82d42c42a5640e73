import { expect, test } from 'vitest'
import { runMediaAdapter, type MediaAdapterCall } from './index.ts'

/** Runs an adapter whose image `start` step has this body. */
function run(body: string, call: Partial<MediaAdapterCall> = {}) {
  return runMediaAdapter({
    source: `export default { image: { async start(input, host) { ${body} } } }`,
    file: './adapter.js',
    kind: 'image',
    step: 'start',
    args: [{ prompt: 'A fox' }],
    fetch: async ({ url }) => ({ status: 200, headers: {}, body: JSON.stringify({ url }) }),
    ...call,
  })
}

test.each([
  ['its result', 'return { got: input.prompt }', { got: 'A fox' }],
  ['null for nothing', '', null],
  [
    "an answer, whatever the adapter did to the language's own objects",
    'JSON.parse = JSON.stringify = Promise = Map = undefined; return (await host.fetch("https://a.example")).json()',
    { url: 'https://a.example' },
  ],
  ['no way around `host`', 'return [typeof __brivaltoFetch, Object.isFrozen(host)]', ['undefined', true]],
  [
    'a fifth request refused, and one after it accepted',
    `const open = [1, 2, 3, 4].map((id) => host.fetch("https://a.example/" + id))
     const fifth = await host.fetch("https://a.example/5").catch((error) => error.message)
     await Promise.all(open)
     return [fifth, (await host.fetch("https://a.example/6")).status]`,
    ['host.fetch allows 4 requests at a time', 200],
  ],
])('gives %s', async (_, body, result) => {
  expect(await run(body)).toEqual(result)
})

const OVERTIME = './adapter.js ran for more than 0.2 seconds'

test.each([
  ['for (;;);', { cpuMs: 200 }, OVERTIME],
  // The engine's own check stops neither of these two.
  ['for (;;) new Promise(() => { for (;;); })', { cpuMs: 200 }, OVERTIME],
  ['const text = "a".repeat(2e7); for (;;) text.indexOf(text.slice(1e7) + "b")', { cpuMs: 200 }, OVERTIME],
  ['await new Promise(() => {})', { callMs: 1000 }, './adapter.js took longer than 1 seconds'],
  ['return () => {}', {}, "./adapter.js image.start returned what isn't data"],
  [
    'return Array(1000).fill(Array(1000).fill({}))',
    { cpuMs: 60_000 },
    './adapter.js image.start returned more than 500000 values',
  ],
  ['throw 7', {}, './adapter.js image.start failed: an error'],
  ['throw "x".repeat(2000)', {}, `./adapter.js image.start failed: ${'x'.repeat(1000)}`],
  ['const deep = { toString: () => deep + "" }; return deep + ""', {}, /Maximum call stack size exceeded/],
])('%s ends one call', async (body, limits, message) => {
  const other = run('await host.fetch("https://a.example"); return 1')
  await expect(run(body, limits)).rejects.toThrow(message)
  expect(await other).toBe(1)
})

test.each([
  [{ source: 'const all = []; for (;;) all.push(new Uint8Array(1e7))', cpuMs: 60_000 }, /out of memory/],
  [{ step: 'balance' }, './adapter.js image.balance failed: it has no image.balance'],
  [{ source: 'export default {' }, /^\.\/adapter\.js failed to load: /],
  [{ source: 'throw new Error("no")' }, './adapter.js failed to load: no'],
  [{ signal: AbortSignal.abort(new Error('Cancelled')) }, 'Cancelled'],
])('%o fails', async (call, message) => {
  await expect(run('return 1', call)).rejects.toThrow(message)
})

test('a read-only step sends no other request, and a refused request takes no place', async () => {
  const body = `
    const writes = Array.from({ length: 9 }, () => host.fetch("https://a.example", { method: "post" }))
    const refused = await Promise.allSettled(writes)
    return [refused[8].reason.message, (await host.fetch("https://a.example")).status]`
  expect(await run(body, { readOnly: 'Only reads' })).toEqual(['Only reads', 200])
})

test('a used answer leaves its memory to the next one', async () => {
  const body = 'for (let i = 0; i < 12; i++) await host.fetch("https://a.example")'
  const fetch = async () => ({ status: 200, headers: {}, body: 'x'.repeat(6e6) })
  expect(await run(body, { fetch, cpuMs: 60_000 })).toBeNull()
})

test('logging in a loop reaches the log a bounded number of times', async () => {
  const lines: string[] = []
  await run('for (let i = 0; i < 1e4; i++) host.log("x".repeat(3000))', {
    log: (line) => lines.push(line),
    cpuMs: 60_000,
  })
  expect([lines.length, lines[0]!.length]).toEqual([200, 2000])
})
