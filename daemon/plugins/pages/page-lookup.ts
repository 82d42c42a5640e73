import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginPageCapabilities, PluginPanelView } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { entryPanels, panels } from '../runtime/contributions/views.ts'
import { pluginIdOf } from '../runtime/routes/store-routes.ts'

/** The parameters of a route that a page reaches through its window. */
export interface PageParams {
  projectId: string
  publisher: string
  name: string
}

/** A plugin that shows a panel in a project. */
export interface PluginPage {
  project: ProjectRecord
  plugin: string
  /** The package that the project uses. */
  entry: PluginIndexEntry
  /** The same for all its panels. */
  capabilities: PluginPageCapabilities
}

interface Needs {
  plugins: { active(folder: string): Promise<PluginIndexEntry[]> }
  projects: { get(id: string): ProjectRecord | undefined }
}

/** Finds the plugin behind a page's request. Nothing is cached, so a right that was taken away ends at once. */
export class PageLookup {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** With their titles in English. */
  async panels(projectId: string): Promise<PluginPanelView[]> {
    const project = this.#needs.projects.get(projectId)
    return project ? panels(await this.#needs.plugins.active(project.workspacePath), 'en') : []
  }

  /** `undefined` for an unknown project, and for a plugin that is off there or has no panel. */
  async of(projectId: string, plugin: string): Promise<PluginPage | undefined> {
    const project = this.#needs.projects.get(projectId)
    if (!project) return undefined
    const entry = await this.#active(project, plugin)
    const panel = entry && entryPanels(entry, 'en')[0]
    return panel && { project, plugin, entry, capabilities: panel.capabilities }
  }

  find(params: PageParams): Promise<PluginPage | undefined> {
    return this.of(params.projectId, pluginIdOf(params))
  }

  /** Answers 403 with `refusal` unless the page has the capability. */
  async demand(params: PageParams, capability: keyof PluginPageCapabilities, refusal: string) {
    const page = await this.find(params)
    if (!page?.capabilities[capability]) throw new RequestError(403, refusal)
    return page
  }

  /** The package of a plugin that lies in the project, while the project uses it. */
  async copy(project: ProjectRecord, plugin: string): Promise<PluginIndexEntry | undefined> {
    const entry = await this.#active(project, plugin)
    return entry?.source === 'project' ? entry : undefined
  }

  async #active({ workspacePath }: ProjectRecord, plugin: string) {
    return (await this.#needs.plugins.active(workspacePath)).find(({ id }) => id === plugin)
  }
}
