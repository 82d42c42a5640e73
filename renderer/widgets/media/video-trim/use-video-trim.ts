import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../../client/api-error.ts'
import { t } from '../../../i18n/translate.ts'
import { trimVideo } from './trim-video.ts'
import type { Trim } from './trim.ts'
import './texts.ts'

interface Saving {
  progress: number
  cancel: () => void
  /** The trimmed file is being stored, which can't be cancelled any more. */
  uploading: boolean
}

/** The chosen part of a video, and saving it. */
export function useVideoTrim(
  loadSource: () => Promise<Blob>,
  onSave: (trimmed: Blob, trim: Trim) => Promise<void>,
) {
  const [trim, setTrim] = useState<Trim>()
  const [saving, setSaving] = useState<Saving>()
  const [error, setError] = useState<string>()
  const running = useRef<AbortController>(undefined)
  useEffect(() => () => running.current?.abort(), [])

  const source = useRef<Promise<Blob>>(undefined)
  const file = () =>
    (source.current ??= loadSource().catch((failure) => {
      source.current = undefined // so that saving again reads it again
      throw failure
    }))

  const save = async (kept: Trim) => {
    if (running.current) return
    setError(undefined)
    const controller = (running.current = new AbortController())
    const cancel = () => controller.abort()
    const { signal } = controller
    setSaving({ progress: 0, cancel, uploading: false })
    try {
      const onProgress = (progress: number) => {
        if (!signal.aborted) setSaving({ progress, cancel, uploading: false })
      }
      const trimmed = await trimVideo(await file(), kept, { signal, onProgress })
      if (signal.aborted) return
      setSaving({ progress: 1, cancel, uploading: true })
      await onSave(trimmed, kept)
      setTrim(undefined)
    } catch (failure) {
      if (!signal.aborted) setError(t('videoTrim.failed', { error: errorText(failure) }))
    } finally {
      running.current = undefined
      setSaving(undefined)
    }
  }
  return { file, trim, setTrim, saving, error, save }
}
