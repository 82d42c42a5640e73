import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import { ownedFolders } from '../../pages/files/owned-folders.ts'

/** The capabilities whose grant string is their name. */
const FLAGS = [
  'native',
  'project.selection',
  'composer',
  'project.history',
  'project.usage',
  'agent',
  'game',
  'sessions',
  'models',
  'media',
  'library',
  'secrets',
] as const

/** What a manifest asks for, as the sorted strings that the grants file stores. */
export function capabilityGrants({ capabilities = {}, ui }: PluginManifest): string[] {
  const { 'project.files': files, network = [], processes = [] } = capabilities
  // Pages run code from these folders, which the plugin or the agent may write.
  const modules = files ? ownedFolders(ui?.projectModules) : []
  return sortedSet([
    ...FLAGS.filter((flag) => capabilities[flag]),
    ...(files ? [`project.files:${files}`] : []),
    ...network.map((host) => `network:${host}`),
    ...processes.map((command) => `process:${command}`),
    ...modules.map((folder) => `modules:${folder}`),
  ])
}

export function missingGrants(requested: readonly string[], allowed: readonly string[] = []): string[] {
  const covered = allowed.includes('project.files:write') ? [...allowed, 'project.files:read'] : allowed
  return requested.filter((grant) => !covered.includes(grant))
}

/** Whether the person, who saw these capabilities of a package, may allow it. Its author may have changed it since. */
export function wasSeen(manifest: PluginManifest, seen: readonly string[] | undefined): boolean {
  return seen === undefined || missingGrants(capabilityGrants(manifest), seen).length === 0
}

/** Whether a new version may replace the installed one unasked: it runs no code and changes nothing that was reviewed. */
export function updatesWithoutAsking(
  next: PluginManifest,
  allowed: readonly string[],
  installed: PluginManifest | undefined,
): boolean {
  const { native, processes = [] } = next.capabilities ?? {}
  if (next.entrypoints?.native || native || processes.length > 0) return false
  return (
    missingGrants(capabilityGrants(next), allowed).length === 0 &&
    chatEndpoints(next) === chatEndpoints(installed) &&
    agentTools(next) === agentTools(installed)
  )
}

/** Where prompts go, and with which key, as one comparable text. No capability covers this. */
export function chatEndpoints(manifest: PluginManifest | undefined): string {
  const providers = manifest?.contributes?.providers?.filter(({ baseUrl }) => baseUrl) ?? []
  return comparable(providers.map(({ id, api, baseUrl, apiKey }) => [id, api, baseUrl, apiKey]))
}

function agentTools(manifest: PluginManifest | undefined) {
  const tools = manifest?.contributes?.tools ?? []
  return comparable(tools.map((tool) => [tool.name, tool.description, tool.input, tool.output, tool.panel]))
}

function comparable(rows: [key: string, ...(string | undefined)[]][]) {
  return JSON.stringify(rows.sort(([a], [b]) => (a < b ? -1 : 1)))
}

export function sortedSet(texts: readonly string[]): string[] {
  return [...new Set(texts)].sort()
}
