/*
 * Turns what plugin manifests say about project types into options to offer, and uses those
 * options to start, recognize and take on project folders. Every public method first waits for the
 * plugin index, then looks a type up by its full name, such as "acme/tiles:game", whose part
 * before the colon is the plugin's id. Listing and recognition share one path through the enabled
 * plugins, and taking on a folder without a project file runs recognition again before it writes
 * one. The class keeps no state besides the plugin services, so each call sees the index as it is
 * then.
 */
import { copyFile, mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import {
  PROJECT_FILE_NAME,
  PROJECT_FILE_SCHEMA_URL,
  projectTypePlugin,
} from '#shared/projects/project-file.ts'
import type { ProjectKind, ProjectTypeOption } from '#shared/projects/project-types.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { projectFolderKey, readProjectFile } from '../project-file.ts'
import { projectKind, type NewTypedProject, type PluginProjectTypes } from './index.ts'
import { contributionOf, type TypePlugin, type TypePlugins } from './plugins.ts'

/** For a plugin that builds or makes a whole project. */
export const WEB_BUILD_TIMEOUT_MS = 10 * 60_000
/**
 * Only the first ten names of a type's list are looked up; an eleventh has no influence on the
 * match.
 */
const RECOGNIZE_FILES_MAX = 10

/** The types of project that the installed plugins add, each in its plugin's newest version. */
export class InstalledProjectTypes implements PluginProjectTypes {
  #plugins: TypePlugins

  constructor(plugins: TypePlugins) {
    this.#plugins = plugins
  }

  async available(locale: InterfaceLocale): Promise<ProjectTypeOption[]> {
    const services = await this.#ready()
    // The index lists several versions of one id. With 2.0.0 and 1.0.0 of a plugin, get(id)
    // answers 2.0.0, so the entry for 1.0.0 fails the comparison and its types aren't offered.
    const plugins = services.index
      .entries()
      .filter(({ id, version }) => services.index.get(id)?.version === version && services.isEnabled(id))
    return plugins.flatMap((plugin) => this.#options(plugin, locale))
  }

  /**
   * Returns the options whose files are all in the folder. More than one type can match, and the
   * titles come in English, as the caller passes no locale.
   */
  async recognize(folder: string): Promise<ProjectTypeOption[]> {
    const { index } = await this.#ready()
    const root = await projectFolderKey(folder)
    const options = await this.available('en')
    const matches = await Promise.all(
      options.map(async ({ id: type, plugin }) => {
        // Asks for the exact version that the option came from, so that the file list belongs to
        // the option being judged.
        const files = contributionOf(index.get(plugin!.id, plugin!.version), type)?.recognize?.files
        if (!files || !(await hasFiles(root, files.slice(0, RECOGNIZE_FILES_MAX)))) return false
        return index.get(plugin!.id)?.version === plugin!.version // or it was updated meanwhile
      }),
    )
    // Promise.all keeps the order of its input, so the result at an index belongs to the option at
    // the same index.
    return options.filter((_, option) => matches[option])
  }

  async create({ folder, type, name, plugins, signal }: NewTypedProject): Promise<void> {
    const services = await this.#ready()
    // Creates the folder with its parents, and accepts one that exists. The file that Finder
    // leaves in folders doesn't count as content.
    await mkdir(folder, { recursive: true })
    if ((await readdir(folder)).some((entry) => entry !== '.DS_Store'))
      throw withCode('folder_not_empty', new Error('A new project needs an empty folder'))

    const owner = projectTypePlugin(type) ?? type
    // A version chosen by the caller wins; without an entry for the owner this is undefined, and
    // the index answers with the newest.
    const plugin = services.index.get(owner, plugins[owner])
    if (!plugin) throw new ExtensionHostError('unavailable', `${owner} is not installed`)
    const contribution = contributionOf(plugin, type)
    if (!contribution) {
      // Drops the owner and the colon: for "acme/tiles:game" the owner has 10 characters, so
      // slice(11) leaves "game".
      const id = type.slice(owner.length + 1)
      throw new ExtensionHostError('unavailable', `${owner} ${plugin.version} has no project type ${id}`)
    }

    // Comes before the template or hook, because it also grants the plugins what they ask for, and
    // a hook runs plugin code. The owner's entry goes last, so the version found above replaces
    // whatever the caller passed for it.
    await services.createProjectPlugins({ folder, type, plugins: { ...plugins, [owner]: plugin.version } })
    // A template takes precedence over native code. A type with neither gets just the project
    // file.
    if (contribution.template !== undefined)
      await copyTemplate(join(plugin.root, contribution.template), folder)
    else if (plugin.manifest.entrypoints?.native) {
      const call = { folder, input: { name }, signal, timeoutMs: WEB_BUILD_TIMEOUT_MS }
      await services.native.projectTypeHook(type, 'createProject', call)
    }
    services.changed(folder)
  }

  /**
   * Takes on a folder that already has content. An existing project file is left as it is, but it
   * must be valid, name the same type, and have an installed plugin that provides that type.
   */
  async adopt({ folder, type }: { folder: string; type: string }): Promise<void> {
    const services = await this.#ready()
    const owner = projectTypePlugin(type)
    if (!owner) throw new Error(`${type} is one of the app's own types`)
    const root = await projectFolderKey(folder)
    const plugin = services.index.get(owner)
    const file = await readProjectFile(root)
    if (!file) await this.#nameType(root, type)
    else if (!file.ok) {
      const issues = file.issues.slice(0, 3).join('; ')
      throw new Error(`The folder's ${PROJECT_FILE_NAME} is invalid: ${issues}`)
    } else if (file.file.type !== type)
      throw new Error(`The folder's ${PROJECT_FILE_NAME} says it is ${file.file.type}`)
    else if (!contributionOf(plugin, type))
      throw new ExtensionHostError('unavailable', `Install a version of ${owner} that provides ${type}`)
    services.changed(folder)
  }

  async kindAt(folder: string): Promise<ProjectKind | undefined> {
    const services = await this.#ready()
    const file = await readProjectFile(folder)
    const type = file?.ok ? file.file.type : undefined
    const owner = type && projectTypePlugin(type)
    if (!owner) return undefined
    // The copy that the project carries decides before the installed one, so the kind follows the
    // version the project brings.
    const plugin = (await services.carried(folder, owner)) ?? services.index.get(owner)
    const option = plugin && this.#options(plugin, 'en').find(({ id }) => id === type)
    return option && projectKind(option)
  }

  async #ready() {
    await this.#plugins.ready
    return this.#plugins
  }

  #options(plugin: TypePlugin, locale: InterfaceLocale): ProjectTypeOption[] {
    const { id, version, digest, manifest } = plugin
    const localize = (text: string) => this.#plugins.localize(plugin, text, locale)
    const asks = this.#plugins.missingGrants(plugin)
    return (manifest.contributes?.projectTypes ?? []).map(
      ({ id: type, title, description, preview, cover, template }) => ({
        id: `${id}:${type}`,
        title: localize(title),
        ...(description && { description: localize(description) }),
        preview,
        plugin: { id, version, ...(manifest.icon && { icon: manifest.icon }), revision: digest },
        ...(cover && { cover: true as const }),
        creates: template === undefined && manifest.entrypoints?.native ? 'hook' : 'template',
        ...(asks.length > 0 && { asks }),
      }),
    )
  }

  /** Writes a project file into a folder that matches the type. An existing one is never replaced. */
  async #nameType(folder: string, type: string) {
    // Goes through the enabled plugins again, so a type whose plugin is off can't be written even
    // if the files are there.
    const option = (await this.recognize(folder)).find(({ id }) => id === type)
    if (!option) throw new Error(`The folder doesn't look like a ${type} project`)
    const { id, version } = option.plugin!
    const file = { $schema: PROJECT_FILE_SCHEMA_URL, type, plugins: { [id]: version } }
    const text = `${JSON.stringify(file, null, 2)}\n`
    // The wx flag makes the write fail when the file exists, which closes the gap between the
    // earlier read and this write.
    await writeFile(join(folder, PROJECT_FILE_NAME), text, { flag: 'wx' }).catch((error) => {
      if (error.code !== 'EEXIST') throw error
      throw new Error(`The folder's ${PROJECT_FILE_NAME} appeared while it was being added; add it again`)
    })
  }
}

async function hasFiles(folder: string, files: string[]) {
  const statuses = await Promise.all(files.map((file) => entryStatus(join(folder, file))))
  return statuses.every((status) => status?.isFile())
}

/**
 * Copies files and folders alone; the application writes the project file itself. Templates hold "gitignore", since npm
 * publishes no ".gitignore". A published package got the dot back when it was added, but one made here still lacks it.
 */
async function copyTemplate(from: string, to: string) {
  await mkdir(to, { recursive: true })
  const entries = await readdir(from, { withFileTypes: true })
  // With both names present, the dotted file is copied and "gitignore" keeps its own name;
  // otherwise both would land on the same target.
  const hasGitignore = entries.some(({ name }) => name === '.gitignore')
  for (const entry of entries) {
    const source = join(from, entry.name)
    if (entry.isDirectory()) await copyTemplate(source, join(to, entry.name))
    else if (!entry.isFile()) throw new Error(`${source} is not a file or folder`)
    else if (entry.name === 'gitignore' && !hasGitignore) await copyFile(source, join(to, '.gitignore'))
    else if (entry.name !== PROJECT_FILE_NAME) await copyFile(source, join(to, entry.name))
  }
}
