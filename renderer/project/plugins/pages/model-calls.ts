import type { PluginUiImage, PluginUiParams } from '#shared/plugins/pages/methods.ts'
import { PLUGIN_GENERATION_IMAGE_MAX_BYTES } from '#shared/plugins/pages/plugin-generation.ts'
import { PLUGIN_MODEL_IMAGE_MAX_BYTES, PLUGIN_MODEL_LIMITS } from '#shared/plugins/plugin-models.ts'
import { runPluginAssistant } from '../../../client/requests/plugin-assistant.ts'
import { completePluginModel, generatePluginMedia } from '../../../client/requests/plugin-pages.ts'
import { refuseUnless, type Caller, type CallingPage } from './page-caller.ts'

// The requests that cost the person money. A page may make them only while it is shown, and can stop them by name.

const MODEL_IMAGES = { count: PLUGIN_MODEL_LIMITS.images, bytes: PLUGIN_MODEL_IMAGE_MAX_BYTES }
const MEDIA_IMAGES = { count: 16, bytes: PLUGIN_GENERATION_IMAGE_MAX_BYTES }

export function completeModel({ call, ...request }: PluginUiParams['models.complete'], caller: Caller) {
  const { projectId, plugin, page, channel } = caller
  refuseUnless(page.shown, 'The panel is hidden. Ask a model while the person can see it.')
  checkImages(
    request.messages.flatMap((message) => message?.images ?? []),
    MODEL_IMAGES,
  )
  return channel.cancellable(call, async (signal) => {
    const messages = await Promise.all(request.messages.map(encodeRequestImages))
    refuseUnless(!signal.aborted, 'Cancelled')
    return completePluginModel(projectId, plugin, { ...request, messages }, signal)
  })
}

export function runAssistant({ call, ...request }: PluginUiParams['assistant.run'], caller: Caller) {
  const { projectId, plugin, panel, page, channel } = caller
  refuseDraftAssistant(page)
  refuseUnless(page.shown, 'The panel is hidden. Run the assistant while the person can see it.')
  checkImages(request.images ?? [], MODEL_IMAGES)
  return channel.cancellable(call, async (signal) => {
    const encoded = await encodeRequestImages(request)
    refuseUnless(!signal.aborted, 'Cancelled')
    return runPluginAssistant(
      projectId,
      plugin,
      panel,
      encoded,
      (event) => channel.send({ ...event, event: 'assistant', call }),
      signal,
    )
  })
}

export function refuseDraftAssistant({ panel }: CallingPage) {
  const refusal = "This panel has no assistant. A plugin's installed panels do, with the models capability."
  refuseUnless(!panel.draft, refusal)
}

export function generateMedia({ call, ...request }: PluginUiParams['media.generate'], caller: Caller) {
  const { projectId, plugin, page, channel } = caller
  refuseUnless(page.shown, 'The panel is hidden. Make things while the person can see it.')
  const images = request.images?.map((data) => ({ data }))
  checkImages(images ?? [], MEDIA_IMAGES)
  return channel.cancellable(call, async (signal, cancelled) => {
    const encoded = await encodeRequestImages({ ...request, images })
    refuseUnless(!signal.aborted, 'Cancelled')
    // What comes after the page has gone can only join the assets. Without that right it would be paid for and lost.
    const stopped = page.panel.capabilities.library ? cancelled : signal
    const made = await generatePluginMedia(projectId, plugin, encoded, stopped)
    page.hasMadeMedia = true
    const files = made.files.map((file) => ({
      ...file,
      data: new Blob([Uint8Array.fromBase64(file.data)], { type: file.type }),
    }))
    return { ...made, files }
  })
}

/** Images that are base64 already are the service's to measure. */
function checkImages(images: readonly PluginUiImage[], { count, bytes }: { count: number; bytes: number }) {
  refuseUnless(images.length <= count, `A request has at most ${count} images`)
  const fits = ({ data }: PluginUiImage) => typeof data === 'string' || data.size <= bytes
  refuseUnless(images.every(fits), `An image is at most ${Math.floor(bytes / 2 ** 20)} MB`)
}

/** Turns the Blobs among `images` into base64, which JSON can carry. */
async function encodeRequestImages<Holder extends { images?: PluginUiImage[] } | null>(holder: Holder) {
  if (!holder?.images) return holder
  const images = holder.images.map(async (image) =>
    typeof image.data === 'string'
      ? image
      : { data: (await image.data.bytes()).toBase64(), type: image.type ?? image.data.type },
  )
  return { ...holder, images: await Promise.all(images) }
}
