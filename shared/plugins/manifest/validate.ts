import { checkSchema } from './check-schema.ts'
import type { ManifestIssue } from './index.ts'
import { keepKnownFields } from './known-fields.ts'
import { manifestFindings } from './rules/index.ts'
import { settingsRowNotes } from './rules/settings.ts'
import { keepKnownColors } from './rules/themes.ts'
import { PluginManifestV2Schema, type PluginManifest } from './schema.ts'

/** `ignored` says what was left out, which never makes a manifest invalid. */
export type ManifestResult =
  | { ok: true; manifest: PluginManifest; ignored?: ManifestIssue[] }
  | { ok: false; issues: ManifestIssue[]; ignored?: ManifestIssue[] }

/**
 * Checks any parsed JSON, and gives a copy that holds only what this version knows. Never throws. `project` is for a
 * plugin that one project carries: nobody browses it, so it needs no icon.
 */
export function validatePluginManifest(value: unknown, { project = false } = {}): ManifestResult {
  const { known, notes } = keepKnownFields(PluginManifestV2Schema, value)
  const schemaIssues = checkSchema(PluginManifestV2Schema, known)
  if (schemaIssues.length > 0) return withNotes({ ok: false, issues: schemaIssues }, notes)

  const manifest = known as PluginManifest
  const issues = Array.from(manifestFindings(manifest, { project }), ([path, message]) => ({ path, message }))
  const themed = keepKnownColors(manifest)
  return withNotes(issues.length > 0 ? { ok: false, issues } : { ok: true, manifest: themed.manifest }, [
    ...notes,
    ...settingsRowNotes(manifest),
    ...themed.notes,
  ])
}

function withNotes(result: ManifestResult, ignored: ManifestIssue[]): ManifestResult {
  return ignored.length > 0 ? { ...result, ignored } : result
}
