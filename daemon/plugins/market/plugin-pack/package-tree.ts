import { realpath } from 'node:fs/promises'
import { dirname, join, posix, relative, sep } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord, isRecord } from '#shared/core/record.ts'
import { PLUGIN_ARCHIVE_MAX_BYTES, PLUGIN_ARCHIVE_MAX_ENTRIES } from '#shared/plugins/plugin-package.ts'
import { readFileBounded } from '../../../core/files/bounded-read.ts'
import { isInside } from '../../../core/files/contained-path.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'

type PackageJson = Record<string, unknown>

/** The message is a short phrase; the caller makes a sentence of it. */
export class PluginPackError extends Error {
  override name = 'PluginPackError'
}

/** As much of the npm client's dependency tree as `npm-packlist` reads. */
export class PackageNode {
  readonly path: string
  readonly package: PackageJson
  readonly isProjectRoot: boolean
  readonly isLink = false
  readonly target = this
  readonly edgesOut = new Map<string, { to: PackageNode; dev: boolean; peer: boolean }>()

  constructor(path: string, json: PackageJson, isProjectRoot: boolean) {
    this.path = path
    this.isProjectRoot = isProjectRoot
    this.package = {
      ...json,
      bin: commands(json),
      ...(isProjectRoot && { bundleDependencies: bundled(json) }),
    }
  }
}

/** `undefined` for a folder without one. */
export async function readPackageJson(root: string): Promise<PackageJson | undefined> {
  const text = await readText(root).catch(ifMissing(undefined))
  if (text === undefined) return undefined
  const json = parseJson(text)
  if (json === undefined) throw new PluginPackError("package.json isn't JSON")
  if (!isRecord(json)) throw new PluginPackError("package.json isn't an object")
  return json
}

/** The nodes of the folder, which comes first, and of the dependencies that it bundles. `root` is a real path. */
export async function packageTree(root: string, rootJson: PackageJson): Promise<PackageNode[]> {
  const nodes = new Map<string, PackageNode>()
  await build(root, rootJson)
  return [...nodes.values()]

  async function build(folder: string, json: PackageJson) {
    // Links can make a few folders look like endlessly many.
    if (nodes.size > PLUGIN_ARCHIVE_MAX_ENTRIES) throw new PluginPackError('too many files')
    assertFilesList(json, relative(root, join(folder, 'package.json')).replaceAll(sep, '/'))
    const node = new PackageNode(folder, json, folder === root)
    nodes.set(folder, node)

    const needed = [...names(json.dependencies), ...names(json.optionalDependencies)]
    for (const name of node.isProjectRoot ? bundled(json) : needed) {
      const found = await findDependency(root, folder, name)
      if (!found) continue
      const isOnlyIn = (list: unknown) => !needed.includes(name) && names(list).includes(name)
      node.edgesOut.set(name, {
        to: nodes.get(found.folder) ?? (await build(found.folder, found.json)),
        dev: isOnlyIn(json.devDependencies),
        peer: isOnlyIn(json.peerDependencies),
      })
    }
    return node
  }
}

/** As Node resolves it, but never above the root. */
async function findDependency(root: string, from: string, name: string) {
  for (let parent = from; isInside(parent, root); parent = dirname(parent)) {
    const folder = join(parent, 'node_modules', name)
    const text = await readText(folder).catch(() => undefined)
    if (text !== undefined) {
      // The lister would follow a link, or a name with "..", to the person's own files.
      if (!isInside(folder, root) || !isInside(await realpath(folder), root))
        throw new PluginPackError(`the bundled dependency ${name} lies outside the folder`)
      const json = parseJson(text)
      return isRecord(json) ? { folder, json } : undefined
    }
    if (parent === root) break
  }
  return undefined
}

/** Without a byte order mark, which npm accepts too. */
async function readText(folder: string) {
  return new TextDecoder().decode(
    await readFileBounded(join(folder, 'package.json'), PLUGIN_ARCHIVE_MAX_BYTES),
  )
}

function assertFilesList({ files }: PackageJson, where: string) {
  if (files === undefined || (Array.isArray(files) && files.every((file) => typeof file === 'string'))) return
  throw new PluginPackError(`${where}: files must be a list of paths`)
}

function bundled(json: PackageJson) {
  const list = json.bundleDependencies ?? json.bundledDependencies
  return list === true ? names(json.dependencies) : asList(list).filter((name) => typeof name === 'string')
}

function names(dependencies: unknown) {
  return Object.keys(asRecord(dependencies))
}

/** Commands are always packed. The npm client normalizes their paths before the lister sees them. */
function commands({ bin, directories }: PackageJson) {
  const folder = asRecord(directories).bin
  const inFolder = typeof folder === 'string' ? `${folder}/**/[!.]*` : undefined
  const paths = isRecord(bin) ? Object.values(bin) : [bin ?? inFolder].flat()
  return paths.filter((path) => typeof path === 'string').map((path) => posix.join('/', path).slice(1))
}
