import type { LineCounts } from '#shared/core/line-diff.ts'
import type { WorkspaceFileContent } from './workspace-files.ts'

/** What changed in a workspace since its repository's last commit. */
export interface WorkspaceGitChanges {
  /** False when the workspace is not the top folder of a repository. */
  available: boolean
  /** The last commit; absent before the first. */
  head?: string
  changes: WorkspaceGitChange[]
}

export interface WorkspaceGitChange {
  path: string
  kind: 'added' | 'removed' | 'modified'
  conflicted?: true
  untracked?: true
  /** Absent where lines can't be counted. */
  lines?: LineCounts
}

export interface WorkspaceGitFile {
  path: string
  /** At the last commit; nothing for a file that it doesn't have. */
  before: { binary: true } | { binary: false; truncated: true } | { binary: false; content: string } | null
  /** Now; nothing for a file that is gone. */
  after: { binary: true } | WorkspaceFileContent | null
  /** One side is something else than a regular file. */
  unsupported?: true
}
