import { expect, test } from 'vitest'
import { board, node, nodeRef } from '../../tests/support/canvas/canvas-boards.ts'
import { audioNodeParams, imageModelParams, migrateNodeParams, model3DOptions } from './canvas-node-params.ts'
import { canvasNodeInputs, pluginParams, pluginParamViews, type PluginParam } from './canvas-plugin-nodes.ts'
import { isCanvasBoard } from './canvas-workspace.ts'
import {
  createAssetGenerationNode,
  preferredImageOption,
  resolveAssetCanvasAssetId,
  resolveAssetCanvasImageAssetId,
} from './generation-nodes.ts'

test('new nodes are valid and take only the options of their type', () => {
  const nodes = (['video', 'image', 'audio', 'model-3d'] as const).map((type) =>
    createAssetGenerationNode(type, { x: 0, y: 0 }, { videoAspectRatio: '16:9', imageResolution: '2K' }),
  )
  expect(isCanvasBoard(board(nodes))).toBe(true)
  const params = { resolution: '720p', aspectRatio: '16:9', duration: 6 }
  expect(nodes[0]!.data).toStrictEqual({ prompt: '', params, references: [] })
})

test('the preferred image option is 1K in the wanted shape, else the first', () => {
  const generationOptions = [
    { resolution: '2K', aspectRatio: '1:1' },
    { resolution: '2K', aspectRatio: '16:9' },
    { resolution: '1K', aspectRatio: '16:9' },
  ]
  expect(preferredImageOption({ generationOptions }, '16:9')).toBe(generationOptions[2])
  expect(preferredImageOption({ generationOptions }, '9:16')).toBe(generationOptions[0])
})

test("a video's output is an asset but no image", () => {
  const nodes = [node('v', 'video', { assetId: 'clip' })]
  expect(resolveAssetCanvasAssetId(nodes, nodeRef('v'))).toBe('clip')
  expect(resolveAssetCanvasImageAssetId(nodes, nodeRef('v'))).toBeUndefined()
})

test("settings split into the node's and the model's", () => {
  expect(imageModelParams({ resolution: '1K', aspectRatio: '1:1', steps: 30 })).toEqual({ steps: 30 })
  expect(model3DOptions({ texture: true })).toBeUndefined()
  expect(model3DOptions({ texture: true, rigType: 'biped' })).toEqual({ rigType: 'biped' })
  expect(audioNodeParams({ loop: false, pitch: 2, style: undefined })).toStrictEqual({
    pitch: 2,
    loop: false,
  })
})

test.each([
  {
    data: { resolution: '2K', modelParams: { resolution: '4K', steps: 3 } },
    moved: { params: { resolution: '2K', steps: 3 } },
  },
  { data: { resolution: '2K', params: { resolution: '1K' } }, moved: { params: { resolution: '1K' } } },
  {
    data: { resolution: '2K', modelParams: 'high' },
    moved: { modelParams: 'high', params: { resolution: '2K' } },
  },
])('older settings $data move into params', ({ data, moved }) => {
  expect(migrateNodeParams({ nodes: [{ id: 'i', type: 'image', data }] })).toEqual({
    value: { nodes: [{ id: 'i', type: 'image', data: moved }] },
    migrated: ['i'],
  })
})

const declared: Record<string, PluginParam> = {
  size: { type: 'number', title: 'Size', minimum: 4 },
  level: { type: 'select', title: 'Level', options: ['low', { value: 'high', title: 'High' }] },
  valueOf: { type: 'boolean' as const, title: 'Flag' },
}

test("a plugin's settings get defaults, and a form gets their translated titles", () => {
  expect(pluginParams(declared, { other: 1 })).toEqual({ size: 4, level: 'low', valueOf: false })
  const options = [
    { value: 'low', title: 'low' },
    { value: 'high', title: 'HIGH' },
  ]
  const views = pluginParamViews(declared, (text) => text.toUpperCase())
  expect(views[1]).toStrictEqual({ key: 'level', type: 'select', title: 'LEVEL', options })
})

test.each([
  ['size', 3, 'Size must be between 4 and ∞'],
  ['size', '5', 'Size must be a number'],
  ['level', 'mid', 'Level must be one of: low, high'],
])('plugin setting %s = %j', (key, value, message) => {
  expect(() => pluginParams(declared, { [key]: value })).toThrow(message)
})

test.each([
  [[], 'Connect something to Mesh'],
  [['model', 'model'], 'Mesh takes one model'],
  [['text'], 'Mesh takes 3D model only'],
])('plugin input of %j', (types, message) => {
  const inputs = [{ id: 'mesh', title: 'Mesh', accepts: 'model' as const }]
  expect(() => canvasNodeInputs({ inputs }, { mesh: types.map((type) => ({ type })) })).toThrow(message)
})
