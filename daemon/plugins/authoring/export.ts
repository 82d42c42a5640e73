import { mkdir, readdir, readFile, rmdir, writeFile } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import {
  localizePluginString,
  PLUGIN_MANIFEST_PATH,
  pluginDisplayNameIssues,
  type PluginIndexEntry,
} from '#shared/plugins/plugin-package.ts'
import { pluginTemplateIssue } from '#shared/plugins/template/index.ts'
import { pluginPublishingFiles } from '#shared/plugins/template/publishing-files.ts'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { indexPluginPackage } from '../packages/index.ts'
import { copyPackage, firstIssues } from '../runtime/store/package-folders.ts'

const README = 'README.md'
/** `package.json` needn't name these. */
const UNLISTED = /^(?:package\.json|README\.md|\.gitignore|\.github)$/
/** Files that usually hold secrets, and the application's own folder in a workspace. */
const PRIVATE = /^(?:\.env(?:\..*)?|\.brivalto)$/
/** npm leaves files named ".gitignore" out of a package. Adding the package gives them their dot back. */
const PUBLISHED_GITIGNORE = 'gitignore'

export class PluginExportError extends RequestError {
  constructor(message: string, options?: ErrorOptions) {
    super(400, message, {}, options)
  }
}

/** Copies a plugin that the person made into a new folder, ready to be published as "publisher/name". */
export async function exportPlugin(
  entry: PluginIndexEntry,
  publisher: string,
  folder: string,
): Promise<string> {
  const name = exportedName(entry, publisher)
  if (!isAbsolute(folder)) throw new PluginExportError('Choose the folder by its full path.')
  const target = join(folder, name)
  const occupied = () => new PluginExportError(`${target} already has files in it. Choose another folder.`)
  const present = await readdir(target).catch((error) => {
    if (error.code === 'ENOENT') return []
    throw occupied()
  })
  if (present.length > 0) throw occupied()

  await mkdir(folder, { recursive: true }).catch((cause) => {
    throw new PluginExportError(`Can't make a folder in ${folder}.`, { cause })
  })
  const staging = join(folder, `.${name}-${process.pid}-${Date.now()}`)
  try {
    await stageExport(entry, publisher, staging)
    await rmdir(target).catch((error) => {
      if (error.code !== 'ENOENT') throw occupied() // files came in meanwhile
    })
    await replaceFile(staging, target)
  } finally {
    await removeFolder(staging)
  }
  return target
}

/** The name under which a plugin can be exported by this publisher. */
export function exportedName({ id }: PluginIndexEntry, publisher: string): string {
  const [owner, name = ''] = id.split('/')
  if (owner !== PERSONAL_PUBLISHER)
    throw new PluginExportError('Only a plugin you made in the Plugin Builder can be exported.')
  const issue = pluginTemplateIssue({ publisher, name })
  if (issue) throw new PluginExportError(issue)
  return name
}

/** Writes the package to publish into `staging`, which must not exist yet, and checks it. */
export async function stageExport(
  entry: PluginIndexEntry,
  publisher: string,
  staging: string,
): Promise<void> {
  const name = exportedName(entry, publisher)
  const templates = (entry.manifest.contributes?.projectTypes ?? []).flatMap(({ template }) => template ?? [])
  // The author makes a public repository of the whole folder. What a project template holds belongs to its games.
  await copyPackage(
    entry.root,
    staging,
    (path) => !PRIVATE.test(basename(path)) || templates.some((template) => isInside(path, template)),
  )

  const manifestFile = join(staging, PLUGIN_MANIFEST_PATH)
  const manifest = {
    ...asRecord(parseJson((await readFile(manifestFile, 'utf8')).trimStart())),
    id: `${publisher}/${name}`,
  }
  await writeFile(manifestFile, `${JSON.stringify(manifest, null, 2)}\n`)
  for (const template of templates) await undotGitignores(join(staging, template))

  const { displayName, description } = entry.manifest
  const plugin = {
    publisher,
    name,
    displayName: localizePluginString(entry, displayName, 'en'),
    description: localizePluginString(entry, description, 'en'),
  }
  const published = (await readdir(staging)).filter((each) => !UNLISTED.test(each))
  for (const [path, text] of Object.entries(pluginPublishingFiles(plugin, entry.version, published))) {
    const file = join(staging, path)
    if (path === README && (await entryStatus(file))?.isFile()) continue
    await mkdir(dirname(file), { recursive: true })
    await writeFile(file, text)
  }

  const result = await indexPluginPackage(staging)
  const issues = result.ok ? pluginDisplayNameIssues(result.entry) : result.issues
  if (issues.length > 0)
    throw new PluginExportError(`The exported package isn't valid: ${firstIssues(issues)}`)
}

async function undotGitignores(folder: string) {
  for (const child of await readdir(folder, { withFileTypes: true }).catch(ifMissing([]))) {
    if (child.isDirectory()) await undotGitignores(join(folder, child.name))
    else if (child.name === '.gitignore')
      await replaceFile(join(folder, child.name), join(folder, PUBLISHED_GITIGNORE))
  }
}
