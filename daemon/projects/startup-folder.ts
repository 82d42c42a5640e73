import { glob, realpath, stat } from 'node:fs/promises'
import { basename, join, relative, resolve, sep } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { isRecord, ownEntry } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { buildsWebPreview, supportsWebPreview } from '#shared/projects/project-runtime.ts'
import { readProjectText } from '../core/files/bounded-read.ts'
import { isInside } from '../core/files/contained-path.ts'
import { ProjectWorkspaceError } from './errors.ts'
import {
  isFileServer,
  isNonServerDevCommand,
  isPageTool,
  isWithoutServer,
  startupScriptName,
} from './package-scripts.ts'

type StartupSettings = Pick<
  ProjectRecord,
  'workspacePath' | 'startupDirectory' | 'startupScript' | 'previewMode' | 'previewCommand'
>

/** `error` is the sentence for the person; `issue` is the code for programs. */
interface PreviewWorkspaceStatus {
  runnable: boolean
  error?: string
  issue?: string
  /** What the package script says, and its name. */
  script?: string
  scriptName?: string
  /** Nobody chose the script, and the folder has a page: when no server answers, its files are served. */
  orServesFiles?: true
  /** package.json is there but can't be read, as while somebody edits it. */
  isUnreadable?: true
}

export interface PreviewWorkspace extends PreviewWorkspaceStatus {
  absolutePath: string
  /** From the workspace's root, with "/"; "." for the root. */
  relativePath: string
  mode: 'command' | 'static' | 'script'
}

/** The folder as it is stored, or `undefined` for the workspace's root and for what is no folder inside it. */
export function normalizeStartupDirectory(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  const segments = value.trim().replaceAll('\\', '/').split('/')
  const leaves = segments.some((segment) => segment === '' || segment === '.' || segment === '..')
  return leaves || (/^[a-z]:$/i.test(segments[0]!) && segments.length > 1) ? undefined : segments.join('/')
}

export function isValidStartupDirectory(value: unknown): value is string {
  if (typeof value !== 'string') return false
  return ['', '.'].includes(value.trim()) || normalizeStartupDirectory(value) !== undefined
}

export function normalizeStartupScript(value: unknown): string | undefined {
  const name = trimmedText(value)
  return /^[a-zA-Z0-9][a-zA-Z0-9:._-]*$/.test(name) ? name : undefined
}

/** A route of the game that begins with "/", or `undefined` for an address elsewhere. */
export function normalizePreviewPath(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  const path = value.trim().replaceAll('\\', '/')
  return /^[a-z][a-z0-9+.-]*:/i.test(path) ? undefined : `/${path.replace(/^\/+/, '')}`
}

/** Finds the startup folder; links are followed as long as they stay in the workspace. */
export async function resolveStartupDirectory(workspacePath: string, startupDirectory: string) {
  if (!isValidStartupDirectory(startupDirectory))
    throw new ProjectWorkspaceError('Startup directory must be a relative path inside the project workspace')

  const root = await realpath(workspacePath).catch(failWith('The project workspace is not available'))
  const candidate = resolve(root, normalizeStartupDirectory(startupDirectory) ?? '.')
  const absolutePath = await realpath(candidate).catch(failWith('Startup directory does not exist'))
  if (!isInside(absolutePath, root))
    throw new ProjectWorkspaceError('Startup directory must be inside the project workspace')
  if (!(await stat(absolutePath)).isDirectory())
    throw new ProjectWorkspaceError('Startup directory must be a folder')
  return { absolutePath, relativePath: relative(root, absolutePath).split(sep).join('/') || '.' }
}

/** What a project's preview would run, or why it can't. Fails only when the startup folder can't be found. */
export async function resolvePreviewWorkspace(project: StartupSettings): Promise<PreviewWorkspace> {
  const folder = await resolveStartupDirectory(project.workspacePath, project.startupDirectory ?? '.')
  const mode = project.previewMode ?? 'auto'
  if (mode === 'command') return { ...folder, mode, runnable: Boolean(project.previewCommand?.trim()) }

  const script = await previewWorkspaceStatus(folder.absolutePath, project.startupScript)
  const page = await stat(join(folder.absolutePath, 'index.html')).catch(() => undefined)
  if (mode === 'script') return { ...folder, ...script, mode }
  if (mode === 'auto' && script.runnable) {
    const isChosen = script.scriptName === (project.startupScript ?? 'dev')
    if (isChosen) return { ...folder, ...script, mode: 'script' }
    if (!page?.isFile()) {
      // Nobody expects that a bot or another program without a page runs as soon as its project is open.
      const isWeb = isPageTool(script.script!) || (await hasPageBelow(folder.absolutePath))
      if (isWeb) return { ...folder, ...script, mode: 'script' }
      return { ...folder, mode: 'script', runnable: false, error: NO_DEV_SCRIPT }
    }
    // Nothing needs to be installed for what the preview does by itself.
    if (!isFileServer(script.script!) && !isWithoutServer(script.script!))
      return { ...folder, ...script, mode: 'script', orServesFiles: true }
  }

  if (page?.isFile()) {
    const { isUnreadable } = script
    return { ...folder, mode: 'static', runnable: true, ...(isUnreadable && { isUnreadable }) }
  }
  if (mode === 'auto') return { ...folder, ...script, mode: 'script' }
  return { ...folder, mode, runnable: false, error: 'This folder has no index.html to preview.' }
}

/** As in "public", "src" or "client/public". */
async function hasPageBelow(folder: string) {
  const exclude = (path: string) => basename(path) === 'node_modules'
  for await (const _page of glob('{*,*/*}/index.html', { cwd: folder, exclude })) return true
  return false
}

const NO_DEV_SCRIPT = 'This folder has no dev script that starts a preview server.'

/** Whether a folder's package.json has a script that starts a preview server. */
export async function previewWorkspaceStatus(
  folder: string,
  startupScript?: string,
): Promise<PreviewWorkspaceStatus> {
  const chosen = normalizeStartupScript(startupScript)
  const label = `${chosen ?? 'dev'} script`
  const cannot = (error: string, issue?: string) => ({ runnable: false, error, ...(issue && { issue }) })
  const unreadable = (error: string) => ({ ...cannot(error), isUnreadable: true as const })

  let text: string
  try {
    text = await readProjectText(join(folder, 'package.json'))
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code !== 'ENOENT') return unreadable(`This folder's package.json can't be read: ${message}`)
    return cannot(`This folder has no package.json ${label} that starts a preview server.`, 'no-web-project')
  }

  let manifest: unknown
  try {
    manifest = JSON.parse(text)
  } catch (error) {
    return unreadable(`This folder's package.json isn't valid JSON: ${errorMessage(error)}`)
  }
  const scripts = isRecord(manifest) && isRecord(manifest.scripts) ? manifest.scripts : {}
  const scriptName = startupScriptName(scripts, chosen)
  const command = ownEntry(scripts, scriptName)
  if (typeof command !== 'string' || !command.trim())
    return cannot(`This folder has no ${label} that starts a preview server.`)
  if (isNonServerDevCommand(command))
    return cannot(`This folder's ${label} runs a non-server task: ${command.trim()}`)
  return { runnable: true, script: command, scriptName }
}

/** Whether the project can start a preview now; never fails. */
export async function isRunnableStartupWorkspace(
  project: StartupSettings & Pick<ProjectRecord, 'type' | 'pluginType' | 'webPreviewEnabled'>,
): Promise<boolean> {
  if (buildsWebPreview(project)) return true
  if (project.type === 'general' && !supportsWebPreview(project)) return false
  return resolvePreviewWorkspace(project).then(
    ({ runnable }) => runnable,
    () => false,
  )
}

function failWith(message: string) {
  return (cause: unknown): never => {
    throw new ProjectWorkspaceError(message, undefined, { cause })
  }
}
