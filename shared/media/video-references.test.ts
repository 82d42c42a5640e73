import { expect, test } from 'vitest'
import type { VideoCatalogModel } from './video-models.ts'
import {
  resolveVideoMentions,
  videoReferenceAspectRatios,
  videoReferenceLimit,
  videoReferenceMode,
  type VideoReference,
} from './video-references.ts'

const a: VideoReference = { type: 'node', nodeId: 'a' }
const b: VideoReference = { type: 'library', assetId: 'a' }
const c: VideoReference = { type: 'node', nodeId: 'c' }
const saved = { Image1: a, Image2: b }

test.each([
  { prompt: '@Image2 then @Image1.', list: [a, b], aliases: {}, sent: 'Image 2 then Image 1.' },
  { prompt: '@Image2 @Image3', list: [b, c], aliases: saved, sent: 'Image 1 Image 2' },
  { prompt: '@Image1 @Image2', list: [b, b, a], aliases: {}, sent: 'Image 1 Image 3' },
  {
    prompt: '@Image1x @Image01 @image1 @Image0',
    list: [a],
    aliases: {},
    sent: '@Image1x @Image01 @image1 @Image0',
  },
])('"$prompt" is sent as "$sent"', ({ prompt, list, aliases, sent }) => {
  expect(resolveVideoMentions(prompt, list, aliases)).toBe(sent)
})

test.each(['@Image1', '@Image7'])('%s names no image of the list', (mention) => {
  expect(() => resolveVideoMentions(mention, [b, c], saved)).toThrow(
    `${mention} refers to a missing image. Remove the mention or add the image again.`,
  )
})

test.each<[Partial<VideoCatalogModel>, 'reference' | undefined, unknown[]]>([
  [{ referenceModes: ['reference', 'frame'] }, undefined, ['frame', 2, ['adaptive']]],
  [{ referenceModes: ['reference'] }, undefined, ['reference', 9, ['16:9', '1:1']]],
  [{ referenceModes: ['reference', 'frame'] }, 'reference', ['reference', 9, ['16:9', '1:1']]],
  [{ imageReferenceMode: 'reference', imageAspectRatios: ['1:1'] }, undefined, ['reference', 9, ['1:1']]],
  [{ imageReferenceMode: 'frame', maxImageReferences: 1 }, 'reference', ['frame', 1, ['adaptive']]],
])('mode, limit and aspect ratios of %j, asked for %s', (own, asked, expected) => {
  const usual = { aspectRatios: ['16:9', '1:1'], frameAspectRatios: ['adaptive'], maxImageReferences: 9 }
  const model = { ...usual, ...own } as VideoCatalogModel
  expect([
    videoReferenceMode(model, asked),
    videoReferenceLimit(model, asked),
    videoReferenceAspectRatios(model, 1, asked),
  ]).toEqual(expected)
  expect(videoReferenceAspectRatios(model, 0, asked)).toEqual(usual.aspectRatios)
})
