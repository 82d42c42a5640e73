import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { PageToolAnswer } from '#shared/plugins/pages/api.ts'
import { WindowClaims, type ClaimFailure } from '../../core/http/window-claims.ts'
import type { PageToolRunner } from '../runtime/contributions/calls.ts'

/** How long the project's windows have to claim a call. */
export const PAGE_TOOL_START_MS = 15_000
/** How long a page has to answer a claimed call, unless its tool says otherwise. */
export const PAGE_TOOL_DEFAULT_MS = 60_000

const STATUS: Record<ClaimFailure, number> = {
  failed: 502,
  unclaimed: 504,
  timeout: 504,
  cancelled: 409,
  declined: 409,
}

export class PageToolError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode: number) {
    super(message)
    this.statusCode = statusCode
  }
}

export interface PageToolCall {
  projectId: string
  plugin: string
  version: string
  panel: string
  tool: string
  input: unknown
  signal?: AbortSignal
  timeoutMs?: number
  onProgress?: (text: string) => void
}

interface Needs {
  events: Pick<RuntimeEventBus, 'publish'>
  /** How many windows show a project. */
  windows: (projectId: string) => number
}

/** Tools that a panel's page answers. The service has no page, so each call goes to one of the project's windows. */
export class PluginPageTools {
  #needs: Needs
  #claims: WindowClaims<PageToolCall, unknown>

  constructor(needs: Needs) {
    this.#needs = needs
    this.#claims = new WindowClaims({
      windows: needs.windows,
      cancel: (projectId, request) => needs.events.publish(projectId, 'plugin.page.tool.cancel', { request }),
      error: (kind, message) => new PageToolError(message, STATUS[kind]),
    })
  }

  async call(call: PageToolCall): Promise<unknown> {
    const { projectId, plugin, version, panel, tool, input, signal } = call
    const { events, windows } = this.#needs
    if (signal?.aborted) throw new PageToolError('Cancelled', 409)
    if (windows(projectId) === 0)
      throw new PageToolError(
        `${plugin}'s ${tool} runs in its panel, so the project must be open in Brivalto. Ask the person to open it.`,
        409,
      )
    return this.#claims.request(projectId, call, {
      publish: (request, expires) =>
        events.publish(projectId, 'plugin.page.tool', {
          request,
          plugin,
          version,
          panel,
          tool,
          input,
          expires,
        }),
      startMs: PAGE_TOOL_START_MS,
      unclaimed: `No window of Brivalto took ${plugin}'s ${tool}. The project may not be showing there.`,
      signal,
    })
  }

  /** False when no call waits for this answer. */
  answer(projectId: string, request: string, answer: PageToolAnswer): boolean {
    const call = this.#claims.detail(projectId, request)
    if (!call) return false
    if ('declined' in answer) return this.#claims.decline(projectId, request, answer.declined)
    if ('error' in answer) return this.#claims.fail(projectId, request, answer.error)
    if ('result' in answer) return this.#claims.resolve(projectId, request, answer.result)
    if ('progress' in answer) {
      call.onProgress?.(answer.progress)
      return true
    }
    const { plugin, tool, timeoutMs = PAGE_TOOL_DEFAULT_MS } = call
    const late = `${plugin}'s ${tool} didn't answer in ${Math.round(timeoutMs / 1000)} seconds`
    return this.#claims.claim(projectId, request, timeoutMs, late)
  }

  /** While this holds, the panel's file changes belong to the tool's caller, who holds the workspace. */
  running(projectId: string, plugin: string, panel: string): boolean {
    return this.#claims.claimed(projectId).some((call) => call.plugin === plugin && call.panel === panel)
  }
}

/** Hands the calls of tools that name a panel to the project at the call's folder. */
export function pageToolRunner(
  pageTools: PluginPageTools,
  projectAt: (folder: string) => Promise<{ id: string } | undefined>,
  closing: AbortSignal,
): PageToolRunner {
  return async (
    { id: plugin, version },
    { name, panel, timeoutSeconds },
    { folder, input, signal, onProgress },
  ) => {
    const project = await projectAt(folder)
    if (!project)
      throw new PageToolError(
        `${plugin}'s ${name} runs in its panel, and this folder isn't a project in Brivalto`,
        409,
      )
    return pageTools.call({
      projectId: project.id,
      plugin,
      version,
      panel: panel!,
      tool: name,
      input,
      signal: signal ? AbortSignal.any([signal, closing]) : closing,
      timeoutMs: timeoutSeconds && timeoutSeconds * 1000,
      onProgress,
    })
  }
}
