import { useCallback, useEffect, useState } from 'react'

const COPIED_TIME = 1500

/** Copies texts, and knows for a moment which one it was. */
export function useCopied() {
  const [copiedId, setCopiedId] = useState<string>()
  useEffect(() => {
    if (copiedId === undefined) return
    const timer = setTimeout(() => setCopiedId(undefined), COPIED_TIME)
    return () => clearTimeout(timer)
  }, [copiedId])
  const copy = useCallback((id: string, text: string) => {
    void navigator.clipboard.writeText(text).then(
      () => setCopiedId(id),
      () => {}, // the text can still be selected
    )
  }, [])
  return { copiedId, copy }
}
