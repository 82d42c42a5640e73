import { useEffect, useEffectEvent, useState, type RefObject } from 'react'
import type { PickedFile } from '../attachments/attachment-drafts.ts'
import { hasDraggedFiles, readDroppedEntries } from '../attachments/dropped-files.ts'

interface FileDropOptions {
  box: RefObject<HTMLElement | null>
  /** Selects what lies around the box, where files are meant for it too. */
  area?: string
  /** Without it no files are taken. */
  onFiles?: (files: PickedFile[]) => void
  onError: (error: unknown) => void
}

/** Takes files from outside the window, and returns whether some are being dragged over the place for them. */
export function useFileDrop({ box, area, onFiles, onError }: FileDropOptions): boolean {
  const [isOver, setOver] = useState(false)
  const take = useEffectEvent((data: DataTransfer) => {
    readDroppedEntries(data)
      .then((files) => files.length > 0 && onFiles?.(files))
      .catch(onError)
  })
  const isTaking = onFiles !== undefined

  useEffect(() => {
    if (!isTaking) return
    const ending = new AbortController()
    const { signal } = ending
    // A picture of the page counts as a file too, and moving it by accident is no wish to attach it.
    let isOwnDrag = false
    window.addEventListener('dragstart', () => (isOwnDrag = true), { capture: true, signal })
    // Not "dragend", which an element that is gone by then doesn't send. Pointers rest during a drag.
    window.addEventListener('pointermove', () => (isOwnDrag = false), { capture: true, signal })

    const isPlace = (node: EventTarget) =>
      node === box.current || (area !== undefined && node instanceof Element && node.matches(area))
    const on = (type: 'dragenter' | 'dragover' | 'drop', handle: (data: DataTransfer) => void) =>
      window.addEventListener(
        type,
        (event) => {
          const { dataTransfer } = event
          const isTaken =
            dataTransfer !== null &&
            !isOwnDrag &&
            hasDraggedFiles(dataTransfer) &&
            event.composedPath().some(isPlace)
          setOver(isTaken && type !== 'drop')
          if (!isTaken) return
          event.preventDefault()
          event.stopPropagation() // keep it from the editor
          handle(dataTransfer)
        },
        { capture: true, signal },
      )
    on('dragenter', () => {})
    on('dragover', (data) => (data.dropEffect = 'copy'))
    on('drop', take)
    const leave = ({ relatedTarget }: DragEvent) => relatedTarget === null && setOver(false)
    window.addEventListener('dragleave', leave, { capture: true, signal })
    return () => {
      ending.abort()
      setOver(false)
    }
  }, [area, box, isTaking])
  return isOver
}
