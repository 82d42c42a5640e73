/*
 * Checks which model each kind of generation gets, and the error when there is none. setUp builds
 * generationInputs over small fakes in which the image, video and audio resolvers find nothing, so
 * only 3D can succeed. Each call to setUp is independent, and its argument is the global 3D
 * default.
 */
import { expect, test } from 'vitest'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import type { Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { generationInputs } from './generation-inputs.ts'

const ref = (id: string) => ({ provider: 'acme', id })
const entry = (id: string, operation: Model3DOperation) =>
  ({ ...ref(id), operations: [operation] }) as unknown as Model3DCatalogEntry

function setUp(global?: ModelRef) {
  // "game" is the one project that exists, and its only default is for 3D.
  return generationInputs({
    projects: { get: (id) => (id === 'game' ? { mediaModelDefaults: { '3d': ref('project') } } : undefined) },
    requests: { image: async () => undefined, video: async () => undefined },
    audio: { resolveModel: async () => undefined },
    models3D: {
      // The two lists share no model, so the id that comes back shows which list was searched.
      catalog: async () => ({ models: [entry('first', 'image'), entry('writer', 'text')], providers: [] }),
      operationModels: async () => [entry('sculptor', 'image'), entry('remesher', 'remesh')],
    },
    default3DModel: () => global,
  })
}

// The inputs run down the order of preference. The last three have no default at all: no operation
// counts as "image" and finds "first", "text" skips to "writer", and "remesh" searches
// operationModels, passing over "sculptor".
test("a 3D run takes its own model, the project's, the global one, or the first that can do it", async () => {
  const inputs = setUp(ref('global'))
  const chosen = await Promise.all([
    inputs.model3D({ model: ref('own') }, 'game'),
    inputs.model3D({}, 'game'),
    inputs.model3D({}),
    setUp().model3D({}),
    setUp().model3D({ operation: 'text' }),
    setUp().model3D({ operation: 'remesh' }),
  ])
  expect(chosen.map(({ model }) => model)).toEqual(
    ['own', 'project', 'global', 'first', 'writer', 'remesher'].map(ref),
  )
})

// The 404 row names a model of its own and still fails, since the project is looked up before the
// model is chosen.
test.each<[number, string, () => Promise<unknown>]>([
  [404, 'Project not found', () => setUp().model3D({ model: ref('own') }, 'gone')],
  [503, 'No image model is available. Connect a provider and', () => setUp().image({}, 'game')],
  [503, 'No 3D model is available.', () => setUp().model3D({ operation: 'retexture' })],
  [503, 'No sound effect audio model is available.', () => setUp().audio({ kind: 'sound-effect' })],
  [503, 'No audio model is available. Connect an audio provider first.', () => setUp().audio({})],
])('%i: %s', async (statusCode, text, resolve) => {
  await expect(resolve()).rejects.toMatchObject({ statusCode, message: expect.stringContaining(text) })
})
