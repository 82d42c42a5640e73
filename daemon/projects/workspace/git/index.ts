/*
 * Answers what changed in a workspace since its last commit, and how one changed file reads before
 * and after. Both questions first look for the repository, passing on whether the project is
 * engaged, and then take the changes from readChanges. Without a repository the list is merely
 * unavailable, while reading a file throws ENOENT. Listings go through a shared map of runs;
 * reading a single file does not.
 */
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { projectEngaged } from '#shared/projects/project-runtime.ts'
import type { WorkspaceGitChanges, WorkspaceGitFile } from '#shared/projects/workspace-git.ts'
import { isMissing } from '../../../core/files/if-missing.ts'
import { sharedRun } from '../../../core/shared-run.ts'
import { decodeText, MAX_FILE_BYTES, readWorkspaceFile } from '../read-file.ts'
import { WorkspaceError } from '../resolve.ts'
import { readChanges } from './changes.ts'
import { findRepository, type Repository } from './repository.ts'

type Project = Pick<ProjectRecord, 'workspacePath' | 'origin' | 'engagedAt'>

/** Reading a large repository can take minutes, in which the window asks again whenever a file changes. */
const reads = new Map<string, () => Promise<WorkspaceGitChanges>>()

/** What changed since the last commit, if the workspace is a repository of its own. */
export function listWorkspaceGitChanges(project: Project): Promise<WorkspaceGitChanges> {
  const { workspacePath } = project
  const isTrusted = projectEngaged(project)
  // Trust is part of the key because it changes how git is run, so a project that becomes engaged
  // doesn't get the run of its untrusted state.
  const key = JSON.stringify([workspacePath, isTrusted])
  const read = reads.get(key) ?? sharedRun(() => listChanges(workspacePath, isTrusted))
  reads.set(key, read)
  return read()
}

async function listChanges(workspacePath: string, isTrusted: boolean): Promise<WorkspaceGitChanges> {
  const repository = await findRepository(workspacePath, isTrusted)
  if (!repository) return { available: false, changes: [] }
  const { head } = repository
  return { available: true, ...(head && { head }), changes: await readChanges(repository) }
}

/** A changed file at the last commit and now. */
export async function readWorkspaceGitFile(project: Project, path: string): Promise<WorkspaceGitFile> {
  // An empty segment also catches a leading or double slash: `/a` splits into an empty string and
  // `a`.
  if (path.includes('\\') || path.split('/').some((segment) => ['', '.', '..', '.git'].includes(segment)))
    throw new WorkspaceError('Invalid workspace path')
  const repository = await findRepository(project.workspacePath, projectEngaged(project))
  if (!repository) throw new WorkspaceError('Git repository not found', 'ENOENT')
  // Git may answer a folder's path with the files below it, so only an exact match counts.
  const change = (await readChanges(repository, path)).find((candidate) => candidate.path === path)
  if (!change) throw new WorkspaceError('Changed file not found', 'ENOENT')

  const [before, after] = await Promise.all([
    readCommitted(repository, path),
    readWorking(repository.root, path),
  ])
  // Git itself counts no lines of what it takes for binary, whatever its bytes look like.
  const isBinary = !change.lines && !(change.untracked && change.kind === 'added')
  // An absent side stays null, so a binary file that was added or removed still shows which side
  // is missing.
  const shown = <Side extends object>(side: Side | null) =>
    isBinary && side ? { binary: true as const } : side
  return {
    path,
    before: before === 'unsupported' ? null : shown(before),
    after: after === 'unsupported' ? null : shown(after),
    ...((before === 'unsupported' || after === 'unsupported') && { unsupported: true }),
  }
}

async function readCommitted(
  { git, head }: Repository,
  path: string,
): Promise<WorkspaceGitFile['before'] | 'unsupported'> {
  if (!head) return null
  const entry = (await git(['ls-tree', '-l', '-z', head, '--', path])).toString()
  if (!entry) return null
  // The record reads mode, type, id and size, then a tab and the path. Git pads the size with
  // spaces, hence the split at runs of them.
  const [mode = '', type, id = '', size] = entry.split('\t')[0]!.split(/\s+/)
  // A link is a blob too, with mode 120000, so the type alone doesn't tell it from a file.
  if (type !== 'blob' || !mode.startsWith('100')) return 'unsupported'
  if (Number(size) > MAX_FILE_BYTES) return { binary: false, truncated: true }
  // The size check lets a blob of exactly MAX_FILE_BYTES through, and the extra byte leaves room
  // for it.
  const content = decodeText(await git(['cat-file', 'blob', id], { maxOutput: MAX_FILE_BYTES + 1 }))
  return content === undefined ? { binary: true } : { binary: false, content }
}

async function readWorking(root: string, path: string): Promise<WorkspaceGitFile['after'] | 'unsupported'> {
  try {
    // lstat doesn't follow a link, so a link is unsupported instead of showing its target.
    if (!(await lstat(join(root, path))).isFile()) return 'unsupported'
    return await readWorkspaceFile(root, path)
  } catch (error) {
    // A file that went away, even between the two calls, is an absent side and no failure.
    if (isMissing(error)) return null
    if (error instanceof WorkspaceError) return 'unsupported'
    throw error
  }
}
