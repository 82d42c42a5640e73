import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { entryStatus } from '../../../core/files/real-folder.ts'
import { runGit, type GitError, type GitOptions } from './run-git.ts'

/** The workspace as the top folder of a repository. */
export interface Repository {
  root: string
  /** The last commit; absent before the first. */
  head?: string
  /** Whether git may run the programs that the repository itself names. */
  isTrusted: boolean
  git: (args: string[], options?: Omit<GitOptions, 'variables'>) => Promise<Buffer>
}

const NO_REPOSITORY = /not a git repository|cannot use bare repository/

/** `undefined` without git, and for a plain folder inside another repository, whose changes aren't this project's. */
export async function findRepository(workspace: string, isTrusted: boolean): Promise<Repository | undefined> {
  const root = await realpath(workspace)
  // Without Apple's developer tools, `git` only offers to install them, and fails.
  if (!(await entryStatus(join(root, '.git')))) return undefined
  const top = await runGit(root, ['rev-parse', '--show-toplevel']).catch((error: GitError) => {
    if (error.code === 'ENOENT' || NO_REPOSITORY.test(error.stderr)) return undefined
    throw error
  })
  if (!top || (await realpath(top.toString().replace(/\n$/, ''))) !== root) return undefined

  const head = await runGit(root, ['rev-parse', '--verify', '--quiet', 'HEAD']).catch(unlessStatus1)
  const variables = isTrusted ? {} : await withoutOwnPrograms(root)
  return {
    root,
    ...(head && { head: head.toString().trim() }),
    isTrusted,
    git: (args, options) => runGit(root, args, { ...options, variables }),
  }
}

/**
 * A foreign repository's config can name programs that git runs to compare files (filters) or fetch missing ones; these
 * are disabled. Filters from the person's own global config keep working, but Git LFS would run the extensions that the
 * repository names.
 */
async function withoutOwnPrograms(root: string): Promise<Record<string, string>> {
  const programs = '^(filter|lfs\\.extension)\\.'
  const query = ['config', '--show-scope', '--name-only', '-z', '--get-regexp', programs]
  const found = (await runGit(root, query).catch(unlessStatus1))?.toString().split('\0') ?? []
  const names = found.filter((_, index) => ['local', 'worktree'].includes(found[index - 1] ?? ''))
  const filters = new Set(
    names.map((name) => (name.startsWith('lfs.') ? 'filter.lfs' : name.slice(0, name.lastIndexOf('.')))),
  )
  const settings = [...filters].flatMap((filter) => [
    [`${filter}.clean`, ''],
    [`${filter}.process`, ''],
    [`${filter}.required`, 'false'],
  ])
  // Environment variables, unlike `-c` options, allow any character in a config key.
  const variables = settings.flatMap(([name, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, name],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ])
  return {
    ...Object.fromEntries(variables),
    GIT_CONFIG_COUNT: String(settings.length),
    GIT_ALLOW_PROTOCOL: '',
  }
}

/** Git exits with status 1 for "not found". */
function unlessStatus1(error: GitError) {
  if (error.code === 1) return undefined
  throw error
}
