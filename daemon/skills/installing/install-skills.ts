/*
 * Turns a fetched source into installed Skills, or reports what it holds. Both paths first copy
 * the source's Skills to a `new` folder: an inspection uses a temporary folder and describes the
 * copies there, while an install uses a staging folder inside the root. An install then makes its
 * refusals before any installed folder moves, swaps the folders through the shared
 * `SkillFolderChanges`, and edits `records` in place. Undoing the moves after a failure and saving
 * the records are left to the caller, which must also keep other changes out meanwhile.
 */
import { lstat, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { knownError, withCode } from '#shared/core/known-errors.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { SkillInspection, SkillInstallation } from '#shared/skills/api.ts'
import { SKILL_ARCHIVE_MAX_BYTES, SKILL_ARCHIVE_MAX_ENTRIES } from '#shared/skills/skill-files.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { copySkills } from '../../plugins/authoring/conversion/copy-skills.ts'
import { PluginConversionError } from '../../plugins/authoring/conversion/package-paths.ts'
import { inTemporaryFolder } from '../../plugins/market/sources/fetched-package.ts'
import { describeSkills } from '../library/describe-skills.ts'
import type { SkillFolderChanges } from '../library/folder-changes.ts'
import { folderHash } from '../library/folder-hash.ts'
import { SkillLibraryError, type SkillPlace } from '../library/places.ts'
import type { SkillRecords } from '../library/sources-file.ts'
import type { FetchedSkills } from './fetched-skills.ts'

export interface InstallOptions {
  /** All of the source's Skills when left out. */
  names?: readonly string[]
  /** Which installed Skills may be replaced: all, or these. */
  replace?: boolean | readonly string[]
  /** Replaces only what came from the market, and the person's changes to it only when they agreed. */
  update?: { confirmed: boolean }
}

export interface MarketInstallOptions extends Omit<InstallOptions, 'names'> {
  replace?: readonly string[]
  collection?: string
}

interface Installing {
  /**
   * Must exist already, since staging makes a folder inside it.
   */
  root: string
  /** The records of the place; changed here, and written with the rest of the change. */
  records: SkillRecords
  folders: SkillFolderChanges
}

/** Copies the chosen Skills beside the installed ones, then swaps them in. */
export async function installFetched(
  fetched: FetchedSkills,
  place: SkillPlace,
  options: InstallOptions,
  { root, records, folders }: Installing,
): Promise<SkillInstallation> {
  const copies = join(await folders.stage(root), 'new')
  const { names: found, notes } = await copyFound(fetched, copies)
  // Choosing comes after copying, because links between Skills are read from the copied `SKILL.md`
  // files. Copies that aren't chosen stay in staging and are removed with it.
  const chosen = await chooseSkills(fetched, copies, found, options.names)
  if (fetched.links) await refuseOversized(copies, chosen)
  // Skills added through a link count too. If `a` links to an installed `b`, then `replace: ['a']`
  // is still refused, because of `b`.
  const taken = await takenNames(root, chosen)
  refuseTaken(taken, options)
  // Names that aren't taken skip this check, so an update can also install a Skill that isn't
  // there yet.
  if (options.update)
    for (const name of taken) await checkUpdate(join(root, name), name, records, options.update)

  // This needs a staging folder of its own kind: after a kill, `restoreStaged` puts back what lies
  // in `old`, and deletes the `new` copies.
  const replaced = await folders.stageReplaced(root)
  for (const name of chosen) {
    // The old folder leaves before the new one enters. Undone in reverse, the new one leaves
    // before the old one returns.
    if (taken.includes(name)) await folders.move(join(root, name), join(replaced, name))
    await folders.move(join(copies, name), join(root, name))
  }

  const { source, collection, market } = fetched
  // Counts what the source holds, not what was chosen: one Skill picked out of three still records
  // its collection.
  const isCollection = market?.inCollection || found.length > 1
  const installedAt = new Date().toISOString()
  const names = chosen.toSorted((a, b) => a.localeCompare(b))
  for (const name of names) {
    // The whole record is replaced, so nothing of an earlier install lingers. The hash is taken
    // from the installed folder and is the baseline that `checkUpdate` later compares with.
    records[name] = {
      source: market?.sources.get(name) ?? source,
      ...(isCollection && { collection }),
      installedAt,
      ...(market && { hash: await folderHash(join(root, name)) }),
    }
  }
  return { installed: await describeSkills({ root, names, scope: place.scope, records }), notes }
}

/** What the source holds, without installing anything. `root` is the place's. */
export function inspectFetched(
  fetched: FetchedSkills,
  root: string,
  { scope }: SkillPlace,
): Promise<SkillInspection> {
  return inTemporaryFolder('brivalto-skill-', async (temporary) => {
    const copies = join(temporary, 'new')
    const { names, notes } = await copyFound(fetched, copies)
    const sorted = names.toSorted((a, b) => a.localeCompare(b))
    const skills = await describeSkills({ root: copies, names: sorted, scope, records: {} })
    // The root is only looked at here, to tell which names are in use.
    return { skills, taken: await takenNames(root, sorted), notes }
  })
}

async function copyFound({ root, folder, collection, links }: FetchedSkills, copies: string) {
  const { skills, notes } = await copySkills(root, [folder], copies, { label: collection, links }).catch(
    (error: unknown) => {
      // Conversion errors become library errors with their message and known details kept; other
      // errors pass through unchanged.
      throw error instanceof PluginConversionError
        ? Object.assign(new SkillLibraryError(error.message), knownError(error))
        : error
    },
  )
  return { names: Object.values(skills), notes }
}

async function chooseSkills(
  { market }: FetchedSkills,
  copies: string,
  found: readonly string[],
  asked: readonly string[] = found,
) {
  const missing = asked.filter((name) => !found.includes(name))
  if (missing.length > 0)
    throw new SkillLibraryError(`There is no Skill named ${missing.join(', ')} here.`, 404)
  // Looks at all that was found, not just the chosen Skills, so a single unlisted one refuses the
  // whole install.
  const unlisted = market ? found.filter((name) => !market.sources.has(name)) : []
  if (unlisted.length > 0)
    throw new SkillLibraryError(
      `The market's download holds Skills it didn't list: ${unlisted.join(', ')}.`,
      502,
    )
  // Reached by an empty source and by an explicitly empty list of names.
  if (asked.length === 0) throw withCode('skills_missing', new SkillLibraryError('There are no Skills here.'))
  const chosen = await withLinked(copies, found, asked)
  return found.filter((name) => chosen.has(name))
}

/** Adds the Skills whose files the chosen ones send their agent to. */
async function withLinked(copies: string, found: readonly string[], asked: readonly string[]) {
  const chosen = new Set(asked)
  // A Set's loop also visits what is added during it. If `a` links to `../b/` and `b` to `../c/`,
  // all three are chosen; a circle of links ends because a name is added once.
  for (const name of chosen) {
    const text = await readFile(join(copies, name, 'SKILL.md'), 'utf8')
    for (const [, linked = ''] of text.matchAll(/\.\.\/([a-z0-9-]+)\//g))
      if (found.includes(linked)) chosen.add(linked) // the loop comes to it too
  }
  return chosen
}

async function refuseOversized(copies: string, chosen: readonly string[]) {
  for (const name of chosen) {
    let [entries, bytes] = [0, 0]
    // Folders and links count as entries, but only regular files add bytes. A Skill exactly at
    // both limits passes.
    for (const entry of await readdir(join(copies, name), { recursive: true, withFileTypes: true })) {
      entries++
      if (entry.isFile()) bytes += (await lstat(join(entry.parentPath, entry.name))).size
    }
    if (entries <= SKILL_ARCHIVE_MAX_ENTRIES && bytes <= SKILL_ARCHIVE_MAX_BYTES) continue
    const message = `The Skill ${name} holds more than 5,000 files and folders, or 100 MB. Leave it out.`
    throw withCode('skill_oversized', new SkillLibraryError(message), { name })
  }
}

async function takenNames(root: string, names: readonly string[]) {
  const taken: string[] = []
  // Whatever stands at that path takes the name, even a plain file or a folder without `SKILL.md`.
  for (const name of names) if (await entryStatus(join(root, name))) taken.push(name)
  return taken
}

function refuseTaken(taken: readonly string[], { replace = false }: InstallOptions) {
  const mayReplace = (name: string) => (typeof replace === 'boolean' ? replace : replace.includes(name))
  const refused = taken.filter((name) => !mayReplace(name))
  if (refused.length === 0) return
  const message = `There is already a Skill named ${refused.join(', ')}. Replace it to install this one.`
  throw new SkillLibraryError(message, 409, 'skill-taken')
}

/** Here, where nothing else writes: what the person was shown may be out of date. */
async function checkUpdate(
  folder: string,
  name: string,
  records: SkillRecords,
  { confirmed }: { confirmed: boolean },
) {
  const record = ownEntry(records, name)
  if (record?.source.type !== 'market')
    throw new SkillLibraryError(`${name} here didn't come from the market; it isn't updated.`, 409)
  // Without a stored hash there is nothing to compare, so the update goes ahead as if confirmed.
  if (confirmed || !record.hash) return
  // A folder that can't be hashed gives `undefined`, which counts as changed and so needs the
  // person's agreement.
  if ((await folderHash(folder).catch(() => undefined)) !== record.hash)
    throw new SkillLibraryError(
      `${name}'s files were changed here. Updating replaces those changes.`,
      409,
      'skill-changed',
    )
}
