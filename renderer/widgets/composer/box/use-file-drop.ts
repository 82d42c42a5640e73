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

/** Takes dropped files, and returns whether some are being dragged over the place for them. */
export function useFileDrop({ box, area, onFiles, onError }: FileDropOptions): boolean {
  // Counts dragenter minus dragleave, since every child element fires both.
  const [entered, setEntered] = useState(0)
  const take = useEffectEvent((data: DataTransfer) => {
    readDroppedEntries(data)
      .then((files) => files.length > 0 && onFiles?.(files))
      .catch(onError)
  })
  const isTaking = onFiles !== undefined

  useEffect(() => {
    if (!isTaking) return
    const ending = new AbortController()
    const on = (
      type: 'dragenter' | 'dragover' | 'dragleave' | 'drop',
      handle: (data: DataTransfer) => void,
    ) =>
      window.addEventListener(
        type,
        (event) => {
          const isPlace = (node: EventTarget) =>
            node === box.current || (area !== undefined && node instanceof Element && node.matches(area))
          if (!event.dataTransfer || !hasDraggedFiles(event.dataTransfer)) return
          if (!event.composedPath().some(isPlace)) return
          event.preventDefault()
          event.stopPropagation() // keep it from the editor
          handle(event.dataTransfer)
        },
        { capture: true, signal: ending.signal },
      )
    on('dragenter', () => setEntered((count) => count + 1))
    on('dragover', (data) => (data.dropEffect = 'copy'))
    on('dragleave', () => setEntered((count) => Math.max(count - 1, 0)))
    on('drop', (data) => {
      setEntered(0)
      take(data)
    })
    return () => {
      ending.abort()
      setEntered(0)
    }
  }, [area, box, isTaking])
  return entered > 0
}
