import { existsSync } from 'node:fs'
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { CanvasNodeInputKind } from '#shared/canvas/canvas-plugin-nodes.ts'
import { node, nodeRef } from '../../../tests/support/canvas/canvas-boards.ts'
import { startGeneration } from '../../../tests/support/canvas/generation-fixture.ts'
import type { NativeCanvasNodes } from './canvas-plugin-runner.ts'

type Handler = (input: { output: string }) => unknown

/** A board whose plugin node "p" reads a text, and links an input that the plugin no longer declares. */
async function startPluginNode() {
  const plugin = {
    package: '1.0.0:a',
    output: 'text' as CanvasNodeInputKind,
    handler: (() => {}) as Handler,
    inputs: [] as { output: string }[],
  }
  const native: NativeCanvasNodes = {
    canvasNodePackage: async () => ({ package: plugin.package, inputs: ['words'] }),
    async runCanvasNode(_node, { prepare, result }) {
      const definition = {
        inputs: [{ id: 'words', title: 'Words', accepts: 'text' }],
        params: { size: { type: 'number', title: 'Size', default: 3 } },
        output: plugin.output,
      } as const
      const input = prepare(definition, (title) => title) as { output: string }
      plugin.inputs.push(input)
      return result(await plugin.handler(input), definition)
    },
  }
  const { generation, id, writeBoard, workspace } = await startGeneration({ native })
  const inputs = { words: [nodeRef('t')], mask: [nodeRef('empty')] }
  await writeBoard([
    node('t', 'text', { text: 'Hello' }),
    node('empty', 'image'),
    node('p', 'plugin', { inputs }),
  ])
  const run = async (output: CanvasNodeInputKind, handler: Handler) => {
    Object.assign(plugin, { output, handler })
    const job = await generation.generateNode(
      { projectId: id, boardId: 'main', nodeId: 'p' },
      { reuse: true },
    )
    const { error } = (await generation.finishedJob(id, job.id))!
    return { reused: job.reused, error, data: (await generation.node(id, 'main', 'p'))?.data }
  }
  return { plugin, run, workspace }
}

const writes =
  (file: string): Handler =>
  async ({ output }) => {
    await writeFile(join(output, file), 'bytes')
    return { file }
  }

test("a plugin's node gets checked input, shows one output, and runs again after an update of the plugin", async () => {
  const { plugin, run } = await startPluginNode()
  expect((await run('text', () => ({ text: 'Hi' }))).data).toMatchObject({ text: 'Hi' })
  expect(plugin.inputs).toEqual([
    { params: { size: 3 }, inputs: { words: [{ type: 'text', text: 'Hello' }] }, output: expect.any(String) },
  ])
  expect((await run('text', () => {})).reused).toBe('output')

  plugin.package = '1.1.0:b'
  const { data } = await run('image', writes('out.png'))
  expect([data && 'assetId' in data, data && 'text' in data]).toEqual([true, false])
  expect(plugin.inputs.some(({ output }) => existsSync(output))).toBe(false)
})

test("an answer that isn't what the node declares fails its job", async () => {
  const { run, workspace } = await startPluginNode()
  const outside = join(workspace, 'hero.png')
  const answers: [CanvasNodeInputKind, Handler, string][] = [
    ['text', () => 'Hi', 'returned no text'],
    ['text', () => ({ text: 'x'.repeat(100_001) }), 'returned more than 100000 characters'],
    ['image', () => ({}), 'returned no file'],
    ['image', () => ({ file: outside }), "isn't a file it wrote in its output folder"],
    [
      'image',
      ({ output }) => symlink(outside, join(output, 'a.png')).then(() => ({ file: 'a.png' })),
      'in its output folder',
    ],
    [
      'image',
      ({ output }) => mkdir(join(output, 'a')).then(() => ({ file: 'a' })),
      "returned a, which isn't a file it wrote",
    ],
    ['model', writes('a.png'), 'acme/tools:blur should make a 3D model, not a.png'],
  ]
  for (const [output, handler, message] of answers)
    expect((await run(output, handler)).error).toContain(message)
})
