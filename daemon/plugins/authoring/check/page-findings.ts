/*
 * Examines the HTML, scripts and styles that a plugin's panels can load, and reports what the page
 * policy blocks or the component contracts don't know. The files are read once with comments
 * removed, and the component majors they load are collected from them. Those majors decide which
 * contracts apply: a file that loads components is held to its own majors, the others to the set
 * shared by the package. Findings come out in a fixed order: majors, then markup and scripts by
 * file, then missing loaders, then styles.
 */
import { readdir, readFile } from 'node:fs/promises'
import { dirname, join, posix, sep } from 'node:path'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import {
  PLUGIN_UI_MAJORS,
  PLUGIN_UI_PREVIEW_MAJORS,
  PLUGIN_UI_RETIRING,
} from '#shared/plugins/pages/component-versions.ts'
import { PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'
import { namesOf, type ComponentDeclaration, type ComponentsContract } from './components.ts'
import type { PluginCheckFinding } from './index.ts'
import { isPage, loadedMajor, majorsIn, markupOf, scriptsIn, tagsIn, withoutComments } from './page-text.ts'
import { styleFindings } from './style-findings.ts'

/** Every element takes these, so no component lists them. */
const GLOBAL_ATTRIBUTE =
  /^(?:id|class|slot|style|hidden|title|role|lang|dir|tabindex|part|inert|aria-.*|data-.*|on[a-z]+)$/
/** The types with which an inline script runs; of any other type, it is data. */
const RUNS = /^(?:|module|importmap|speculationrules|(?:text|application)\/(?:x-)?(?:java|ecma)script)$/
const PAGE_FILE = /\.(?:html|m?js|css)$/
/**
 * Matches http, https and addresses that start with two slashes; a path with one slash is local.
 */
const REMOTE = /^(?:https?:)?\/\//
/**
 * Covers static imports, re-exports with from, and import() with a literal address. The closing
 * quote must equal the opening one, and the second group is the address.
 */
const REMOTE_IMPORT = /\b(?:from|import)\s*(?:\(\s*)?(['"\x60])((?:https?:)?\/\/[^'"\x60]*)\1/g
/**
 * The whole string has to be a tag name, so a longer text that mentions one doesn't match.
 */
const TAG_STRING = /(['"\x60])(brv-[a-z0-9-]+)\1/g

interface PageFile {
  file: string
  /** Without comments. */
  text: string
  /** The majors of the components that it loads itself. */
  majors: string[]
}

/** Checks what a package's panels load, against the components that they use and the policy that they run under. */
export async function pageFindings(
  root: string,
  manifest: PluginManifest,
  components: (major: string) => Promise<ComponentsContract>,
): Promise<PluginCheckFinding[]> {
  // Normalizing turns ./panel/index.html into panel/index.html, the form of the names in the file
  // lists, so one file isn't listed twice.
  const entries = (manifest.contributes?.panels ?? []).map(({ entry }) => posix.normalize(entry))
  if (entries.length === 0) return []
  const contracts = new Map(
    await Promise.all(
      PLUGIN_UI_MAJORS.map(async (major) => [major, declarationsOf(await components(major))] as const),
    ),
  )
  // A major without a contract adds nothing, so the result can be empty.
  const declared = (majors: readonly string[]) => majors.flatMap((major) => contracts.get(major) ?? [])

  const files = await readPageFiles(root, entries)
  // Scripts are in here too; just the styles are left out, as they load no components.
  const pages = files.filter(({ file }) => !file.endsWith('.css'))
  const loaded = [...new Set(pages.flatMap(({ majors }) => majors))]
  // With a single loaded major 2 that has no contract, this is empty and the manifest's ui.major
  // decides, or the first known major if that isn't set.
  const served = loaded.filter((major) => contracts.has(major))
  // The manifest holds a number, while the contracts are keyed by text.
  const assumed = String(manifest.ui?.major ?? PLUGIN_UI_MAJORS[0])
  const shared = declared(served.length > 0 ? served : [assumed])

  return [
    ...loaded.flatMap((major) => majorFindings(major, pages, manifest)),
    ...missingMajor(loaded, manifest),
    ...pages.flatMap((page) => {
      const contract = page.majors.length > 0 ? declared(page.majors) : shared
      const found = [...(isPage(page.file) ? markupFindings(page) : remoteImports(page))]
      // With no contract every component would look unknown, so the check is skipped;
      // majorFindings reports the major itself. Events come from the shared set, as a script may
      // listen for events of components that another file loads.
      if (contract.length > 0) found.push(...componentFindings(page, contract, namesOf(shared, 'events')))
      return distinct(found)
    }),
    ...pages.filter((page) => lacksLoader(page, pages)).map(({ file }) => noLoader(file)),
    ...files
      .filter(({ file }) => isPage(file) || file.endsWith('.css'))
      .flatMap(({ file, text }) => styleFindings(file, text, shared)),
  ]
}

function declarationsOf({ modules }: ComponentsContract) {
  return modules.flatMap(({ declarations }) => declarations)
}

/** What the page server gives to panels: their folders, and the assets other than pages. */
async function readPageFiles(root: string, entries: string[]): Promise<PageFile[]> {
  const inFolder = async (folder: string) =>
    (await filesIn(join(root, folder))).map((file) => `${folder}/${file}`)
  // An entry at the package's root stands for itself alone; taking its folder would scan the whole
  // package.
  const lists = await Promise.all(
    entries.map(async (entry) => (dirname(entry) === '.' ? [entry] : inFolder(dirname(entry)))),
  )
  const assets = (await inFolder('assets')).filter((file) => !isPage(file))
  // Two panels can share a folder, so names are made unique. Sorting keeps the report's order
  // independent of the file system.
  const names = [...new Set([...lists.flat(), ...assets])].sort()
  return Promise.all(
    names.map(async (file) => {
      // Comments go before the majors are looked up, so a commented-out import loads nothing. A
      // file that can't be read counts as empty.
      const text = withoutComments(file, await readFile(join(root, file), 'utf8').catch(() => ''))
      return { file, text, majors: file.endsWith('.css') ? [] : majorsIn(file, text) }
    }),
  )
}

/** The page files under a directory, by relative paths. A directory that can't be read gives none. */
export async function filesIn(directory: string): Promise<string[]> {
  const names = await readdir(directory, { recursive: true }).catch(() => [])
  return names
    .map((name) => name.replaceAll(sep, '/'))
    .filter((name) => PAGE_FILE.test(name) && !/(?:^|\/)(?:node_modules|\.git)\//.test(name))
}

function majorFindings(major: string, pages: PageFile[], { ui }: PluginManifest) {
  // A major in the list came from one of these pages, so the search succeeds. The finding names
  // the first such file in sorted order.
  const { file } = pages.find(({ majors }) => majors.includes(major))!
  const findings: PluginCheckFinding[] = []
  const add = (level: 'error' | 'warning', message: string) => findings.push({ level, file, message })
  const retiring = PLUGIN_UI_RETIRING.get(major)
  // At most one branch applies, and an unknown major goes first. For a preview major the
  // manifest's opt-in turns the error into a warning.
  if (!PLUGIN_UI_MAJORS.includes(major))
    add('error', `Page components ${major} aren't served by this version of Brivalto`)
  else if (PLUGIN_UI_PREVIEW_MAJORS.has(major) && ui?.preview)
    add(
      'warning',
      `Page components ${major} are in preview: they can change between releases, and a featured plugin can't use them`,
    )
  else if (PLUGIN_UI_PREVIEW_MAJORS.has(major))
    add('error', `Page components ${major} are in preview, so they load only with "ui": { "preview": true }`)
  else if (retiring)
    add('warning', `Page components ${major} are served until ${retiring.until}; move to a newer major`)
  // Stands apart from the chain above, so an unserved major 2 in a plugin that declares 1 gives
  // both findings.
  if (ui?.major !== undefined && String(ui.major) !== major)
    add('warning', `The page loads components ${major}, but ui.major says ${ui.major}`)
  return findings
}

/**
 * Takes the first loaded major as the suggestion, so several of them still give one warning.
 */
function missingMajor([major]: string[], { ui }: PluginManifest): PluginCheckFinding[] {
  if (major === undefined || ui?.major !== undefined) return []
  const message = `Say which components the pages use with "ui": { "major": ${major} }, so an app without them can tell the person to update`
  return [{ level: 'warning', file: PLUGIN_MANIFEST_PATH, message }]
}

function* markupFindings({ file, text }: PageFile): Generator<PluginCheckFinding> {
  for (const attributes of scriptsIn(text)) {
    // A missing type becomes the empty string, which RUNS accepts: a bare inline script is an
    // error, while one of type application/json is data and is skipped.
    const [src, type = ''] = [attributes.get('src'), attributes.get('type')?.trim().toLowerCase()]
    if (src === undefined && !RUNS.test(type)) continue
    if (src !== undefined && type !== 'module' && loadedMajor(src))
      yield error(file, `${src} is a module, so it loads only with type="module"`)
    if (src === undefined)
      yield error(file, "The page's policy allows no inline scripts; put the script in a file next to it")
    else if (REMOTE.test(src)) yield error(file, `The page's policy allows no remote scripts: ${src}`)
  }
  // The pattern widens the search from components to any element, since the policy covers handlers
  // on all of them.
  for (const { attributes } of tagsIn(markupOf(text), '[A-Za-z][A-Za-z0-9-]*'))
    for (const name of attributes.keys())
      if (/^on[a-z]+$/.test(name))
        yield error(file, `The page's policy allows no inline event handlers: ${name}`)
}

function remoteImports({ file, text }: PageFile): PluginCheckFinding[] {
  return Array.from(text.matchAll(REMOTE_IMPORT), ([, , address]) =>
    error(file, `The page's policy allows no remote scripts: ${address}`),
  )
}

function* componentFindings(
  { file, text }: PageFile,
  contract: ComponentDeclaration[],
  events: Set<string>,
): Generator<PluginCheckFinding> {
  const components = new Map(contract.map((component) => [component.tagName, component]))
  // A page is searched without its scripts' contents, but a script is searched whole, because its
  // markup sits inside strings.
  const tags = tagsIn(isPage(file) ? markupOf(text) : text)
  for (const { name: tag, attributes } of tags) {
    const component = components.get(tag)
    // Unknown tags are left to the loop below, which reports a name once however often it is used.
    if (!component) continue
    for (const name of attributes.keys()) {
      // HTML attribute names ignore case, so the contract's spelling is lowered before comparing.
      const attribute = component.attributes.find((each) => each.name.toLowerCase() === name)
      if (attribute?.deprecated)
        yield warning(file, `<${tag}>'s ${name} is deprecated: ${attribute.deprecated}`)
      if (!attribute && !GLOBAL_ATTRIBUTE.test(name)) yield warning(file, `<${tag}> has no attribute ${name}`)
    }
  }

  // Finds tags made by code, as in createElement('brv-row'). Event names such as brv-submit look
  // the same and are filtered out next.
  const quoted = isPage(file) ? [] : Array.from(text.matchAll(TAG_STRING), (match) => match[2]!)
  const named = [...tags.map(({ name }) => name), ...quoted.filter((name) => !events.has(name))]
  for (const tag of new Set(named)) {
    const component = components.get(tag)
    // A script may build a name from parts, or mention it for another reason.
    if (!component)
      yield { level: isPage(file) ? 'error' : 'warning', file, message: `There is no component <${tag}>` }
    else if (component.deprecated) yield warning(file, `<${tag}> is deprecated: ${component.deprecated}`)
  }
}

/** A page can load the components by a script element, or by a script of the package. */
function lacksLoader({ file, text, majors }: PageFile, pages: PageFile[]) {
  if (!isPage(file) || majors.length > 0 || !/<brv-[a-z]/.test(markupOf(text))) return false
  const hasScript = scriptsIn(text).some((attributes) => attributes.has('src'))
  // Searches for the path's beginning instead of a parsed major, so a script that puts the number
  // together at run time counts as well. Any script of the package will do; whether this page
  // loads that very one isn't followed.
  const isLoadedByScript = pages.some((page) => !isPage(page.file) && page.text.includes('/_brivalto/ui/'))
  // Both halves are needed: a loader script in the package doesn't help a page that has no script
  // element with a src.
  return !(hasScript && isLoadedByScript)
}

function noLoader(file: string) {
  return error(file, 'The page uses page components but no script loads /_brivalto/ui/<major>/index.js')
}

function error(file: string, message: string): PluginCheckFinding {
  return { level: 'error', file, message }
}

function warning(file: string, message: string): PluginCheckFinding {
  return { level: 'warning', file, message }
}

function distinct(findings: PluginCheckFinding[]) {
  // Keyed by message and applied to one file at a time, so a repeated mistake shows once per file
  // but still appears for each file that has it.
  return [...new Map(findings.map((finding) => [finding.message, finding])).values()]
}
