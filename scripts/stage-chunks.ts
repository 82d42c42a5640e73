import type { Rolldown } from 'vite'

type Group = NonNullable<Rolldown.CodeSplittingOptions['groups']>[number]
type ModuleGraph = Parameters<Extract<Group['name'], (...args: never) => unknown>>[1]

/** Holds what a stage shares with the other pages, which then don't load the rest of it. */
const SHARED = 'every-page'

/**
 * Puts each stage of every window's start into one file. The bundler alone would make a hundred small ones, which take a
 * fifth of a second longer. `stages` gives, by the file's name, the module that the stage begins with. That module gets a
 * file of its own: it awaits others that import the stage, and in one file they would wait for each other forever.
 */
export function stageChunks(stages: Record<string, string>, otherPages: string[]): Group[] {
  let chunks: Map<string, string> | undefined
  const sort = (graph: ModuleGraph) => {
    const sorted = new Map<string, string>()
    for (const [name, first] of Object.entries(stages))
      for (const id of modulesOf([first], graph)) if (id !== first && !sorted.has(id)) sorted.set(id, name)
    for (const id of modulesOf(otherPages, graph)) if (sorted.has(id)) sorted.set(id, SHARED)
    return sorted
  }
  // In this order, because a file takes along whatever its modules import.
  return [SHARED, ...Object.keys(stages)].map((name, at, names) => ({
    name: (id, graph) => ((chunks ??= sort(graph)).get(id) === name ? name : null),
    priority: names.length - at,
  }))
}

function modulesOf(roots: string[], graph: ModuleGraph): Set<string> {
  const found = new Set(roots)
  for (const id of found)
    for (const imported of graph.getModuleInfo(id)?.importedIds ?? []) found.add(imported)
  return found
}
