import { expect, test } from 'vitest'
import type { AudioCapabilities, AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import type { ImageModel } from '#shared/media/image-models.ts'
import { audioWarning, parsePronunciation, withAudioModel } from './audio/audio-settings.ts'
import { canGenerateImage, withModelParam } from './media/image-settings.ts'
import { aspectRatioValue, mediaBoxSize } from './media/media-box.ts'

test.each([
  ['1:1', 360, 360],
  ['16:9', 440, 248],
  ['9:16', 300, 360],
  ['21:9', 440, 200],
  ['adaptive', 440, 275],
])('media of %s gets a box of %i by %i', (ratio, width, height) => {
  expect(mediaBoxSize(aspectRatioValue(ratio))).toEqual({ width, height })
})

const steps = { key: 'steps', type: 'number', title: 'Steps', default: 4, maximum: 8 } as const
const imageModel = {
  supportsReferenceImage: true,
  promptOptionalWithReference: true,
  params: [steps],
} as unknown as ImageModel
const image = { prompt: '', resolution: '1K', aspectRatio: '1:1', images: [] }

test('an image node stores only declared settings that differ from their defaults', () => {
  const data = { ...image, modelParams: { steps: 6, gone: true } }
  expect(withModelParam(imageModel, data, steps, 7)).toEqual({ modelParams: { steps: 7 } })
  expect(withModelParam(imageModel, data, steps, 4)).toEqual({ modelParams: undefined })
})

test.each([
  { assetIds: [], linkedPrompt: undefined, ready: false },
  { assetIds: [], linkedPrompt: 'A fox', ready: true },
  { assetIds: ['made'], linkedPrompt: undefined, ready: true },
  { assetIds: [undefined], linkedPrompt: 'A fox', ready: false },
])(
  'references $assetIds with the text $linkedPrompt: ready is $ready',
  ({ assetIds, linkedPrompt, ready }) => {
    const references = assetIds.map((assetId) => ({
      key: '',
      name: '',
      label: '',
      type: 'image' as const,
      assetId,
    }))
    const images = assetIds.map(() => ({ type: 'node' as const, nodeId: 'source' }))
    expect(canGenerateImage(imageModel, { ...image, images }, { references, linkedPrompt })).toBe(ready)
  },
)

const audioModel = (capabilities: Partial<AudioCapabilities>): AudioCatalogModel => ({
  provider: 'p',
  id: 'm',
  name: 'M',
  providerName: 'P',
  protocol: 'plugin',
  capabilities: { produces: ['speech'], formats: ['mp3'], ...capabilities },
})

test.each([
  { can: { maxDurationSeconds: 30 }, kept: { voiceId: 'anna', durationSeconds: 30 } },
  { can: { produces: ['music'], supportsLoop: true }, kept: { loop: true } },
] as const)('another audio model keeps $kept', ({ can, kept }) => {
  const data = { prompt: '', voiceId: 'anna', durationSeconds: 300, loop: true }
  const changed = { ...data, ...withAudioModel(audioModel(can), audioModel({}), data) }
  expect(changed).toEqual({ prompt: '', audioModel: { provider: 'p', id: 'm' }, ...kept })
})

test.each([
  { data: {}, can: { requiresVoice: true }, warning: 'Choose a voice' },
  { data: { output: { format: 'wav' } }, can: {}, warning: 'Choose a format' },
  { data: { silenceMs: 5 }, can: {}, warning: 'need a text-to-speech model' },
  {
    data: { voiceKind: 'cloned', style: 'calm' },
    can: { supportsSpeechOptions: true },
    warning: 'Cloned voices',
  },
  { data: { style: 'calm' }, can: { maxTextCharacters: 8 }, warning: 'limited to 8' },
] as const)('audio settings warn: $warning', ({ data, can, warning }) => {
  expect(audioWarning({ prompt: 'Hello', ...data }, audioModel(can), { providers: [] })).toContain(warning)
})

test('a pronunciation line that a board would refuse is left out', () => {
  expect(parsePronunciation('either/or/else\nunfinished\nempty/\nfartoolongaword/x')).toEqual([
    { word: 'either', replacement: 'or/else' },
  ])
})
