import { storedKeys, writeStored } from '../local-storage.ts'

const KINDS = ['document-generations', 'table-generations', 'text-writing', 'text-replaced'] as const

/** Where the page keeps what models write in a project's documents, tables or text nodes, and what that replaced. */
export function rewriteKey(kind: (typeof KINDS)[number], projectId: string): string {
  return `canvas-${kind}:${projectId}`
}

export function forgetRewrites(projectId: string) {
  const own = KINDS.map((kind) => rewriteKey(kind, projectId))
  for (const key of storedKeys())
    if (own.some((each) => key === each || key.startsWith(`${each}:`))) writeStored(key, undefined)
}
