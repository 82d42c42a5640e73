/*
 * Plays a short audio sample from a button that also stops it. The outer component renders nothing
 * without an address and otherwise keys the inner one by it. The inner component keeps one audio
 * element in a ref and a four-value state that picks the label and icon. A press either pauses or
 * starts from the beginning, and the outcome of `play()` then settles the state.
 */
import { useEffect, useRef, useState } from 'react'
import { t } from '../../../i18n/translate.ts'
import { PlayIcon, SpinnerIcon, StopIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import './texts.ts'

interface VoiceSampleButtonProps {
  /** Without a sample there is no button. */
  url?: string
}

/** Plays the sample of a voice. */
export function VoiceSampleButton({ url }: VoiceSampleButtonProps) {
  // A new address remounts the button, so its state and player start afresh and the cleanup pauses
  // the old sample.
  return url && <SampleButton key={url} url={url} />
}

const LABELS = { idle: 'playSample', loading: 'loadingSample', playing: 'stopSample', failed: 'sampleFailed' }

function SampleButton({ url }: { url: string }) {
  const [state, setState] = useState<keyof typeof LABELS>('idle')
  const player = useRef<HTMLAudioElement>(undefined)
  useEffect(() => () => player.current?.pause(), [])

  const toggle = async () => {
    if (state === 'playing' || state === 'loading') {
      // Pausing while `play()` is pending rejects it with an `AbortError`, which the catch below
      // turns into idle, not failed.
      player.current!.pause()
      setState('idle')
      return
    }
    // The element is reused between presses, so the `ended` listener is attached once.
    const audio = (player.current ??= openSample(url, () => setState('idle')))
    setState('loading')
    try {
      await playFromStart(audio)
      // A press may have paused the sample while this waited.
      if (player.current === audio && !audio.paused) setState('playing')
    } catch (error) {
      if (player.current !== audio) return
      const wasStopped = (error as Error).name === 'AbortError'
      if (!wasStopped) player.current = undefined // the next press tries anew
      setState(wasStopped ? 'idle' : 'failed')
    }
  }
  return (
    <IconButton
      size="sm"
      label={t(`audioStudio.${LABELS[state]}`)}
      data-state={state}
      aria-busy={state === 'loading'}
      onClick={() => void toggle()}
    >
      {state === 'playing' && <StopIcon size="sm" />}
      {state === 'loading' && <SpinnerIcon size="sm" className="ui-spinner" />}
      {(state === 'idle' || state === 'failed') && <PlayIcon size="sm" />}
    </IconButton>
  )
}

function openSample(url: string, onEnd: () => void) {
  const audio = new Audio(url)
  audio.addEventListener('ended', onEnd)
  return audio
}

function playFromStart(audio: HTMLAudioElement) {
  audio.currentTime = 0
  return audio.play()
}
