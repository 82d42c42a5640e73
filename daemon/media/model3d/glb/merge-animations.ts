import type { Accessor, Animation, AnimationChannel, Document, Node } from '@gltf-transform/core'

const TOLERANCE = 0.00001

/** By name. */
type Bones = Map<string, Node>

/**
 * Copies the source's clips onto the target's bones of the same names and parents, whatever their pose at rest. Returns
 * `false`, with the target unchanged, when it has other bones.
 */
export function addAnimationClips(target: Document, source: Document): boolean {
  const bones = uniqueNodes(target)
  const sourceBones = usedNodes(source)
  if (!sourceBones?.entries().every(([name, node]) => isSameBone(node, bones.get(name), sourceBones)))
    return false
  for (const clip of source.getRoot().listAnimations()) {
    const copy = copyAnimation(target, clip, bones)
    for (const [name, node] of sourceBones) keepRest(target, copy, { node, bone: bones.get(name)! })
  }
  return true
}

/** The nodes that skins and clips name. `undefined` when one of them has no name of its own. */
function usedNodes(document: Document): Bones | undefined {
  const root = document.getRoot()
  const used = new Set([
    ...root.listSkins().flatMap((skin) => skin.listJoints()),
    ...root.listAnimations().flatMap((clip) => clip.listChannels().map((channel) => channel.getTargetNode())),
  ])
  const named = new Map(
    uniqueNodes(document)
      .entries()
      .filter(([, node]) => used.has(node)),
  )
  return named.size === used.size ? named : undefined
}

/** Named nodes by name. A name that occurs twice can't tell which node another file means. */
function uniqueNodes(document: Document): Bones {
  const byName = Map.groupBy(document.getRoot().listNodes(), (node) => node.getName())
  return new Map(
    byName
      .entries()
      .flatMap(([name, nodes]) => (name && nodes.length === 1 ? [[name, nodes[0]!] as const] : [])),
  )
}

/** What holds a skeleton without being a bone may be named after its file. */
function isSameBone(node: Node, bone: Node | undefined, sourceBones: Bones): boolean {
  const parentBone = (child: Node) => {
    const name = child.getParentNode()?.getName() ?? ''
    return sourceBones.has(name) ? name : undefined
  }
  return bone !== undefined && parentBone(node) === parentBone(bone)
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
    const bone = bones.get(channel.getTargetNode()?.getName() ?? '')
    const path = channel.getTargetPath()
    if (!sampler || !bone || !path) throw new Error('Meshy returned animations for different skeletons')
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
