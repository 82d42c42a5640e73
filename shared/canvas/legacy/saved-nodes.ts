import { isRecord } from '#shared/core/record.ts'

/** A node of a board that has not been checked yet. */
export type SavedNode = Record<string, unknown> & { data: Record<string, unknown> }

export interface NodeMigration<Value> {
  /** The very value that was given when nothing changed. */
  value: Value
  /** The ids of the changed nodes, in node order. */
  migrated: string[]
}

/** The nodes of an unchecked board that are well-formed enough to look into. */
export function savedNodes(value: unknown): SavedNode[] {
  return isRecord(value) && Array.isArray(value.nodes) ? value.nodes.filter(isSavedNode) : []
}

/** `convert` returns the node itself to leave it alone. Malformed nodes are left for the schema to refuse. */
export function migrateNodes<Value>(
  value: Value,
  convert: (node: SavedNode) => SavedNode,
): NodeMigration<Value> {
  if (!isRecord(value) || !Array.isArray(value.nodes)) return { value, migrated: [] }
  const migrated = new Set<string>()
  const nodes = value.nodes.map((node: unknown) => {
    if (!isSavedNode(node)) return node
    const converted = convert(node)
    if (converted !== node) migrated.add(savedNodeId(node))
    return converted
  })
  return { value: migrated.size > 0 ? { ...value, nodes } : value, migrated: [...migrated] }
}

/** Only strings and numbers are converted: `String` throws on `{ "toString": 1 }` and on deeply nested lists. */
export function savedNodeId({ id }: SavedNode): string {
  return typeof id === 'string' || typeof id === 'number' ? String(id) : ''
}

export function withoutFields(
  data: Record<string, unknown>,
  fields: readonly string[],
): Record<string, unknown> {
  return Object.fromEntries(Object.entries(data).filter(([key]) => !fields.includes(key)))
}

function isSavedNode(node: unknown): node is SavedNode {
  return isRecord(node) && isRecord(node.data)
}
