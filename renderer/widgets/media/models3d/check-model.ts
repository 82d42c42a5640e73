import type { GLTF } from '@gltf-transform/core'
import { checkClaims } from '#shared/media/model3d/model-claims.ts'

const HEADER_BYTES = 12
const CHUNK_HEADER_BYTES = 8
const BINARY_FILE = 0x46546c67
const JSON_CHUNK = 0x4e4f534a
/** The viewer takes about a microsecond for each, on the window's own thread. */
const MAX_VERTICES_WITHOUT_DATA = 5_000_000

/** Throws for a model that would freeze the window: the viewer allocates whatever a file claims to need. */
export async function checkModel(source: string): Promise<void> {
  const file = await (await fetch(source)).arrayBuffer()
  const scene: GLTF.IGLTF = JSON.parse(new TextDecoder().decode(sceneOf(file)))
  checkClaims(scene, (buffer) => buffer?.uri?.length ?? file.byteLength)
  // Even a compressed vertex takes a byte or so. More of them are zeros, or one mesh many times.
  if (!(countVertices(scene) <= MAX_VERTICES_WITHOUT_DATA + file.byteLength))
    throw new Error('Model has too many vertices')
}

/**
 * The vertices that are drawn at each node. The rest of the accessors takes the viewer a tenth of the time, and outnumbers
 * them by far in a compressed scan: it has six indices for each vertex.
 */
function countVertices({ accessors = [], meshes = [], nodes = [] }: GLTF.IGLTF): number {
  const counts = accessors.map(({ count }) => count)
  const drawn = meshes.map(({ primitives }) =>
    sum(primitives.map(({ attributes }) => counts[attributes.POSITION!] ?? 0)),
  )
  const drawnAt = ({ mesh, extensions }: GLTF.INode) => {
    if (mesh === undefined) return 0
    const instancing = extensions?.EXT_mesh_gpu_instancing as { attributes?: object } | undefined
    const instances = Object.values(instancing?.attributes ?? {}).map((accessor) => counts[accessor]!)
    // The viewer places each instance. Their vertices are left to the graphics card, which is faster.
    return drawn[mesh]! + Math.max(0, ...instances) * (1 + drawn[mesh]! / 10)
  }
  return sum(counts) / 10 + sum(nodes.map(drawnAt))
}

function sum(values: number[]): number {
  return values.reduce((total, value) => total + value, 0)
}

/** Finds the JSON as the viewer does: of several chunks it takes the last, and the file may be nothing else. */
function sceneOf(file: ArrayBuffer): Uint8Array {
  const view = new DataView(file)
  if (view.getUint32(0, true) !== BINARY_FILE) return new Uint8Array(file)
  let scene = new Uint8Array()
  for (let at = HEADER_BYTES; at < view.getUint32(8, true);) {
    const length = view.getUint32(at, true)
    const start = at + CHUNK_HEADER_BYTES
    if (view.getUint32(at + 4, true) === JSON_CHUNK) scene = new Uint8Array(file, start, length)
    at = start + length
  }
  return scene
}
