import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { dirname, join, posix } from 'node:path'
import { definedOnly } from '#shared/core/record.ts'
import type { InstalledSkill, SkillScope } from '#shared/skills/api.ts'
import { SKILL_COVER_FILE } from '#shared/skills/skill-files.ts'
import type { SkillMetadata } from '#shared/skills/skill-metadata.ts'
import { NotAFileError } from '../../core/files/bounded-read.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { readFileStart } from '../../core/files/file-start.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import type { SkillRecord } from './sources-file.ts'

/** More than any front matter or first picture needs. A project from elsewhere may hold files of any size. */
const TEXT_MAX_BYTES = 256 * 1024
const README_IMAGES_MAX = 50

/** A Markdown image or an HTML `img`. No part of it can run over the beginning of the next one, so it never backtracks far. */
const IMAGE =
  /!\[[^\][]*\]\(\s*(?:<([^<>\n]*)>|([^()\s<>]+))(?:\s+"[^"]*")?\s*\)|<img\b[^<>]*?\ssrc\s*=\s*(?:"([^"<>]*)"|'([^'<>]*)')/gi
const IMAGE_FILE = /\.(?:png|jpe?g|gif|webp|avif|svg)$/i
const ABSOLUTE = /^(?:[a-z][a-z\d+.-]*:|\/)/i

/** Fails when its `SKILL.md` can't be read. */
export async function describeSkill(
  folder: string,
  { name, scope, record }: { name: string; scope: SkillScope; record?: SkillRecord },
): Promise<InstalledSkill> {
  const [metadata, entries, size] = await Promise.all([
    readSkillMetadata(folder),
    readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []),
    folderSize(folder),
  ])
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
    size,
    scripts: entries.some((entry) => entry.isDirectory() && entry.name === 'scripts'),
    readme: readme !== undefined,
    cover: cover ?? (readme && (await firstImage(folder, readme))),
    projectTypes: metadata.projectTypes,
  })
}

/** Empty for front matter that isn't valid YAML: agents skip such a Skill, and the person can see and mend it. */
export async function readSkillMetadata(folder: string): Promise<SkillMetadata> {
  const text = await textStart(join(folder, 'SKILL.md'))
  const { parseSkillMetadata } = await import('#shared/skills/skill-metadata.ts')
  try {
    return parseSkillMetadata(text)
  } catch {
    return {}
  }
}

async function textStart(path: string) {
  const status = await lstat(path)
  if (!status.isFile()) throw new NotAFileError(`${path} is not a file`) // opening a pipe would wait for its writer
  return String(await readFileStart(path, Math.min(status.size, TEXT_MAX_BYTES)))
}

async function folderSize(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => [])
  const sizes = entries.map(async (entry) => {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) return folderSize(path)
    return entry.isFile() ? ((await entryStatus(path))?.size ?? 0) : 0
  })
  return (await Promise.all(sizes)).reduce((total, size) => total + size, 0)
}

/** The first picture of a README that is a file of the Skill itself. */
async function firstImage(folder: string, readme: string): Promise<string | undefined> {
  const text = await textStart(join(folder, readme)).catch(() => '')
  for (const [, ...destinations] of text.matchAll(IMAGE).take(README_IMAGES_MAX)) {
    const path = imagePath(destinations.find((destination) => destination !== undefined) ?? '')
    if (!path || !(await realFolders(folder, dirname(path)))) continue
    if ((await entryStatus(join(folder, path)))?.isFile()) return path
  }
  return undefined
}

function imagePath(destination: string) {
  const [written = ''] = destination.split(/[?#]/, 1)
  if (ABSOLUTE.test(written) || !IMAGE_FILE.test(written)) return undefined
  let path: string
  try {
    path = posix.normalize(decodeURIComponent(written))
  } catch {
    return undefined // a malformed escape
  }
  const isHidden = path.split('/').some((name) => name.startsWith('.'))
  return isHidden || /[\\\0]/.test(path) ? undefined : path
}
