/*
 * Plays video and audio inside a node with a shared set of controls. One hook owns the media
 * element's ref and state and returns two bundles: props for the media tag and props for the
 * control bar. Events from the element feed the state, the state draws the bar, and the bar's
 * callbacks act on the element through the ref. Times are kept in milliseconds here, while the
 * element counts in seconds.
 */
import { useRef, useState, type CSSProperties, type ReactEventHandler, type SyntheticEvent } from 'react'
import { t } from '../../../i18n/translate.ts'
import { MutedIcon, PauseIcon, PlayIcon, VolumeIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { clamp } from '../../model/board-layout.ts'
import '../texts.ts'
import './media.css'
import './texts.ts'

const WAVEFORM_HEIGHTS = [8, 13, 21, 34, 17, 11, 25, 42, 56, 31, 18, 12, 28, 38, 22, 14, 9]
/**
 * Milliseconds, like the slider's range. The slider can only rest on multiples of 40, so with a
 * total of 5010 the furthest position a person can pick is 5000.
 */
const SEEK_STEP = 40

interface PlayerProps {
  src: string
  onError: () => void
}

export function InlineVideoPlayer(
  props: PlayerProps & { onLoadedMetadata: ReactEventHandler<HTMLVideoElement> },
) {
  // The hook's bundle is spread after the props and wins on a shared name. It has no
  // onLoadedMetadata or onError, so the caller's handlers stay in place.
  const { element, controls } = usePlayer<HTMLVideoElement>(props.src)
  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- generated clips have no captions */}
      <video {...props} {...element} draggable={false} playsInline />
      <InlineMediaControls label={t('assetCanvas.node.video')} {...controls} />
    </>
  )
}

export function InlineAudioPlayer(props: PlayerProps) {
  const { element, controls } = usePlayer<HTMLAudioElement>(props.src)
  return (
    <div className="canvas-audio-player">
      <AudioWaveform played={controls.totalMs && controls.currentMs / controls.totalMs} />
      {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- the node's prompt is the transcript */}
      <audio {...props} {...element} />
      <InlineMediaControls label={t('assetCanvas.node.audio')} {...controls} />
    </div>
  )
}

/** A decoration: the bars are the same for every sound. `played` runs from 0 to 1. */
function AudioWaveform({ played }: { played: number }) {
  // With 17 bars and half of the sound played the threshold is 8.5, so bars 0 to 8 are marked. At
  // 0 none is.
  return (
    <div className="canvas-audio-waveform" aria-hidden>
      {WAVEFORM_HEIGHTS.map((height, index) => (
        <span
          key={index}
          className={index < played * WAVEFORM_HEIGHTS.length ? 'is-played' : undefined}
          style={{ height }}
        />
      ))}
    </div>
  )
}

const STOPPED = { playing: false, currentMs: 0, totalMs: 0 }

function usePlayer<Media extends HTMLMediaElement>(src: string) {
  const ref = useRef<Media>(null)
  // Progress is stored with the source it was measured on, so a new source shows as stopped in its
  // first render, without an effect to reset it. Muting is held apart and survives the change.
  const [tracked, setTracked] = useState({ src, progress: STOPPED })
  const [muted, setMuted] = useState(false)
  const track = ({ currentTarget: { paused, currentTime, duration } }: SyntheticEvent<Media>) => {
    // The duration is NaN before the metadata has loaded and Infinity for an unbounded stream.
    // Both become 0, which disables the controls.
    const totalMs = Number.isFinite(duration) ? duration * 1000 : 0
    setTracked({ src, progress: { playing: !paused, currentMs: currentTime * 1000, totalMs } })
  }
  const progress = tracked.src === src ? tracked.progress : STOPPED
  return {
    element: {
      ref,
      muted,
      preload: 'metadata',
      onPlay: track,
      onPause: track,
      onSeeking: track,
      onTimeUpdate: track,
      onDurationChange: track,
    },
    controls: {
      ...progress,
      muted,
      disabled: progress.totalMs === 0,
      // A refused play() leaves the player paused, which the button shows.
      onToggle: () => (ref.current!.paused ? void ref.current!.play().catch(() => {}) : ref.current!.pause()),
      // The element takes the new time, and the state follows at once so that the slider stays
      // under the pointer instead of waiting for the next media event. The ref is set as long as
      // the media tag is mounted beside its controls.
      onSeek: (milliseconds: number) => {
        ref.current!.currentTime = milliseconds / 1000
        setTracked({ src, progress: { ...progress, currentMs: milliseconds } })
      },
      onToggleMuted: () => setMuted(!muted),
    },
  }
}

/**
 * Derived from the hook, so a field added to its controls reaches this type without a second
 * declaration.
 */
type ControlsProps = ReturnType<typeof usePlayer>['controls'] & { label: string }

export function InlineMediaControls({ label, playing, muted, disabled, ...player }: ControlsProps) {
  // Total and position are bounded here, so a reported time beyond the duration can't push the
  // slider past its end. A total of 0 also gives a progress of 0% instead of a division by zero.
  const total = Math.max(0, player.totalMs)
  const position = clamp(player.currentMs, 0, total)
  // Stops presses and double clicks on the controls from bubbling to handlers further up, which
  // could otherwise act on them while a person is seeking.
  const keepFromBoard = (event: SyntheticEvent) => event.stopPropagation()
  return (
    <div
      className="canvas-media-controls nodrag nopan nokey"
      role="presentation"
      onPointerDown={keepFromBoard}
      onDoubleClick={keepFromBoard}
    >
      <IconButton
        size="sm"
        label={t(playing ? 'assetCanvas.pause' : 'assetCanvas.play', { label })}
        disabled={disabled}
        onClick={player.onToggle}
      >
        {playing ? <PauseIcon size="sm" /> : <PlayIcon size="sm" />}
      </IconButton>
      <span>{formatPlayTime(position)}</span>
      <input
        type="range"
        aria-label={t('assetCanvas.position', { label })}
        aria-valuetext={formatPlayTime(position)}
        max={total}
        step={SEEK_STEP}
        value={position}
        disabled={disabled}
        style={{ '--video-progress': `${total && (position / total) * 100}%` } as CSSProperties}
        onChange={(event) => player.onSeek(event.target.valueAsNumber)}
      />
      <span>{formatPlayTime(total)}</span>
      <IconButton
        size="sm"
        label={t(muted ? 'assetCanvas.unmute' : 'assetCanvas.mute', { label })}
        disabled={disabled}
        onClick={player.onToggleMuted}
      >
        {muted ? <MutedIcon size="sm" /> : <VolumeIcon size="sm" />}
      </IconButton>
    </div>
  )
}

export function formatPlayTime(milliseconds: number): string {
  // Part seconds are dropped and negative times count as 0, so 65900 becomes "1:05". Minutes don't
  // roll over into hours: 3600000 gives "60:00".
  const seconds = Math.max(0, Math.floor(milliseconds / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
