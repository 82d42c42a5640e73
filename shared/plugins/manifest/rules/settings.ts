/*
 * Checks the configuration fields and the settings rows that refer to them or to commands.
 * `configurationFindings` and `settingsRowFindings` yield findings with relative paths, for a
 * caller to prefix. `settingsRowNotes` yields notes instead, with the full path from the root of
 * the manifest, and doesn't use the others.
 */
import { ownEntry } from '#shared/core/record.ts'
import { pluginJsonProblem } from '../../plugin-json.ts'
import { hasSettingsStatusCommand } from '../../plugin-settings.ts'
import type { ManifestSettingsRow } from '../contributions-schema.ts'
import type { Finding, ManifestIssue } from '../index.ts'
import { selectFindings } from '../params.ts'
import type { PluginManifest } from '../schema.ts'

export function* configurationFindings({ configuration = {} }: PluginManifest): Generator<Finding> {
  for (const [name, field] of Object.entries(configuration)) {
    const { type, default: initial } = field
    const defaultPath = `/${name}/default`
    // Only text is parsed as JSON here; a boolean default for a json field is caught by the type
    // check below.
    const jsonIssue = type === 'json' && typeof initial === 'string' && pluginJsonProblem(initial)
    if (jsonIssue) yield [defaultPath, jsonIssue]
    // A secret whose default is `true` gets two findings, this one and "must be a string".
    if (type === 'secret' && initial !== undefined) yield [defaultPath, "a secret can't have a default"]
    yield* selectFindings(`/${name}`, field)
    const expected = type === 'boolean' ? 'boolean' : 'string'
    if (initial !== undefined && typeof initial !== expected) yield [defaultPath, `must be a ${expected}`]
  }
}

export function* settingsRowFindings(
  { configuration, contributes }: PluginManifest,
  row: ManifestSettingsRow,
): Generator<Finding> {
  // A row may have neither a field nor an action, so each is looked for before it is checked.
  if ('field' in row && !ownEntry(configuration, row.field))
    yield ['/field', `no configuration field ${row.field}`]
  if ('action' in row && !contributes?.commands?.some(({ id }) => id === row.action.command)) {
    yield ['/action/command', `no command ${row.action.command}`]
  }
}

/** A status row without its command is only noted, so that plugins published before this rule still load. */
export function* settingsRowNotes(manifest: PluginManifest): Generator<ManifestIssue> {
  // One such command serves the whole manifest, so with it no status row is noted.
  if (hasSettingsStatusCommand(manifest)) return
  for (const [group, { rows }] of (manifest.contributes?.settings?.groups ?? []).entries()) {
    for (const [index, row] of rows.entries()) {
      if (!('widget' in row) || row.widget !== 'status') continue
      yield {
        path: `/contributes/settings/groups/${group}/rows/${index}`,
        message:
          "shows only with native code and a native settings-status command with changesFiles: false, so it's ignored",
      }
    }
  }
}
