import type { GLTF } from '@gltf-transform/core'

/** Ten times the largest file, which leaves room for compressed geometry. */
const MAX_DECODED_BYTES = 1_000_000_000
/** A library takes kilobytes for each node, accessor or channel, which costs the file three bytes. */
const MAX_OBJECTS = 500_000
const MESHOPT_EXTENSIONS = ['EXT_meshopt_compression', 'KHR_meshopt_compression']
const COMPONENTS: Record<string, number> = {
  SCALAR: 1,
  VEC2: 2,
  VEC3: 3,
  VEC4: 4,
  MAT2: 4,
  MAT3: 9,
  MAT4: 16,
}
const COMPONENT_BYTES: Record<number, number> = { 5120: 1, 5121: 1, 5122: 2, 5123: 2, 5125: 4, 5126: 4 }

/** How many bytes a buffer of the file really has. */
type BufferSize = (buffer?: GLTF.IBuffer) => number

// The types here are only what a file claims: a wrong one throws, or gives NaN, which fails every comparison.

/** Throws for a model that would make a library allocate without bound, read past its data, or loop for ever. */
export function checkClaims(json: GLTF.IGLTF, bufferSize: BufferSize) {
  if (!(countObjects(json) <= MAX_OBJECTS)) throw new Error('Model has too many parts')
  const { accessors = [], bufferViews = [], images = [], nodes = [] } = json
  const decodedBytes = sum([
    ...bufferViews.map((view) => viewBytes(view, json.buffers, bufferSize)),
    ...accessors.map((accessor) => accessorBytes(accessor, bufferViews)),
    ...images.map(({ bufferView }) =>
      bufferView === undefined ? 0 : size(bufferViews[bufferView]?.byteLength),
    ),
  ])
  if (!(decodedBytes <= MAX_DECODED_BYTES)) throw new Error('Model claims more than 1 GB of data')
  if (hasCycle(nodes)) throw new Error('Model nodes form a cycle')
}

function countObjects(json: GLTF.IGLTF): number {
  const { meshes = [], animations = [] } = json
  return sum([
    ...Object.values(json).map((value) => (Array.isArray(value) ? value.length : 0)),
    ...meshes.flatMap((mesh) => (mesh.primitives ?? []).map(({ targets = [] }) => 1 + targets.length)),
    ...animations.map(({ channels, samplers }) => (channels?.length ?? 0) + (samplers?.length ?? 0)),
  ])
}

/** What a library allocates for a view: nothing for a plain one, which must lie inside the file. */
function viewBytes(view: GLTF.IBufferView, buffers: GLTF.IBuffer[] = [], bufferSize: BufferSize): number {
  const compressed = MESHOPT_EXTENSIONS.flatMap(
    (name) => (view.extensions?.[name] as { count: number; byteStride: number } | undefined) ?? [],
  )
  if (compressed.length > 0)
    return sum(compressed.map(({ count, byteStride }) => size(count) * size(byteStride)))

  const available = bufferSize(buffers[view.buffer])
  if (size(view.byteOffset ?? 0) + size(view.byteLength) > available) throw missingData()
  return 0
}

function accessorBytes(accessor: GLTF.IAccessor, views: GLTF.IBufferView[]): number {
  const elementBytes = size(COMPONENTS[accessor.type]) * size(COMPONENT_BYTES[accessor.componentType])
  const count = size(accessor.count)
  if (size(accessor.sparse?.count ?? 0) > count) throw missingData()
  if (accessor.bufferView !== undefined) {
    const view = views[accessor.bufferView]
    const end =
      size(accessor.byteOffset ?? 0) + (count - 1) * size(view?.byteStride ?? elementBytes) + elementBytes
    if (end > size(view?.byteLength)) throw missingData()
  }
  return count * elementBytes
}

/** Peels off nodes without a parent until none is left; what remains is a cycle. Not recursive: a chain can be long. */
function hasCycle(nodes: GLTF.INode[]): boolean {
  const parents = nodes.map(() => 0)
  for (const child of nodes.flatMap(({ children = [] }) => children)) parents[size(child)]!++
  const peeled = nodes.filter((_node, index) => parents[index] === 0)
  for (const { children = [] } of peeled) {
    for (const child of children) if (--parents[child]! === 0) peeled.push(nodes[child]!)
  }
  return peeled.length < nodes.length
}

function size(value: number | undefined): number {
  if (value === undefined || !Number.isSafeInteger(value) || value < 0)
    throw new Error('Model has an invalid size or index')
  return value
}

function sum(values: number[]) {
  return values.reduce((total, value) => total + value, 0)
}

function missingData() {
  return new Error('Model claims more data than the file holds')
}
