import { compileWhen } from '../../plugin-when.ts'
import type { Finding } from '../index.ts'
import type { PluginManifest } from '../schema.ts'

export const NEEDS_NATIVE = 'needs a native entrypoint'

export function isNative(manifest: PluginManifest): boolean {
  return manifest.entrypoints?.native !== undefined
}

export function hasPanel(manifest: PluginManifest, id: string): boolean {
  return manifest.contributes?.panels?.some((panel) => panel.id === id) ?? false
}

/** The findings with `prefix` before each path. */
export function* under(prefix: string, findings: Iterable<Finding>): Generator<Finding> {
  for (const [path, message] of findings) yield [prefix + path, message]
}

/** Applies a rule to each item of the list at `path`. The rule also gets the items before it, to find repeats. */
export function* eachItem<Item>(
  path: string,
  items: readonly Item[] | undefined,
  rule: (item: Item, earlier: Item[]) => Iterable<Finding>,
): Generator<Finding> {
  if (!items) return
  for (const [index, item] of items.entries())
    yield* under(`${path}/${index}`, rule(item, items.slice(0, index)))
}

/** For `eachItem`: the item's id is not that of an earlier one. */
export function uniqueId(noun: string) {
  return ({ id }: { id: string }, earlier: { id: string }[]): Finding[] =>
    earlier.some((other) => other.id === id) ? [['/id', `duplicate ${noun} ${id}`]] : []
}

export function whenFindings({ when }: { when?: string }): Finding[] {
  const compiled = when === undefined ? undefined : compileWhen(when)
  return compiled?.ok === false ? [['/when', compiled.error]] : []
}

export function programFindings(
  { capabilities }: PluginManifest,
  { command }: { command: string },
): Finding[] {
  if (capabilities?.processes?.includes(command)) return []
  return [['/command', `${command} must be listed in capabilities.processes`]]
}
