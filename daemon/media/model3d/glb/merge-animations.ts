import type { Accessor, Animation, Document, Node, Skin } from '@gltf-transform/core'

const TOLERANCE = 0.00001
const IDENTITY = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]

type Bones = Map<string, Node>

/** Copies the source's clips onto the target's bones of the same names. */
export function addAnimationClips(target: Document, source: Document) {
  const bones = uniqueNodes(target)
  validateSkeleton(target, source, bones)
  for (const clip of source.getRoot().listAnimations()) copyAnimation(target, clip, bones)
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

function validateSkeleton(target: Document, source: Document, bones: Bones) {
  const root = source.getRoot()
  const sourceBones = uniqueNodes(source)
  const used = new Set([
    ...root.listSkins().flatMap((skin) => skin.listJoints()),
    ...root.listAnimations().flatMap((clip) => clip.listChannels().map((channel) => channel.getTargetNode())),
  ])
  const hasBone = (node: Node | null) =>
    node !== null && sourceBones.has(node.getName()) && isSameBone(node, bones.get(node.getName()))
  const hasSameBindings = isSameList(bindings(source), bindings(target), (one, other) =>
    isSameList(one, other, (a, b) => a.name === b.name && isSameMatrix(a.matrix, b.matrix)),
  )
  if (!hasSameBindings || !used.values().every(hasBone))
    throw new Error('Animation results have incompatible skeletons')
}

/** Each skin's joints with their inverse bind matrices, in an order that doesn't depend on the file's. */
function bindings(document: Document) {
  const skins = document.getRoot().listSkins().map(skinBindings)
  return sortedBy(skins, (joints) => JSON.stringify(joints.map(({ name }) => name)))
}

function skinBindings(skin: Skin) {
  const matrices = skin.getInverseBindMatrices()
  const joints = skin.listJoints().map((joint, index) => ({
    name: joint.getName(),
    matrix: matrices?.getElement<number[]>(index, []) ?? IDENTITY,
  }))
  return sortedBy(joints, ({ name }) => name)
}

function isSameBone(node: Node, bone: Node | undefined): boolean {
  return (
    bone !== undefined &&
    isSameList(ancestorNames(node), ancestorNames(bone), (a, b) => a === b) &&
    isSameMatrix(node.getMatrix(), bone.getMatrix()) &&
    isSameMatrix(node.getWorldMatrix(), bone.getWorldMatrix())
  )
}

function ancestorNames(node: Node): string[] {
  const names: string[] = []
  for (let parent = node.getParentNode(); parent; parent = parent.getParentNode())
    names.push(parent.getName())
  return names
}

function copyAnimation(target: Document, source: Animation, bones: Bones) {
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

/** NaN and the infinities equal nothing. */
function isSameMatrix(one: readonly number[], other: readonly number[]) {
  return isSameList(one, other, (a, b) => Math.abs(a - b) <= TOLERANCE)
}

function isSameList<T>(one: readonly T[], other: readonly T[], isSame: (a: T, b: T) => boolean) {
  return one.length === other.length && one.every((item, index) => isSame(item, other[index]!))
}

function sortedBy<T>(items: T[], key: (item: T) => string): T[] {
  return items.toSorted((a, b) => Number(key(a) > key(b)) - Number(key(a) < key(b)))
}
