import { decodePercent } from '#shared/core/decode-percent.ts'
import { fileExtension } from '#shared/media/media-files.ts'

/** Decides which icon and which preview a file gets. */
type FileKind = 'code' | 'text' | 'image' | 'video' | 'audio' | 'model' | 'file'

const FILE_KIND_EXTENSIONS = new Map(
  Object.entries({
    code: 'c cc cpp cs css cxx gd glsl go h hpp html htm java js jsx kt kts less lua mjs cjs php py rb rs sass scss shader sh sql svelte swift ts tscn tsx vue wgsl',
    text: 'conf config csv env ini json jsonc lock md markdown text toml txt xml yaml yml',
    image: 'avif bmp gif ico jpeg jpg png svg webp',
    video: 'm4v mov mp4 webm',
    audio: 'aac flac m4a mp3 ogg wav',
    model: 'blend dae fbx glb gltf obj stl',
  }).flatMap(([kind, extensions]) => extensions.split(' ').map((extension) => [extension, kind as FileKind])),
)
/** At the workspace's root, where a name alone must tell that it is a file. */
const EXTRA_FILE_EXTENSIONS = ['data', 'gitignore', 'pdf', 'wasm', 'zip']
const BARE_FILE_NAMES = ['agents.md', 'dockerfile', 'gemfile', 'license', 'makefile', 'procfile', 'rakefile']

/** "C:/", "C:\" or its escaped form: a path that looks like an address with the scheme "c". */
export const DRIVE_PATH_PATTERN = /^[a-z]:(?:[\\/]|%5c)/i

export function fileKindOfPath(path: string): FileKind {
  return FILE_KIND_EXTENSIONS.get(extensionOf(fileNameOf(path))) ?? 'file'
}

export function fileNameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** The path in the workspace that a link of a document names, or `undefined` when it names no file there. */
export function resolveWorkspaceFilePath(
  href: string,
  workspaceFolder: string | undefined,
  baseFolder: string | undefined,
): string | undefined {
  const address = hrefPath(href)
  const decoded = address && decodePercent(address.replace(/[?#].*$/s, ''))
  if (!decoded) return undefined

  let path = decoded
    .replaceAll('\\', '/')
    .replace(/:\d+(?::\d+)?$/, '') // a line and column suffix
    .replace(/^\/(?=[a-z]:\/)/i, '')
  const absolute = /^(?:\/|[a-z]:\/)/i.test(path)
  if (absolute) {
    const folder = workspaceFolder?.replaceAll('\\', '/').replace(/\/$/, '')
    if (!folder || !isInsideFolder(path, folder)) return undefined
    path = path.slice(folder.length)
  }

  const segments: string[] = []
  for (const segment of `${absolute ? '' : (baseFolder ?? '')}/${path}`.split('/')) {
    if (!segment || segment === '.') continue
    if (segment !== '..') segments.push(segment)
    else if (baseFolder === undefined || segments.pop() === undefined) return undefined
  }
  const resolved = segments.join('/')
  return looksLikeFilePath(resolved) ? resolved : undefined
}

/** The path as the system writes it. */
export function fullPathFor(workspaceFolder: string, path: string): string {
  const windows =
    /^[a-z]:\\/i.test(workspaceFolder) || (workspaceFolder.includes('\\') && !workspaceFolder.includes('/'))
  const separator = windows ? '\\' : '/'
  return workspaceFolder.replace(/[\\/]+$/, '') + separator + path.replaceAll('/', separator)
}

/** Without a file address's scheme; `undefined` for other addresses and places in the page. */
function hrefPath(href: string) {
  if (href.startsWith('#')) return undefined
  if (/^file:/i.test(href)) return URL.parse(href)?.pathname
  return /^[a-z][a-z\d+.-]*:/i.test(href) && !DRIVE_PATH_PATTERN.test(href) ? undefined : href
}

function isInsideFolder(path: string, folder: string) {
  const windows = /^[a-z]:/i.test(folder)
  const [inner, outer] = windows ? [path.toLowerCase(), folder.toLowerCase()] : [path, folder]
  return inner.startsWith(`${outer}/`)
}

function looksLikeFilePath(path: string) {
  const name = fileNameOf(path)
  if (BARE_FILE_NAMES.includes(name.toLowerCase()) || /^\../.test(name)) return true
  const extension = extensionOf(name)
  if (!extension) return false
  return (
    path.includes('/') || FILE_KIND_EXTENSIONS.has(extension) || EXTRA_FILE_EXTENSIONS.includes(extension)
  )
}

function extensionOf(name: string) {
  return fileExtension(name).slice(1).toLowerCase()
}
