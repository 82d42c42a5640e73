import { draftSetupId } from '#shared/plugins/builder/plugin-setup.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginPageCapabilities, PluginPanelView } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isRealFolder } from '../../core/files/real-folder.ts'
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
  /** What the page sees as its project: the workspace, or for a draft a folder in it. */
  root: string
  isDraft: boolean
}

/** The draft of a Plugin Builder workspace, as it runs now. */
export interface RunningDraft {
  setupId: string
  /** The id under which it runs; its own may be an installed plugin's. */
  plugin: string
  entry: PluginIndexEntry
  /** The folder that its pages and code get as their project. */
  playground: string
  /** The person allowed its native code, asking for what it asks for now. */
  runAllowed: boolean
}

export interface PageDrafts {
  /** By the workspace's id. */
  draft(setupId: string): Promise<RunningDraft | undefined>
  /** `fresh` reads the draft again even if that was done just now. */
  ofProject(projectId: string, options?: { fresh: boolean }): Promise<RunningDraft | undefined>
}

interface Needs {
  plugins: { active(folder: string): Promise<PluginIndexEntry[]> }
  projects: { get(id: string): ProjectRecord | undefined }
  drafts: PageDrafts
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
    if (!project) return []
    const [active, draft] = await Promise.all([
      this.#needs.plugins.active(project.workspacePath),
      this.draft(project),
    ])
    return [...panels(active, 'en'), ...(draft ? entryPanels(draft.entry, 'en', draft.plugin) : [])]
  }

  /** `undefined` for an unknown project, and for a plugin that is off there or has no panel. */
  async of(projectId: string, plugin: string): Promise<PluginPage | undefined> {
    const project = this.#needs.projects.get(projectId)
    if (!project) return undefined
    const isDraft = draftSetupId(plugin) !== undefined
    const found = await (isDraft ? this.#draftNamed(project, plugin) : this.#installed(project, plugin))
    const panel = found && entryPanels(found.entry, 'en')[0]
    return panel && { project, plugin, ...found, capabilities: panel.capabilities, isDraft }
  }

  /** Only a project that is a Plugin Builder workspace has a draft. */
  async draft(project: ProjectRecord, options?: { fresh: boolean }): Promise<RunningDraft | undefined> {
    return project.type === 'plugin' ? this.#needs.drafts.ofProject(project.id, options) : undefined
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

  async #installed(project: ProjectRecord, plugin: string) {
    const entry = await this.#active(project, plugin)
    return entry && { entry, root: project.workspacePath }
  }

  async #draftNamed(project: ProjectRecord, plugin: string) {
    const draft = await this.draft(project)
    // The folder may have become a link since the draft was read.
    if (draft?.plugin !== plugin || !(await isRealFolder(draft.playground))) return undefined
    return { entry: draft.entry, root: draft.playground }
  }

  async #active({ workspacePath }: ProjectRecord, plugin: string) {
    return (await this.#needs.plugins.active(workspacePath)).find(({ id }) => id === plugin)
  }
}
