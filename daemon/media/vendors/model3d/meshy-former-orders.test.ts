import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MODEL_3D_PRESETS } from '#shared/media/model3d/model3d-presets.ts'
import { jsonAnswer } from '../../../../tests/support/media/media-providers.ts'
import { startVendorClients } from '../../../../tests/support/media/vendor-clients.ts'
import { CUSTOM_ORIGIN } from '../../../../tests/support/media/vendor-server/index.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { model3DJournal } from '../../jobs/model3d-journal.ts'
import type { Model3DGenerationInput } from '../../model3d/model3d.ts'

const source = Buffer.from('glb')
const text: Partial<Model3DGenerationInput> = { operation: 'text', prompt: 'A fox', images: [] }
const TEXT_ORDER = 'POST /openapi/v2/text-to-3d'
/** What 0.1.0 recorded for the requests of these tests. */
const RECORDED = {
  text: 'abcb563f7e0910721810ea7d99132e29df959376f88ff507eb3197412251569e',
  textOfCustom: 'ee9f9312bb9f876043bdc5640addd6b9bf3875ca8bace1141e736c6a66f78137',
  refineOfTask1: '47b87f898ca5743441dd719af697eed3816bde2a7fbd83dcde86f81b086703bd',
  image: '2e27c137ce6acb99c5c93ed367ae7a26d368c9c45797a13aaebacaeff6e734ea',
  smartTopology: '36fb46f0972102ea1308da0bec14055df610a94adcc3788c32fc471bf0e530b7',
  withdrawnModel: '3f4a32a9ef081c4e455f2c9c144ee504cf4dcae211ab761cf9c5ed25cab42a10',
  textureByPicture: '8bad77572e0fdc65201ef355bf72556393644e171fbd38ede0eabf9b0c675cf9',
  textureByPrompt: '5c06a0927b55921328948e65c4c5f047d560d3f9837360ee7badcf7fb4aa24cd',
  remesh: '17b087d81f55e964f9db8019b4010c5021d865e7afbc3910a6948b703b7604f1',
  rig: '3a213ff7c73624ce011403828b73749200804ec4e3531c217548bfce22161c18',
  animationOfTask13: '43c2cab38d08bfcc017b209d550d85a9bce502b80692527f4a0196bf80898566',
}

/** The clients, and a job whose stages have these tasks already. */
async function setUp(stages: Record<string, { of: keyof typeof RECORDED; taskId: string }>) {
  const folder = await temporaryFolder()
  const record = Object.entries(stages).map(([stage, { of, taskId }]) => [
    stage,
    { fingerprint: RECORDED[of], credentials: { taskId } },
  ])
  await writeFile(join(folder, 'job.json'), JSON.stringify({ version: 1, ...Object.fromEntries(record) }))
  const execution = await model3DJournal(folder, 'job')
  const { server, clients } = await startVendorClients()
  const generate = async (input: Partial<Model3DGenerationInput>, id = 'meshy-7.1', isCustom = false) => {
    const { settings } = MODEL_3D_PRESETS.meshy.find((preset) => preset.id === id)!
    const connection = {
      baseUrl: `${CUSTOM_ORIGIN}/openapi/v1/`,
      apiKey: '',
      authentication: 'none',
      headers: { 'X-Team': 'art' },
      settings,
    } as const
    const client = isCustom
      ? clients.models3D.custom('meshy', connection, () => true)
      : clients.models3D.native('meshy').generator
    const images = [{ mediaType: 'image/png', data: 'AAAA' }]
    const request = { model: { provider: 'meshy', id }, images, ...input, execution }
    return client.generate(request, undefined, settings)
  }
  const paid = () => server.paid().map(({ line, body }) => [line, body])
  return { server, client: clients.models3D.native('meshy').generator, execution, generate, paid }
}

test.each<{
  of: keyof typeof RECORDED
  input: Partial<Model3DGenerationInput>
  id?: string
  isCustom?: true
}>([
  { of: 'text', input: { ...text, texture: false } },
  { of: 'textOfCustom', input: { ...text, texture: false }, isCustom: true },
  { of: 'image', input: {} },
  { of: 'smartTopology', input: {}, id: 'meshy-t2' },
  { of: 'withdrawnModel', input: { options: { pose: 'a-pose' } }, id: 'meshy-7' },
  { of: 'textureByPicture', input: { operation: 'retexture', source } },
  {
    of: 'textureByPrompt',
    input: {
      operation: 'retexture',
      source,
      images: [],
      prompt: 'Red',
      options: { textureModel: 'meshy-6' },
    },
  },
  { of: 'remesh', input: { operation: 'remesh', source, images: [] } },
])('$of: its task is fetched, and not paid for again', async ({ of, input, id, isCustom }) => {
  const { generate, paid } = await setUp({ generate: { of, taskId: 'old' } })
  expect([(await generate(input, id, isCustom)).requestId, paid()]).toEqual(['old', []])
})

test('a rig and its animation are fetched, too', async () => {
  const { client, execution, paid } = await setUp({
    rig: { of: 'rig', taskId: 'task-13' },
    'animation-0': { of: 'animationOfTask13', taskId: 'old' },
  })
  const { requestId } = await client.animate!({ model: source, actionIds: [1], heightMeters: 2, execution })
  expect([requestId, paid()]).toEqual(['old', []])
})

test("a text's second step is fetched when it was ordered", async () => {
  const { generate, paid } = await setUp({
    generate: { of: 'text', taskId: 'task-1' },
    refine: { of: 'refineOfTask1', taskId: 'old' },
  })
  expect([(await generate(text)).requestId, paid()]).toEqual(['old', []])
})

test("a text's second step is ordered once when it wasn't, also after its own request has ended", async () => {
  const { server, generate, paid } = await setUp({ generate: { of: 'text', taskId: 'old' } })
  server.answer(
    TEXT_ORDER,
    jsonAnswer(402, { message: 'No credit' }),
    jsonAnswer(400, { code: 'parameter_unknown', message: 'Unknown parameter: mode.' }),
  )
  expect(await generate(text)).toMatchObject({
    requestId: 'old',
    missing: expect.stringContaining('Meshy 402: No credit'),
  })
  const textured = await generate(text)
  expect([textured.requestId, textured.missing, await generate(text)]).toEqual([
    'task-3',
    undefined,
    textured,
  ])
  const refine = [TEXT_ORDER, { mode: 'refine', preview_task_id: 'old', enable_pbr: false }]
  const retexture = {
    input_task_id: 'old',
    texture_model: 'meshy-7',
    enable_pbr: false,
    texture_prompt: 'A fox',
  }
  expect(paid()).toEqual([refine, refine, ['POST /openapi/v2/retexture', retexture]])
})
