import {
  GLB_BUFFER,
  Logger,
  Primitive,
  WebIO,
  type Document,
  type GLTF,
  type JSONDocument,
  type Node,
} from '@gltf-transform/core'
import { ALL_EXTENSIONS } from '@gltf-transform/extensions'
import draco from 'draco3dgltf'
import { MeshoptDecoder, MeshoptEncoder } from 'meshoptimizer'
import { checkClaims } from '#shared/media/model3d/model-claims.ts'
import type { Model3DInspection } from '#shared/media/model3d/model3d-catalog.ts'
import { serveThread } from '../../../core/threads.ts'
import { addAnimationClips } from './merge-animations.ts'

/** A quarter turn about +Y, which takes +X to +Z. */
const X_TO_Z: [number, number, number, number] = [0, -Math.SQRT1_2, 0, Math.SQRT1_2]

const NO_PICTURE = 'no-picture'

await Promise.all([MeshoptDecoder.ready, MeshoptEncoder.ready])
const io = new WebIO()
  .setLogger(new Logger(Logger.Verbosity.SILENT))
  .registerExtensions(ALL_EXTENSIONS)
  .registerDependencies({
    'draco3d.decoder': await draco.createDecoderModule(),
    'draco3d.encoder': await draco.createEncoderModule(),
    'meshopt.decoder': MeshoptDecoder,
    'meshopt.encoder': MeshoptEncoder,
  })

const work = {
  async inspect(file: ArrayBufferLike): Promise<Model3DInspection> {
    const root = (await io.readJSON(withoutData(await parse(file)))).getRoot()
    const primitives = root.listMeshes().flatMap((mesh) => mesh.listPrimitives())
    const triangles = primitives.reduce((sum, primitive) => sum + countTriangles(primitive), 0)
    if (triangles === 0) throw new Error('Model has no triangle geometry')
    return {
      triangles,
      textured: root.listTextures().length > 0,
      rigged: root.listSkins().length > 0,
      animations: root.listAnimations().map((clip) => clip.getName()),
    }
  },

  async turn(file: ArrayBuffer): Promise<ArrayBuffer> {
    const document = await read(file)
    // Listed first: a root can belong to several scenes, and giving it a parent takes it out of all of them.
    const scenes = document
      .getRoot()
      .listScenes()
      .map((scene) => ({ scene, roots: scene.listChildren() }))
    const wrappers = new Map<Node, Node>()
    for (const { scene, roots } of scenes) {
      for (const root of roots) {
        if (!wrappers.has(root))
          wrappers.set(root, document.createNode('Forward axis +Z').setRotation(X_TO_Z).addChild(root))
        scene.addChild(wrappers.get(root)!)
      }
    }
    return write(document)
  },

  /** `apart` are the positions of the damaged files and of those with other bones, whose clips are left out. */
  async merge(files: ArrayBuffer[]): Promise<{ file: SharedArrayBuffer; apart: number[] }> {
    let target: Document | undefined
    const apart: number[] = []
    for (const [index, file] of files.entries()) {
      const source = await read(file).catch(() => undefined)
      if (source && !target) target = source
      else if (!source || !target || !addAnimationClips(target, source)) apart.push(index)
    }
    if (!target) throw new Error('No model is readable')
    const bytes = new Uint8Array(await write(target))
    const file = new SharedArrayBuffer(bytes.length) // a plain one would be copied as part of an object
    new Uint8Array(file).set(bytes)
    return { file, apart }
  },
}
export type GlbWork = typeof work
serveThread(work)

async function read(file: ArrayBuffer): Promise<Document> {
  return io.readJSON(await parse(file))
}

async function parse(file: ArrayBufferLike): Promise<JSONDocument> {
  const parsed = await io.binaryToJSON(new Uint8Array(file))
  const { json, resources } = parsed
  checkClaims(json, (buffer) => resources[buffer?.uri ?? GLB_BUFFER]?.byteLength ?? 0)
  return parsed
}

/**
 * The library copies the data of every accessor and picture, and a checked file needs no further proof of the plain
 * ones. Without a view an accessor is all zeros, which take no memory until they are written.
 */
function withoutData({ json, resources }: JSONDocument): JSONDocument {
  const isPlain = ({ sparse, bufferView }: GLTF.IAccessor) =>
    !sparse && bufferView !== undefined && !json.bufferViews?.[bufferView]?.extensions
  const accessors = json.accessors?.map((accessor) =>
    isPlain(accessor) ? { ...accessor, bufferView: undefined } : accessor,
  )
  const images = json.images?.map((image) => ({ ...image, bufferView: undefined, uri: NO_PICTURE }))
  return {
    json: { ...json, accessors, images },
    resources: { ...resources, [NO_PICTURE]: new Uint8Array() },
  }
}

async function write(document: Document): Promise<ArrayBuffer> {
  return (await io.writeBinary(document)).buffer
}

function countTriangles(primitive: Primitive): number {
  const count = (primitive.getIndices() ?? primitive.getAttribute('POSITION'))?.getCount() ?? 0
  const { TRIANGLES, TRIANGLE_STRIP, TRIANGLE_FAN } = Primitive.Mode
  const mode = primitive.getMode()
  if (mode === TRIANGLES) return Math.floor(count / 3)
  return mode === TRIANGLE_STRIP || mode === TRIANGLE_FAN ? Math.max(0, count - 2) : 0
}
