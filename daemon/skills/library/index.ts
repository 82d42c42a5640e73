/*
 * Manages the Skills in one global folder and in projects' folders, with a single sources file
 * that records where they came from. A change to the folders runs through `#change`: one at a
 * time, it gets freshly read sources and a set of undoable moves, and the sources are written once
 * its work has succeeded. Listeners hear of it after that. Reading installed Skills first waits
 * for the queue to be idle, then resolves the place through `#root`, which also repairs what a
 * killed service left there.
 */
import { cp, readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import { appWidePluginSuits } from '#shared/projects/project-runtime.ts'
import type {
  InstalledSkill,
  ProjectSkillList,
  SkillFileListing,
  SkillInspection,
  SkillInstallation,
  SkillInstallSource,
  SkillList,
} from '#shared/skills/api.ts'
import { isSkillName } from '#shared/skills/skill-files.ts'
import type { SkillRegistration } from '../../agent/built-in-session/skill-catalog.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus, isRealFolder } from '../../core/files/real-folder.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { mapConcurrent } from '../../core/map-concurrent.ts'
import {
  listPluginFiles,
  openPluginFile,
  type OpenedFile,
} from '../../plugins/pages/files/plugin-files/reading.ts'
import { projectFolderKey } from '../../projects/project-file.ts'
import {
  withArchive,
  withDownloads,
  withSource,
  type FetchedSkills,
  type GitHubFetches,
  type SkillDownload,
} from '../installing/fetched-skills.ts'
import {
  inspectFetched,
  installFetched,
  type InstallOptions,
  type MarketInstallOptions,
} from '../installing/install-skills.ts'
import { describeSkills, skillProjectTypes } from './describe-skills.ts'
import { restoreStaged, SkillFolderChanges } from './folder-changes.ts'
import { folderHash } from './folder-hash.ts'
import {
  isSamePlace,
  makeGlobalRoot,
  makeProjectSkillsRoot,
  projectSkillsRoot,
  SkillLibraryError,
  type SkillPlace,
} from './places.ts'
import { skillsOffIn, switchSkill } from './project-switches.ts'
import { readSources, recordsOf, writeSources, type SourcesFile } from './sources-file.ts'

const GLOBAL: SkillPlace = { scope: 'global' }
/**
 * Limits how many `SKILL.md` checks `#names` has open at a time.
 */
const READS_AT_ONCE = 32

export interface MarketInstall {
  name: string
  version: string
  /** The Skill's files were changed since it was installed. */
  modified: boolean
}

export interface SessionProject {
  folder: string
  /** Leaves out the Skills that are meant for other kinds of project. */
  kind?: Parameters<typeof appWidePluginSuits>[1]
  /** Adds the project's own Skills, for agents that don't find them by themselves. */
  includeProject?: boolean
}

/** `folder` is the project whose Skills or switches changed; without it, the Skills for every project did. */
type ChangeListener = (folder?: string) => void | Promise<void>

interface SkillLibraryOptions {
  directory: string
  gitHub: GitHubFetches
}

/** The Skills that the person installed outside plugins, for every project and in each one. */
export class SkillLibrary {
  readonly globalRoot: string
  /**
   * One file serves all places, so its path is also the key under which changes queue.
   */
  #sourcesPath: string
  #gitHub: GitHubFetches
  /**
   * Used with a single key, so changes to different places wait for each other too. They rewrite
   * the same sources file, and would otherwise overwrite each other's records.
   */
  #changes = new KeyedQueue()
  #listeners = new Set<ChangeListener>()
  /** By root: what a killed service left there has been put right. */
  #restored = new Map<string, Promise<void>>()

  constructor({ directory, gitHub }: SkillLibraryOptions) {
    this.globalRoot = join(directory, 'skills')
    this.#sourcesPath = join(directory, 'sources.json')
    this.#gitHub = gitHub
  }

  /** A change is complete only when its listeners are done. */
  onChange(listener: ChangeListener): () => void {
    // A function added twice is held once, and either returned callback removes it.
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  list(): Promise<SkillList>
  list(folder: string): Promise<ProjectSkillList>
  async list(path?: string): Promise<SkillList> {
    const global = await this.#read(GLOBAL)
    if (path === undefined) return { global }
    const folder = await projectFolderKey(path)
    // Switches belong to a project, so `on` appears only on the global Skills of a project's
    // listing.
    const off = await this.#offIn(folder)
    return {
      global: global.map((skill) => ({ ...skill, on: !off.has(skill.name) })),
      project: await this.projectSkills(folder),
    }
  }

  async projectSkills(folder: string): Promise<InstalledSkill[]> {
    return this.#read({ scope: 'project', folder: await projectFolderKey(folder) })
  }

  async names(place: SkillPlace): Promise<string[]> {
    await this.#changes.idle()
    // Asks for a `SKILL.md` file but doesn't read it, so a Skill that can't be described is still
    // named.
    return this.#names(await this.#root(place))
  }

  async marketInstalls(place: SkillPlace): Promise<MarketInstall[]> {
    await this.#changes.idle()
    const records = recordsOf(await readSources(this.#sourcesPath), place)
    const root = await this.#root(place)
    const installs: MarketInstall[] = []
    // Goes by the records, not the folders: a record whose Skill is gone is skipped, and a folder
    // without a record doesn't appear.
    for (const [name, { source, hash }] of Object.entries(records)) {
      if (source.type !== 'market' || !isSkillName(name) || !(await isSkillFolder(join(root, name)))) continue
      // With no stored hash, `current` is `undefined` as well and the Skill counts as unmodified.
      // A folder that can't be hashed gives `unreadable`, which equals no hex digest, so it counts
      // as modified.
      const current = hash && (await folderHash(join(root, name)).catch(() => 'unreadable'))
      installs.push({ name, version: source.version, modified: current !== hash })
    }
    return installs.sort((a, b) => a.name.localeCompare(b.name))
  }

  /** Switches a Skill for every project in one; `initialType` is for a project that has no project file yet. */
  async setOn(path: string, change: { name: string; on: boolean; initialType: string }): Promise<void> {
    checkName(change.name)
    const folder = await projectFolderKey(path)
    await this.#changes.idle()
    // Only a global Skill that exists can be switched off; switching on doesn't require it.
    if (!change.on) await this.#skillFolder(change.name, GLOBAL)
    // Listeners are told only when `switchSkill` reports a change.
    if (await switchSkill(folder, change, () => this.#globalRecords()))
      await this.#notify({ scope: 'project', folder })
  }

  /** What an agent's session starts with: the Skills for every project, then the project's own if they are asked for. */
  async sessionSkills(project?: SessionProject): Promise<SkillRegistration[]> {
    await this.#changes.idle()
    // A root that can't be resolved or listed gives no Skills instead of an error, so that a
    // session can start without them.
    const names = (place: SkillPlace) =>
      this.#root(place)
        .then(async (root) => (await this.#names(root)).map((name) => ({ name, folder: join(root, name) })))
        .catch(() => [])
    const global = await names(GLOBAL)
    if (!project) return registrations(global)

    const folder = await projectFolderKey(project.folder).catch(() => project.folder)
    const [own, off] = await Promise.all([names({ scope: 'project', folder }), this.#offIn(folder)])
    // The project's names join the switched-off ones, even when its own Skills aren't included in
    // the result. With global `a`, `b`, `c`, a project copy of `b` and `c` switched off, only `a`
    // is used.
    for (const { name } of own) off.add(name) // the project's copy wins
    const used = global.filter(({ name }) => !off.has(name))
    const { kind } = project
    // The answer is matched to `used` by position, so both must keep the same order. The call is
    // skipped when there is no kind to compare or nothing to ask about.
    const types = kind && used.length > 0 ? await skillProjectTypes(used.map((skill) => skill.folder)) : []
    const suiting = used.filter((_, index) => !kind || appWidePluginSuits(types[index], kind))
    // The kind filters global Skills only; the project's own are added whatever they are meant
    // for.
    return registrations([...suiting, ...(project.includeProject ? own : [])])
  }

  async folder(name: string, place: SkillPlace): Promise<string> {
    // Work inside `#change` calls `#skillFolder` directly, because waiting there for an idle queue
    // would be waiting for itself.
    await this.#changes.idle()
    return this.#skillFolder(name, place)
  }

  async files(name: string, place: SkillPlace): Promise<SkillFileListing> {
    const { entries, truncated } = await listPluginFiles(await this.folder(name, place), { recursive: true })
    const shown = entries.map(({ path, kind, size, mediaType }) =>
      definedOnly({ path, kind, size, mediaType }),
    )
    return { entries: shown, truncated }
  }

  async open(name: string, place: SkillPlace, path: string): Promise<OpenedFile> {
    return openPluginFile(await this.folder(name, place), path)
  }

  async remove(names: readonly string[], place: SkillPlace): Promise<void> {
    await this.#change(async (sources, folders) => {
      // All names are checked before the first move, so one missing Skill refuses the whole
      // removal.
      const skills = await Promise.all(names.map((name) => this.#skillFolder(name, place)))
      // This is plain `stage`, without an `old` folder: if the service is killed, the next start
      // deletes these folders and doesn't put them back.
      const removed = await folders.stage(await this.#root(place))
      // A name given twice is moved once; a second move would find its folder gone.
      for (const folder of new Set(skills)) {
        await folders.move(folder, join(removed, basename(folder)))
        delete recordsOf(sources, place)[basename(folder)]
      }
    })
    await this.#notify(place)
  }

  async move(name: string, from: SkillPlace, to: SkillPlace): Promise<InstalledSkill> {
    checkName(name)
    if (isSamePlace(from, to)) throw new SkillLibraryError('The Skill is already there.')
    const moved = await this.#change(async (sources, folders) => {
      const folder = await this.#skillFolder(name, from)
      const target = join(await this.#root(to, { create: true }), name)
      if (await entryStatus(target))
        throw new SkillLibraryError(`There is already a Skill named ${name} there.`, 409)
      // A rename can't cross file systems and fails with `EXDEV`; the Skill is then copied
      // instead. The failed move was not noted, so undoing won't try to reverse it.
      await folders.move(folder, target).catch(async (error: NodeJS.ErrnoException) => {
        if (error.code !== 'EXDEV') throw error
        await this.#moveToOtherDisk(folders, { name, from, to })
      })
      // Both are live parts of `sources`, so editing them here is what `#change` later writes.
      const [before, after] = [recordsOf(sources, from), recordsOf(sources, to)]
      const record = ownEntry(before, name)
      delete before[name]
      if (record) after[name] = record
      // Described before the sources are written, so that a failure here still undoes the move.
      const [skill] = await describeSkills({
        root: dirname(target),
        names: [name],
        scope: to.scope,
        records: after,
      })
      return skill!
    })
    await this.#notify(from)
    await this.#notify(to)
    return moved
  }

  install(
    source: SkillInstallSource,
    place: SkillPlace,
    options: InstallOptions = {},
  ): Promise<SkillInstallation> {
    return withSource(source, this.#gitHub, (fetched) => this.#install(fetched, place, options))
  }

  installArchive(
    archive: Buffer,
    place: SkillPlace,
    { name, ...options }: InstallOptions & { name?: string } = {},
  ): Promise<SkillInstallation> {
    return withArchive(archive, name, (fetched) => this.#install(fetched, place, options))
  }

  /** Installs Skills of the market or the prepared folder, whose signatures the caller has checked. */
  installMarket(
    downloads: readonly SkillDownload[],
    place: SkillPlace,
    { collection, ...options }: MarketInstallOptions = {},
  ): Promise<SkillInstallation> {
    // Asking for each download by name makes an install fail when one of them isn't found, where
    // leaving `names` out would install whatever is there.
    const names = downloads.map(({ name }) => name)
    return withDownloads(downloads, collection, (fetched) =>
      this.#install(fetched, place, { ...options, names }),
    )
  }

  inspect(source: SkillInstallSource, place: SkillPlace): Promise<SkillInspection> {
    return withSource(source, this.#gitHub, async (fetched) =>
      inspectFetched(fetched, await this.#root(place), place),
    )
  }

  inspectArchive(archive: Buffer, place: SkillPlace, name?: string): Promise<SkillInspection> {
    return withArchive(archive, name, async (fetched) =>
      inspectFetched(fetched, await this.#root(place), place),
    )
  }

  async #install(fetched: FetchedSkills, place: SkillPlace, options: InstallOptions) {
    const installation = await this.#change(async (sources, folders) =>
      installFetched(fetched, place, options, {
        root: await this.#root(place, { create: true }),
        records: recordsOf(sources, place),
        folders,
      }),
    )
    await this.#notify(place)
    return installation
  }

  /** Runs one change at a time. It happens whole or not at all: a failure undoes its folder moves. */
  #change<Result>(change: (sources: SourcesFile, folders: SkillFolderChanges) => Promise<Result>) {
    return this.#changes.run(this.#sourcesPath, async () => {
      // Read anew for each change, so it builds on what the previous one wrote. If this fails, the
      // change ends before any folder has moved.
      const sources = await readSources(this.#sourcesPath)
      const folders = new SkillFolderChanges()
      let result: Result
      try {
        result = await change(sources, folders)
        // Comes last but inside the `try`: a failed write also undoes the moves, which keeps
        // folders and records in agreement.
        await writeSources(this.#sourcesPath, sources)
      } catch (error) {
        // When undoing fails, this throws before `cleanup` is reached, since a staging folder may
        // then hold the only copy of a Skill.
        await folders.restore().catch((undoing: unknown) => {
          const message = 'Could not restore the Skill folders. Their staging folders were kept.'
          throw new AggregateError([error, undoing], message)
        })
        // A failed cleanup is ignored so that the caller gets the error that stopped the change.
        await folders.cleanup().catch(() => {})
        throw error
      }
      await folders.cleanup().catch(() => {}) // the change stands; the next start removes them
      return result
    })
  }

  /** Copies beside the target first, so that the Skill appears there whole. */
  async #moveToOtherDisk(
    folders: SkillFolderChanges,
    { name, from, to }: { name: string; from: SkillPlace; to: SkillPlace },
  ) {
    const [source, target] = await Promise.all([this.#root(from), this.#root(to)])
    // Staged inside the target root, so the last step is a move within one disk.
    const copy = join(await folders.stage(target), name)
    // Links are copied as written; otherwise Node would resolve relative ones to absolute paths
    // that lead back to the source. `errorOnExist` takes effect only with `force` off.
    await cp(join(source, name), copy, {
      recursive: true,
      errorOnExist: true,
      force: false,
      verbatimSymlinks: true,
    })
    // The original is put in `old` before the copy takes its place. If the service is killed
    // between these two moves, the next start returns the original.
    await folders.move(join(source, name), join(await folders.stageReplaced(source), name))
    await folders.move(copy, join(target, name))
  }

  async #read(place: SkillPlace): Promise<InstalledSkill[]> {
    await this.#changes.idle()
    const root = await this.#root(place)
    const [names, records] = await Promise.all([
      skillNames(root),
      // Without its sources a Skill can still be shown and used.
      readSources(this.#sourcesPath).then(
        (sources) => recordsOf(sources, place),
        () => ({}),
      ),
    ])
    return names.length > 0 ? describeSkills({ root, names, scope: place.scope, records }) : []
  }

  async #names(root: string): Promise<string[]> {
    const found = await mapConcurrent(await skillNames(root), READS_AT_ONCE, async (name) =>
      (await hasSkillFile(join(root, name))) ? [name] : [],
    )
    return found.flat()
  }

  async #skillFolder(name: string, place: SkillPlace): Promise<string> {
    // The name is checked before it becomes part of a path.
    checkName(name)
    const folder = join(await this.#root(place), name)
    if (await isSkillFolder(folder)) return folder
    throw new SkillLibraryError(`There is no Skill named ${name} here.`, 404)
  }

  async #root(place: SkillPlace, { create = false } = {}): Promise<string> {
    // Without `create`, a missing root stays missing and is listed as empty, so reading makes no
    // folders.
    const root =
      place.scope === 'project'
        ? await (create ? makeProjectSkillsRoot : projectSkillsRoot)(place.folder)
        : create
          ? await makeGlobalRoot(this.globalRoot)
          : this.globalRoot
    // The promise itself is stored, with no wait between lookup and storing, so callers at the
    // same moment share one repair. It must run once per root: a later run would delete the
    // staging folders of a change in progress.
    const restored = this.#restored.get(root) ?? restoreStaged(root).catch(() => {}) // tried again at the next start
    this.#restored.set(root, restored)
    await restored
    return root
  }

  #offIn(folder: string) {
    return skillsOffIn(folder, () => this.#globalRecords())
  }

  async #globalRecords() {
    // Unreadable sources count as no records, so switches can still be worked out.
    return readSources(this.#sourcesPath).then(
      ({ global }) => global,
      () => ({}),
    )
  }

  async #notify(place: SkillPlace) {
    const folder = place.scope === 'project' ? place.folder : undefined
    // Listeners run side by side, and the `async` wrapper turns a direct throw into a rejection.
    // The change is already saved, so a failing listener rejects the caller's promise but undoes
    // nothing. The queue is free by now, so listeners may read the library.
    await Promise.all(Array.from(this.#listeners, async (listener) => listener(folder)))
  }
}

/** The folders that may be Skills, by name. */
async function skillNames(root: string) {
  const entries = await readdir(root, { withFileTypes: true }).catch(ifMissing([]))
  // A link to a folder isn't a directory entry here, so linked Skills are not listed.
  const folders = entries.filter((entry) => entry.isDirectory() && isSkillName(entry.name))
  return folders.map(({ name }) => name).sort((a, b) => a.localeCompare(b))
}

function registrations(skills: { folder: string }[]): SkillRegistration[] {
  return skills.map(({ folder }) => ({ path: join(folder, 'SKILL.md') }))
}

function checkName(name: string) {
  if (!isSkillName(name)) throw new SkillLibraryError('Not a Skill name.')
}

async function isSkillFolder(folder: string) {
  return (await isRealFolder(folder)) && hasSkillFile(folder)
}

async function hasSkillFile(folder: string) {
  return (await entryStatus(join(folder, 'SKILL.md')))?.isFile() ?? false
}
