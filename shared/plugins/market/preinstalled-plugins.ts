import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { BRIVALTO_PUBLISHER, isPluginId } from '../plugin-id.ts'
import { isOfficialRepository, npmPackagePluginIds } from '../plugin-sources.ts'
import { isPluginVersion } from '../plugin-version.ts'
import type { PluginOrigin } from './sources.ts'

const Text = Type.String({ minLength: 1 })

const PreparedPlugin = Type.Object({
  /** The lock file's own key for the plugin, the same in every release of the application. */
  pluginId: Text,
  /** A new value pins the plugin anew. */
  releaseId: Text,
  id: Text,
  version: Text,
  artifactFile: Type.String({ pattern: String.raw`^[A-Za-z0-9][A-Za-z0-9._-]*\.(?:zip|tgz)$` }),
  artifactSha256: Type.String({ pattern: '^[a-f0-9]{64}$' }),
  artifactBytes: Type.Integer({ minimum: 1, maximum: Number.MAX_SAFE_INTEGER }),
  origin: Type.Union([
    Type.Object({ type: Type.Literal('npm'), registry: Text, package: Text, version: Text }),
    Type.Object({
      type: Type.Literal('github'),
      repository: Text,
      commit: Text,
      release: Type.Optional(Type.String()),
    }),
  ]),
  signed: Type.Optional(Type.Literal(true)),
})
export type PreparedPlugin = Type.Static<typeof PreparedPlugin>

const PreparedPluginIndex = Type.Object({ version: Type.Literal(1), plugins: Type.Array(PreparedPlugin) })
export type PreparedPluginIndex = Type.Static<typeof PreparedPluginIndex>
const checkIndex = jsonCheck(PreparedPluginIndex)

const UNIQUE = ['pluginId', 'releaseId', 'id', 'artifactFile'] as const

export function isPreparedPluginIndex(value: unknown): value is PreparedPluginIndex {
  const plugins = checkIndex(value).value?.plugins
  if (!plugins?.every(isConsistent)) return false
  return UNIQUE.every((key) => new Set(plugins.map((plugin) => plugin[key])).size === plugins.length)
}

/** Once installed, such a plugin is like one that the person added, and is updated the same way. */
export function throughSources({ origin, signed }: PreparedPlugin): boolean {
  return origin.type === 'npm' || signed === true
}

/** Whether the origin is one that the application's own plugin of this id and version can have. */
export function isOwnOrigin({ id, version }: { id: string; version: string }, origin: PluginOrigin): boolean {
  if (origin.type === 'npm') {
    const isOwnPackage = origin.registry === 'npmjs' && origin.package.startsWith('@brivalto/')
    const ids: string[] = npmPackagePluginIds(origin.package) ?? []
    return isOwnPackage && ids.includes(id) && origin.version === version
  }
  return (
    origin.type === 'github' &&
    Boolean(origin.release) &&
    isOfficialRepository(origin.repository) &&
    id.startsWith(`${BRIVALTO_PUBLISHER}/`)
  )
}

function isConsistent(plugin: PreparedPlugin) {
  if (!isPluginId(plugin.id)) return false
  if (plugin.origin.type === 'github' && !plugin.artifactFile.endsWith('.zip')) return false
  return !throughSources(plugin) || (isPluginVersion(plugin.version) && isOwnOrigin(plugin, plugin.origin))
}
