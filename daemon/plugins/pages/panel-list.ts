import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { PluginPanelEntry } from '#shared/plugins/pages/api.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { projectEngaged } from '#shared/projects/project-runtime.ts'
import { entryPanels } from '../runtime/contributions/views.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { ownedFolders } from './files/owned-folders.ts'
import type { PageLookup } from './page-lookup.ts'
import { startPluginUiServer, type PluginUiServer, type PluginUiServerOptions } from './server/index.ts'

export type PageServerSettings = Pick<PluginUiServerOptions, 'sdkDirectory' | 'frameAncestors' | 'port'>

interface Needs {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  pages: PageLookup
  pageServer: PageServerSettings
}

/** A project's panels with the addresses of their pages. The page server runs from the first list that has a panel. */
export class PanelList {
  #needs: Needs
  #server: Promise<PluginUiServer> | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async list(project: ProjectRecord, locale: InterfaceLocale): Promise<PluginPanelEntry[]> {
    const active = await this.#needs.plugins.active(project.workspacePath)
    const panels = active.flatMap((entry) => entryPanels(entry, locale).map((panel) => ({ entry, panel })))
    if (panels.length === 0) return []

    const server = await this.#start()
    return panels.map(({ entry, panel }) => {
      const isCopy = entry.source === 'project'
      const url = isCopy
        ? server.copyPanelUrl(project.id, entry, panel.id)
        : server.panelUrl(entry.id, entry.version, panel.id)?.concat(`?revision=${entry.digest.slice(0, 16)}`)
      return {
        ...panel,
        ...(url && { url: url + this.#modulesSuffix(server, project.id, entry) }),
        ...(isCopy && { copy: true as const }),
      }
    })
  }

  async close(): Promise<void> {
    const server = await this.#server?.catch(() => undefined)
    await server?.close()
  }

  /** After a failure, the next list tries again. */
  #start() {
    const { plugins, projects, pages, pageServer } = this.#needs
    return (this.#server ??= startPluginUiServer({
      ...pageServer,
      index: plugins.index,
      projectCopy(projectId, id) {
        const project = projects.get(projectId)
        return project && pages.copy(project, id)
      },
    }).catch((error: unknown) => {
      this.#server = undefined
      throw error
    }))
  }

  #modulesSuffix(server: PluginUiServer, projectId: string, { id, version, manifest }: PluginIndexEntry) {
    if (!manifest.ui?.projectModules) return ''
    const key = [projectId, id, version].join('\0')
    return `&modules=${server.modulesToken(key, id, () => this.#pageModules(projectId, id, version))}`
  }

  /** These modules run with the plugin's rights, so a project from elsewhere gives none until it is engaged. */
  async #pageModules(projectId: string, id: string, version: string) {
    const page = await this.#needs.pages.of(projectId, id)
    if (
      !page?.capabilities['project.files'] ||
      page.entry.version !== version ||
      !projectEngaged(page.project)
    )
      return undefined
    const folders = ownedFolders(page.entry.manifest.ui?.projectModules)
    return folders.length > 0 ? { root: page.project.workspacePath, folders } : undefined
  }
}
