/** The workspace version last seen per project: an editor must not save over a restore. */
const versions = new Map<string, string>()

export class StaleWorkspaceError extends Error {
  readonly status = 409
  readonly code = 'workspace_stale'

  constructor() {
    super("The workspace was restored. This editor's draft can no longer be saved.")
  }
}

export function getWorkspaceVersion(projectId: string): string {
  return versions.get(projectId) ?? '0'
}

export function setWorkspaceVersion(projectId: string, version: string) {
  versions.set(projectId, version)
}

/** Throws when a draft was loaded from a workspace that has been restored since. */
export function assertWorkspaceVersion(projectId: string, version: string) {
  if (version !== getWorkspaceVersion(projectId)) throw new StaleWorkspaceError()
}
