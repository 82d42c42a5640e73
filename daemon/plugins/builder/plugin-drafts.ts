import { realpath } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { DraftIconChange } from '#shared/plugins/builder/api.ts'
import type { DraftPluginSummary, DraftUpdate, PluginDraftView } from '#shared/plugins/builder/draft.ts'
import { DRAFT_PLAYGROUND, draftPlugin } from '#shared/plugins/builder/plugin-setup.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import type { McpProbe } from '../mcp/probes.ts'
import { draftMcpServer } from '../runtime/contributions/mcp-servers.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { copyPackage, stagingFolder } from '../runtime/store/package-folders.ts'
import { writeDraftIcon } from './draft-icon.ts'
import type { DraftRuns } from './draft-runs.ts'
import {
  draftPlayground,
  draftUpdate,
  inspectPluginDraft,
  inspectPluginFiles,
  needsPlayground,
  pluginDraftPath,
  readPluginDraftFile,
  type PluginDraft,
} from './plugin-draft/index.ts'
import { draftFolder, type BuilderProjects, type PluginSetupManager } from './plugin-setup.ts'
import { personalPluginId, projectPluginPrompt, writeProjectPluginCopy } from './project-plugin-to-plugin.ts'
import type { PluginSetupState } from './setup-state.ts'

const INSTALLED_HASHES_KEPT = 8

interface Needs {
  /** The built-in agent's folder. */
  agentDirectory: string
  plugins: PluginServices
  projects: Pick<BuilderProjects, 'exclusive'>
  workspaces: PluginSetupManager
  runs: DraftRuns
  /** Tells a project's windows to read their plugins again. */
  changed: (projectId: string) => void
  mcp: { probe(probe: McpProbe): Promise<PluginMcpTestResult> }
}

interface Draft extends PluginDraft {
  /** The draft's real folder; absent while there is no draft. */
  root?: string
}

interface ValidDraft extends Draft {
  root: string
  revision: string
  plugin: DraftPluginSummary
  entry: PluginIndexEntry
}

/** The plugin that each workspace works on, from the first files to the install. */
export class PluginDrafts {
  #needs: Needs
  /** By package digest, so that an entry never goes out of date. */
  #installedHashes = new Map<string, Promise<Record<string, string>>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async draft(id: string): Promise<PluginDraftView> {
    const state = await this.#needs.workspaces.load(id)
    return this.#view(state, await this.#inspect(state))
  }

  /** Makes a folder of the workspace the draft. The agent does so after each change, while its turn runs. */
  async prepare(id: string, folder: string): Promise<PluginDraftView> {
    const { workspaces, runs, plugins } = this.#needs
    const state = await workspaces.load(id)
    const workspace = workspaces.workspace(id)
    const path = await pluginDraftPath(workspace, folder)
    state.draftPath = relative(await realpath(workspace), path) || '.'
    runs.forget(state)
    // The log was about the earlier draft, and a draft that kept crashing its host may run again.
    plugins.logs.forget(draftPlugin(id))
    plugins.native.release(draftPlugin(id))

    const draft = await this.#inspect(state)
    if (draft.plugin) state.title = draft.plugin.displayName
    state.updatedAt = Date.now()
    await workspaces.save(state)
    this.#needs.changed(state.projectId)
    return this.#view(state, draft)
  }

  async file(id: string, path: string): Promise<{ path: string; content: string }> {
    const { workspaces } = this.#needs
    const { draftPath } = await workspaces.load(id)
    if (draftPath === undefined) throw new Error('No plugin draft yet')
    return readPluginDraftFile(await pluginDraftPath(workspaces.workspace(id), draftPath), path)
  }

  async updateIcon(id: string, change: DraftIconChange): Promise<PluginDraftView> {
    const { workspaces } = this.#needs
    const state = await workspaces.load(id)
    return workspaces.hold(state, 'Wait for the builder to finish before changing its icon', async () => {
      const draft = await this.#inspect(state)
      if (!isValid(draft)) throw new Error('Prepare a valid draft before changing its icon')
      if (draft.revision !== change.revision)
        throw new Error('The draft changed. Refresh the preview before changing its icon')
      await writeDraftIcon(draft.root, change)
      state.checks = {} // they were for the revision before
      state.updatedAt = Date.now()
      return this.#view(state, await this.#inspect(state))
    })
  }

  /** The person tests an MCP server of the draft that they looked at. */
  async testDraft(id: string, server: string, revision: string): Promise<PluginMcpTestResult> {
    const { workspaces } = this.#needs
    const state = await workspaces.load(id)
    return workspaces.hold(state, 'Wait for the builder to finish before testing', () =>
      this.#test(state, server, revision),
    )
  }

  /** The agent tests its draft as it is now, while its turn runs. */
  async testForAgent(id: string, server: string): Promise<PluginMcpTestResult> {
    const { workspaces } = this.#needs
    const state = await workspaces.load(id)
    const result = await this.#test(state, server)
    await workspaces.save(state)
    return result
  }

  /** Installs exactly the revision that the person reviewed, and allows what it asks for. */
  async installDraft(id: string, revision: string) {
    const { workspaces, projects } = this.#needs
    const state = await workspaces.load(id)
    await workspaces.hold(state, 'Wait for the builder to finish before installing', () =>
      projects.exclusive(state.projectId, () => this.#install(state, revision)),
    )
    return workspaces.summarize(state)
  }

  /** Begins a plugin for every project with the one that a project made for itself. */
  async createFromProjectPlugin({ id: projectPlugin, root }: PluginIndexEntry) {
    const { workspaces, plugins } = this.#needs
    await plugins.ready()
    const manifests = (await workspaces.states()).map((state) => workspaces.draftManifest(state))
    const drafts = new Set((await Promise.all(manifests)).map((manifest) => manifest.id))
    const id = personalPluginId(
      basename(projectPlugin),
      (taken) => plugins.index.get(taken) !== undefined || drafts.has(taken),
    )
    const folder = draftFolder(id)
    const { id: workspace } = await workspaces.create()
    try {
      await writeProjectPluginCopy(join(workspaces.workspace(workspace), folder), root, id)
      await this.prepare(workspace, folder)
    } catch (error) {
      await workspaces.remove(workspace).catch(() => {})
      throw error
    }
    return { ...(await workspaces.read(workspace)), prompt: projectPluginPrompt(folder, projectPlugin) }
  }

  async #inspect(state: PluginSetupState): Promise<Draft> {
    const { id, draftPath, installedRevision, pluginId } = state
    const workspace = this.#needs.workspaces.workspace(id)
    // An undo can have taken the folder away.
    const root =
      draftPath === undefined
        ? undefined
        : await pluginDraftPath(workspace, draftPath).catch(ifMissing(undefined))
    if (root === undefined) return { files: [], errors: [] }

    const { plugin, entry, ...draft } = await inspectPluginDraft(root, installedRevision)
    if (!plugin || !entry) return { ...draft, root }
    const errors: string[] = []
    if (pluginId && plugin.id !== pluginId)
      errors.push(`This draft updates ${pluginId}, so it must keep that id`)
    if (needsPlayground(entry) && !(await draftPlayground(workspace, root)))
      errors.push(`Move the draft into a folder of its own, beside ${DRAFT_PLAYGROUND}/, where it is tried`)
    return errors.length > 0 ? { ...draft, root, errors } : { ...draft, plugin, entry, root }
  }

  async #view(state: PluginSetupState, draft: Draft): Promise<PluginDraftView> {
    const { root, hashes, entry: _entry, ...shown } = draft
    if (root === undefined) return shown
    const { draftPath, checks, runAllowed } = state
    const { native } = shown.plugin ?? {}
    return definedOnly({
      ...shown,
      path: draftPath,
      checks,
      runAllowed: native && native.key === runAllowed,
      update: await this.#update(state, shown, hashes),
    })
  }

  async #update(
    { pluginId, installedRevision }: PluginSetupState,
    { plugin, revision }: PluginDraft,
    draft: Record<string, string> | undefined,
  ): Promise<DraftUpdate | undefined> {
    if (!plugin || !pluginId || revision === installedRevision) return undefined
    const entry = await this.#needs.plugins.newest(pluginId)
    if (!entry) return undefined
    const installed = await this.#hashesOf(entry).catch(() => undefined)
    return draftUpdate(plugin, entry, draft && installed && { draft, installed })
  }

  #hashesOf({ root, digest }: PluginIndexEntry) {
    const known = this.#installedHashes.get(digest)
    if (known) return known
    const reading = inspectPluginFiles(root).then(({ hashes }) => hashes)
    if (this.#installedHashes.size >= INSTALLED_HASHES_KEPT)
      this.#installedHashes.delete(this.#installedHashes.keys().next().value!)
    this.#installedHashes.set(digest, reading)
    reading.catch(() => this.#installedHashes.delete(digest))
    return reading
  }

  async #test(state: PluginSetupState, server: string, seen?: string): Promise<PluginMcpTestResult> {
    const draft = await this.#inspect(state)
    if (!isValid(draft)) throw new Error('Prepare a valid draft before testing')
    if (seen !== undefined && seen !== draft.revision)
      throw new Error('The draft changed. Refresh the preview before testing')
    // The person reviewed only what they installed. Any other draft could send saved secrets wherever it likes.
    const withSaved = draft.plugin.id === state.pluginId && draft.revision === state.installedRevision
    const launch = await draftMcpServer(this.#needs.plugins, draft.root, server, { withSaved })
    const result: PluginMcpTestResult =
      'definition' in launch
        ? await this.#probe(state.id, server, launch)
        : {
            status: 'failed',
            toolCount: 0,
            message: withSaved
              ? launch.problem
              : `${launch.problem}. Install this draft and fill in its settings, then test this server`,
          }
    state.checks = { ...state.checks, [server]: { revision: draft.revision, result } }
    return result
  }

  async #probe(
    id: string,
    server: string,
    { definition, secrets }: { definition: McpProbe['definition']; secrets: string[] },
  ): Promise<PluginMcpTestResult> {
    const redact = (text: string) =>
      secrets.reduce((clean, secret) => (secret ? clean.replaceAll(secret, '[redacted]') : clean), text)
    return this.#needs.mcp
      .probe({
        key: `draft:${id}:${server}`,
        name: `draft-${id}-${server}`,
        definition,
        agentDir: this.#needs.agentDirectory,
        action: 'test',
        redact,
      })
      .catch((error: unknown) => {
        throw new Error(redact(errorMessage(error))) // no `cause`: it holds the secrets
      })
  }

  /**
   * The agent's background commands and the draft's own host can still write while the workspace is held, so a private
   * copy is checked and installed.
   */
  async #install(state: PluginSetupState, revision: string) {
    const { plugins } = this.#needs
    const draft = await this.#inspect(state) // bounds what is copied
    checkReviewed(draft, revision)
    const copy = stagingFolder(plugins.packagesDirectory)
    try {
      await copyPackage(draft.root, copy)
      const copied: Draft = { ...(await inspectPluginDraft(copy)), root: copy }
      checkReviewed(copied, revision)
      const installed = await plugins.installation.installPersonal(copied.entry, {
        before: () => this.#checkReplaced(state, copied.entry),
      })
      plugins.logs.forget(installed.id)
      state.pluginId = installed.id
      state.baseRevision = installed.digest
      state.installedRevision = revision
      state.updatedAt = Date.now()
    } finally {
      await removeFolder(copy)
    }
  }

  /** Refuses to replace an installed plugin, or a version of it, that the workspace hasn't seen. */
  #checkReplaced({ pluginId, baseRevision }: PluginSetupState, { id, digest }: PluginIndexEntry) {
    const installed = this.#needs.plugins.index.get(id)
    // The very same package is there already when the service was killed before the workspace noted its install.
    if (!installed || installed.digest === digest) return
    if (pluginId !== id) throw new Error('A plugin with this name is already installed. Choose another name')
    if (installed.digest !== baseRevision)
      throw new Error('The installed plugin changed. Start a new editing workspace')
  }
}

function isValid(draft: Draft): draft is ValidDraft {
  return draft.plugin !== undefined && draft.root !== undefined
}

function checkReviewed(draft: Draft, revision: string): asserts draft is ValidDraft {
  if (draft.errors.length > 0) throw new Error(draft.errors.join('\n'))
  if (!isValid(draft)) throw new Error('No valid plugin draft yet')
  if (draft.revision !== revision) throw new Error('The draft changed. Review it again before installing')
}
