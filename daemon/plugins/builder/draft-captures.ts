/*
 * Turns a request sent to a project's windows and an answer that comes back through a separate
 * call into one awaited result. `capture` checks the draft, stores a promise under a random
 * request id and publishes that id; `answerCapture` finds the promise by the id and settles it. An
 * answer, a cancellation or the timeout may come first, and the later ones have no effect.
 */
import { randomUUID } from 'node:crypto'
import type { RuntimeEventData } from '#shared/core/event-data.ts'
import type { DraftCaptureAnswer } from '#shared/plugins/builder/api.ts'
import type { PanelCapture } from '#shared/plugins/pages/api.ts'
import type { DraftRuns } from './draft-runs.ts'
import type { PluginSetupManager } from './plugin-setup.ts'

const DRAFT_CAPTURE_TIMEOUT_MS = 15_000

interface Needs {
  workspaces: PluginSetupManager
  runs: DraftRuns
  /** Asks the project's windows for the picture. */
  publish: (projectId: string, request: RuntimeEventData['plugin.draft.capture']) => void
}

interface Waiting extends PromiseWithResolvers<PanelCapture> {
  setupId: string
}

/** Lets a workspace's agent see its draft's panels, as a window of the desktop application shows them. */
export class DraftCaptures {
  #needs: Needs
  #waiting = new Map<string, Waiting>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async capture(setupId: string, panel: string | undefined, signal?: AbortSignal): Promise<PanelCapture> {
    const { workspaces, runs, publish } = this.#needs
    const { projectId } = await workspaces.load(setupId)
    // Reads the draft anew, so that the panel check and the published revision match the files as
    // they are now, not as they were up to a second ago.
    const draft = await runs.draftRuntime(projectId, { fresh: true })
    const panels = draft?.entry.manifest.contributes?.panels ?? []
    if (!draft || panels.length === 0)
      throw new Error('The draft has no panel to see. Prepare a valid draft with a panel first')
    if (panel !== undefined && !panels.some(({ id }) => id === panel))
      throw new Error(`The draft has no panel ${panel}. Its panels: ${panels.map(({ id }) => id).join(', ')}`)
    // An abort during the awaits above would go unnoticed, because a listener added to an aborted
    // signal is never called.
    if (signal?.aborted) throw new Error('Cancelled')

    const request = randomUUID()
    const waiting = { setupId, ...Promise.withResolvers<PanelCapture>() }
    // Stored before publishing, so that even an immediate answer finds it.
    this.#waiting.set(request, waiting)
    const cancel = () => waiting.reject(new Error('Cancelled'))
    signal?.addEventListener('abort', cancel)
    const timer = setTimeout(() => {
      const message =
        'Nobody answered: the preview can only be seen while this workspace is open in the desktop app. Ask the person to open it, or to look at the preview themselves'
      waiting.reject(new Error(message))
    }, DRAFT_CAPTURE_TIMEOUT_MS)
    try {
      publish(projectId, {
        setupId,
        request,
        ...(panel !== undefined && { panel }),
        revision: draft.entry.digest.slice(0, 16),
        expires: Date.now() + DRAFT_CAPTURE_TIMEOUT_MS,
      })
      // The `await` matters: with a plain `return`, the cleanup would run at once and no answer
      // could find its request.
      return await waiting.promise
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
      this.#waiting.delete(request)
    }
  }

  /** False when no capture of the workspace waits for this answer. */
  answerCapture(setupId: string, request: string, answer: DraftCaptureAnswer): boolean {
    const waiting = this.#waiting.get(request)
    // Covers an unknown request as well as one of another workspace, which stays waiting for its
    // own answer.
    if (waiting?.setupId !== setupId) return false
    // Removed here and not only in the cleanup of `capture`, which runs later, so a second answer
    // gets false.
    this.#waiting.delete(request)
    if ('image' in answer) waiting.resolve(answer.image)
    else waiting.reject(new Error(answer.error))
    return true
  }
}
