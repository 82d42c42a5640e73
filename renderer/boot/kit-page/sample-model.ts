/** A small coloured pyramid that turns and hops, as a GLB file. */
export function sampleModel(): Blob {
  const corners = [
    [0, 1, 0],
    [-1, -1, 1],
    [1, -1, 1],
    [0, -1, -1],
  ] as const
  const sides = [0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2].flatMap((corner) => [...corners[corner]!])
  const half = Math.SQRT1_2
  const data = [sides, [0, 1, 2], [0, 0, 0, 1, 0, half, 0, half, 0, 1, 0, 0], [0, 0, 0, 0, 0.5, 0, 0, 0, 0]]
  const types = ['VEC3', 'SCALAR', 'VEC4', 'VEC3']

  let byteOffset = 0
  const bufferViews = data.map((values) => {
    const view = { buffer: 0, byteOffset, byteLength: values.length * 4 }
    byteOffset += view.byteLength
    return view
  })
  const animation = (name: string, path: string, output: number) => ({
    name,
    samplers: [{ input: 1, output }],
    channels: [{ sampler: 0, target: { node: 0, path } }],
  })
  const gltf = {
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 }, material: 0 }] }],
    materials: [
      { doubleSided: true, pbrMetallicRoughness: { baseColorFactor: [0.8, 0.3, 0.2, 1], metallicFactor: 0 } },
    ],
    animations: [animation('turn_around', 'rotation', 2), animation('hop', 'translation', 3)],
    accessors: data.map((values, at) => ({
      bufferView: at,
      componentType: 5126,
      count: values.length / { SCALAR: 1, VEC3: 3, VEC4: 4 }[types[at] as 'SCALAR'],
      type: types[at],
      ...(at === 0 && { min: [-1, -1, -1], max: [1, 1, 1] }),
      ...(at === 1 && { min: [0], max: [2] }),
    })),
    bufferViews,
    buffers: [{ byteLength: byteOffset }],
  }
  const text = JSON.stringify(gltf)
  const json = new TextEncoder().encode(text.padEnd(Math.ceil(text.length / 4) * 4))
  const head = (...values: number[]) => new Uint32Array(values)
  const total = 12 + 8 + json.length + 8 + byteOffset
  return new Blob(
    [
      head(0x46546c67, 2, total, json.length, 0x4e4f534a),
      json,
      head(byteOffset, 0x004e4942),
      new Float32Array(data.flat()),
    ],
    { type: 'model/gltf-binary' },
  )
}
