import { realpath } from 'node:fs/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import type { DraftRunTarget } from '#shared/plugins/builder/api.ts'
import type { DraftRunOutcome } from '#shared/plugins/builder/draft.ts'
import { draftPlugin } from '#shared/plugins/builder/plugin-setup.ts'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { makeRealFolder } from '../../core/files/real-folder.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { indexPluginPackage } from '../packages/index.ts'
import type { RunningDraft } from '../pages/page-lookup.ts'
import { runDraft as callDraftCode } from '../runtime/contributions/calls.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { publisherOf } from '../runtime/store/installation.ts'
import { draftRunKey } from './plugin-draft/draft-summary.ts'
import { draftPlayground, needsPlayground, pluginDraftPath } from './plugin-draft/index.ts'
import { draftScope, type PluginSetupManager } from './plugin-setup.ts'
import type { PluginSetupState } from './setup-state.ts'

/** A page loads many files at once, and each asks for the draft. */
const DRAFT_RUNTIME_REUSE_MS = 1000
/** The newest entries of a log that an answer carries. */
export const LOG_ENTRIES_FOR_AGENT = 50

interface Needs {
  plugins: PluginServices
  workspaces: PluginSetupManager
  /** Tells a project's windows to read their plugins again. */
  changed: (projectId: string) => void
}

/** Runs the drafts, each apart from the projects and from its own files. */
export class DraftRuns {
  #needs: Needs
  #recent = new WeakMap<PluginSetupState, { at: number; runtime: Promise<RunningDraft | undefined> }>()
  /** The package digest that each workspace's host has loaded. */
  #loaded = new WeakMap<PluginSetupState, string>()
  #queue = new KeyedQueue()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** `undefined` for a workspace that doesn't exist, and for a draft that doesn't pass: its view says why. */
  async draftRuntimeOf(id: string): Promise<RunningDraft | undefined> {
    const state = await this.#needs.workspaces.load(id).catch(() => undefined)
    return state && this.runtime(state)
  }

  /** The draft of the workspace that a project is. `fresh` reads it again even if that was done just now. */
  async draftRuntime(projectId: string, { fresh = false } = {}): Promise<RunningDraft | undefined> {
    const state = await this.#needs.workspaces.ofProject(projectId)
    if (state && fresh) this.forget(state)
    return state && this.runtime(state)
  }

  runtime(state: PluginSetupState): Promise<RunningDraft | undefined> {
    const recent = this.#recent.get(state)
    if (recent && performance.now() - recent.at < DRAFT_RUNTIME_REUSE_MS) return recent.runtime
    const runtime = this.#read(state).catch(() => undefined)
    const read = { at: performance.now(), runtime }
    this.#recent.set(state, read)
    void runtime.then((found) => {
      if (!found && this.#recent.get(state) === read) this.forget(state)
    })
    return runtime
  }

  /** The next reader gets the draft as it is then. */
  forget(state: PluginSetupState) {
    this.#recent.delete(state)
  }

  /** The person allows the draft's code to run. `key` stands for what they saw it ask for. */
  async allowRun(id: string, key: string): Promise<void> {
    const { workspaces, changed } = this.#needs
    const state = await workspaces.load(id)
    const runtime = await this.#fresh(state)
    if (!runtime || !hasNativeCode(runtime)) throw new Error('Prepare a valid draft with native code first')
    if (draftRunKey(runtime.entry.manifest) !== key)
      throw new Error('The draft asks for something else now. Review it again')
    state.runAllowed = key
    await workspaces.save(state)
    this.forget(state)
    changed(state.projectId)
  }

  /** `undefined` when the draft has no such command. `isCode` is false for one that the application runs. */
  async draftCommand(id: string, command: string) {
    const runtime = await this.draftRuntimeOf(id)
    const run = runtime?.entry.manifest.contributes?.commands?.find(
      (declared) => declared.id === command,
    )?.run
    return (
      run && {
        isCode: 'native' in run || 'tool' in run,
        changesFiles: !('native' in run && run.changesFiles === false),
      }
    )
  }

  /** Why the draft's code can't run now. Asked before a run is recorded as a change. */
  async runRefusal(id: string): Promise<string | undefined> {
    return refusalOf(await this.#fresh(await this.#needs.workspaces.load(id)))
  }

  /** One run at a time in a workspace, so that none ends the host of another. A run that can't begin throws. */
  runDraft(
    id: string,
    target: DraftRunTarget,
    input: unknown,
    signal?: AbortSignal,
  ): Promise<DraftRunOutcome> {
    return this.#queue.run(id, async () => {
      signal?.throwIfAborted()
      const { plugins, workspaces } = this.#needs
      const state = await workspaces.load(id)
      // Read once: a second reading could find a draft that asks for more than the person allowed.
      const runtime = await this.#fresh(state)
      const refusal = refusalOf(runtime)
      if (!runtime || refusal !== undefined) throw new Error(refusal)
      const { entry, plugin, playground } = runtime
      const scope = draftScope(id)
      // A running host keeps the modules that it has imported.
      if (this.#loaded.get(state) !== entry.digest) await plugins.native.stopScope(scope)
      this.#loaded.set(state, entry.digest)

      const { logs } = plugins
      const before = logs.added(plugin)
      const log = () => logs.since(plugin, before).slice(-LOG_ENTRIES_FOR_AGENT)
      const place = {
        id: plugin,
        scope,
        folder: await realpath(playground),
        dataFolder: workspaces.dataFolder(id),
      }
      try {
        const result = await callDraftCode(entry, target, { id: plugin, input }, (called, checked) =>
          plugins.native.callDraft(entry, { ...called, ...place, input: checked, signal }),
        )
        return { ok: true, result, log: log() }
      } catch (error) {
        return { ok: false, error: errorMessage(error), log: log() }
      }
    })
  }

  #fresh(state: PluginSetupState) {
    this.forget(state)
    return this.runtime(state)
  }

  async #read(state: PluginSetupState): Promise<RunningDraft | undefined> {
    const { id, draftPath, pluginId, runAllowed } = state
    if (draftPath === undefined) return undefined
    const workspace = this.#needs.workspaces.workspace(id)
    const root = await pluginDraftPath(workspace, draftPath)
    const draft = await indexPluginPackage(root)
    if (!draft.ok || draft.ignored?.length || publisherOf(draft.entry.id) !== PERSONAL_PUBLISHER)
      return undefined
    const { entry } = draft
    if (pluginId && entry.id !== pluginId) return undefined

    const playground = await draftPlayground(workspace, root)
    if (playground === undefined) return undefined
    // A link could give the draft any folder of the computer.
    if (needsPlayground(entry) && !(await makeRealFolder(playground))) return undefined
    const isAllowed =
      entry.manifest.entrypoints?.native !== undefined && runAllowed === draftRunKey(entry.manifest)
    return { setupId: id, plugin: draftPlugin(id), entry, playground, runAllowed: isAllowed }
  }
}

function refusalOf(runtime: RunningDraft | undefined): string | undefined {
  if (!runtime) return 'Prepare a valid draft first'
  if (!hasNativeCode(runtime)) return 'The draft has no native code to run'
  return runtime.runAllowed
    ? undefined
    : "The person hasn't allowed this draft's code to run, as it asks now. They can allow it under Try its code in the Overview"
}

function hasNativeCode({ entry }: RunningDraft) {
  return entry.manifest.entrypoints?.native !== undefined
}
