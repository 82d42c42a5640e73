import { expect, test } from 'vitest'
import { boardContentValidator } from '#shared/canvas/canvas-validators.ts'
import type { AssetCanvasNode, CanvasNodeType } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { DEFAULT_MODEL_3D, DEFAULT_MODEL_3D_CONFIG } from '#shared/media/generation-config.ts'
import { generationOptions, type ImageModel } from '#shared/media/image-models.ts'
import type { VideoCatalogModel, VideoReferenceMode } from '#shared/media/video-models.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import type { EditorNode } from '../model/editor-node.ts'
import { asShown, boardFingerprint, toBoardNode, toEditorNode } from './board-form.ts'
import {
  connectionHandleFor,
  connectNodeReference,
  disconnectNodeReference,
  dropReferencesTo,
  type LibraryAsset,
} from './connections.ts'
import { applyRememberedSettings, createNewNode, rememberedNodeSettings } from './new-node.ts'
import { referenceEdgesOf } from './reference-edges.ts'
import { videoReferenceList } from './reference-lists.ts'

const ref = (id: string) => ({ provider: 'p', id })
const entry = (id: string) => ({ ...ref(id), name: id, providerName: 'P' })
const imageModel = (id: string, ratios: string[]): ImageModel => ({
  ...entry(id),
  protocol: 'plugin',
  sizes: [],
  generationOptions: generationOptions(['1K', '2K'], ratios),
  supportsReferenceImage: true,
  maxReferenceImages: 2,
  maxOutputs: 1,
})
const videoModel = (id: string, referenceModes: VideoReferenceMode[]): VideoCatalogModel => ({
  ...entry(id),
  durations: [5, 10],
  resolutions: ['720p'],
  aspectRatios: ['16:9'],
  maxImageReferences: 9,
  imageReferenceMode: referenceModes[0],
  referenceModes,
})
const inputs = ['first', 'second'].map((id) => ({ id, title: id, accepts: 'image' as const }))
const catalogs: CanvasCatalogs = {
  image: {
    models: [imageModel('square', ['1:1']), imageModel('wide', ['1:1', '16:9'])],
    providers: [],
    defaultModel: ref('wide'),
  },
  video: {
    models: [videoModel('clip', ['reference', 'frame']), videoModel('one-mode', ['reference'])],
    providers: [],
  },
  audio: { models: [], providers: [] },
  model3D: {
    models: [DEFAULT_MODEL_3D, { ...DEFAULT_MODEL_3D, ...ref('eight-views'), maxReferenceImages: 8 }],
    providers: [],
  },
  model3DOperations: [],
  text: { status: 'ready', models: [], defaultReasoningLevel: 'medium' },
  pluginNodes: [
    { id: 'a/b:mix', plugin: 'a/b', pluginName: 'B', title: 'Mix', inputs, params: [], output: 'image' },
  ],
}
const assets: LibraryAsset[] = [
  { id: 'gif', name: 'a.gif', mediaType: 'image', contentType: 'image/gif' },
  { id: 'glb', name: 'a.glb', mediaType: 'model', contentType: 'model/gltf-binary' },
  { id: 'wav', name: 'a.wav', mediaType: 'audio', contentType: 'audio/wav' },
]
const ORIGIN = { x: 0, y: 0 }
const reads = (nodeId: string) => ({ type: 'node', nodeId })
const library = (assetId: string) => ({ type: 'library', assetId })
const stored = (type: CanvasNodeType, data: object) =>
  ({ id: 'n', type, data, position: ORIGIN }) as AssetCanvasNode

function node(type: CanvasNodeType, data: object = {}, id = 'target') {
  const made = createNewNode(type, ORIGIN, catalogs)
  return { ...made, id, type, data: made.type === type ? { ...made.data, ...data } : data } as EditorNode
}

test.each([
  {
    read: stored('image', { images: [], params: { aspectRatio: '16:9', resolution: '4K' }, prompt: '' }),
    shown: { model: ref('wide'), params: { resolution: '1K', aspectRatio: '16:9' } },
  },
  {
    read: stored('video', {
      prompt: '',
      model: ref('clip'),
      references: [],
      params: { resolution: '4K', aspectRatio: '1:1', duration: 10 },
    }),
    shown: { params: { resolution: '720p', aspectRatio: '16:9', duration: 10 }, referenceMode: 'frame' },
  },
  {
    read: stored('video', {
      prompt: '',
      model: ref('one-mode'),
      references: [],
      params: { resolution: '720p', aspectRatio: '16:9', duration: 10 },
    }),
    shown: {},
  },
  {
    read: stored('model-3d', {
      images: [],
      params: { targetPolycount: 1_000_000, texture: false, pbr: true },
    }),
    shown: { params: { targetPolycount: DEFAULT_MODEL_3D.polycount.default, texture: false, pbr: false } },
  },
])('fitted $read.type settings are shown, and saved only for Generate', ({ read, shown }) => {
  const editor = toEditorNode(read, catalogs)
  expect(toBoardNode(editor)).toBe(read)
  expect(toBoardNode({ ...editor, position: { x: 10, y: 0 } }).data).toBe(read.data)
  expect(toBoardNode(asShown(editor)).data).toEqual({ ...read.data, ...shown })
})

test.each([
  stored('text', {
    text: 'a',
    instruction: 'b',
    model: ref('m'),
    params: { reasoningLevel: 'low' },
    references: [reads('x')],
  }),
  stored('image', {
    prompt: 'a',
    model: ref('gone'),
    params: { resolution: '4K', aspectRatio: '3:2', seed: 7 },
    images: [library('a')],
    assetId: 'b',
  }),
  stored('audio', {
    prompt: 'a',
    kind: 'music',
    model: ref('m'),
    params: { speed: 5, loop: true },
    promptSource: reads('x'),
  }),
  stored('animate-3d', {
    source: reads('x'),
    model: ref('m'),
    params: { heightMeters: 2, rigType: 'biped' },
    actionIds: [1],
  }),
  stored('plugin', { node: 'a/b:mix', params: { a: 1 }, inputs: { first: [] }, text: 'out' }),
])('an edited $type node keeps every stored field, and none of its view', (read) => {
  const editor = toEditorNode(read, catalogs)
  const data: object = { ...editor.data, panelOpen: true }
  expect(toBoardNode({ ...editor, data } as EditorNode)).toStrictEqual(read)
})

test('new nodes are valid, and take the default model before the remembered one', () => {
  const types = ['text', 'image', 'video', 'audio', 'model-3d', 'animate-3d'] as const
  const nodes = types.map((type) => toBoardNode(applyRememberedSettings(node(type), undefined, catalogs)))
  expect(
    boardContentValidator.check({ version: 2, viewport: { width: 800, height: 600 }, nodes, edges: [] }),
  ).toBe(true)

  const remembered = rememberedNodeSettings(node('image', { model: ref('square'), resolution: '2K' }))
  expect(applyRememberedSettings(node('image'), remembered, catalogs).data).toMatchObject({
    model: ref('wide'),
    resolution: '2K',
  })
})

test('the fingerprint ignores the order of keys', () => {
  const print = (data: object) =>
    boardFingerprint({ viewport: { width: 1, height: 1 }, nodes: [stored('text', data)], edges: [] })
  expect(print({ text: 'a', instruction: '' })).toBe(print({ instruction: '', text: 'a' }))
  expect(print({ text: 'a', instruction: '' })).not.toBe(print({ text: 'b', instruction: '' }))
})

const SOURCES = {
  text: node('text', {}, 'source'),
  image: node('image', {}, 'source'),
  gif: node('asset', { assetId: 'gif', mediaType: 'image' }, 'source'),
  glb: node('asset', { assetId: 'glb', mediaType: 'model' }, 'source'),
  document: node('document', { documentId: 'same' }, 'source'),
}
const nine = (assetId: string) => Array.from({ length: 9 }, () => library(assetId))
const eightViews = { ...DEFAULT_MODEL_3D_CONFIG, model: ref('eight-views') }
const mix = (held: object) => node('plugin', { node: 'a/b:mix', params: {}, inputs: held })

test.each([
  ['gif', node('text'), 'text-reference'],
  ['gif', node('image'), undefined],
  ['document', node('document', { documentId: 'same' }), undefined],
  ['image', node('image', { images: [library('a')] }), 'image-reference'],
  ['image', node('image', { images: [library('a'), library('b')] }), undefined],
  ['image', node('image', { model: ref('gone') }), undefined],
  ['text', node('image', { backgroundRemoval: true }), undefined],
  ['text', node('audio', { promptSource: reads('other') }), 'prompt'],
  ['text', node('model-3d'), undefined],
  ['image', node('model-3d', { model3DOperation: 'retexture', images: [library('a')] }), undefined],
  ['image', node('model-3d', { model3DConfig: eightViews, images: nine('gif').slice(5) }), 'image-reference'],
  ['image', node('model-3d', { model3DConfig: eightViews, images: nine('gif').slice(4) }), undefined],
  ['glb', node('model-3d', { model3DOperation: 'remesh' }), 'model-reference'],
  ['glb', node('animate-3d', { images: [reads('other')] }), 'model-reference'],
  ['image', node('video', { references: nine('gif') }), undefined],
  ['image', node('video', { references: nine('wav') }), 'video-reference'],
  ['image', mix({ first: [library('a')] }), 'plugin-input:second'],
  ['text', mix({}), undefined],
] as const)('connecting: case %#, from %s', (kind, target, expected) => {
  const source = SOURCES[kind]
  const context = { nodes: [source, target], assets, catalogs }
  const handle = connectionHandleFor(source, target, context)
  expect(handle).toBe(expected)
  if (!handle) return

  const ids = { sourceId: source.id, targetId: target.id }
  const connected = connectNodeReference(context.nodes, { ...ids, handle })
  expect(connectionHandleFor(source, connected[1]!, context)).toBeUndefined()
  const [edge] = referenceEdgesOf(connected[1]!)
  expect(edge).toMatchObject({ source: source.id, target: target.id })
  const disconnected = disconnectNodeReference(connected, { ...ids, relation: edge!.data.relation })
  expect(referenceEdgesOf(disconnected[1]!)).toEqual([])
  expect(dropReferencesTo(connected, new Set([source.id]))).toEqual([disconnected[1]])
})

test('deleting a node leaves the nodes that never read it untouched', () => {
  const bystander = node('video')
  expect(dropReferencesTo([SOURCES.text, bystander], new Set(['source']))[0]).toBe(bystander)
})

test('the references of a video are numbered by kind', () => {
  const video = node('video', { references: [library('gif'), reads('gone'), library('wav')] })
  expect(videoReferenceList(video, [], assets).map(({ label, name }) => `${label}: ${name}`)).toEqual([
    'Image 1: a.gif',
    'Image 2: Missing image',
    'Audio 1: a.wav',
  ])
})
