import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { basename, dirname, join, posix, relative, resolve, sep } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { parseSkillMetadata, type SkillMetadata } from '#shared/skills/skill-metadata.ts'
import { isInside } from '../../../core/files/contained-path.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'
import { withFrontMatter } from './front-matter.ts'
import { linkedPath, linkTo } from './link-paths.ts'
import { linkDestinations } from './markdown-links.ts'
import { copyEntry, isSkipped, packageEntries, packagePath, PluginConversionError } from './package-paths.ts'

const SKILL_FILE = 'SKILL.md'
const SHARED_FOLDER = '_shared'
const NAME_MAX = 64
const PATHS_NAMED = 10
/** For all that the Skills link to outside their folders: each gets a copy of its own. */
const LINKED_MAX_BYTES = 500 * 1024 * 1024
const LINKED_MAX_ENTRIES = 50_000

export interface CopiedSkills {
  /** The name of each Skill, by the path of its `SKILL.md` in the source. */
  skills: Record<string, string>
  /** What the person may want to know. */
  notes: string[]
}

interface Skill {
  folder: string
  text: string
  metadata: SkillMetadata
  name: string
}

interface Conversion {
  /** The source's real folder. */
  root: string
  output: string
  /** By folder. */
  skills: Map<string, Skill>
  notes: string[]
  /** The full paths of what is left out, since no link is followed. */
  links: Set<string>
  linked: { bytes: number; entries: number }
}

interface CopyOptions {
  label: string
  /** For Skills without one. */
  description?: string
  /** The full paths of links that `root` has lost already. */
  links?: readonly string[]
}

/**
 * Copies the Skills below the declared paths, each into a folder of its name, which says that name and links to where the
 * files now are. `output` must not exist yet.
 */
export async function copySkills(
  root: string,
  declared: readonly string[],
  output: string,
  { label, description, links: lost = [] }: CopyOptions,
): Promise<CopiedSkills> {
  const links = new Set(lost.filter((link) => declared.some((path) => isInside(link, resolve(root, path)))))
  const folders = await findSkills(root, declared, links)
  if (folders.length === 0) throw noSkills(label, linkNames(root, links))
  const { skills, unreadable } = await nameSkills(root, folders)
  const notes: string[] = []
  if (unreadable.length > 0)
    notes.push(`Left out, since their frontmatter isn't valid YAML: ${shortList(unreadable)}`)
  for (const { metadata, name } of skills.values())
    if (metadata.name && metadata.name !== name) notes.push(`Skill "${metadata.name}" is named ${name}`)

  await mkdir(output)
  const conversion = { root, output, skills, notes, links, linked: { bytes: 0, entries: 0 } }
  for (const skill of skills.values()) await copySkill(conversion, skill, description)
  if (links.size > 0) notes.push(`Left out, since links aren't followed: ${linkNames(root, links)}`)
  const names = Array.from(skills.values(), ({ folder, name }) => [
    slashed(relative(root, join(folder, SKILL_FILE))),
    name,
  ])
  return { skills: Object.fromEntries(names), notes }
}

/** Hidden folders are searched only where nothing else holds a Skill: they mostly hold what its authors work with. */
async function findSkills(root: string, declared: readonly string[], links: Set<string>) {
  const visible = await searchSkills(root, declared, links, isSkipped)
  if (visible.length > 0) return visible
  return searchSkills(root, declared, links, (name) => name === '.git' || name === 'node_modules')
}

async function searchSkills(
  root: string,
  declared: readonly string[],
  links: Set<string>,
  skips: typeof isSkipped,
) {
  const folders = new Set<string>()
  const search = async (folder: string) => {
    for (const entry of await packageEntries(folder, links, skips)) {
      if (entry.isDirectory()) await search(join(folder, entry.name))
      else if (entry.isFile() && entry.name === SKILL_FILE) folders.add(folder)
    }
  }
  for (const path of declared) {
    const full = await packagePath(root, path, resolve(root, path))
    const status = await entryStatus(full)
    if (!status)
      throw new PluginConversionError(`${path} is ${links.has(full) ? 'a link' : 'not in the package'}`)
    if (status.isDirectory()) await search(full)
    else if (status.isFile() && basename(full) === SKILL_FILE) folders.add(dirname(full))
    else throw new PluginConversionError(`${path} must be a folder or ${SKILL_FILE}`)
  }
  return [...folders].sort()
}

function noSkills(label: string, links: string) {
  if (!links) return withCode('skills_missing', new PluginConversionError(`There are no Skills in ${label}.`))
  const message = `There are no Skills in ${label}, and links aren't followed: ${links}. Add the folder that holds the Skills.`
  return withCode('skills_linked', new PluginConversionError(message), { links })
}

function linkNames(root: string, links: ReadonlySet<string>) {
  return shortList(Array.from(links, (path) => slashed(relative(root, path))).sort())
}

function shortList(paths: readonly string[]) {
  const more = paths.length - PATHS_NAMED
  return paths.slice(0, PATHS_NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
}

/** Names all Skills before any is copied, so that a link can point at another one's new folder. */
async function nameSkills(root: string, folders: string[]) {
  const taken = new Set<string>()
  const skills = new Map<string, Skill>()
  const unreadable: string[] = []
  /** Where a Skill of each name was found first. */
  const places = new Map<string, string>()
  for (const folder of folders) {
    const path = slashed(relative(root, join(folder, SKILL_FILE)))
    const text = await readFile(join(folder, SKILL_FILE), 'utf8')
    const metadata = readMetadata(text)
    if (!metadata) {
      unreadable.push(path)
      continue
    }
    const wanted = toName(metadata.name) || toName(basename(folder)) || 'skill'
    const place = hiddenFolder(path)
    if (!places.has(wanted)) places.set(wanted, place)
    // Repositories repeat their Skills for each agent: in ".claude", ".cursor" and so on.
    if (place !== places.get(wanted)) continue
    const name = freeName(wanted, taken)
    taken.add(name)
    skills.set(folder, { folder, text, metadata, name })
  }
  if (skills.size === 0)
    throw new PluginConversionError(`${shortList(unreadable)} has frontmatter that isn't valid YAML`)
  return { skills, unreadable }
}

function readMetadata(text: string) {
  try {
    return parseSkillMetadata(text)
  } catch {
    return undefined
  }
}

/** The path up to its first hidden folder; empty when it has none. */
function hiddenFolder(path: string) {
  return /^(?:.*?\/)??\.[^/]+(?=\/)/.exec(path)?.[0] ?? ''
}

function toName(value = '') {
  const words = value.toLowerCase().match(/[a-z0-9]+/g) ?? []
  return words.join('-').slice(0, NAME_MAX).replace(/-$/, '')
}

function freeName(base: string, taken: ReadonlySet<string>) {
  let name = base
  for (let number = 2; taken.has(name); number++) {
    const stem = base.slice(0, NAME_MAX - 1 - String(number).length).replace(/-+$/, '')
    name = `${stem}-${number}`
  }
  return name
}

async function copySkill(conversion: Conversion, skill: Skill, fallback: string | undefined) {
  const { folder, metadata, name } = skill
  const target = join(conversion.output, name)
  await mkdir(target)
  // The main file is written anew below: a copy could be read-only.
  const isOwn = (path: string) =>
    path !== join(folder, SKILL_FILE) && (path === folder || !conversion.skills.has(path))
  await copyEntry(folder, target, conversion.links, isOwn)
  const linked = await rewriteLinks(conversion, skill)
  const description = metadata.description ? undefined : fallback
  const text = withFrontMatter(linked, { name, ...(description !== undefined && { description }) })
  await writeFile(join(target, SKILL_FILE), text)
}

async function rewriteLinks(conversion: Conversion, skill: Skill) {
  const { text } = skill
  const moveLink = linkMover(conversion, skill)
  const changes: { start: number; end: number; link: string }[] = []
  for (const { start, end } of linkDestinations(text)) {
    const written = text.slice(start, end)
    const path = linkedPath(written)
    const moved = path === undefined ? undefined : await moveLink(path)
    if (moved !== undefined) changes.push({ start, end, link: linkTo(moved, written) })
  }

  const parts: string[] = []
  let from = 0
  for (const { start, end, link } of changes.sort((a, b) => a.start - b.start)) {
    if (start < from) continue // a definition may stand in what looks like a link
    parts.push(text.slice(from, start), link)
    from = end
  }
  return [...parts, text.slice(from)].join('')
}

/** Returns the path that a link needs in the Skill's new folder; `undefined` for one that stays as it is. */
function linkMover(conversion: Conversion, { folder, name }: Skill) {
  const { root, output, skills, notes, links } = conversion
  const target = join(output, name)
  const copies = new Map<string, boolean>()
  let shared: string | undefined

  return async (path: string): Promise<string | undefined> => {
    const full = resolve(folder, path)
    if (!isInside(full, root)) return undefined
    const owner = ownerOf(full)
    if (owner?.folder === folder)
      return path.split('/').includes('..') ? slashed(relative(folder, full)) || '.' : undefined
    if (owner) return posix.join('..', owner.name, slashed(relative(owner.folder, full)))

    const inPackage = relative(root, full)
    if (!copies.has(full)) {
      const isCopied = await canCopy(root, full, folder)
      copies.set(full, isCopied)
      if (isCopied) {
        shared ??= await freeFolder(target)
        const copy = join(target, shared, inPackage)
        await mkdir(dirname(copy), { recursive: true })
        await copyEntry(full, copy, links, (_, size) => countLinked(conversion.linked, size))
        notes.push(`${slashed(inPackage) || '.'} is copied into the Skill`)
      }
    }
    return copies.get(full) ? posix.join(shared!, slashed(inPackage)) : undefined
  }

  /** The deepest Skill folder that holds a path. */
  function ownerOf(full: string): Skill | undefined {
    for (let at = full; isInside(at, root); at = dirname(at)) {
      const skill = skills.get(at)
      if (skill || at === root) return skill
    }
    return undefined
  }
}

async function canCopy(root: string, full: string, skill: string) {
  try {
    const status = await entryStatus(await packagePath(root, relative(root, full), skill))
    return status !== undefined && (status.isFile() || status.isDirectory())
  } catch (error) {
    if (error instanceof PluginConversionError) return false
    throw error
  }
}

async function freeFolder(target: string) {
  let name = SHARED_FOLDER
  for (let number = 2; await entryStatus(join(target, name)); number++) name = `${SHARED_FOLDER}-${number}`
  return name
}

function countLinked(linked: Conversion['linked'], size: number) {
  linked.bytes += size
  linked.entries++
  if (linked.bytes <= LINKED_MAX_BYTES && linked.entries <= LINKED_MAX_ENTRIES) return true
  throw new PluginConversionError(
    'The files that the Skills link to outside their folders are more than 500 MB or 50,000 files and folders together',
  )
}

function slashed(path: string) {
  return path.replaceAll(sep, '/')
}
