import { PLUGIN_MEDIA_KINDS } from './manifest/index.ts'

/** What a plugin is to the person, in the order of the Plugins page. */
export const PLUGIN_ROLES = ['engines', 'agents', 'models', 'tools'] as const
export type PluginRole = (typeof PLUGIN_ROLES)[number]

/** What a plugin's model providers can make. */
export const PROVIDER_KINDS = ['language', ...PLUGIN_MEDIA_KINDS] as const
export type ProviderKind = (typeof PROVIDER_KINDS)[number]

/** Contributions that have a role of their own, or only serve others. */
const NOT_TOOLS = new Set(['projectTypes', 'agents', 'providers', 'settings', 'inputMaps'])

/** Decided by what the manifest adds, so a plugin that only adds models never shows among the art tools. */
export function pluginRoles({
  adds,
  categories = [],
}: {
  adds: Readonly<Record<string, number>>
  categories?: readonly string[]
}): PluginRole[] {
  const kinds = Object.keys(adds).filter((kind) => adds[kind]! > 0)
  const engines = kinds.includes('projectTypes') || categories.includes('engine')
  const agents = kinds.includes('agents')
  const models = kinds.includes('providers')
  const tools = !engines && (kinds.some((kind) => !NOT_TOOLS.has(kind)) || !(agents || models))
  const has = { engines, agents, models, tools }
  return PLUGIN_ROLES.filter((role) => has[role])
}

/** How many of each kind a manifest's `contributes` adds; what is not a list counts as one. */
export function manifestAdds(contributes: object = {}): Record<string, number> {
  return Object.fromEntries(
    Object.entries(contributes).map(([kind, value]) => [
      kind,
      Array.isArray(value) ? value.length : Number(Boolean(value)),
    ]),
  )
}

/** A gateway serves many companies' models through one key, which only the plugin itself can tell. */
export function isGatewayPlugin(categories: readonly string[] = []): boolean {
  return categories.includes('gateway')
}
