import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { countLineChanges } from '#shared/core/line-diff.ts'
import type { WorkspaceGitChange } from '#shared/projects/workspace-git.ts'
import { isDenied, isMissing } from '../../../core/files/if-missing.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'
import { mapConcurrent } from '../../../core/map-concurrent.ts'
import { readWorkspaceFile } from '../read-file.ts'
import { WorkspaceError } from '../resolve.ts'
import type { Repository } from './repository.ts'
import type { GitError } from './run-git.ts'

type Changes = Map<string, WorkspaceGitChange>

const DIFF_ARGS = ['diff', '--raw', '-z', '--no-abbrev', '--no-renames', '--no-ext-diff', '--no-textconv']
/**
 * In a copied repository git reads every file again. It remembers them only if it may finish, so with less time a large
 * one could never be read. A list of 8 MB names about 100,000 files.
 */
const WHOLE_REPOSITORY = { timeout: 10 * 60_000, maxOutput: 256 * 1024 * 1024 }
const UNTRACKED_AT_ONCE = 8
/** Of more new files the lines aren't counted, which takes a millisecond for each. */
const MAX_COUNTED_FILES = 5_000
const REGULAR_FILE = ['100644', '100755']
const SYMBOLIC_LINK = '120000'
const { compare } = new Intl.Collator()

/** The changes of a repository, or of one path in it, sorted by path. */
export async function readChanges(repository: Repository, path?: string): Promise<WorkspaceGitChange[]> {
  const { root, git } = repository
  const baseline = repository.head ?? (await emptyTree(repository))
  const only = path === undefined ? [] : [path]
  const [compared, listed, unmerged] = await Promise.all([
    diff(repository, baseline, '--', ...only),
    git(['ls-files', '--others', '--exclude-standard', '-z', '--', ...only], WHOLE_REPOSITORY),
    git(['ls-files', '--unmerged', '-z', '--', ...only], WHOLE_REPOSITORY),
  ])
  const changes = parseChanges(compared)
  // Against a commit, git reports a file with a merge conflict as merely modified.
  for (const entry of splitOutput(unmerged)) {
    const change = changes.get(entry.slice(entry.indexOf('\t') + 1))
    if (change) change.conflicted = true
  }
  const settings = new GitSettings(repository)
  // Git lists a repository inside this one as a folder. Its files are its own.
  const files = splitOutput(listed).filter((entry) => !entry.endsWith('/'))
  await mapConcurrent(files, UNTRACKED_AT_ONCE, async (untracked) => {
    if (changes.get(untracked)?.kind !== 'removed') {
      const lines = files.length <= MAX_COUNTED_FILES && (await countLines(root, untracked))
      changes.set(untracked, { path: untracked, kind: 'added', untracked: true, ...(lines && { lines }) })
      return
    }
    // Removed from the index but still on disk: compare it with the last commit.
    const found = await compareWithBaseline(repository, baseline, untracked, settings)
    if (!found) return
    const change = found.get(untracked)
    if (change) changes.set(untracked, { ...change, untracked: true })
    else changes.delete(untracked)
  })
  return [...changes.values()].sort((a, b) => compare(a.path, b.path))
}

async function emptyTree({ git }: Repository) {
  return (await git(['hash-object', '-t', 'tree', '--stdin'])).toString().trim()
}

function diff({ git, isTrusted }: Repository, ...args: string[]) {
  // Looking into a submodule would run programs named in its own git config.
  const options = [...DIFF_ARGS, ...(isTrusted ? [] : ['--ignore-submodules=dirty']), ...args]
  return git(options.toSpliced(1, 0, '--numstat'), WHOLE_REPOSITORY).catch((error: GitError) => {
    // Git counts no lines at all when this account may not read one of the files.
    if (error.stderr.includes('Permission denied')) return git(options, WHOLE_REPOSITORY)
    throw error
  })
}

/** Git writes raw records (":… status", then the path) and counts ("added, removed, path" with tabs). */
function parseChanges(output: Buffer): Changes {
  const changes: Changes = new Map()
  const parts = splitOutput(output)
  for (let index = 0; index < parts.length; index++) {
    const part = parts[index]!
    if (part.startsWith(':')) {
      const status = part.slice(part.lastIndexOf(' ') + 1)
      const path = parts[++index]!
      const conflicted = status === 'U' || changes.get(path)?.conflicted
      const kind = status === 'A' ? 'added' : status === 'D' ? 'removed' : 'modified'
      changes.set(path, { path, kind, ...(conflicted && { conflicted: true }) })
      continue
    }
    const [, added, removed, path] = /^(\d+)\t(\d+)\t([^]+)$/.exec(part) ?? []
    const change = path !== undefined && changes.get(path)
    if (change) change.lines = { added: Number(added), removed: Number(removed) }
  }
  return changes
}

function splitOutput(output: Buffer) {
  return output.toString().split('\0').filter(Boolean)
}

async function countLines(root: string, path: string) {
  try {
    if (!(await lstat(join(root, path))).isFile()) return undefined
    const { content, truncated } = await readWorkspaceFile(root, path)
    return content === undefined || truncated ? undefined : countLineChanges('', content)
  } catch (error) {
    if (error instanceof WorkspaceError || isMissing(error) || isDenied(error)) return undefined
    throw error
  }
}

/** `undefined` when the file went, or became a folder, meanwhile. */
async function compareWithBaseline(
  repository: Repository,
  baseline: string,
  path: string,
  settings: GitSettings,
): Promise<Changes | undefined> {
  try {
    const compared = await diff(repository, `${baseline}:${path}`, '--', path)
    const [, oldMode, newMode, blob] = /^:(\d+) (\d+) (\w+)/.exec(compared.toString()) ?? []
    const setting = ignoringSetting(oldMode, newMode)
    if (!setting || !blob || (await settings.isOn(setting))) return renamed(parseChanges(compared), path)
    return renamed(parseChanges(await diff(repository, blob, '--', path)), path)
  } catch (error) {
    const status = await entryStatus(join(repository.root, path))
    if (!status || status.isDirectory()) return undefined
    throw error
  }
}

/** The setting by which git may be told to ignore this difference of modes. */
function ignoringSetting(oldMode = '', newMode = '') {
  if (!REGULAR_FILE.includes(newMode)) return undefined
  if (oldMode === SYMBOLIC_LINK) return 'core.symlinks'
  return REGULAR_FILE.includes(oldMode) && oldMode !== newMode ? 'core.filemode' : undefined
}

/** A bare blob has no path of its own, so git may name it by its id. */
function renamed(changes: Changes, path: string): Changes {
  return new Map([...changes.values()].map((change) => [path, { ...change, path }]))
}

/** Settings of one repository, each read once. */
class GitSettings {
  #repository: Repository
  #values = new Map<string, Promise<boolean>>()

  constructor(repository: Repository) {
    this.#repository = repository
  }

  isOn(name: string): Promise<boolean> {
    let value = this.#values.get(name)
    if (!value) {
      const args = ['config', '--type=bool', '--default=true', '--get', name]
      value = this.#repository.git(args).then((output) => output.toString().trim() !== 'false')
      this.#values.set(name, value)
    }
    return value
  }
}
