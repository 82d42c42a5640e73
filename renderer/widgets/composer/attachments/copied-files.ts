import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import type { PickedFile } from './attachment-drafts.ts'

const IMAGE_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
}

/** Elements that a paste is under way for. */
const pasting = new WeakSet<EventTarget>()

/**
 * Lets the desktop paste files that were copied in a file manager, which a page can't see. Without such files the
 * desktop pastes as usual.
 */
export function handleClipboardFilePaste(
  event: KeyboardEvent,
  onFiles: (files: PickedFile[]) => void,
  onError?: (error: unknown) => void,
) {
  const clipboard = desktopBridge()?.clipboard
  const { target } = event
  if (!clipboard || !(target instanceof HTMLElement) || !isPaste(event)) return

  event.preventDefault()
  if (pasting.has(target)) return
  pasting.add(target)
  const paste = async () => {
    const copied = await clipboard.files()
    if (!target.isConnected || !target.contains(document.activeElement)) return
    if (copied.length === 0) return clipboard.paste()
    onFiles(
      copied.map(({ relativePath, name, bytes, lastModified }) => {
        const type = IMAGE_TYPES[name.slice(name.lastIndexOf('.') + 1).toLowerCase()]
        return { relativePath, file: new File([bytes], name, { lastModified, type }) }
      }),
    )
  }
  void paste()
    .catch((error) => onError?.(error))
    .finally(() => pasting.delete(target))
}

function isPaste(event: KeyboardEvent) {
  return (
    !event.defaultPrevented &&
    !isComposingKey(event) &&
    (event.metaKey || event.ctrlKey) &&
    !event.altKey &&
    !event.shiftKey &&
    event.key.toLowerCase() === 'v'
  )
}
