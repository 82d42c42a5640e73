import { join } from 'node:path'
import Type from 'typebox'
import { errorMessage } from '#shared/core/error-message.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { ownEntry } from '#shared/core/record.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readJson } from '../../core/files/read-json.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { SkillLibrary } from '../library/index.ts'
import { RETIRED_SKILL_PLUGINS } from '../retired-plugins.ts'
import {
  isPreinstalledSkillsLock,
  PREPARED_INDEX,
  readPreparedArchive,
  type PreinstalledSkillsLock,
  type PreparedSkill,
} from './prepared-skills.ts'

const Receipt = Type.Object({
  /** The version of the release that was installed at a start. */
  version: Type.Optional(Type.String()),
  /** The person removed the Skill, or never wanted it. It stays away. */
  removed: Type.Boolean(),
})
type PreinstalledReceipt = Type.Static<typeof Receipt>

const State = Type.Object({
  version: Type.Literal(1),
  skills: Type.Record(Type.String(), Receipt),
  /** Retired plugins whose Skills have taken over. */
  retired: Type.Array(Type.String()),
})
type State = Type.Static<typeof State>
const checkState = jsonCheck(State)

/** What becomes of a retired plugin. */
export interface RetiredPlugins {
  /** Whether the person doesn't use it in any project. */
  off(plugin: string): Promise<boolean>
  keepOffWhereInherited(plugin: string): Promise<void>
  uninstall(plugin: string): Promise<void>
}

type Library = Pick<SkillLibrary, 'names' | 'marketInstalls' | 'installMarket'>

const EVERY_PROJECT = { scope: 'global' } as const

/** Installs the Skills that come with the application, and leaves alone those that the person removed or changed. */
export class PreinstalledSkillManager {
  #folder: string | undefined
  #receiptsPath: string
  #lock: PreinstalledSkillsLock = { version: 1, skills: [] }
  #state: State = { version: 1, skills: {}, retired: [] }
  #loading: Promise<void> | undefined
  #writes = new KeyedQueue()

  /** Without the folder of prepared archives nothing is preinstalled. */
  constructor(folder: string | undefined, dataDirectory: string) {
    this.#folder = folder
    this.#receiptsPath = join(dataDirectory, 'skill-library', 'preinstalled.json')
  }

  /** Reads once; a failure stays until the next start. */
  load(): Promise<void> {
    return (this.#loading ??= this.#read())
  }

  /** Returns what went wrong, as sentences. What failed is tried again at the next start. */
  async seed(library: Library, plugins: RetiredPlugins): Promise<string[]> {
    try {
      await this.load()
    } catch (error) {
      return [`Could not read the preinstalled Skills: ${errorMessage(error)}`]
    }
    if (this.#lock.skills.length === 0) return []

    const problems: string[] = []
    const succeeds = async (problem: string, work: () => Promise<void>) => {
      try {
        await work()
        return true
      } catch (error) {
        problems.push(`${problem}: ${errorMessage(error)}`)
        return false
      }
    }

    const retiring: string[] = []
    for (const [plugin, collection] of RETIRED_SKILL_PLUGINS) {
      if (this.#state.retired.includes(plugin)) continue
      const isRead = await succeeds(`Could not read whether ${plugin} was on`, () =>
        this.#carryOver(plugin, collection, plugins),
      )
      if (isRead) retiring.push(plugin)
    }

    const failed = new Set<string>()
    for (const collection of new Set(this.#lock.skills.map((skill) => skill.collection))) {
      const isSeeded = await succeeds(`Could not install the preinstalled ${collection} Skills`, () =>
        this.#seedCollection(collection, library),
      )
      if (!isSeeded) failed.add(collection)
    }

    // Only now, so that the person always has the plugin or its Skills.
    for (const plugin of retiring) {
      if (failed.has(RETIRED_SKILL_PLUGINS.get(plugin)!)) continue
      await succeeds(`Could not remove ${plugin}, whose Skills are installed now`, async () => {
        await plugins.uninstall(plugin)
        await this.#write((state) => ({ ...state, retired: [...state.retired, plugin] }))
      })
    }
    return problems
  }

  /** Keeps the Skill from being installed again. */
  async markRemoved(name: string): Promise<void> {
    await this.load()
    if (this.#lock.skills.some(({ release }) => release.name === name))
      await this.#writeReceipts([name], () => ({ removed: true }))
  }

  async #read() {
    const [lock, receipts] = await Promise.all([
      this.#folder === undefined ? undefined : readJson(join(this.#folder, PREPARED_INDEX)),
      readJson(this.#receiptsPath),
    ])
    if (lock !== undefined) {
      if (!isPreinstalledSkillsLock(lock)) throw new Error('Invalid preinstalled Skills index')
      this.#lock = lock
    }
    if (receipts === undefined) return
    const { value } = checkState(receipts)
    if (!value) throw new Error('Invalid preinstalled Skills state')
    this.#state = value
  }

  /** A plugin that was off keeps its Skills away, as if the person had removed them. */
  async #carryOver(plugin: string, collection: string, plugins: RetiredPlugins) {
    if (!(await plugins.off(plugin))) return plugins.keepOffWhereInherited(plugin)
    const unseen = this.#lock.skills
      .filter((skill) => skill.collection === collection && !this.#receipt(skill))
      .map(({ release }) => release.name)
    if (unseen.length > 0) await this.#writeReceipts(unseen, () => ({ removed: true }))
  }

  async #seedCollection(collection: string, library: Library) {
    const wanted = this.#lock.skills.filter(
      (skill) => skill.collection === collection && !this.#receipt(skill)?.removed,
    )
    const present = new Set(await library.names(EVERY_PROJECT))
    const missing = wanted.filter(({ release }) => !present.has(release.name))
    if (missing.length > 0) await this.#install(missing, library, { collection })

    // Hashing a Skill's files takes a while, so only those that may need something are looked at.
    const unsettled = wanted.filter(
      (skill) => present.has(skill.release.name) && this.#receipt(skill)?.version !== skill.release.version,
    )
    if (unsettled.length === 0) return
    const installs = await library.marketInstalls(EVERY_PROJECT)
    const untouched = new Map(
      installs.filter(({ modified }) => !modified).map(({ name, version }) => [name, version]),
    )

    // Installed by a start that was killed before it wrote the receipt.
    const unrecorded = unsettled.filter(({ release }) => untouched.get(release.name) === release.version)
    if (unrecorded.length > 0) await this.#recordInstalled(unrecorded)

    const stale = unsettled.filter((skill) => {
      const version = untouched.get(skill.release.name)
      return (
        version !== undefined &&
        version !== skill.release.version &&
        version === this.#receipt(skill)?.version
      )
    })
    const replace = stale.map(({ release }) => release.name)
    if (stale.length > 0)
      await this.#install(stale, library, { collection, replace, update: { confirmed: false } })
  }

  /** The receipts follow at once: without one, an installed Skill would never be updated. */
  async #install(
    skills: PreparedSkill[],
    library: Library,
    options: Parameters<Library['installMarket']>[2],
  ) {
    const archives = skills.map(({ release }) => readPreparedArchive(this.#folder!, release, this.#lock.keys))
    await library.installMarket(await Promise.all(archives), EVERY_PROJECT, options)
    await this.#recordInstalled(skills)
  }

  #recordInstalled(skills: PreparedSkill[]) {
    const versions = new Map(skills.map(({ release }) => [release.name, release.version]))
    return this.#writeReceipts([...versions.keys()], (name) => ({
      version: versions.get(name),
      removed: false,
    }))
  }

  #receipt({ release }: PreparedSkill) {
    return ownEntry(this.#state.skills, release.name)
  }

  #writeReceipts(names: string[], receipt: (name: string) => PreinstalledReceipt) {
    return this.#write((state) => ({
      ...state,
      skills: { ...state.skills, ...Object.fromEntries(names.map((name) => [name, receipt(name)])) },
    }))
  }

  #write(change: (state: State) => State) {
    return this.#writes.run(this.#receiptsPath, async () => {
      const state = change(this.#state)
      await writeFileAtomic(this.#receiptsPath, `${JSON.stringify(state, null, 2)}\n`)
      this.#state = state
    })
  }
}
