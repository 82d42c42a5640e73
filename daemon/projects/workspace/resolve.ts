import { realpath, stat } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { mediaFileInfo, type MediaFileInfo } from '#shared/media/media-files.ts'
import { isInside } from '../../core/files/contained-path.ts'

/** A workspace path that can't be used; "ENOENT" tells a missing file from a refused one. */
export class WorkspaceError extends Error {
  statusCode = 400
  code?: string

  constructor(message: string, code?: string) {
    super(message)
    if (code !== undefined) this.code = code
  }
}

interface WorkspaceEntry {
  absolutePath: string
  /** From the workspace's root, with "/". */
  relativePath: string
}

/** Resolves a workspace path that came from outside. Refuses paths that leave the workspace or pass through a link. */
export async function resolveWorkspaceEntry(workspace: string, requested: string): Promise<WorkspaceEntry> {
  const path = requested.replaceAll('\\', '/')
  const segments = path.split('/')
  if (/^[a-z]:|\0/i.test(path) || segments.some((segment) => segment === '' || segment === '..'))
    throw new WorkspaceError('Invalid workspace path')

  const root = await realpath(workspace)
  const candidate = join(root, ...segments)
  const absolutePath = await realpath(candidate).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') throw new WorkspaceError('File not found', 'ENOENT')
    throw error
  })
  // A Mac finds a file by another Unicode form of its name, and tells the file's own.
  if (absolutePath.normalize('NFC') !== candidate.normalize('NFC'))
    throw new WorkspaceError('Symbolic links cannot be opened')

  const relativePath = relative(root, absolutePath)
  if (relativePath === '' || !isInside(absolutePath, root))
    throw new WorkspaceError('Path leaves the workspace')
  return { absolutePath, relativePath: relativePath.split(sep).join('/') }
}

/** The real path of a folder in the workspace; of the workspace itself without a path. */
export async function resolveWorkspaceDirectory(workspace: string, requested = ''): Promise<string> {
  const folder = requested
    ? (await resolveWorkspaceEntry(workspace, requested)).absolutePath
    : await realpath(workspace)
  if (!(await stat(folder)).isDirectory()) throw new WorkspaceError('Path is not a directory')
  return folder
}

/** Where a file or folder lies on this computer; "." is the workspace. */
export async function locateWorkspaceEntry(workspace: string, requested: string): Promise<string> {
  if (requested === '.') return resolveWorkspaceDirectory(workspace)
  const { absolutePath } = await resolveWorkspaceEntry(workspace, requested)
  const status = await stat(absolutePath)
  if (!status.isFile() && !status.isDirectory()) throw new WorkspaceError('Path is not a file or directory')
  return absolutePath
}

/** The workspace-relative path of an existing file. */
export async function validateWorkspaceFile(workspace: string, requested: string): Promise<string> {
  return (await resolveFile(workspace, requested)).relativePath
}

export async function getWorkspaceMedia(
  workspace: string,
  requested: string,
): Promise<WorkspaceEntry & MediaFileInfo & { size: number }> {
  const file = await resolveFile(workspace, requested)
  const info = mediaFileInfo(requested)
  if (!info) throw new WorkspaceError('File is not a supported media asset')
  return { ...file, ...info }
}

async function resolveFile(workspace: string, requested: string) {
  const entry = await resolveWorkspaceEntry(workspace, requested)
  const status = await stat(entry.absolutePath)
  if (!status.isFile()) throw new WorkspaceError('Path is not a file')
  return { ...entry, size: status.size }
}
