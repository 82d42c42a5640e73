import type { Accessor, Animation, AnimationChannel, Document, Node } from '@gltf-transform/core'

const TOLERANCE = 0.00001

/** By name. */
type Bones = Map<string, Node>

/**
 * Copies the source's clips onto the target's bones of the same names and parents, whatever their pose at rest. Returns
 * `false`, with the target unchanged, when it has other bones.
 */
export function addAnimationClips(target: Document, source: Document): boolean {
  const sourceNodes = usedNodes(source)
  const sourceBones = byName(sourceNodes)
  // The bones come last and stay: a mesh, or the node that holds the skeleton, may have the name of one.
  const bones = byName([...target.getRoot().listNodes(), ...usedNodes(target)])
  if (sourceBones.size < sourceNodes.length || !hasSameBones(sourceBones, bones)) return false
  for (const clip of source.getRoot().listAnimations()) {
    const copy = copyAnimation(target, clip, bones)
    for (const [name, node] of sourceBones) keepRest(target, copy, { node, bone: bones.get(name)! })
  }
  return true
}

/** The nodes that skins and clips name. */
function usedNodes(document: Document): Node[] {
  const root = document.getRoot()
  const joints = root.listSkins().flatMap((skin) => skin.listJoints())
  const channels = root.listAnimations().flatMap((clip) => clip.listChannels())
  return [...new Set([...joints, ...channels.flatMap((channel) => channel.getTargetNode() ?? [])])]
}

function byName(nodes: Node[]): Bones {
  return new Map(nodes.map((node) => [node.getName(), node]))
}

function hasSameBones(sourceBones: Bones, bones: Bones): boolean {
  const parentBone = (child: Node, among: Bones) => {
    const parent = child.getParentNode()
    const name = parent?.getName() ?? ''
    return sourceBones.has(name) && among.get(name) === parent ? name : undefined
  }
  return sourceBones.entries().every(([name, node]) => {
    const bone = bones.get(name)
    if (!bone) return false
    const parent = parentBone(node, sourceBones)
    return parent === parentBone(bone, bones) && (parent !== undefined || hasSameUnit(node, bone))
  })
}

/** What holds a skeleton may be named after its file. One that scales centimetres down needs clips in centimetres. */
function hasSameUnit(root: Node, otherRoot: Node): boolean {
  const [scale, otherScale] = [root, otherRoot].map((node) => node.getParentNode()?.getWorldScale()[0] ?? 1)
  return Math.abs(scale! / otherScale! - 1) < 0.1
}

function copyAnimation(target: Document, source: Animation, bones: Bones): Animation {
  const buffer = target.getRoot().listBuffers()[0] ?? target.createBuffer()
  const clip = target.createAnimation(uniqueName(target, source.getName()))
  // Channels usually share their key times.
  const copies = new Map<Accessor, Accessor>()
  const copy = (accessor: Accessor | null) => {
    const values = accessor?.getArray()
    if (!accessor || !values) throw new Error('Meshy returned an animation without keyframes')
    if (!copies.has(accessor)) {
      const created = target.createAccessor('', buffer).setType(accessor.getType()).setArray(values.slice())
      copies.set(accessor, created.setNormalized(accessor.getNormalized()))
    }
    return copies.get(accessor)!
  }

  for (const channel of source.listChannels()) {
    const sampler = channel.getSampler()
    const node = channel.getTargetNode()
    const bone = node && bones.get(node.getName())
    const path = channel.getTargetPath()
    if (!sampler || !bone || !path) continue // an extension's target, such as a material
    const copied = target
      .createAnimationSampler()
      .setInterpolation(sampler.getInterpolation())
      .setInput(copy(sampler.getInput()))
      .setOutput(copy(sampler.getOutput()))
    clip.addSampler(copied)
    clip.addChannel(
      target.createAnimationChannel().setTargetNode(bone).setTargetPath(path).setSampler(copied),
    )
  }
  return clip
}

/** A bone that a clip leaves at rest keeps the pose that it has in the clip's own file. */
function keepRest(target: Document, clip: Animation, { node, bone }: { node: Node; bone: Node }) {
  const rests = [
    ['translation', 'VEC3', node.getTranslation(), bone.getTranslation()],
    ['rotation', 'VEC4', node.getRotation(), bone.getRotation()],
    ['scale', 'VEC3', node.getScale(), bone.getScale()],
  ] as const
  const isMoved = (channel: AnimationChannel, path: string) =>
    channel.getTargetNode() === bone && channel.getTargetPath() === path
  for (const [path, type, rest, otherRest] of rests) {
    const isSame = rest.every((value, index) => Math.abs(value - otherRest[index]!) <= TOLERANCE)
    if (isSame || clip.listChannels().some((channel) => isMoved(channel, path))) continue
    const buffer = target.getRoot().listBuffers()[0]!
    const values = (of: 'SCALAR' | 'VEC3' | 'VEC4', numbers: readonly number[]) =>
      target.createAccessor('', buffer).setType(of).setArray(new Float32Array(numbers))
    const sampler = target
      .createAnimationSampler()
      .setInput(values('SCALAR', [0]))
      .setOutput(values(type, rest))
    clip.addSampler(sampler)
    clip.addChannel(
      target.createAnimationChannel().setTargetNode(bone).setTargetPath(path).setSampler(sampler),
    )
  }
}

function uniqueName(target: Document, name: string): string {
  const taken = new Set(
    target
      .getRoot()
      .listAnimations()
      .map((clip) => clip.getName()),
  )
  let free = name
  for (let number = 2; taken.has(free); number++) free = `${name}_${number}`
  return free
}
