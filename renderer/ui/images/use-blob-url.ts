import { useEffect, useState } from 'react'
import { blobUrl } from '../../client/blob-url.ts'

/** An address for a blob that lasts as long as the component shows it. */
export function useBlobUrl(blob: Blob | null | undefined): string | undefined {
  const [shown, setShown] = useState<{ blob: Blob; url: string }>()
  useEffect(() => {
    if (!blob) return
    const leave = new AbortController()
    blobUrl(blob, leave.signal).then(
      (url) => leave.signal.aborted || setShown({ blob, url }),
      () => {}, // a file that can no longer be read shows no picture
    )
    return () => {
      leave.abort()
      setShown(undefined) // its address is revoked, and the same blob may come back
    }
  }, [blob])
  return shown && shown.blob === blob ? shown.url : undefined
}
