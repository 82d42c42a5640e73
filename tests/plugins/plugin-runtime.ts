/*
 * Sets up the plugin services on a temporary data folder beside a temporary project folder,
 * without starting the whole service. Packages are written to a source folder and installed from
 * there, or written straight into the project with `carry`. Everything returned shares the same
 * folders, so services made by a second `open` find what the first ones stored.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { KeyProtection } from '../../daemon/core/settings/key-protection.ts'
import { SettingsWrites } from '../../daemon/core/settings/settings-writes.ts'
import { PluginServices, type PluginServicesOptions } from '../../daemon/plugins/runtime/plugin-services.ts'
import type { InstallOptions } from '../../daemon/plugins/runtime/store/installation.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { writePlugin, type TestPlugin } from './plugin-folders.ts'

/** `PluginServices` in this process, with one web game project. Nothing is loaded until it is used. */
export async function pluginRuntime(fields: Partial<ProjectRecord> = {}) {
  const root = await temporaryFolder()
  const dataDirectory = join(root, 'data')
  const folder = join(root, 'game')
  await mkdir(folder)
  await mkdir(join(dataDirectory, 'plugin-store'), { recursive: true })
  // `fields` can change the record but not the path it is found under, because `projectAt` below
  // compares with `folder`.
  const project = { type: 'web-game', workspacePath: folder, storagePath: join(root, 'storage'), ...fields }

  /** Another start of the service on the same data folder. */
  const open = (options: Partial<PluginServicesOptions> = {}) => {
    const opened = new PluginServices({
      dataDirectory,
      settingsWrites: new SettingsWrites(),
      keyProtection: new KeyProtection(dataDirectory),
      safeMode: false,
      environment: {},
      bundledReplacements: async () => new Set(),
      projectAt: async (path) => (path === folder ? (project as ProjectRecord) : undefined),
      // Throwing here keeps a broken bundled plugin from going unnoticed in a test.
      onBundledError(error) {
        throw error
      },
      ...options,
    })
    // Registered for each opening, so a test that opens the services twice has both closed when it
    // ends.
    onTestFinished(() => opened.close())
    return opened
  }
  const services = open()
  let sources = 0
  // Each package gets a folder of its own, "source-0", then "source-1". `writePlugin` leaves older
  // files in place, so a shared folder would mix one package's files into the next.
  const source = (plugin?: TestPlugin) => writePlugin(join(root, `source-${sources++}`), plugin)
  const stored = (name: string) => join(dataDirectory, 'plugin-store', name)

  return {
    root,
    dataDirectory,
    folder,
    project,
    services,
    open,
    source,
    stored,
    readStored: async (name: string) => JSON.parse(await readFile(stored(name), 'utf8')),
    install: async (plugin?: TestPlugin, options?: InstallOptions) =>
      services.installation.installManaged(await source(plugin), options),
    // The id gives both the folder and the manifest's id, but an `id` in `plugin.manifest` wins
    // over it. That allows a copy whose manifest disagrees with its folder.
    carry: (id: string, plugin: TestPlugin = {}) =>
      writePlugin(join(folder, '.brivalto/plugins', id), { ...plugin, manifest: { id, ...plugin.manifest } }),
    writeProjectFile: (file: object) =>
      writeFile(join(folder, 'brivalto.json'), JSON.stringify({ type: 'general', ...file })),

    /** The project's plugins as `{ id: status }`. */
    statuses: async (of = services) => {
      // A failed resolution is returned as it is, so a test can compare the failure instead of
      // catching an error.
      const resolved = await of.resolve(folder)
      return resolved.ok
        ? Object.fromEntries(resolved.plugins.map(({ id, status }) => [id, status]))
        : resolved
    },
  }
}
