import { useCallback, useEffect, useState } from 'react'

const COPIED_TIME = 1500

/** Copies a text and briefly remembers which one: by its id or, without one, by the text itself. */
export function useCopied(time = COPIED_TIME) {
  const [copiedId, setCopiedId] = useState<string>()
  const [failedId, setFailedId] = useState<string>()
  useEffect(() => {
    if (copiedId === undefined) return
    const timer = setTimeout(() => setCopiedId(undefined), time)
    return () => clearTimeout(timer)
  }, [copiedId, time])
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
