import type { RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectWindow } from '../../window/project-window.ts'

/** By request id, which is unique in the service. */
const running = new Map<string, AbortController>()

/** Claims or declines a request. It can be cancelled from here on, also while its code loads. */
export async function takeServiceRequest(
  projectWindow: ProjectWindow,
  event: RuntimeEvent<'plugin.panel.capture' | 'plugin.draft.capture' | 'plugin.page.tool'>,
) {
  const { request, expires } = event.data
  if (Date.now() > expires || running.has(request)) return
  const work = new AbortController()
  running.set(request, work)
  try {
    if (event.type === 'plugin.page.tool') {
      await (await import('./page-tool.ts')).onPageToolCall(projectWindow, event.data, work.signal)
    } else if (event.type === 'plugin.draft.capture') {
      await (await import('./panel-capture.ts')).captureBuilderDraft(projectWindow, event.data, work.signal)
    } else {
      await (await import('./panel-capture.ts')).onPanelCaptureRequest(projectWindow, event.data, work.signal)
    }
  } catch {
    // The service couldn't be reached for the claim or the last answer. It ends the request by its own timeout.
  } finally {
    running.delete(request)
  }
}

export function cancelServiceRequest(request: string) {
  running.get(request)?.abort()
}
