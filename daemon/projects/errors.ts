/** A project's folder can't be used as asked. Programs tell some cases apart by `issue`. */
export class ProjectWorkspaceError extends Error {
  statusCode = 400
  issue?: string

  constructor(message: string, issue?: string, options?: ErrorOptions) {
    super(message, options)
    if (issue !== undefined) this.issue = issue
  }
}

/** The settings in the project's folder can't be read, so nothing that they hold may change. */
export class ProjectSettingsUnknownError extends ProjectWorkspaceError {
  override statusCode = 409

  constructor(options?: ErrorOptions) {
    super(
      "The project's .brivalto/settings.json is missing from its folder or can't be read. Restore the file and try again.",
      undefined,
      options,
    )
  }
}

export class ProjectFolderMissingError extends ProjectWorkspaceError {
  override statusCode = 409

  constructor(workspacePath: string) {
    super(
      `The project's folder can't be found at ${workspacePath}. Connect its drive or put the folder back, and try again.`,
    )
  }
}

/** A file or folder in a project that can't be made or changed as asked. */
export class ProjectAssetError extends Error {
  statusCode: number

  constructor(message: string, statusCode: number) {
    super(message)
    this.statusCode = statusCode
  }
}

export function projectNotFound(id: string): Error {
  return new Error(`Project not found: ${id}`)
}
