import { describe, expect, test } from 'vitest'
import {
  customModel3D,
  defaultImageSettings,
  defaultModel3DSettings,
  defaultVideoSettings,
  modelUsageList,
  namedNotForChat,
} from './index.ts'
import { normalizeEndpoint, normalizeModelUsages } from './normalize.ts'

const image = defaultImageSettings()
const video = defaultVideoSettings()
const meshy = defaultModel3DSettings()
const tripo = defaultModel3DSettings('standard', 'tripo')

test('the default settings of every usage are valid', () => {
  const usages = { language: true, image, video, '3d': meshy } as const
  expect(normalizeModelUsages(usages)).toEqual(usages)
  expect(normalizeModelUsages({ '3d': tripo })).toEqual({ '3d': tripo })
  expect(normalizeModelUsages({ '3d': defaultModel3DSettings('smart-topology') })).toBeDefined()
  expect(normalizeModelUsages({ '3d': defaultModel3DSettings('standard', 'hyper3d') })).toBeDefined()
})

test('a model without usages is a language model, one with an empty record is for nothing', () => {
  expect(normalizeModelUsages(undefined)).toBeUndefined()
  expect(modelUsageList({})).toEqual(['language'])
  expect(modelUsageList({ usages: normalizeModelUsages({ language: false }) })).toEqual([])
})

test.each([
  [{ image: { ...image, resolutions: ['1K', '1K'] } }, { image: { resolutions: ['1K'] } }],
  [{ image: { ...image, outputFormat: 'endpoint' } }, { image: { outputFormat: 'endpoint' } }],
  [{ video: { ...video, durations: [10, 5, 5] } }, { video: { durations: [5, 10] } }],
  [
    { image: { ...image, baseUrl: ' https://images.test/v1// ' } },
    { image: { baseUrl: 'https://images.test/v1' } },
  ],
  [
    { video: { ...video, referenceModes: ['frame'], maxReferenceImages: 2 } },
    { video: { referenceModes: ['frame'] } },
  ],
  [{ '3d': { ...meshy, operations: [] } }, { '3d': { operations: [] } }],
])('%j is stored in order and without repeats', (usages, stored) => {
  expect(normalizeModelUsages(usages)).toMatchObject(stored)
})

test('the default format, and one that the protocol lacks, are not stored', () => {
  expect(normalizeModelUsages({ image: { ...image, outputFormat: 'webp' } })).toEqual({ image })
  const seedream = { ...image, protocol: 'volcengine-images' }
  expect(normalizeModelUsages({ image: { ...seedream, outputFormat: 'endpoint' } })).toEqual({
    image: seedream,
  })
})

test.each([
  [[], 'Invalid model uses'],
  [{ speech: true }, 'Invalid model uses'],
  [{ language: 'yes' }, 'Invalid language capability'],
  [{ image: { ...image, protocol: 'constructor' } }, 'Choose an image protocol'],
  [{ image: { ...image, resolutions: ['512'] } }, 'Choose supported image resolutions'],
  [{ image: { ...image, maxOutputs: 5 } }, 'Choose supported image output count'],
  [{ image: { ...image, outputFormat: 'png' } }, 'Choose an image format'],
  [{ image: { ...image, baseUrl: ' ' } }, 'Base URL is required'],
  [{ video: { ...video, durations: [31] } }, 'Check video duration (1–30)'],
  [
    { video: { ...video, referenceModes: ['frame'], maxReferenceImages: 3 } },
    'Frame mode accepts at most two reference images',
  ],
  [{ '3d': { ...tripo, modelType: 'smart-topology' } }, 'Smart topology is only supported by Meshy'],
  [{ '3d': { ...meshy, maxReferenceImages: 2 } }, 'Check 3D reference image limit (1–1)'],
  [
    { '3d': { ...meshy, polycount: { ...meshy.polycount, min: 48 } } },
    'Check minimum polycount (100–300000)',
  ],
  [{ '3d': { ...meshy, supportsTexture: false } }, 'PBR requires texture support'],
  [
    { '3d': { ...meshy, defaults: { texture: false, pbr: true } } },
    'Generation defaults must use supported texture and PBR options',
  ],
  [
    { '3d': { ...defaultModel3DSettings('standard', 'hyper3d'), operations: ['remesh'] } },
    'Choose supported 3D operations',
  ],
])('%j is refused: %s', (usages, message) => {
  expect(() => normalizeModelUsages(usages)).toThrow(message)
})

test.each([
  'ftp://models.test',
  'https://user:pass@models.test',
  'https://models.test?key=1',
  'https://m.test#a',
])('the base URL %s is refused', (url) => {
  expect(() => normalizeEndpoint(url)).toThrow('without credentials, query or fragment')
})

test('a 3D model offers images first, then what was chosen for it', () => {
  const provider = { id: 'custom-1', name: 'Relay' }
  const model = { id: 'Gen-2', name: 'Gen 2', usages: { '3d': { ...tripo, operations: ['text' as const] } } }
  expect(customModel3D(provider, model)).toMatchObject({
    providerName: 'Relay',
    operations: ['image', 'text'],
    referenceImageLabels: ['Front', 'Left', 'Back', 'Right'],
    defaults: { texture: true, pbr: false },
  })
})

describe('ids alone tell chat models apart', () => {
  test.each([
    'text-embedding-3-small',
    'BAAI/bge-m3',
    'dall-e-3',
    'whisper-1',
    'Qwen/Qwen-Image',
    'FunAudioLLM/SenseVoiceSmall',
  ])('%s is not for chat', (id) => expect(namedNotForChat(id)).toBe(true))
  test.each(['gpt-4o', 'embedder', 'fluxion', 'gpt-image-1'])('%s may be', (id) =>
    expect(namedNotForChat(id)).toBe(false),
  )
})
