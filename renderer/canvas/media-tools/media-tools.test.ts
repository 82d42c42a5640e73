import { expect, test } from 'vitest'
import type { CanvasAsset } from '#shared/canvas/api.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import type { EditorNode } from '../model/editor-node.ts'
import { centredCrop, draggedCrop, wholePixels } from './crop-geometry.ts'
import { frameCount } from './frame-picker.tsx'
import { mediaSelection } from './media-selection.ts'
import { placeAssets, placeBackgroundRemoval } from './result-nodes.ts'

const IMAGE = { width: 1000, height: 500 }

function shown(type: string, assetId?: string) {
  return { id: type, type, position: { x: 0, y: 0 }, data: { assetId } } as EditorNode
}

test.each([
  { selected: [shown('image', 'a'), shown('image', 'b'), shown('text')], kind: 'image' },
  { selected: [shown('image', 'a'), shown('video', 'b')], kind: undefined },
  { selected: [shown('audio', 'a')], kind: 'audio' },
  { selected: [shown('audio', 'a'), shown('audio', 'b')], kind: undefined },
  { selected: [shown('image'), shown('model-3d', 'a')], kind: undefined },
])('selection %# has the media kind $kind', ({ selected, kind }) => {
  expect(mediaSelection(selected, [])?.kind).toBe(kind)
})

test('four results stand in two rows beside their source', () => {
  const made = ['1', '2', '3', '4'].map((id) => ({ id, mediaType: 'image' }) as CanvasAsset)
  const { nodes, area } = placeAssets(made, [shown('image', 'a')], ['a'])
  expect(area).toEqual({ x: 500, y: 0, width: 1400, height: 1080 })
  expect(nodes.map(({ position: { x, y } }) => `${x},${y}`)).toEqual(['500,0', '980,0', '1460,0', '500,560'])
})

test('a ratio gives the largest centred crop, in whole pixels', () => {
  expect(wholePixels(centredCrop(IMAGE, 16 / 9), IMAGE)).toEqual({
    left: 56,
    top: 0,
    width: 888,
    height: 500,
  })
})

test.each([
  { handle: 'move', to: [1000, 0], ratio: undefined, crop: [800, 0, 200, 200] },
  { handle: 'draw', to: [50, 150], ratio: undefined, crop: [50, 100, 50, 50] },
  { handle: 'se', to: [1000, 350], ratio: 1, crop: [100, 100, 400, 400] },
  { handle: 'n', to: [0, 200], ratio: 1, crop: [100, 200, 100, 100] },
  { handle: 'e', to: [200, 0], ratio: 1, crop: [100, 100, 100, 100] },
] as const)('dragging $handle to $to with the ratio $ratio', ({ handle, to: [x, y], ratio, crop }) => {
  const drag = {
    handle,
    start: { x: 100, y: 100 },
    rectangle: { left: 100, top: 100, width: 200, height: 200 },
  }
  const { left, top, width, height } = draggedCrop(drag, { x, y }, IMAGE, ratio)!
  expect([left, top, width, height]).toEqual(crop)
})

test.each([
  { fps: 12, startTime: 0, count: 100 },
  { fps: 12, startTime: 9, count: 12 },
  { fps: 8, startTime: 1, duration: 0.3, count: 3 },
  { fps: 8, startTime: 11, count: 0 },
  { fps: 0, startTime: 0, count: 0 },
])('10 seconds at $fps frames from $startTime give $count', ({ count, ...sampling }) => {
  expect(frameCount(10, sampling)).toBe(count)
})

test('a second background removal of one picture does not cover the first', () => {
  const catalogs = { image: { models: [] } } as unknown as CanvasCatalogs
  const source = shown('image', 'sheet')
  const first = placeBackgroundRemoval(source, [source], catalogs)
  const second = placeBackgroundRemoval(source, [source, ...first.nodes], catalogs)
  expect(first.area).toMatchObject({ x: 500, y: 0 })
  expect(second.area).not.toEqual(first.area)
})
