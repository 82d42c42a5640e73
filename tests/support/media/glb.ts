/*
 * Builds small GLB models in memory for tests, and reads, alters and checks their bytes. A
 * gltf-transform document is put together first, can then be edited by a callback, and is
 * serialised last. Edits to the JSON chunk come after that, on the finished bytes, so the library
 * has no chance to reject or correct them.
 */
import { createRequire } from 'node:module'
import { Document, WebIO, type GLTF } from '@gltf-transform/core'

interface Validator {
  validateBytes(bytes: Uint8Array): Promise<{ issues: { messages: { severity: number; message: string }[] } }>
}

/** One triangle. With `clips` it is skinned to the bones Hips and Spine, and each clip moves both. */
export function triangleDocument(clips?: string[]): Document {
  const document = new Document()
  // All accessors share this buffer, because a GLB can embed just one.
  const buffer = document.createBuffer()
  const accessor = (type: GLTF.AccessorType, values: Float32Array<ArrayBuffer> | Uint16Array<ArrayBuffer>) =>
    document.createAccessor('', buffer).setType(type).setArray(values)
  const floats = (type: GLTF.AccessorType, values: number[]) => accessor(type, new Float32Array(values))

  const primitive = document
    .createPrimitive()
    .setAttribute('POSITION', floats('VEC3', [0, 0, 0, 1, 0, 0, 0, 1, 0]))
    .setIndices(accessor('SCALAR', new Uint16Array([0, 1, 2])))
  const body = document.createNode('Body').setMesh(document.createMesh().addPrimitive(primitive))
  const scene = document.createScene().addChild(body)
  document.getRoot().setDefaultScene(scene)
  // An empty list is truthy: `[]` gives a skinned model without animations, while leaving `clips`
  // out gives no bones at all.
  if (!clips) return document

  const spine = document.createNode('Spine')
  const hips = document.createNode('Hips').addChild(spine)
  scene.addChild(hips)
  // Neither bone has been moved, so both matrices are identities and thus their own inverses. A
  // bone with a rest position would need a real inverse here.
  const bindMatrices = floats('MAT4', [...hips.getMatrix(), ...spine.getMatrix()])
  body.setSkin(document.createSkin().addJoint(hips).addJoint(spine).setInverseBindMatrices(bindMatrices))
  // Twelve zeros are four joint indices for each of the three vertices. Joint 0 is Hips, because
  // it was added to the skin first, and its weight is 1, so the whole triangle follows Hips.
  primitive
    .setAttribute('JOINTS_0', accessor('VEC4', new Uint16Array(12)))
    .setAttribute('WEIGHTS_0', floats('VEC4', [1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0]))
  for (const name of clips) {
    const clip = document.createAnimation(name)
    const times = floats('SCALAR', [0, 1])
    for (const bone of [hips, spine]) {
      // The bone rises from y = 0 to y = 1 within a second. Spine is a child of Hips, so in the
      // scene it ends at y = 2.
      const sampler = document
        .createAnimationSampler()
        .setInput(times)
        .setOutput(floats('VEC3', [0, 0, 0, 0, 1, 0]))
      const channel = document.createAnimationChannel().setTargetNode(bone).setTargetPath('translation')
      clip.addSampler(sampler).addChannel(channel.setSampler(sampler))
    }
  }
  return document
}

/** `triangleDocument` as a GLB file, after an optional change. */
export async function makeGlb(clips?: string[], change?: (document: Document) => unknown): Promise<Buffer> {
  const document = triangleDocument(clips)
  // The result is not awaited, so a change must be complete when the callback returns.
  change?.(document)
  return Buffer.from(await new WebIO().writeBinary(document))
}

export function glbJson(glb: Uint8Array): GLTF.IGLTF {
  const bytes = Buffer.from(glb)
  // Byte 12 holds the length of the JSON chunk and byte 20 begins its text: with a length of 600,
  // the text is bytes 20 to 619.
  return JSON.parse(bytes.toString('utf8', 20, 20 + bytes.readUInt32LE(12)))
}

/** The same file with its JSON changed, for what no writer would produce. */
export function withGlbJson(glb: Buffer, change: (json: GLTF.IGLTF) => unknown): Buffer {
  const json = glbJson(glb)
  change(json)
  const text = JSON.stringify(json)
  const chunk = Buffer.from(text.padEnd(Math.ceil(text.length / 4) * 4))
  // What follows the old JSON chunk is carried over as it is. `concat` copies, so the two lengths
  // written below don't alter the caller's buffer.
  const changed = Buffer.concat([glb.subarray(0, 20), chunk, glb.subarray(20 + glb.readUInt32LE(12))])
  changed.writeUInt32LE(changed.length, 8)
  changed.writeUInt32LE(chunk.length, 12)
  return changed
}

/** The errors that Khronos' validator finds; its warnings don't count. */
export async function glbErrors(glb: Uint8Array): Promise<string[]> {
  const validator: Validator = createRequire(import.meta.url)('gltf-validator')
  const { issues } = await validator.validateBytes(new Uint8Array(glb))
  return issues.messages.filter(({ severity }) => severity === 0).map(({ message }) => message)
}

/** A model that a vendor will rig. */
export function texturedGlb(): Promise<Buffer> {
  return makeGlb(undefined, (document) =>
    document.createTexture().setMimeType('image/png').setImage(new Uint8Array(8)),
  )
}

/** A model of just under `bytes`. */
export function largeGlb(bytes: number): Promise<Buffer> {
  // A triangle takes nine floats, or 36 bytes, and 2048 bytes are left for the headers and the
  // JSON. For 1,000,000 bytes that makes 27,720 triangles, or 997,920 bytes of positions. Below
  // 2048 the count is negative and the array can't be created.
  const triangles = Math.floor((bytes - 2048) / 36)
  return makeGlb(undefined, (document) => {
    const primitive = document.getRoot().listMeshes()[0]!.listPrimitives()[0]!
    primitive
      .setIndices(null)
      .getAttribute('POSITION')!
      .setArray(new Float32Array(triangles * 9).fill(1))
  })
}
