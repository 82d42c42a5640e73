import { pluginApiIssue } from '#shared/plugins/manifest/compatibility.ts'
import { isAppWidePlugin, joinsApplication } from '#shared/plugins/manifest/index.ts'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import type { PluginIndexEntry, PluginPackageIssue } from '#shared/plugins/plugin-package.ts'
import type { ProjectPluginStatus } from '#shared/plugins/plugin-views.ts'
import { projectTypePlugin, type ProjectFile } from '#shared/projects/project-file.ts'
import { appWidePluginSuits } from '#shared/projects/project-runtime.ts'
import { projectFolderKey, readProjectFile } from '../../../projects/project-file.ts'
import { contributionOf } from '../../../projects/project-types/plugins.ts'
import type { PluginIndex } from '../../packages/plugin-index.ts'
import type { PluginGrants } from '../store/grants.ts'
import { publisherOf } from '../store/installation.ts'

/** What a plugin's `appliesTo` is matched against. */
export interface ProjectKind {
  type: string
  pluginType?: { id: string }
}

export interface CarriedPlugins {
  entries: PluginIndexEntry[]
  problems: { id: string; issues: PluginPackageIssue[] }[]
}

/** Everything that decides a project's plugins besides its file. Folders are real paths. */
export interface PluginResolutionScope {
  index: PluginIndex
  grants: PluginGrants
  /** Not on in every project until the person decides. */
  startsOff: ReadonlySet<string>
  /** `undefined` for a folder that is none of the person's projects. */
  kind(folder: string): Promise<ProjectKind | undefined>
  folderHas(folder: string, patterns: readonly string[]): Promise<boolean>
  copies(folder: string): Promise<CarriedPlugins>
  /** What the person allowed the copies of a project from elsewhere. Copies in a project made here need no consent. */
  copyGrants(folder: string): Promise<PluginGrants | undefined>
}

export interface ProjectPluginState {
  id: string
  /** Empty when no version is installed, or the copy is invalid. */
  version: string
  providesType: boolean
  /** The plugin is listed only because it is on in every project. */
  everyProject: boolean
  status: ProjectPluginStatus
  /** The package that runs or would run. */
  entry?: PluginIndexEntry
  /** The plugin is listed because the folder has its activation files. */
  detected?: true
  /** With "needs-consent": the grant strings to allow. */
  missing?: string[]
  /** With "invalid". */
  issues?: string[]
}

export type ResolvedProjectPlugins =
  | { ok: false; issues: string[] }
  | { ok: true; file?: ProjectFile; typeReady: boolean; plugins: ProjectPluginState[] }

type State = Omit<ProjectPluginState, 'providesType'>
type Standing = Pick<State, 'status' | 'missing'>

interface Project {
  folder: string
  file: ProjectFile | undefined
  suits(entry: PluginIndexEntry): boolean
}

/** Which plugins run in a project and why the others don't, decided anew on every call. The type's owner is first. */
export async function resolveProjectPlugins(
  path: string,
  scope: PluginResolutionScope,
): Promise<ResolvedProjectPlugins> {
  const folder = await projectFolderKey(path)
  const [read, copies] = await Promise.all([readProjectFile(folder), scope.copies(folder)])
  if (read && !read.ok) return read
  const file = read?.file
  const kind = await kindOf(scope, folder, file)
  const project: Project = { folder, file, suits: (entry) => projectPluginSuits(entry, kind, file?.type) }

  const carried = await carriedStates(scope, project, copies)
  const switches = Object.entries(file?.plugins ?? {})
  const named = switches
    .filter(([id, on]) => on && !carried.some((copy) => copy.id === id))
    .map(([id]) => namedState(scope, project, id))
  const decided = new Set([...carried.map(({ id }) => id), ...switches.map(([id]) => id)])
  const unnamed = await Promise.all(
    newestVersions(scope.index)
      .filter(({ id }) => !decided.has(id))
      .map((entry) => defaultState(scope, project, entry)),
  )

  const owner = file && projectTypePlugin(file.type)
  const plugins = [...carried, ...named, ...unnamed.filter((state) => state !== undefined)]
    .map((state) => ({ ...state, providesType: state.id === owner }))
    .sort(ownerFirst)
  // An owner that is active suits the project, which means that it still provides the type.
  const typeReady = !owner || plugins.some(({ id, status }) => id === owner && status === 'active')
  return { ok: true, ...(file && { file }), typeReady, plugins }
}

export function ownerFirst<Row extends { id: string; providesType: boolean }>(a: Row, b: Row): number {
  return Number(b.providesType) - Number(a.providesType) || a.id.localeCompare(b.id)
}

async function carriedStates(
  scope: PluginResolutionScope,
  project: Project,
  { entries, problems }: CarriedPlugins,
): Promise<State[]> {
  const allowed = entries.length > 0 ? await scope.copyGrants(project.folder) : undefined
  const standing = (entry: PluginIndexEntry): Standing => {
    if (project.file?.plugins?.[entry.id] === false) return { status: 'off' }
    if (!scope.grants.isEnabled(entry.id)) return { status: 'disabled' }
    return unfit(project, entry) ?? consentStanding(allowed?.missing(entry) ?? [])
  }
  return [
    ...entries.map((entry) => stateOf(entry, standing(entry))),
    ...problems.map(({ id, issues }): State => {
      const texts = issues.map(({ path, message }) => (path ? `${path}: ${message}` : message))
      return { id, version: '', everyProject: false, status: 'invalid', issues: texts }
    }),
  ]
}

/** A project follows the installed version, whatever version its file names. */
function namedState({ index, grants }: PluginResolutionScope, project: Project, id: string): State {
  const entry = index.get(id)
  if (!entry) return { id, version: '', everyProject: false, status: 'not-installed' }
  const allowed: Standing = grants.isEnabled(id)
    ? consentStanding(grants.missing(entry))
    : { status: 'disabled' }
  return stateOf(entry, unfit(project, entry) ?? allowed)
}

/** The state of a plugin that the project file doesn't name; `undefined` when it isn't on here. */
async function defaultState(scope: PluginResolutionScope, project: Project, entry: PluginIndexEntry) {
  const everyProject = onInEveryProject(scope, entry.id)
  if (!everyProject && !activationFiles(entry)) return undefined
  if (!isRunnable(scope.grants, entry) || !project.suits(entry)) return undefined
  const state = stateOf(entry, consentStanding(scope.grants.missing(entry)))
  if (everyProject) return { ...state, everyProject }
  return (await isDetected(scope, project.folder, entry)) ? { ...state, detected: true as const } : undefined
}

function stateOf(entry: PluginIndexEntry, standing: Standing): State {
  return { id: entry.id, version: entry.version, everyProject: false, entry, ...standing }
}

function unfit(project: Project, entry: PluginIndexEntry): Standing | undefined {
  if (pluginApiIssue(entry.manifest)) return { status: 'incompatible' }
  return project.suits(entry) ? undefined : { status: 'not-applicable' }
}

function consentStanding(missing: string[]): Standing {
  return missing.length > 0 ? { status: 'needs-consent', missing } : { status: 'active' }
}

/** The person's decision; without one, Skills that ask for nothing are on everywhere, and vendors and themes of their own. */
export function onInEveryProject({ index, grants, startsOff }: PluginResolutionScope, id: string): boolean {
  const decision = grants.plugin(id)?.everyProject
  if (typeof decision === 'boolean') return decision
  const manifest = index.get(id)?.manifest
  if (!manifest || manifest.activation || startsOff.has(id)) return false
  return isAppWidePlugin(manifest) || (publisherOf(id) === PERSONAL_PUBLISHER && joinsApplication(manifest))
}

/** Whether the folder's files turn the plugin on. Once the person has decided for every project, they never do. */
export async function isDetected(scope: PluginResolutionScope, folder: string, entry: PluginIndexEntry) {
  const files = activationFiles(entry)
  if (!files || scope.grants.plugin(entry.id)?.everyProject !== undefined) return false
  return isRunnable(scope.grants, entry) && scope.folderHas(folder, files)
}

export function activationFiles({ manifest: { activation } }: PluginIndexEntry): string[] | undefined {
  return typeof activation === 'object' ? activation.files : undefined
}

/** Whether this version of the application can run the plugin and the person hasn't switched it off. Ignores consent. */
export function isRunnable(grants: PluginGrants, { id, manifest }: PluginIndexEntry): boolean {
  return grants.isEnabled(id) && !pluginApiIssue(manifest)
}

export function projectPluginSuits(entry: PluginIndexEntry, kind: ProjectKind, fileType?: string): boolean {
  if (fileType && projectTypePlugin(fileType) === entry.id)
    return contributionOf(entry, fileType) !== undefined
  return appWidePluginSuits(entry.manifest.appliesTo, kind)
}

export async function kindOf(scope: PluginResolutionScope, folder: string, file: ProjectFile | undefined) {
  const type = file?.type ?? 'general'
  const fromFile: ProjectKind = projectTypePlugin(type) ? { type, pluginType: { id: type } } : { type }
  return (await scope.kind(folder)) ?? fromFile
}

/** One entry per plugin, ordered by id in code units. */
export function newestVersions(index: PluginIndex): PluginIndexEntry[] {
  return index
    .entries()
    .filter(({ id }, position, entries) => entries[position - 1]?.id !== id)
    .sort((a, b) => (a.id < b.id ? -1 : 1))
}

/** The packages that run in a project, in its order; none when its file is invalid. */
export function activeEntries(resolved: ResolvedProjectPlugins | undefined): PluginIndexEntry[] {
  const states = resolved?.ok ? resolved.plugins : []
  return states.flatMap(({ status, entry }) => (status === 'active' && entry ? [entry] : []))
}
