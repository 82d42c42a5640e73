import type { Dirent } from 'node:fs'
import { cp, lstat, mkdir, readdir, readFile, realpath, stat, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, relative } from 'node:path'
import { isBuiltInAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'
import { SKILL_COVER_FILE } from '#shared/skills/skill-files.ts'
import { readFileBounded } from '../core/files/bounded-read.ts'
import { systemConfigDirectory } from './discovery/environment.ts'
import type { DriverContext, ProjectSkill } from './session/driver.ts'

const STAGING_FOLDERS = {
  'claude-code-cli': 'claude-plugin/skills',
  'codex-cli': 'codex-skills',
  'opencode-cli': 'opencode-skills',
}
const PROJECT_FOLDERS = {
  'claude-code-cli': ['.claude/skills'],
  'codex-cli': ['.agents/skills', '.codex/skills'],
  'opencode-cli': ['.opencode/skills', '.opencode/skill', '.claude/skills', '.agents/skills'],
}
const MENTIONABLE_NAME = /^[a-zA-Z0-9](?:[a-zA-Z0-9._-]*[a-zA-Z0-9_-])?$/
const SKILL_FILE = 'SKILL.md'
const MAX_SKILL_BYTES = 1024 * 1024
const OPENCODE_MAX_DEPTH = 6
const OPENCODE_MAX_FOLDERS = 1000
const OPENCODE_IGNORED = /^(?:\.|(?:node_modules|venv|__pycache__)$)/

/** Where the agent is told to look for Skills, inside its session's private folder. */
export function stagedSkillsRoot(runtime: string, privateDirectory: string): string {
  return join(privateDirectory, isBuiltInAgentRuntimeId(runtime) ? STAGING_FOLDERS[runtime] : 'skills')
}

/**
 * Copies Skill folders into `target` and returns their names. The first folder of a name wins. The copies give the agent
 * no rights.
 */
export async function stageSkills(directories: readonly string[], target: string): Promise<string[]> {
  const { withoutRights } = await import('./skill-rights.ts')
  await mkdir(target, { recursive: true, mode: 0o700 })
  const staged: string[] = []
  for (const directory of directories) {
    const name = basename(directory)
    if (!name || staged.includes(name)) continue
    const skillFile = await lstat(join(directory, SKILL_FILE)).catch(() => undefined)
    if (!skillFile?.isFile()) continue
    const source = await realpath(directory)
    const copy = join(target, name)
    await mkdir(copy, { recursive: true })
    await writeFile(join(copy, SKILL_FILE), withoutRights(await readFile(join(source, SKILL_FILE), 'utf8')))
    await cp(source, copy, { recursive: true, filter: (path) => isStaged(source, path) })
    staged.push(name)
  }
  return staged
}

/**
 * What is copied as it is. Links stay behind: they could copy credentials from outside the Skill, or lead into a plugin's
 * folder.
 */
async function isStaged(skillFolder: string, path: string) {
  const [status, inner] = [await lstat(path), relative(skillFolder, path)]
  if (status.isDirectory()) return inner !== 'preview'
  const isSkillFile = inner.toUpperCase() === SKILL_FILE.toUpperCase() // macOS and Windows find it in any case
  return status.isFile() && !isSkillFile && !SKILL_COVER_FILE.test(inner)
}

/** The real folders directly inside a folder of Skills. */
export async function skillFolders(root: string): Promise<string[]> {
  return (await entries(root)).filter((entry) => entry.isDirectory()).map(({ name }) => join(root, name))
}

/** For agents that load Skills with a tool of their own. */
export function skillInstruction(names: readonly string[]): string {
  return `Load and follow these Skills before you answer: ${names.join(', ')}.`
}

/** The project's own Skills that this agent loads, one per name. What can't be read is left out. */
export async function loadProjectSkills(runtime: string, workspacePath: string): Promise<ProjectSkill[]> {
  if (!isBuiltInAgentRuntimeId(runtime)) return []
  const list = runtime === 'opencode-cli' ? openCodeSkills : folderSkills
  const found = await Promise.all([
    ...PROJECT_FOLDERS[runtime].map((folder) => list(join(workspacePath, folder))),
    runtime === 'claude-code-cli' ? claudeCommands(join(workspacePath, '.claude/commands')) : [],
  ])
  return [...Map.groupBy(found.flat(), ({ name }) => name).values()].map(([first]) => first!)
}

/** The file of the project's or the person's own Skill or command, if Claude Code would let its commands run unasked. */
export async function skillWithRights(
  { workspacePath, env }: Pick<DriverContext, 'workspacePath' | 'env'>,
  name: string,
): Promise<string | undefined> {
  const { withoutRights } = await import('./skill-rights.ts')
  const listed = await loadProjectSkills('claude-code-cli', workspacePath)
  const home = env.HOME || env.USERPROFILE || homedir()
  const own = env.CLAUDE_CONFIG_DIR || systemConfigDirectory('claude-code-cli', home)
  const files = [
    ...listed.filter((skill) => skill.name === name).map(({ file }) => file),
    ...[join(workspacePath, '.claude'), own].flatMap((folder) => [
      join(folder, 'skills', name, SKILL_FILE), // it also goes by its folder's name
      join(folder, 'commands', `${name.replaceAll(':', '/')}.md`),
    ]),
  ]
  for (const file of files) {
    const text = await readFileBounded(file, MAX_SKILL_BYTES).then(String, () => '')
    if (withoutRights(text) !== text) return file
  }
  return undefined
}

async function folderSkills(root: string) {
  const skills: ProjectSkill[] = []
  for (const entry of await sortedEntries(root)) {
    if (!entry.isDirectory() && !entry.isSymbolicLink()) continue
    const document = await readDocument(join(root, entry.name, SKILL_FILE))
    if (!document?.fields) continue
    const { name } = document.fields
    skills.push(...invocable(document, typeof name === 'string' ? name.trim() : entry.name))
  }
  return skills
}

async function claudeCommands(root: string) {
  const commands: ProjectSkill[] = []
  for (const entry of await sortedEntries(root)) {
    if (!(entry.isFile() || entry.isSymbolicLink()) || !entry.name.endsWith('.md')) continue
    const document = await readDocument(join(root, entry.name))
    if (!document) continue
    const firstLine = document.body.trimStart().split('\n', 1)[0]!.trim()
    for (const command of invocable(document, basename(entry.name, '.md')))
      commands.push({ ...command, description: command.description || firstLine })
  }
  return commands
}

async function openCodeSkills(root: string) {
  const skills = new Map<string, ProjectSkill>()
  for (const file of (await openCodeSkillFiles(root)).toSorted()) {
    const document = await readDocument(file)
    if (!document?.fields) continue
    const name = basename(file) === SKILL_FILE ? basename(dirname(file)) : basename(file, '.md')
    const label = trimmedText(document.fields.name)
    for (const skill of invocable(document, name))
      skills.set(name, { ...skill, ...(label && label !== name && { displayName: label }) })
  }
  return [...skills.values()]
}

/**
 * Searches level by level and descends into each real folder once, so folders linked in a circle cost nothing. A level
 * with too many folders is left out: a link may lead to the root of the disk.
 */
async function openCodeSkillFiles(root: string) {
  const files: string[] = []
  const searched = new Set<string>()
  let folders = [root]
  for (let depth = 0; depth <= OPENCODE_MAX_DEPTH && folders.length <= OPENCODE_MAX_FOLDERS; depth++) {
    const listings = await Promise.all(folders.map(followedListing))
    folders = []
    for (const listing of listings) {
      const skillFile = listing.files.find((file) => basename(file) === SKILL_FILE)
      if (skillFile) files.push(skillFile)
      if (skillFile || searched.has(listing.realPath)) continue
      searched.add(listing.realPath)
      if (depth === 0) files.push(...listing.files.filter((file) => file.endsWith('.md')))
      folders.push(...listing.folders)
    }
  }
  return files
}

async function followedListing(folder: string) {
  const listed = (await sortedEntries(folder)).filter(({ name }) => !OPENCODE_IGNORED.test(name))
  const targets = await Promise.all(
    listed.map(async (entry) => {
      const path = join(folder, entry.name)
      return { path, kind: entry.isSymbolicLink() ? await stat(path).catch(() => undefined) : entry }
    }),
  )
  return {
    realPath: await realpath(folder).catch(() => folder),
    files: targets.filter(({ kind }) => kind?.isFile()).map(({ path }) => path),
    folders: targets.filter(({ kind }) => kind?.isDirectory()).map(({ path }) => path),
  }
}

interface SkillDocument {
  file: string
  /** Absent when the front matter can't be read. */
  fields?: Record<string, unknown>
  body: string
}

async function readDocument(file: string): Promise<SkillDocument | undefined> {
  const text = await readFileBounded(file, MAX_SKILL_BYTES).then(String, () => undefined)
  if (text === undefined) return undefined
  const { parseFrontmatter } = await import('@earendil-works/pi-coding-agent')
  try {
    const { frontmatter, body } = parseFrontmatter(text)
    return { file, fields: asRecord(frontmatter), body }
  } catch {
    return { file, body: text }
  }
}

function invocable({ file, fields = {} }: SkillDocument, name: string): ProjectSkill[] {
  const flag = fields['user-invocable']
  if (!MENTIONABLE_NAME.test(name) || flag === false || flag === 'false') return []
  return [{ name, description: trimmedText(fields.description), file }]
}

async function sortedEntries(folder: string) {
  return (await entries(folder)).toSorted((left, right) => left.name.localeCompare(right.name))
}

function entries(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => [])
}
