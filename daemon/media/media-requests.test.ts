import { expect, test, vi } from 'vitest'
import type { ImageModel } from '#shared/media/image-models.ts'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { MediaRequests, type ImageChoices } from './media-requests.ts'

const ref = (id: string) => ({ provider: 'acme', id })
const options = ['1K 1:1', '1K 16:9', '2K 16:9', '2K 1:1'].map((pair) => {
  const [resolution, aspectRatio] = pair.split(' ')
  return { resolution, aspectRatio }
})
const IMAGE_MODELS = [
  { ...ref('painter'), name: 'Painter', generationOptions: options },
  { ...ref('free'), protocol: 'codex-cli', generationOptions: [] },
  { ...ref('fixed'), generationOptions: [] },
] as ImageModel[]

function setUp({
  images = IMAGE_MODELS,
  videos = [] as VideoCatalogModel[],
  global = undefined as ModelRef | undefined,
} = {}) {
  const image = vi.fn(async () => ({ models: images, providers: [] }))
  const video = async () => ({ models: videos, providers: [] })
  return { requests: new MediaRequests({ image, video }, () => global), image }
}

test.each<[ImageChoices, ImageChoices]>([
  [{}, { imageModel: ref('painter'), resolution: '1K', aspectRatio: '1:1' }],
  [{ aspectRatio: '16:9' }, { aspectRatio: '16:9', imageModel: ref('painter'), resolution: '1K' }],
  [{ resolution: '2K' }, { resolution: '2K', imageModel: ref('painter'), aspectRatio: '1:1' }],
  [{ imageModel: ref('free'), resolution: '2K' }, { imageModel: ref('free') }],
  [
    { imageModel: ref('free'), images: [] },
    { imageModel: ref('free'), images: [], resolution: '1K', aspectRatio: '1:1' },
  ],
  [{ imageModel: ref('fixed') }, { imageModel: ref('fixed') }],
  [
    { imageModel: ref('gone'), resolution: '4K' },
    { imageModel: ref('gone'), resolution: '4K' },
  ],
])('%j is completed, in this order of fields, to %j', async (input, completed) => {
  expect(JSON.stringify(await setUp().requests.image(input))).toBe(JSON.stringify(completed))
})

test('dimensions that no option has are refused with those that there are', async () => {
  await expect(setUp().requests.image({ resolution: '4K' })).rejects.toMatchObject({
    statusCode: 400,
    message:
      'The selected image model cannot use those dimensions. Supported dimensions: 1K (1:1, 16:9); 2K (16:9, 1:1).',
  })
})

test("the request's model goes before the project's and that before the global one, without a catalog", async () => {
  const { requests, image } = setUp({ global: ref('global') })
  const size = '1024x1024'
  const chosen = await Promise.all([
    requests.image({ size, imageModel: ref('own') }, ref('project')),
    requests.image({ size }, ref('project')),
    requests.image({ size }),
  ])
  expect(chosen.map((request) => request?.imageModel.id)).toEqual(['own', 'project', 'global'])
  expect(image).not.toHaveBeenCalled()
})

test('without any model there is no request', async () => {
  const { requests } = setUp({ images: [] })
  expect([await requests.image({}), await requests.video({})]).toEqual([undefined, undefined])
})

test('a Seedance request without a mode gets the aspect ratio of frames, and still no mode', async () => {
  const model = { provider: 'volcengine-ark', id: 'dance' }
  const entry: VideoCatalogModel = {
    ...model,
    name: 'Dance',
    providerName: 'Ark',
    durations: [4, 5],
    resolutions: ['480p'],
    aspectRatios: ['16:9'],
    frameAspectRatios: ['adaptive'],
    maxImageReferences: 9,
    imageReferenceMode: 'reference',
    referenceModes: ['reference', 'frame'],
  }
  const asked = { references: [{}], duration: 5 }
  expect(await setUp({ videos: [entry] }).requests.video(asked)).toStrictEqual({
    ...asked,
    model,
    resolution: '480p',
    aspectRatio: 'adaptive',
  })
})
