import type { GLTF } from '@gltf-transform/core'
import { expect, test } from 'vitest'
import { checkModel } from '../../renderer/widgets/media/models3d/check-model.ts'
import { makeGlb, withGlbJson } from '../support/media/glb.ts'

const check = (file: Buffer) => checkModel(`data:;base64,${file.toString('base64')}`)
const zeros = (count: number) => (json: GLTF.IGLTF) => {
  json.accessors = [{ type: 'VEC3', componentType: 5126, count }]
  json.meshes = [{ primitives: [{ mode: 0, attributes: { POSITION: 0 } }] }]
}

test('a model goes to the viewer unless it claims more than its file can hold', async () => {
  const sound = await makeGlb(['Idle'])
  await check(sound)
  const compressedScan = withGlbJson(sound, (json) => {
    zeros(1_000_000)(json)
    json.accessors!.push({ type: 'SCALAR', componentType: 5125, count: 6_000_000 })
  })
  await check(compressedScan)

  await expect(check(withGlbJson(sound, zeros(300_000_000)))).rejects.toThrow('more than 1 GB')
  const large = withGlbJson(sound, zeros(20_000_000))
  await expect(check(large)).rejects.toThrow('too many vertices')
  const repeated = withGlbJson(sound, (json) => {
    zeros(100_000)(json)
    json.nodes = Array.from({ length: 100 }, () => ({ mesh: 0 }))
  })
  await expect(check(repeated)).rejects.toThrow('too many vertices')
  const instanced = (count: number, vertices: number) =>
    withGlbJson(sound, (json) => {
      zeros(vertices)(json)
      json.accessors!.push({ type: 'VEC3', componentType: 5126, count })
      json.nodes = [{ mesh: 0, extensions: { EXT_mesh_gpu_instancing: { attributes: { TRANSLATION: 1 } } } }]
    })
  await check(instanced(10_000, 2000)) // a forest
  await expect(check(instanced(12_000_000, 3))).rejects.toThrow('too many vertices')

  // The viewer also takes plain JSON, and the last of several JSON chunks.
  await expect(check(large.subarray(20, 20 + large.readUInt32LE(12)))).rejects.toThrow('too many vertices')
  const hidden = Buffer.concat([sound, large.subarray(12)])
  hidden.writeUInt32LE(hidden.length, 8)
  await expect(check(hidden)).rejects.toThrow('too many vertices')
})
