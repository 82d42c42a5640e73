import { Primitive, WebIO, type Document, type GLTF } from '@gltf-transform/core'
import { ALL_EXTENSIONS, EXTMeshoptCompression, KHRDracoMeshCompression } from '@gltf-transform/extensions'
import draco from 'draco3dgltf'
import { MeshoptEncoder } from 'meshoptimizer'
import { expect, test } from 'vitest'
import {
  glbErrors,
  glbJson,
  makeGlb,
  triangleDocument,
  withGlbJson,
} from '../../../../tests/support/media/glb.ts'
import { inspectModel3D, mergeAnimationClips, modelFacingPositiveZ } from './index.ts'

const primitiveOf = (document: Document) => document.getRoot().listMeshes()[0]!.listPrimitives()[0]!
const nodeOf = (document: Document, name: string) =>
  document
    .getRoot()
    .listNodes()
    .find((node) => node.getName() === name)!
const skinOf = (document: Document) => document.getRoot().listSkins()[0]!

test('inspection reports what a model holds, and leaves the bytes to the caller', async () => {
  const glb = await makeGlb(['Idle', 'Run'], (document) =>
    document.createTexture().setMimeType('image/png').setImage(new Uint8Array(8)),
  )
  const copy = Buffer.from(glb)
  expect(await inspectModel3D(glb)).toEqual({
    triangles: 1,
    textured: true,
    rigged: true,
    animations: ['Idle', 'Run'],
  })
  expect(glb).toEqual(copy)
})

test.each([
  { mode: Primitive.Mode.TRIANGLES!, positions: 10, triangles: 3 },
  { mode: Primitive.Mode.TRIANGLE_STRIP!, positions: 5, triangles: 3 },
  { mode: Primitive.Mode.TRIANGLE_FAN!, positions: 1, triangles: 0 },
  { mode: Primitive.Mode.LINES!, positions: 6, triangles: 0 },
])('$positions positions in mode $mode are $triangles triangles', async ({ mode, positions, triangles }) => {
  const glb = await makeGlb(undefined, (document) => {
    const accessor = primitiveOf(document)
      .getAttribute('POSITION')!
      .clone()
      .setArray(new Float32Array(positions * 3))
    document
      .createMesh()
      .addPrimitive(document.createPrimitive().setMode(mode).setAttribute('POSITION', accessor))
  })
  expect((await inspectModel3D(glb)).triangles).toBe(1 + triangles)
})

test.each([KHRDracoMeshCompression, EXTMeshoptCompression])(
  'a model with $EXTENSION_NAME is read and turned',
  async (extension) => {
    await MeshoptEncoder.ready
    const io = new WebIO().registerExtensions(ALL_EXTENSIONS).registerDependencies({
      'draco3d.encoder': await draco.createEncoderModule(),
      'meshopt.encoder': MeshoptEncoder,
    })
    const document = triangleDocument()
    document.createExtension<KHRDracoMeshCompression | EXTMeshoptCompression>(extension).setRequired(true)
    const turned = await modelFacingPositiveZ(await io.writeBinary(document), '+X')
    expect(glbJson(turned).extensionsRequired).toEqual([extension.EXTENSION_NAME])
    expect((await inspectModel3D(turned)).triangles).toBe(1)
  },
)

const HUGE = 2_000_000_000
test.each<[string, (json: GLTF.IGLTF) => unknown, string]>([
  ['only points', (json) => (json.meshes![0]!.primitives[0]!.mode = 0), 'Model has no triangle geometry'],
  [
    'an accessor beyond its view',
    (json) => (json.accessors![0]!.count = HUGE),
    'Model claims more data than the file holds',
  ],
  [
    'a view beyond the file',
    (json) => (json.bufferViews![0]!.byteLength = HUGE),
    'Model claims more data than the file holds',
  ],
  [
    'gigabytes of zeros',
    (json) => json.accessors!.push({ type: 'MAT4', componentType: 5126, count: HUGE }),
    'Model claims more than 1 GB of data',
  ],
  [
    'gigabytes of compressed data',
    (json) =>
      (json.bufferViews![0]!.extensions = { EXT_meshopt_compression: { count: HUGE, byteStride: 4 } }),
    'Model claims more than 1 GB of data',
  ],
  ['a negative size', (json) => (json.accessors![0]!.count = -1), 'Model has an invalid size or index'],
  ['a node in itself', (json) => (json.nodes![0]!.children = [0]), 'Model nodes form a cycle'],
  [
    'two nodes in each other',
    (json) => json.nodes!.push({ children: [2] }, { children: [1] }),
    'Model nodes form a cycle',
  ],
  [
    'a flood of nodes',
    (json) => (json.nodes = Array.from({ length: 500_001 }, () => ({}))),
    'Model has too many parts',
  ],
  [
    'a file outside',
    (json) => (json.images = [{ uri: 'file:///etc/passwd' }]),
    'Cannot resolve external images with binaryToJSON().',
  ],
])('a model with %s is refused', async (_what, change, cause) => {
  const glb = withGlbJson(await makeGlb(), change)
  await expect(inspectModel3D(glb)).rejects.toMatchObject({
    statusCode: 400,
    message: `Invalid GLB model: ${cause}`,
  })
  await expect(inspectModel3D(await makeGlb())).resolves.toMatchObject({ triangles: 1 })
})

test.each(['', '<html>Not found</html>'])('%j is no model', async (text) => {
  await expect(inspectModel3D(Buffer.from(text))).rejects.toThrow(/^Invalid GLB model: ./)
})

test('a model that faces +X gets one turned parent for each root, in every scene', async () => {
  const glb = await makeGlb(['Idle'], (document) => document.createScene().addChild(nodeOf(document, 'Hips')))
  expect(await modelFacingPositiveZ(glb, '+Z')).toBe(glb)

  const turned = await modelFacingPositiveZ(glb, '+X')
  const { nodes = [], scenes = [] } = glbJson(turned)
  const wrapper = { name: 'Forward axis +Z', rotation: [0, -Math.SQRT1_2, 0, Math.SQRT1_2] }
  expect(nodes).toEqual([
    ...glbJson(glb).nodes!,
    { ...wrapper, children: [0] },
    { ...wrapper, children: [2] },
  ])
  expect(scenes.map((scene) => scene.nodes)).toEqual([[3, 4], [4]])
  expect(await glbErrors(turned)).toEqual([])
})

test('merging keeps every clip under a name of its own, and copies shared key times once', async () => {
  const idle = await makeGlb(['Idle'])
  expect((await mergeAnimationClips([idle])).bytes).toBe(idle)
  await expect(mergeAnimationClips([])).rejects.toThrow('No animated models to merge')

  const { bytes, apart } = await mergeAnimationClips([idle, idle, await makeGlb(['Idle', 'Run'])])
  expect((await inspectModel3D(bytes)).animations).toEqual(['Idle', 'Idle_2', 'Idle_3', 'Run'])
  expect(glbJson(bytes).accessors).toHaveLength(glbJson(idle).accessors!.length + 3 * 3)
  expect([apart, await glbErrors(bytes)]).toEqual([[], []])
})

test.each<[string, (document: Document) => unknown, boolean]>([
  [
    'joints in another order',
    (it) => skinOf(it).removeJoint(nodeOf(it, 'Hips')).addJoint(nodeOf(it, 'Hips')),
    true,
  ],
  ['another binding', (it) => (skinOf(it).getInverseBindMatrices()!.getArray()![12] = 1), true],
  ['another node around its bones', (it) => it.createNode('Armature').addChild(nodeOf(it, 'Hips')), true],
  ['another parent of a bone', (it) => nodeOf(it, 'Body').addChild(nodeOf(it, 'Spine')), false],
  ['a bone of another name', (it) => nodeOf(it, 'Spine').setName('Chest'), false],
  ["a mesh of a bone's name", (it) => nodeOf(it, 'Body').setName('Spine'), true],
  ["a bone's name twice", (it) => nodeOf(it, 'Hips').setName('Spine'), false],
  [
    'bones in centimetres',
    (it) => it.createNode('Armature').setScale([0.01, 0.01, 0.01]).addChild(nodeOf(it, 'Hips')),
    false,
  ],
])('a second file with %s', async (_what, change, fits) => {
  const [idle, run] = [await makeGlb(['Idle']), await makeGlb(['Run'], change)]
  const { bytes, apart } = await mergeAnimationClips([idle, run, idle])
  expect(apart).toEqual(fits ? [] : [run])
  expect((await inspectModel3D(bytes)).animations).toEqual(['Idle', ...(fits ? ['Run'] : []), 'Idle_2'])
  expect(await glbErrors(bytes)).toEqual([])
})

test('a bone that a clip leaves at rest keeps the pose of the clip', async () => {
  const bent = await makeGlb(['Run'], (document) => nodeOf(document, 'Spine').setScale([2, 2, 2]))
  const { bytes } = await mergeAnimationClips([await makeGlb(['Idle']), bent])
  const moves = glbJson(bytes).animations!.map(({ channels }) => channels.map(({ target }) => target.path))
  expect(moves).toEqual([
    ['translation', 'translation'],
    ['translation', 'translation', 'scale'],
  ])
  expect(await glbErrors(bytes)).toEqual([])
})

test('files that no program can merge stay as they are', async () => {
  const [idle, broken] = [await makeGlb(['Idle']), Buffer.from('glTF')]
  expect(await mergeAnimationClips([idle, broken])).toMatchObject({ apart: [broken] })
  expect(await mergeAnimationClips([broken, broken])).toEqual({ bytes: broken, apart: [broken] })

  const { bytes, apart } = await mergeAnimationClips([broken, idle, await makeGlb(['Run'])])
  expect([(await inspectModel3D(bytes)).animations, apart]).toEqual([['Idle', 'Run'], [broken]])
})
