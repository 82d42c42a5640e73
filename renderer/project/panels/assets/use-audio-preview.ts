import { useEffect, useState } from 'react'
import { opaqueBlobUrl } from '../../../client/blob-url.ts'

interface Sound {
  id: string
  preview: string
}

export type SoundState = 'loading' | 'playing' | 'paused'

/** Plays the preview of one result at a time. A sound that can't be played just stops. */
export function useAudioPreview() {
  const [sound, setSound] = useState<Sound & { audio: HTMLAudioElement }>()
  const [state, setState] = useState<SoundState>('loading')
  useEffect(() => {
    if (!sound) return
    const { audio, preview } = sound
    const leave = new AbortController()
    const { signal } = leave
    audio.addEventListener('playing', () => setState('playing'), { signal })
    audio.addEventListener('pause', () => setState('paused'), { signal })
    Promise.try(() => {
      audio.setAttribute('src', audioPreviewSource(preview, signal))
      return audio.play()
    }).catch(() => signal.aborted || setSound(undefined))
    return () => {
      leave.abort()
      audio.pause()
      audio.removeAttribute('src')
      audio.load() // ends the download
    }
  }, [sound])

  const toggle = (next: Sound) => {
    if (sound?.id !== next.id) {
      setState('loading')
      setSound({ ...next, audio: new Audio() })
    } else if (sound.audio.paused) sound.audio.play().catch(() => {})
    else sound.audio.pause()
  }
  return {
    stateOf: (id: string) => (sound?.id === id ? state : undefined),
    toggle,
    stop: () => setSound(undefined),
  }
}

/** An https address as it is; a data address as an object URL that is revoked when `until` aborts. */
export function audioPreviewSource(preview: string, until: AbortSignal): string {
  if (preview.startsWith('https://')) return preview
  const type = preview.slice('data:'.length, preview.indexOf(';'))
  const bytes = Uint8Array.fromBase64(preview.slice(preview.indexOf(',') + 1))
  const url = opaqueBlobUrl(new Blob([bytes], { type }))
  until.addEventListener('abort', () => URL.revokeObjectURL(url))
  return url
}
