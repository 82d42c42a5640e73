import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { PluginPanelEntry } from '#shared/plugins/pages/api.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { projectEngaged } from '#shared/projects/project-runtime.ts'
import { entryCommands, entryPanels } from '../runtime/contributions/views.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { ownedFolders } from './files/owned-folders.ts'
import type { RunningDraft, PageDrafts, PageLookup } from './page-lookup.ts'
import { startPluginUiServer, type PluginUiServer, type PluginUiServerOptions } from './server/index.ts'

export type PageServerSettings = Pick<PluginUiServerOptions, 'sdkDirectory' | 'frameAncestors' | 'server'>

interface Needs {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  pages: PageLookup
  drafts: PageDrafts
  pageServer: PageServerSettings
}

/** A project's panels with the addresses of their pages. Pages are served from the first list that has a panel. */
export class PanelList {
  #needs: Needs
  #server: Promise<PluginUiServer> | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async list(project: ProjectRecord, locale: InterfaceLocale): Promise<PluginPanelEntry[]> {
    const active = await this.#needs.plugins.active(project.workspacePath)
    // Read again each time: a changed draft gets a new address, so its open preview loads it.
    const draft = await this.#needs.pages.draft(project, { fresh: true })
    const panels = active.flatMap((entry) => entryPanels(entry, locale).map((panel) => ({ entry, panel })))
    const hasDraftPanel = Boolean(draft?.entry.manifest.contributes?.panels?.length)
    if (panels.length === 0 && !hasDraftPanel) return []

    const server = await this.#start()
    const installed = panels.map(({ entry, panel }) => {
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
    return draft ? [...installed, ...this.#draftPanels(server, project.id, draft, locale)] : installed
  }

  async close(): Promise<void> {
    const server = await this.#server?.catch(() => undefined)
    await server?.close()
  }

  #draftPanels(server: PluginUiServer, projectId: string, draft: RunningDraft, locale: InterfaceLocale) {
    const { setupId, plugin, entry, runAllowed } = draft
    // Once its code may run, a page that was refused before loads again.
    const revision = entry.digest.slice(0, 16) + (runAllowed ? '-run' : '')
    return entryPanels(entry, locale, plugin).map((panel): PluginPanelEntry => {
      const url = server.draftPanelUrl(setupId, entry.manifest, panel.id, revision)
      return {
        ...panel,
        ...(url && {
          url: url + this.#modulesSuffix(server, projectId, { ...entry, id: plugin, version: '' }),
        }),
        draft: true,
        draftCommands: entryCommands(entry, locale, plugin),
      }
    })
  }

  /** After a failure, the next list tries again. */
  #start() {
    const { plugins, projects, pages, drafts, pageServer } = this.#needs
    return (this.#server ??= startPluginUiServer({
      ...pageServer,
      index: plugins.index,
      projectCopy(projectId, id) {
        const project = projects.get(projectId)
        return project && pages.copy(project, id)
      },
      draftPackage: async (setupId) => (await drafts.draft(setupId))?.entry,
    }).catch((error: unknown) => {
      this.#server = undefined
      throw error
    }))
  }

  /** A draft's version is empty: its pages keep their address while the agent changes it. */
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
      (!page.isDraft && page.entry.version !== version) ||
      !projectEngaged(page.project)
    )
      return undefined
    const folders = ownedFolders(page.entry.manifest.ui?.projectModules)
    return folders.length > 0 ? { root: page.root, folders } : undefined
  }
}
