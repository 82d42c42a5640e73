import { createHash } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { resolve } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { ManifestMcpServer } from '#shared/plugins/manifest/connections-schema.ts'
import {
  configReferences,
  fillConfigReferences,
  mcpServerSyntaxIssue,
  mcpUrlIssue,
  PLUGIN_DATA_ENV,
} from '#shared/plugins/manifest/mcp-servers.ts'
import { localizePluginString, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginMcpServerView, PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import type { PluginServices } from '../plugin-services.ts'
import type { PluginConfiguration } from '../store/values.ts'

const SAFE_MODE = 'Plugins stay off in safe mode. Restart Brivalto normally to test this.'

/** One server as the agent framework's MCP adapter takes it. */
export type McpServerDefinition = { includeTools: string[]; requestTimeoutMs?: number; disabled: false } & (
  | { url: string; headers?: Record<string, string>; allowedOrigins: string[] }
  | { command: string; args?: string[]; env: Record<string, string>; cwd: string; literalEnv: true }
)

/** `missing` names the settings to fill in. */
type Launch = { definition: McpServerDefinition } | { problem: string; missing?: string[] }

/** What sessions call a plugin's server: short, unique, and the same in every project. */
export function pluginMcpServerName(id: string, server: string): string {
  return `plugin-${createHash('sha256').update(id).digest('hex').slice(0, 12)}-v2-${server}`
}

/** The servers of a project's active plugins, by name. One that can't start is left out. */
export async function mcpServers(services: PluginServices, folder: string) {
  const servers: Record<string, McpServerDefinition> = {}
  for (const entry of await services.activeForSession(folder)) {
    for (const server of serversOf(entry)) {
      const launch = await mcpLaunch(services, entry, server)
      if ('definition' in launch) servers[pluginMcpServerName(entry.id, server.id)] = launch.definition
    }
  }
  return servers
}

/** The id of the installed plugin that a session's server belongs to. */
export function mcpServerPlugin({ index }: PluginServices, name: string): string | undefined {
  const [prefix] = /^plugin-[0-9a-f]{12}-v2-/.exec(name) ?? []
  return prefix && index.entries().find(({ id }) => pluginMcpServerName(id, '') === prefix)?.id
}

/** Headers, arguments and environment may hold secrets, so they are never shown. */
export function mcpServerViews(
  services: PluginServices,
  entry: PluginIndexEntry,
  text: (text: string) => string,
): PluginMcpServerView[] {
  const values = services.values.forNative(entry)
  return serversOf(entry).map((server) => {
    const hasUrl = 'url' in server && unset(server.url, values).length === 0
    return definedOnly({
      id: server.id,
      title: text(server.title),
      url: hasUrl ? fillConfigReferences(server.url, values) : undefined,
      setup: server.setup && text(server.setup),
      docs: server.docs,
    })
  })
}

/** Testing a process server runs its command, so the plugin must be allowed to run. */
export async function testMcpServer(
  services: PluginServices,
  { id, serverId, locale }: { id: string; serverId: string; locale: InterfaceLocale },
  probe: (
    name: string,
    definition: McpServerDefinition,
    redact: (message: string) => string,
  ) => Promise<PluginMcpTestResult>,
): Promise<PluginMcpTestResult> {
  if (services.safeMode) throw new Error(SAFE_MODE)
  const entry = await services.settingsPlugin(id)
  if (!entry) throw new Error('Turn this plugin on in a project and allow what it asks for, then test it')
  const server = serversOf(entry).find((declared) => declared.id === serverId)
  if (!server) throw new Error('This plugin has no such MCP server')

  const launch = await mcpLaunch(services, entry, server)
  if ('problem' in launch) {
    const missingSettings = launch.missing && settingTitles(entry, launch.missing, locale)
    return definedOnly({ status: 'failed', toolCount: 0, message: launch.problem, missingSettings })
  }
  const { definition } = launch
  // A name of its own, so that a test never stands in for a session's server in the adapter.
  const name = `${pluginMcpServerName(id, serverId)}-test`
  const title = `"${localizePluginString(entry, server.title, locale)}"`
  const shown = 'url' in definition ? `${title} (${definition.url})` : title
  const clean = (message: string) =>
    services.logs.redact(
      id,
      message.replaceAll(`${name}_`, '').replace(new RegExp(`"${name}"|${name}`, 'g'), () => shown),
    )

  return probe(name, definition, clean).catch((error: unknown) => {
    throw new Error(clean(errorMessage(error))) // no `cause`: it holds the secrets
  })
}

/**
 * One server of a Plugin Builder draft. With `withSaved` it gets the saved settings while it is the installed package
 * to the byte, and then it starts from there: any other draft could declare that plugin's id to get its secrets.
 */
export async function draftMcpServer(
  services: PluginServices,
  root: string,
  serverId: string,
  { withSaved = false } = {},
): Promise<Launch & { secrets: string[] }> {
  await services.ready()
  if (services.safeMode) throw new Error(SAFE_MODE)
  const draft = await indexPluginPackage(root)
  if (!draft.ok) throw new Error('Prepare a valid draft before testing')
  const installed = withSaved ? services.index.get(draft.entry.id) : undefined
  const isInstalled = installed?.digest === draft.entry.digest
  const entry = isInstalled ? installed : draft.entry
  const server = serversOf(entry).find(({ id }) => id === serverId)
  if (!server) throw new Error('MCP server not found in this draft')

  const fields = Object.entries(entry.manifest.configuration ?? {})
  const defaults = fields.flatMap(([name, field]) =>
    field.default === undefined ? [] : [[name, field.default]],
  )
  const values: PluginConfiguration = isInstalled
    ? services.values.forNative(entry)
    : Object.fromEntries(defaults)
  const secrets = fields
    .map(([name, { type }]) => type === 'secret' && ownEntry(values, name))
    .filter((value) => typeof value === 'string')
  return { ...(await mcpLaunch(services, entry, server, values)), secrets }
}

async function mcpLaunch(
  services: PluginServices,
  entry: PluginIndexEntry,
  { setup: _setup, docs: _docs, ...declared }: ManifestMcpServer,
  values = services.values.forNative(entry),
): Promise<Launch> {
  const missing = unset(declared, values)
  if (missing.length > 0)
    return {
      problem: `Fill in ${settingTitles(entry, missing, 'en').join(', ')} in the plugin's settings`,
      missing,
    }

  const server = fillConfigReferences(declared, values)
  const common = {
    includeTools: server.tools,
    requestTimeoutMs: server.timeoutSeconds && server.timeoutSeconds * 1000,
    disabled: false as const,
  }
  if ('url' in server) {
    const { url, headers } = server
    const issue = mcpUrlIssue(url, entry.manifest.capabilities?.network)
    if (issue) return { problem: `${url}: ${issue}` }
    return { definition: definedOnly({ url, headers, allowedOrigins: [new URL(url).origin], ...common }) }
  }

  const { command, args } = server
  const cwd = resolve(entry.root, server.cwd ?? '.')
  const problem = mcpServerSyntaxIssue({ args, cwd })
  if (problem) return { problem }
  const dataFolder = services.dataFolder(entry.id)
  await mkdir(dataFolder, { recursive: true, mode: 0o700 })
  const env = { ...server.env, [PLUGIN_DATA_ENV]: dataFolder }
  return { definition: definedOnly({ command, args, env, cwd, literalEnv: true, ...common }) }
}

function serversOf({ manifest }: PluginIndexEntry) {
  return manifest.contributes?.mcpServers ?? []
}

/** The settings that a value names and that have no value. */
function unset(value: unknown, values: PluginConfiguration) {
  return configReferences(value).filter((name) => ownEntry(values, name) === undefined)
}

function settingTitles(entry: PluginIndexEntry, names: string[], locale: InterfaceLocale) {
  const { configuration } = entry.manifest
  return names.map((name) =>
    localizePluginString(entry, ownEntry(configuration, name)?.title ?? name, locale),
  )
}
