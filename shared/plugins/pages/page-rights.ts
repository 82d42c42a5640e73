import { PROJECT_MEDIA_DIRECTORY } from '#shared/projects/project-layout.ts'
import type { PluginPageCapabilities } from '../plugin-views.ts'
import type { PluginUiMethod } from './methods.ts'

const FILE_NEEDS: Partial<Record<PluginUiMethod, 'read' | 'write'>> = {
  'files.list': 'read',
  'files.read': 'read',
  'files.write': 'write',
  'files.createFolder': 'write',
  'files.move': 'write',
  'files.delete': 'write',
}

const NEEDS: Partial<Record<PluginUiMethod, keyof PluginPageCapabilities>> = {
  'selection.get': 'project.selection',
  'composer.fill': 'composer',
  'context.set': 'composer',
  'history.list': 'project.history',
  'usage.get': 'project.usage',
  'models.list': 'models',
  'models.complete': 'models',
  'models.cancel': 'models',
  'assistant.run': 'models',
  'assistant.history': 'models',
  'assistant.clear': 'models',
  'assets.add': 'library',
  'library.add': 'library',
  'media.models': 'media',
  'media.generate': 'media',
  'media.cancel': 'media',
}

/** Why a page with these capabilities may not call the method; `undefined` when it may. */
export function pluginUiRefusal(
  method: PluginUiMethod,
  capabilities: PluginPageCapabilities,
): string | undefined {
  const access = FILE_NEEDS[method]
  const held = capabilities['project.files']
  if (access && held !== 'write' && held !== access)
    return `${method} needs the project.files capability set to ${access}`
  if (method === 'net.fetch' && !capabilities.net?.length) return 'net.fetch needs the net capability'
  const need = NEEDS[method]
  return need && capabilities[need] !== true ? `${method} needs the ${need} capability` : undefined
}

const FETCH_URL_MAX = 2000
/** The parser drops ":443", so a port is looked for in the text. */
const WRITTEN_PORT = /^[^:]*:[/\\]*[^/\\?#]*:\d+\s*(?:[/\\?#]|$)/

/** The host name of an address that a page may fetch: https, without a port or credentials. */
export function fetchHost(value: unknown): string | undefined {
  if (typeof value !== 'string' || value.length > FETCH_URL_MAX || WRITTEN_PORT.test(value)) return undefined
  const url = URL.parse(value)
  return url?.protocol === 'https:' && !url.username && !url.password && !url.port ? url.hostname : undefined
}

/** Hidden names are closed to pages, but for the media folder: it is hidden only so that builds leave it out. */
export function pageCanRead(path: string): boolean {
  const inMedia = `${path}/`.startsWith(`${PROJECT_MEDIA_DIRECTORY}/`)
  const rest = inMedia ? path.slice(PROJECT_MEDIA_DIRECTORY.length) : path
  return !rest.split('/').some((segment) => segment.startsWith('.'))
}

export function pageFilePaths(paths: readonly string[]): string[] {
  return paths.filter(pageCanRead)
}
