/*
 * Asks a project's plugin to build the game for the web and accepts the answer only after checking
 * it on disk. The project file's type is resolved first, then its preview kind decides whether the
 * hook runs, and the hook's untyped result goes through the check before a caller gets a folder
 * and page. Faults in the result become errors with a common beginning.
 */
import { lstat, realpath } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { isRecord } from '#shared/core/record.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import { projectTypePlugin } from '#shared/projects/project-file.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { ProjectWorkspaceError } from '../errors.ts'
import type { PluginProjectTypes } from './index.ts'
import { WEB_BUILD_TIMEOUT_MS } from './plugin-types.ts'
import type { ResolvedPlugin, TypePlugins } from './plugins.ts'

interface WebBuild {
  directory: string
  /** The page in it. */
  entry: string
}

interface BuildRequest {
  folder: string
  services: TypePlugins
  types: Pick<PluginProjectTypes, 'kindAt'>
  signal: AbortSignal
  onProgress: (message: string) => void
}

/** Has a plugin build the web version of its type of game; `undefined` for types that are played otherwise. */
export async function buildWebPreview({
  folder,
  services,
  types,
  signal,
  onProgress,
}: BuildRequest): Promise<WebBuild | undefined> {
  const resolved = await services.resolve(folder)
  if (!resolved.ok || !resolved.file) return undefined
  const { type } = resolved.file
  // First, since a plugin that is gone says nothing of its types.
  if (!resolved.typeReady) throw typePluginOff(services, type, resolved.plugins)
  if ((await types.kindAt(folder))?.pluginType?.preview !== 'web-build') return undefined
  const call = { folder, signal, onProgress, timeoutMs: WEB_BUILD_TIMEOUT_MS }
  return checkedWebBuild(folder, await services.native.projectTypeHook(type, 'buildWeb', call))
}

function typePluginOff(services: TypePlugins, type: string, plugins: ResolvedPlugin[]) {
  const owner = plugins.find(({ providesType }) => providesType)
  const displayName = owner?.entry?.manifest.displayName
  // The name falls back in steps: localized display name, then the plugin id within the type, then
  // the type itself.
  const name = displayName
    ? services.localize(owner.entry!, displayName, 'en')
    : (projectTypePlugin(type) ?? type)
  const message = `This game needs the plugin “${name}”, which isn’t ready here. Look at the project’s plugins.`
  return withCode('type_plugin_off', new ProjectWorkspaceError(message), { name })
}

/** Checks that the build which a plugin reports lies inside the project. */
export async function checkedWebBuild(folder: string, result: unknown): Promise<WebBuild> {
  // A result that isn't a record becomes an empty one and fails the next check for want of a
  // folder. Leaving out the page means index.html.
  const { directory, entry = 'index.html' } = isRecord(result) ? result : {}
  if (typeof directory !== 'string') throw failure('did not say where it is')
  // Any two consecutive dots are refused, so a page called "a..b.html" fails as well.
  if (typeof entry !== 'string' || entry.includes('..') || isAbsolute(entry))
    throw failure('named a page outside its folder')

  const project = await realpath(folder)
  // Relative folders start from the project: "web" becomes its web subfolder. Both paths are
  // resolved through links before the comparison, so a link leading elsewhere fails, as does a
  // folder that doesn't exist.
  const built = await realpath(resolve(project, directory)).catch(() => undefined)
  if (!built || !isInside(built, project)) throw failure('is not in the project folder')
  // lstat doesn't follow a link in the last position, so a page that is itself a link is reported
  // as absent.
  const page = await lstat(join(built, entry)).catch(() => undefined)
  if (!page?.isFile()) throw failure(`has no ${entry}`)
  return { directory: built, entry }
}

function failure(fault: string) {
  return new ExtensionHostError('failed', `The web build ${fault}`)
}
