/*
 * Checks one MCP server of the manifest, whose kind is told by whether it has a `url`. Both kinds
 * look for references to configuration fields in their values: the field must exist, and a secret
 * is refused where the caller passes a reason. An HTTP server's address is also tried against the
 * network capability, and a process server's command against the listed programs. Paths are
 * relative to the server.
 */
import { ownEntry } from '#shared/core/record.ts'
import type { ManifestHttpServer, ManifestMcpServer, ManifestProcessServer } from '../connections-schema.ts'
import type { Finding } from '../index.ts'
import {
  configReferences,
  fillConfigReferences,
  mcpServerSyntaxIssue,
  mcpUrlIssue,
  PLUGIN_DATA_ENV,
} from '../mcp-servers.ts'
import type { PluginManifest } from '../schema.ts'
import { programFindings, under } from './findings.ts'

export function mcpServerFindings(manifest: PluginManifest, server: ManifestMcpServer): Iterable<Finding> {
  return 'url' in server ? httpServerFindings(manifest, server) : processServerFindings(manifest, server)
}

function* httpServerFindings(
  manifest: PluginManifest,
  { url, headers }: ManifestHttpServer,
): Generator<Finding> {
  const network = manifest.capabilities?.network
  if (!network) yield ['/url', 'an HTTP server needs capabilities.network']
  // The refusal is fixed here, so a secret in the URL is reported even with
  // `capabilities.secrets`. In the headers it depends on that capability.
  yield* under('/url', referenceFindings(manifest, url, "which a URL can't carry; send it in a header"))
  yield* under('/headers', referenceFindings(manifest, headers, secretRefusal(manifest)))

  // The address that the server starts with, its settings at their defaults, must already be allowed.
  const defaults = Object.entries(manifest.configuration ?? {})
    .filter(([, field]) => typeof field.default === 'string')
    .map(([name, field]) => [name, field.default] as const)
  const address = fillConfigReferences(url, Object.fromEntries(defaults))
  // A reference to a field without a text default is still in the address after filling. The
  // address can't be judged then, so the check is skipped.
  const issue = configReferences(address).length === 0 && mcpUrlIssue(address, network)
  if (issue) yield ['/url', `${address} ${issue}`]
}

function* processServerFindings(manifest: PluginManifest, server: ManifestProcessServer): Generator<Finding> {
  yield* programFindings(manifest, server)
  const syntaxIssue = mcpServerSyntaxIssue(server)
  if (syntaxIssue) yield ['', syntaxIssue]
  // Names are compared in upper case, so a spelling in small letters is refused too.
  if (Object.keys(server.env ?? {}).some((name) => name.toUpperCase() === PLUGIN_DATA_ENV)) {
    yield ['/env', `${PLUGIN_DATA_ENV} is set by the app`]
  }
  const { setup: _setup, docs: _docs, ...launch } = server // text for the person may mention any setting
  yield* referenceFindings(manifest, launch, secretRefusal(manifest))
}

/** `refusal` says why the value may not name a secret; without one, it may. */
function* referenceFindings(
  { configuration }: PluginManifest,
  value: unknown,
  refusal?: string,
): Generator<Finding> {
  for (const name of configReferences(value)) {
    // An unknown field gives one finding, and its type is not looked at.
    const field = ownEntry(configuration, name)
    if (!field) yield ['', `no configuration field ${name}`]
    else if (field.type === 'secret' && refusal) yield ['', `${name} is a secret, ${refusal}`]
  }
}

/**
 * Undefined means that no refusal applies, and `referenceFindings` then accepts secrets.
 */
function secretRefusal({ capabilities }: PluginManifest) {
  return capabilities?.secrets ? undefined : 'which needs capabilities.secrets'
}
