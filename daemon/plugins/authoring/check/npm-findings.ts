/*
 * Compares a package's package.json with the plugin's id and version, and reports what would keep
 * npm from carrying it. An absent or unparsable file and a private package end the check early;
 * otherwise the publisher, name and version are checked independently and their findings add up.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'
import { npmPackagePluginIds } from '#shared/plugins/plugin-sources.ts'
import type { PluginCheckFinding, PluginCheckOptions } from './index.ts'

const PACKAGE = 'package.json'

/** Whether a package's `package.json` lets npm carry the plugin. */
export async function npmFindings(
  root: string,
  { id, version }: { id: string; version: string },
  { packing }: Pick<PluginCheckOptions, 'packing'>,
): Promise<PluginCheckFinding[]> {
  // Any failure to read counts as having no package.json.
  const text = await readFile(join(root, PACKAGE), 'utf8').catch(() => undefined)
  if (text === undefined && packing)
    return [
      error(
        `npm packs only a folder with a package.json: add one that says { "name": "@${id}", "version": "${version}" }`,
      ),
    ]
  if (text === undefined) {
    const message =
      'There is no package.json, so this can be added from GitHub or this computer but not published to npm'
    return [{ level: 'warning', file: PACKAGE, message }]
  }
  // trimStart also removes a byte order mark, which JSON parsing would reject.
  const json = parseJson(text.trimStart())
  if (json === undefined) return [error("package.json isn't JSON")]
  const fields = asRecord(json)
  // npm refuses to publish a private package, so its name and version don't matter.
  if (fields.private === true) return []

  const findings: PluginCheckFinding[] = []
  // The slash keeps a publisher that merely begins with the same letters from matching.
  if (id.startsWith(`${PERSONAL_PUBLISHER}/`)) {
    const message = `The publisher ${PERSONAL_PUBLISHER} is kept for Brivalto, so a package can't use it; use your GitHub name, lowercased`
    // The publisher is set in the manifest, so the finding points there instead of to
    // package.json.
    findings.push({ ...error(message), file: PLUGIN_MANIFEST_PATH })
  }
  // A name that isn't a string is handled like an empty one.
  const name = typeof fields.name === 'string' ? fields.name : ''
  const ids = npmPackagePluginIds(name)
  if (!ids) findings.push(error(`The package's name must be scoped by the plugin's publisher: @${id}`))
  else if (!ids.includes(id))
    findings.push(error(`${name} can only hold the plugin ${ids[1]}, not ${id}; name it @${id}`))
  if (fields.version !== version) {
    // Text is shown bare and other values as JSON; a missing version reads as undefined.
    const written = typeof fields.version === 'string' ? fields.version : JSON.stringify(fields.version)
    findings.push(error(`The package's version ${written} isn't the plugin's ${version}`))
  }
  return findings
}

function error(message: string): PluginCheckFinding {
  return { level: 'error', file: PACKAGE, message }
}
