import { expect, test } from 'vitest'
import { imageModelDefinition } from '#shared/media/image-models.ts'
import { supportedImageDimensions } from './media-requests.ts'
import { listOpenRouterImageModels, listOpenRouterVideoModels } from './openrouter-media.ts'

const source = { baseUrl: 'http://router.test/v1', apiKey: 'key' }
const listing =
  (...data: unknown[]) =>
  async () =>
    Response.json({ data })
const choice = (...values: string[]) => ({ type: 'enum', values })
const upTo = (max: number) => ({ type: 'range', max })
const image = (id: string, parameters: object = {}, name = id) => ({
  id,
  name,
  architecture: { output_modalities: ['image'], input_modalities: ['image'] },
  supported_parameters: parameters,
})

test('image records become entries, preferred ones first, and unusable ones are skipped', async () => {
  const models = await listOpenRouterImageModels(
    source,
    listing(
      null,
      { id: 'chat', architecture: { output_modalities: ['text'] } },
      image('huge', { resolution: choice('8K') }),
      image('b', { n: upTo(2.5), input_references: upTo(0) }),
      image('a', { resolution: choice('8K', '2K'), aspect_ratio: choice('16:9', '1:1'), n: upTo(10) }),
      image('openai/gpt-image-2.5-flare'),
    ),
  )
  expect(
    models.map((model) => [
      model.id,
      supportedImageDimensions(model),
      model.supportsResolution,
      model.maxReferenceImages,
      model.maxOutputs,
    ]),
  ).toEqual([
    ['openai/gpt-image-2.5-flare', '1K (1:1)', false, 16, 1],
    ['a', '2K (16:9, 1:1)', true, 1, 4],
    ['b', '1K (1:1)', false, 0, 2],
  ])
})

test("the public list narrows a family's values", async () => {
  const dimensions = { resolution: choice('2K', '512'), aspect_ratio: choice('4:5', '1:1') }
  const known = await listOpenRouterImageModels(
    source,
    listing(
      image('google/gemini-3.1-flash-image', dimensions, 'Google: Flash Image'),
      image('openai/gpt-image-2', { ...dimensions, input_references: upTo(0) }),
    ),
  )
  const described = (id: string) => {
    const model = { provider: '', providerName: '', ...imageModelDefinition(id, known)! }
    return [model.name, supportedImageDimensions(model), model.maxReferenceImages]
  }
  expect(['gemini-3.1-flash-image', 'gpt-image-2', 'gpt-image-1-mini'].map(described)).toEqual([
    ['Flash Image', '2K (1:1, 4:5); 512 (1:1, 4:5)', 14],
    ['openai/gpt-image-2', '1K (1:1); 2K (1:1); 4K (1:1)', 0],
    ['GPT Image 1 Mini', '1K (1:1, 3:2, 2:3)', 16],
  ])
})

test('video records take references by their description, else frames', async () => {
  const usual = {
    supported_resolutions: ['720p'],
    supported_aspect_ratios: ['16:9'],
    supported_durations: [5],
  }
  const models = await listOpenRouterVideoModels(
    source,
    listing(
      { ...usual, id: 'a', description: 'Does Image-To-Video' },
      { ...usual, id: 'b', supported_frame_images: ['first', 'middle', 'last'] },
      { ...usual, id: 'long', supported_durations: [31, 2.5] },
      { ...usual, id: 'google/veo-3.1' },
    ),
  )
  expect(models.map((model) => [model.id, model.maxImageReferences, model.imageReferenceMode])).toEqual([
    ['google/veo-3.1', 0, undefined],
    ['a', 9, 'reference'],
    ['b', 2, 'frame'],
  ])
})
