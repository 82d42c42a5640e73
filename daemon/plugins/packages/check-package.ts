/*
 * Turns the files of one package, already in memory, into either an index entry or a list of
 * issues. The manifest goes first: when it can't be parsed or fails validation the check stops
 * there, since the later steps read typed fields from it. Tool schemas, Skills, locales and named
 * files are then each checked against the same file map, and their issues are joined so that one
 * run reports them together. An entry is built only when that joined list is empty.
 */
import { parseJson } from '#shared/core/parse-json.ts'
import { pluginApiIssue, pluginUiIssue, type PluginFix } from '#shared/plugins/manifest/compatibility.ts'
import {
  PLUGIN_MEDIA_ADAPTER_MAX_BYTES,
  PLUGIN_SCREENSHOT_MAX_BYTES,
} from '#shared/plugins/manifest/index.ts'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import { toolSchemaIssues } from '#shared/plugins/manifest/tool-schema.ts'
import { validatePluginManifest } from '#shared/plugins/manifest/validate.ts'
import {
  PLUGIN_MANIFEST_PATH,
  PLUGIN_TOOL_SCHEMA_MAX_BYTES,
  type PluginIndexEntry,
  type PluginPackageIssue,
  type PluginPackageResult,
} from '#shared/plugins/plugin-package.ts'
import { readLocales } from './package-locales.ts'
import { readSkills } from './package-skills.ts'
import { folderIssue, packageDigest, type PackageFiles } from './read-package.ts'

const API_PATH = '/engines/brivalto-api'

/** Checks the manifest and every file that it names, and collects all the issues. */
export function checkPackage(root: string, files: PackageFiles, project = false): PluginPackageResult {
  // A missing file and a file that doesn't parse share one message, since both leave `undefined`
  // here.
  const written = parseJson(files.get(`./${PLUGIN_MANIFEST_PATH}`)?.toString() ?? '')
  if (written === undefined) {
    return { ok: false, issues: [{ path: '', message: `${PLUGIN_MANIFEST_PATH} is missing or not JSON` }] }
  }
  const validation = validatePluginManifest(written, { project })
  // Worked out from the raw value, because the result is needed even when validation fails and
  // there is no typed manifest.
  const apiIssue = pluginApiIssue(written)
  if (!validation.ok) {
    // A newer API may define values that this schema refuses, so the advice to update comes first.
    if (apiIssue?.fix !== 'update-app') return validation
    return { ...validation, issues: [...issueAt(API_PATH, apiIssue), ...validation.issues] }
  }

  const { manifest, ignored } = validation
  const schemas = readToolSchemas(manifest, files)
  const skills = readSkills(manifest, files)
  const locales = readLocales(manifest, files)
  // The order is part of the result: the tests compare the whole list, with manifest-wide issues
  // first and locales last.
  const issues = [
    ...issueAt(API_PATH, apiIssue),
    ...issueAt('/ui/major', pluginUiIssue(manifest)),
    ...namedFileIssues(manifest, files),
    ...schemas.issues,
    ...skills.issues,
    ...locales.issues,
  ]
  if (issues.length > 0) return { ok: false, issues, ...(ignored && { ignored }) }

  // The entry must survive a JSON round trip unchanged, so `source` is left out for other packages
  // instead of being set to `undefined`.
  const entry: PluginIndexEntry = {
    id: manifest.id,
    version: manifest.version,
    root,
    digest: packageDigest(files),
    manifest,
    strings: locales.strings,
    skills: skills.skills,
    toolSchemas: schemas.toolSchemas,
    ...(project && { source: 'project' }),
  }
  return { ok: true, entry, ...(ignored && { ignored }) }
}

/**
 * Gives an empty list when there is no issue, so callers can spread the result without a test of
 * their own.
 */
function issueAt(
  path: string,
  issue: (Partial<PluginFix> & { message: string }) | undefined,
): PluginPackageIssue[] {
  return issue ? [{ path, ...issue }] : []
}

/** Pictures only have to be there; their bytes are judged when they are served. */
function namedFileIssues(manifest: PluginManifest, files: PackageFiles) {
  const issues: PluginPackageIssue[] = []
  // `message` doubles as the condition: an `undefined` from a check or from an absent manifest
  // field adds nothing.
  const report = (path: string, message: string | undefined) => message && issues.push({ path, message })
  // Without `maxBytes` only the presence of the file is checked.
  const needFile = (path: string, name: string | undefined, maxBytes?: number) =>
    report(path, name && fileIssue(files, name, maxBytes))
  const { projectTypes = [], commands = [], providers = [], panels = [] } = manifest.contributes ?? {}

  needFile('/icon', manifest.icon)
  for (const [index, { path }] of (manifest.screenshots ?? []).entries()) {
    needFile(`/screenshots/${index}/path`, path, PLUGIN_SCREENSHOT_MAX_BYTES)
  }
  needFile('/entrypoints/native', manifest.entrypoints?.native)
  for (const [index, { icon, cover, template }] of projectTypes.entries()) {
    needFile(`/contributes/projectTypes/${index}/icon`, icon)
    needFile(`/contributes/projectTypes/${index}/cover`, cover, PLUGIN_SCREENSHOT_MAX_BYTES)
    report(`/contributes/projectTypes/${index}/template`, template && folderIssue(files, template))
  }
  for (const [index, { icon }] of commands.entries()) needFile(`/contributes/commands/${index}/icon`, icon)
  for (const [index, { icon, media }] of providers.entries()) {
    needFile(`/contributes/providers/${index}/icon`, icon)
    needFile(`/contributes/providers/${index}/media/adapter`, media?.adapter, PLUGIN_MEDIA_ADAPTER_MAX_BYTES)
  }
  for (const [index, { entry, icon }] of panels.entries()) {
    needFile(`/contributes/panels/${index}/entry`, entry)
    needFile(`/contributes/panels/${index}/icon`, icon)
  }
  return issues
}

/**
 * Schemas are stored under their file name, so two tools that name the same file share one entry,
 * while a problem in it is reported for each place that names it.
 */
function readToolSchemas({ contributes = {} }: PluginManifest, files: PackageFiles) {
  const toolSchemas: PluginIndexEntry['toolSchemas'] = {}
  const issues: PluginPackageIssue[] = []
  const read = (path: string, name: string | undefined) => {
    if (!name) return
    const unreadable = fileIssue(files, name, PLUGIN_TOOL_SCHEMA_MAX_BYTES)
    if (unreadable) return void issues.push({ path, message: unreadable })
    // The `!` holds because `fileIssue` has already reported an absent file above.
    const schema = parseJson(files.get(name)!.toString())
    if (schema === undefined) return void issues.push({ path, message: `${name} is not JSON` })
    const problems = toolSchemaIssues(schema)
    for (const problem of problems) issues.push({ path, message: `${name}: ${problem}` })
    // One problem is enough to keep a schema out of the table.
    if (problems.length === 0) toolSchemas[name] = schema as Record<string, unknown>
  }

  for (const [index, { input, output }] of (contributes.tools ?? []).entries()) {
    read(`/contributes/tools/${index}/input`, input)
    read(`/contributes/tools/${index}/output`, output)
  }
  for (const [index, { run }] of (contributes.commands ?? []).entries()) {
    if ('native' in run) read(`/contributes/commands/${index}/run/input`, run.input)
  }
  return { toolSchemas, issues }
}

/**
 * An empty file counts as present, since a `Buffer` of length 0 is truthy, and a file of exactly
 * `maxBytes` still passes.
 */
function fileIssue(files: PackageFiles, name: string, maxBytes = Infinity) {
  const bytes = files.get(name)
  if (!bytes) return `${name} is not in the package`
  if (bytes.length <= maxBytes) return undefined
  // Limits below 1,024 KB are shown in KB and the rest in MB: 524,288 bytes gives 512 KB, and
  // 1,048,576 gives 1 MB.
  const kilobytes = maxBytes / 1024
  return `${name} is larger than ${kilobytes < 1024 ? `${kilobytes} KB` : `${kilobytes / 1024} MB`}`
}
