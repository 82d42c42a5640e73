/*
 * Finds the plugins of a project folder that hear an event and calls their native hooks, with a
 * timeout per call. `listeners` resolves the folder afresh, keeps the active entries and filters
 * them by event; `notify`, `beforeImage` and `tools` build on it and reach a plugin through
 * `#call`. Notifications go out in parallel, image changes run one after another because each
 * builds on the last, and tool calls are handed to `passToolGate`. Nothing but the options is kept
 * between calls, so a changed plugin list counts from the next event on.
 */
import { asRecord } from '#shared/core/record.ts'
import { shortened } from '#shared/core/text-start.ts'
import type { PluginChange } from '#shared/media/tool-run.ts'
import { HOOK_NOTICE_MAX_CHARS, manifestHooks, type PluginHook } from '#shared/plugins/host/plugin-hooks.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { ToolHooks } from '../../agent/tool-hooks.ts'
import type { ToolRequest } from '../../tools/runner/tool-request.ts'
import type { ProjectResolution } from './admission.ts'
import { applyImageChange, imageHookInput } from './image-changes.ts'
import type { NativePlugins, ProjectCall } from './native-plugins.ts'
import { passToolGate, type Approvals, type ApproveToolCall } from './tool-gate.ts'

const NOTIFY_TIMEOUT_MS = 30_000
const IMAGE_TIMEOUT_MS = 10_000
const TOOL_TIMEOUT_MS = 10_000

export interface PluginNotice {
  plugin: string
  message: string
  tone: 'danger' | 'default'
}

interface Options {
  approvals: Approvals
  resolve(folder: string): Promise<ProjectResolution>
  native: Pick<NativePlugins, 'hook'>
  onNotice(folder: string, notice: PluginNotice): void
  onError(plugin: string, event: PluginHook, error: unknown): void
  /** Per plugin and call. */
  timeouts?: { notifyMs?: number; imageMs?: number; toolMs?: number }
}

/** Tells a project's plugins of its events. Most hooks only hear; the image hook and the tool gate act. */
export class PluginHooks {
  #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  /** The plugins that hear an event, in the project's order. When `strict`, a project that can't be resolved fails. */
  async listeners(folder: string, event: PluginHook, { strict = false } = {}): Promise<PluginIndexEntry[]> {
    // Without `strict`, a project that fails to resolve looks like one without plugins, which
    // suits mere announcements. The tool gate needs the rejection, or it would take an unresolved
    // project for one with no hooks to ask.
    const active = await (strict ? this.#active(folder) : this.#active(folder).catch(() => []))
    return active.filter((entry) => hears(entry, event))
  }

  /** Whether a plugin's code, or a page that reads the project's files, wants to know of file changes. */
  async wantsFiles(folder: string): Promise<boolean> {
    const active = await this.#active(folder).catch(() => [])
    return active.some((entry) => hears(entry, 'files.changed') || hasFilePages(entry))
  }

  /** Resolves when every plugin has answered. Never rejects. */
  async notify(folder: string, event: PluginHook, input: unknown): Promise<void> {
    const timeoutMs = this.#options.timeouts?.notifyMs ?? NOTIFY_TIMEOUT_MS
    const tell = async (plugin: PluginIndexEntry) => {
      // The catch sits inside the function for one plugin, so a hook that fails or times out
      // doesn't cut short the wait for the others in `Promise.all`.
      try {
        const notice = readNotice(await this.#call(plugin, event, { folder, input, timeoutMs }))
        if (notice) this.#options.onNotice(folder, { plugin: plugin.id, ...notice })
      } catch (error) {
        this.#options.onError(plugin.id, event, error)
      }
    }
    await Promise.all((await this.listeners(folder, event)).map(tell))
  }

  /** Each plugin sees the request as the one before left it. One that fails or answers badly is skipped. */
  async beforeImage(folder: string, asked: ToolRequest): Promise<ToolRequest> {
    const event = 'image.beforeGenerate'
    const timeoutMs = this.#options.timeouts?.imageMs ?? IMAGE_TIMEOUT_MS
    const pluginChanges: PluginChange[] = []
    let current = asked
    for (const plugin of await this.listeners(folder, event)) {
      try {
        const answer = await this.#call(plugin, event, { folder, input: imageHookInput(current), timeoutMs })
        const { request, fields } = applyImageChange(current, answer)
        if (fields.length > 0) pluginChanges.push({ plugin: plugin.id, version: plugin.version, fields })
        // Assigned after both the call and the change succeeded, so a failing plugin leaves
        // `current` as it was. With plugins A, B and C where B throws, C gets A's result.
        current = request
      } catch (error) {
        this.#options.onError(plugin.id, event, error)
      }
    }
    // `requestedPrompt` keeps the prompt from before the first plugin, however many changed it.
    // When no plugin reported a changed field, the caller gets back the very object it passed in.
    return pluginChanges.length > 0 ? { ...current, requestedPrompt: asked.prompt, pluginChanges } : asked
  }

  /** The gate before a project's tool calls. It reads the project's hooks anew for every call. */
  tools(folder: string, approve?: ApproveToolCall): ToolHooks {
    const event = 'tool.beforeCall'
    const timeoutMs = this.#options.timeouts?.toolMs ?? TOOL_TIMEOUT_MS
    return {
      // The signal travels both to the gate and, through `ask`, into the plugin's call, so
      // cancelling the tool call also reaches a hook that is still deciding.
      before: (call, signal) =>
        passToolGate(
          {
            approvals: this.#options.approvals,
            approve,
            hearers: () => this.listeners(folder, event, { strict: true }),
            ask: (plugin) => this.#call(plugin, event, { folder, input: call, signal, timeoutMs }),
            onError: (plugin, error) => this.#options.onError(plugin, event, error),
          },
          call,
          signal,
        ),
      after: (result) => this.notify(folder, 'tool.afterCall', result),
    }
  }

  async #active(folder: string) {
    const project = await this.#options.resolve(folder)
    if (!project.ok) throw new Error("Cannot resolve the project's tool hooks")
    // An entry counts if its status is active and it is actually there. The empty array makes
    // `flatMap` drop the others, so the order of the project's list survives.
    return project.plugins.flatMap(({ status, entry }) => (status === 'active' && entry ? entry : []))
  }

  #call({ id, version }: PluginIndexEntry, event: PluginHook, call: ProjectCall) {
    // The version comes last in the spread, so the call names the version that this project
    // resolved to, whatever `call` holds.
    return this.#options.native.hook(id, event, { ...call, version })
  }
}

function hears({ manifest }: PluginIndexEntry, event: PluginHook) {
  // Listing the hook in the manifest isn't enough: without a native entrypoint there is no code to
  // call.
  return Boolean(manifest.entrypoints?.native) && manifestHooks(manifest).includes(event)
}

function hasFilePages({ manifest }: PluginIndexEntry) {
  return Boolean(manifest.capabilities?.['project.files'] && manifest.contributes?.panels?.length)
}

function readNotice(answer: unknown): Omit<PluginNotice, 'plugin'> | undefined {
  const { notice, tone } = asRecord(answer)
  // An answer without a text, or with nothing but whitespace, is a normal silent answer and raises
  // no notice.
  if (typeof notice !== 'string' || !notice.trim()) return undefined
  return {
    message: shortened(notice.trim(), HOOK_NOTICE_MAX_CHARS),
    tone: tone === 'danger' ? tone : 'default',
  }
}
