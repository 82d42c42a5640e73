import { useCallback, useEffect, useState } from 'react'

const COPIED_TIME = 1500

/** Copies a text and briefly remembers which one: by its id or, without one, by the text itself. */
export function useCopied() {
  const [copiedId, setCopiedId] = useState<string>()
  const [failedId, setFailedId] = useState<string>()
  useEffect(() => {
    if (copiedId === undefined) return
    const timer = setTimeout(() => setCopiedId(undefined), COPIED_TIME)
    return () => clearTimeout(timer)
  }, [copiedId])
  const copy = useCallback(async (id: string, text = id) => {
    setFailedId(undefined)
    try {
      await navigator.clipboard.writeText(text)
      setCopiedId(id)
    } catch {
      setFailedId(id) // the text can still be selected
    }
  }, [])
  return { copiedId, failedId, copy }
}
