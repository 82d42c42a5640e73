import type { RuntimeEventData } from '#shared/core/event-data.ts'
import { PANEL_SCREENSHOT_CAPTURE_MS } from '#shared/plugins/pages/protocol.ts'
import { errorText } from '../../../client/api-error.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { sendDraftCapture } from '../../../client/requests/plugin-builder.ts'
import { sendPanelCapture } from '../../../client/requests/plugin-pages.ts'
import { capturePreviewImage } from '../../panels/preview-capture.ts'
import type { ProjectWindow } from '../../window/project-window.ts'
import { currentAppearance } from '../pages/page-theme.ts'
import { pluginPages } from '../pages/plugin-page.ts'
import type { PluginPanel } from '../plugin-contributions.ts'
import { pollFor } from '../poll-for.ts'
import { findPluginPanel, pluginPanelKey } from '../window-panels.ts'

const PANEL_RECORD_TIMEOUT = 3000
/** Kept before each of the service's deadlines, so that the answer gets there in time. */
const ANSWER_MARGIN = 1500
/** For what a page draws after it has said "ready". */
const SETTLE_TIME = 600
const MAX_WIDTH = 1600

/** Gives the agent its screenshot of a plugin's panel. */
export async function onPanelCaptureRequest(
  projectWindow: ProjectWindow,
  { request, plugin, panel: id, expires }: RuntimeEventData['plugin.panel.capture'],
  signal: AbortSignal,
) {
  const answer = sendPanelCapture.bind(undefined, projectWindow.projectId, request)
  if (!desktopBridge()?.capturePage) {
    await answer({
      declined: 'Panels can only be captured in the desktop app; this window is a browser.',
    })
    return
  }
  const find = () => findPluginPanel(projectWindow, plugin, id)
  if (!find()) projectWindow.raisePluginsRevision() // the agent may have just made it
  const panel = await pollFor(find, Math.min(expires - ANSWER_MARGIN, Date.now() + PANEL_RECORD_TIMEOUT))
  if (!panel) {
    const declined = `${plugin}'s panel ${id} isn't available in this project's window: the plugin may be off here, or the panel hidden by its \`when\`.`
    await answer({ declined })
    return
  }
  if (!(await answer({ started: true }))) return

  const deadline = Date.now() + PANEL_SCREENSHOT_CAPTURE_MS - ANSWER_MARGIN
  const outcome = await capturePluginPanel(projectWindow, panel, deadline, signal)
  if (signal.aborted) return
  await answer(outcome).catch((error) =>
    answer({ error: `The capture couldn't be sent: ${errorText(error)}` }),
  )
}

/** Gives a Plugin Builder workspace's agent its screenshot of the draft that it has just prepared. */
export async function captureBuilderDraft(
  projectWindow: ProjectWindow,
  { setupId, request, panel: id, revision, expires }: RuntimeEventData['plugin.draft.capture'],
  signal: AbortSignal,
) {
  if (!desktopBridge()?.capturePage) return // another window may be able to
  const find = () =>
    projectWindow.state.contributions.panels.find(
      (panel) => panel.draft && panel.id === (id ?? panel.id) && panel.url.includes(`revision=${revision}`),
    )
  if (!find()) projectWindow.raisePluginsRevision()
  const deadline = expires - ANSWER_MARGIN
  const panel = await pollFor(find, deadline, signal)
  const outcome = panel
    ? await capturePluginPanel(projectWindow, panel, deadline, signal)
    : { error: "The workspace's preview hasn't loaded this draft yet. Try again in a moment." }
  await sendDraftCapture(setupId, request, outcome)
}

let lastCapture: Promise<unknown> = Promise.resolve()

/** Shows a panel for the time of its picture. One capture at a time, so that two never fight over the layout. */
function capturePluginPanel(
  projectWindow: ProjectWindow,
  panel: PluginPanel,
  deadline: number,
  signal: AbortSignal,
) {
  const capture = lastCapture.then(async () => {
    if (signal.aborted) return { error: 'Cancelled' }
    const { body, restore } = projectWindow.host.showPanelBriefly(pluginPanelKey(panel))
    try {
      // The panel may still show the page of an earlier package.
      const isCurrent = () => pluginPages(projectWindow).get(pluginPanelKey(panel))?.panel.url === panel.url
      const findFrame = () => (isCurrent() && body.querySelector('iframe[data-ready]')) || undefined
      const frame = await pollFor(findFrame, deadline, signal)
      if (frame) await new Promise((resolve) => setTimeout(resolve, SETTLE_TIME))
      if (signal.aborted) return { error: 'Cancelled' }
      return frame ? await takePicture(panel, body) : { error: "The panel didn't finish loading in time." }
    } catch (error) {
      return { error: `The panel couldn't be captured: ${errorText(error)}` }
    } finally {
      restore()
    }
  })
  lastCapture = capture
  return capture
}

async function takePicture(panel: PluginPanel, body: HTMLElement) {
  const picture = await capturePreviewImage(body, MAX_WIDTH)
  if (!picture) return { error: 'The panel has no size to capture. Ask the person to show it.' }
  const { blob, width, height } = picture
  const mediaType = blob.type === 'image/png' ? ('image/png' as const) : ('image/webp' as const)
  const data = (await blob.bytes()).toBase64()
  return { image: { panel: panel.id, mediaType, data, width, height, theme: currentAppearance() } }
}
