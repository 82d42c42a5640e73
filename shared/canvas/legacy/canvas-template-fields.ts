// Legacy: before beta.5.13.
import { isRecord } from '#shared/core/record.ts'
import { migrateNodes, savedNodes, withoutFields, type NodeMigration, type SavedNode } from './saved-nodes.ts'

/**
 * One of these names on a node, whatever its value, is enough for `ordinaryNode` to strip the
 * whole set.
 */
const TEMPLATE_FIELDS = ['sourceInput', 'sourceInputLabel', 'exampleImage', 'quickReskinMode', 'pixelStyle']
/**
 * Compared as prefixes, so an instruction with a longer ending still counts as a guide.
 */
const GUIDE_INSTRUCTIONS = ['pixel-asset-template', 'asset-canvas-template', 'effect-library']

/**
 * Keyed by `unknown` because saved data may hold anything; an unlisted value gives `undefined`,
 * and the group then keeps its title as it was.
 */
const PIXEL_LEVEL_TITLES = new Map<unknown, string>([
  ['coarse', 'Coarse Pixels'],
  ['classic', 'Classic Pixels'],
  ['detailed', 'Fine Pixels'],
])

/** Turns the upload slots, density groups and guide notes of asset presets and templates into ordinary nodes. */
export function migrateTemplateFields<Value>(value: Value): NodeMigration<Value> {
  // An empty slot becomes a note that gives nothing, so its readers would fail to generate.
  const emptySlots = new Set(
    savedNodes(value)
      .filter(emptySlot)
      .map(({ id }) => id),
  )
  // The empty slots are collected before this pass, since conversion removes the `sourceInput`
  // mark that identifies them. The slots themselves skip the reference cleanup because their data
  // is replaced anyway.
  return migrateNodes(value, (node) =>
    ordinaryNode(emptySlots.size > 0 && !emptySlot(node) ? withoutReferences(node, emptySlots) : node),
  )
}

/**
 * The first matching case wins, and a node that matches none is returned unchanged.
 */
function ordinaryNode(node: SavedNode): SavedNode {
  const { type, data } = node
  if (uploadSlot(node)) {
    const titled = withTitle(
      node,
      typeof data.sourceInputLabel === 'string' ? data.sourceInputLabel.trim() : '',
    )
    // Both results build `data` anew, so the other fields of the slot are dropped. A filled slot
    // keeps only its `assetId`.
    return emptySlot(node)
      ? { ...titled, type: 'text', data: { text: '', instruction: '' } }
      : { ...titled, type: 'asset', data: { assetId: data.assetId, mediaType: 'image' } }
  }
  if (type === 'text' && templateGuide(data.instruction))
    return { ...node, data: { ...data, instruction: '' } }
  if (type === 'asset' && Object.hasOwn(data, 'examplePrompt')) {
    return { ...node, data: withoutFields(data, ['examplePrompt']) }
  }
  if (!TEMPLATE_FIELDS.some((field) => Object.hasOwn(data, field))) return node
  const titled = type === 'group' ? withTitle(node, PIXEL_LEVEL_TITLES.get(data.pixelStyle)) : node
  return { ...titled, data: withoutFields(data, TEMPLATE_FIELDS) }
}

function uploadSlot({ type, data }: SavedNode) {
  return type === 'image' && data.sourceInput === true
}

function emptySlot(node: SavedNode) {
  // Any string counts as filled, while a missing or `null` id counts as empty.
  return uploadSlot(node) && typeof node.data.assetId !== 'string'
}

function templateGuide(instruction: unknown) {
  return typeof instruction === 'string' && GUIDE_INSTRUCTIONS.some((start) => instruction.startsWith(start))
}

function withTitle(node: SavedNode, title: string | undefined): SavedNode {
  // A title already on the node wins over the label, and a blank label adds nothing.
  return title && !node.title ? { ...node, title } : node
}

/** Returns the node itself when none of its lists names a removed node. */
function withoutReferences(node: SavedNode, removed: ReadonlySet<unknown>): SavedNode {
  const isRemoved = (entry: unknown) => isRecord(entry) && entry.type === 'node' && removed.has(entry.nodeId)
  const loses = (list: unknown): list is unknown[] => Array.isArray(list) && list.some(isRemoved)
  const filtered = (list: unknown) => (loses(list) ? list.filter((entry) => !isRemoved(entry)) : list)

  const { images, references, inputs } = node.data
  const changes: Record<string, unknown> = {}
  if (loses(images)) changes.images = filtered(images)
  if (loses(references)) changes.references = filtered(references)
  if (isRecord(inputs) && Object.values(inputs).some(loses)) {
    // Each input keeps its key even when its list ends up empty: `{ a: [removed] }` becomes `{ a:
    // [] }`.
    changes.inputs = Object.fromEntries(Object.entries(inputs).map(([id, list]) => [id, filtered(list)]))
  }
  return Object.keys(changes).length > 0 ? { ...node, data: { ...node.data, ...changes } } : node
}
