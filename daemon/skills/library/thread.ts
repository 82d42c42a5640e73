import { closeSync, lstatSync, openSync, readdirSync, readSync, type Dirent } from 'node:fs'
import { join, posix } from 'node:path'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { InstalledSkill, SkillScope } from '#shared/skills/api.ts'
import { SKILL_COVER_FILE } from '#shared/skills/skill-files.ts'
import { parseSkillMetadata, type SkillMetadata } from '#shared/skills/skill-metadata.ts'
import { NotAFileError } from '../../core/files/bounded-read.ts'
import { serveThread } from '../../core/threads.ts'
import type { SkillRecords } from './sources-file.ts'

// Describes Skills by their files. A list reads thousands of them, and a README from elsewhere can hold anything.

/** More than any front matter or first picture needs. A project from elsewhere may hold files of any size. */
const TEXT_MAX_BYTES = 256 * 1024
const README_IMAGES_MAX = 50

/** A Markdown image or an HTML `img`. No part of it can run over the beginning of the next one, so it never backtracks far. */
const IMAGE =
  /!\[[^\][]*\]\(\s*(?:<([^<>\n]*)>|([^()\s<>]+))(?:\s+"[^"]*")?\s*\)|<img\b[^<>]*?\ssrc\s*=\s*(?:"([^"<>]*)"|'([^'<>]*)')/gi
const IMAGE_FILE = /\.(?:png|jpe?g|gif|webp|avif|svg)$/i
const ABSOLUTE = /^(?:[a-z][a-z\d+.-]*:|\/)/i

const work = {
  /** The Skills of these names in a root, without those whose `SKILL.md` can't be read. */
  describe: ({ root, names, ...place }: DescribeRequest): InstalledSkill[] =>
    names.flatMap((name) => attempt(() => describeSkill(join(root, name), name, place)) ?? []),

  /** The kinds of project that each Skill is limited to; `undefined` when it isn't, or doesn't say so readably. */
  projectTypes: (folders: string[]): (string[] | undefined)[] =>
    folders.map((folder) => attempt(() => readMetadata(folder).projectTypes)),
}

export type DescribingWork = typeof work

export interface DescribeRequest {
  root: string
  names: string[]
  scope: SkillScope
  /** Where they came from, by name. */
  records: SkillRecords
}

function describeSkill(
  folder: string,
  name: string,
  { scope, records }: Pick<DescribeRequest, 'scope' | 'records'>,
): InstalledSkill {
  const entries = readdirSync(folder, { withFileTypes: true })
  const metadata = readMetadata(folder)
  const record = ownEntry(records, name)
  const files = entries.filter((entry) => entry.isFile()).map((entry) => entry.name)
  const readme = files.find((file) => file.toLowerCase() === 'readme.md')
  const cover = files.find((file) => SKILL_COVER_FILE.test(file))
  return definedOnly<InstalledSkill>({
    name,
    description: metadata.description ?? '',
    scope,
    source: record?.source,
    collection: record?.collection,
    installedAt: record?.installedAt,
    size: entriesSize(folder, entries),
    scripts: entries.some((entry) => entry.isDirectory() && entry.name === 'scripts'),
    readme: readme !== undefined,
    cover: cover ?? (readme && firstImage(folder, readme)),
    projectTypes: metadata.projectTypes,
  })
}

/** Empty for front matter that isn't valid YAML: agents skip such a Skill, and the person can see and mend it. */
function readMetadata(folder: string): SkillMetadata {
  const text = textStart(join(folder, 'SKILL.md'))
  return attempt(() => parseSkillMetadata(text)) ?? {}
}

function textStart(path: string): string {
  const status = lstatSync(path)
  if (!status.isFile()) throw new NotAFileError(`${path} is not a file`) // opening a pipe would wait for its writer
  const file = openSync(path, 'r')
  try {
    const buffer = Buffer.allocUnsafe(Math.min(status.size, TEXT_MAX_BYTES))
    return buffer.toString('utf8', 0, readSync(file, buffer))
  } finally {
    closeSync(file)
  }
}

/** The size of all files in the folder, without links. What can't be read counts nothing. */
function entriesSize(folder: string, entries: Dirent[]): number {
  let size = 0
  for (const entry of entries) {
    const path = join(folder, entry.name)
    try {
      if (entry.isFile()) size += lstatSync(path).size
      else if (entry.isDirectory()) size += entriesSize(path, readdirSync(path, { withFileTypes: true }))
    } catch {
      // The entry was removed meanwhile, or may not be read.
    }
  }
  return size
}

/** The first picture of a README that is a file of the Skill itself. */
function firstImage(folder: string, readme: string): string | undefined {
  const text = attempt(() => textStart(join(folder, readme))) ?? ''
  for (const [, ...destinations] of text.matchAll(IMAGE).take(README_IMAGES_MAX)) {
    const path = imagePath(destinations.find((destination) => destination !== undefined) ?? '')
    if (path && attempt(() => isPlainFile(folder, path))) return path // a name may be longer than the disk allows
  }
  return undefined
}

/** Whether there is such a file, with no link on the way to it. */
function isPlainFile(folder: string, path: string) {
  const names = path.split('/')
  return names.every((_, index) => {
    const status = lstatSync(join(folder, ...names.slice(0, index + 1)), { throwIfNoEntry: false })
    return index === names.length - 1 ? status?.isFile() : status?.isDirectory()
  })
}

function imagePath(destination: string) {
  const [written = ''] = destination.split(/[?#]/, 1)
  if (ABSOLUTE.test(written) || !IMAGE_FILE.test(written)) return undefined
  const path = attempt(() => posix.normalize(decodeURIComponent(written)))
  if (path === undefined) return undefined // a malformed escape
  const isHidden = path.split('/').some((name) => name.startsWith('.'))
  return isHidden || /[\\\0]/.test(path) ? undefined : path
}

/** `undefined` when it fails: one unreadable file must not hide the rest. */
function attempt<Result>(read: () => Result): Result | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

serveThread(work)
