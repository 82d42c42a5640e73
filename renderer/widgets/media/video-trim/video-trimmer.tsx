import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type CSSProperties,
  type HTMLAttributes,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
} from 'react'
import { t } from '../../../i18n/translate.ts'
import { PauseIcon, PlayIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { videoLength } from '../video-length.ts'
import { videoFrameThumbnails } from './trim-video.ts'
import { formatTrimTime, isWholeVideo, moveEdge, type Trim } from './trim.ts'
import './video-trim.css'
import './texts.ts'

interface FooterState {
  trim?: Trim
  duration?: number
  changed: boolean
  /** Resets the trim to the whole video. */
  reset: () => void
}

interface VideoTrimmerProps {
  url: string
  label: string
  loadSource: () => Promise<Blob>
  /** Without one the whole video is kept. */
  trim: Trim | undefined
  onTrimChange: (trim: Trim | undefined) => void
  /** Also pauses the video. */
  disabled: boolean
  renderFooter: (state: FooterState) => ReactNode
}

const FRAMES = 10
const FRAME_HEIGHT = 44
const STEP = 1
const FINE_STEP = 0.1
/** Playback that starts this close to the end restarts from the beginning. */
const REPLAY_MARGIN = 0.05
/** Seeking to the exact end shows no frame. */
const END_GUARD = 0.001

/** A video with a track on which the part to keep is chosen. */
export function VideoTrimmer({
  url,
  label,
  loadSource,
  trim,
  onTrimChange,
  disabled,
  renderFooter,
}: VideoTrimmerProps) {
  const video = useRef<HTMLVideoElement>(null)
  const [duration, setDuration] = useState<number>()
  const [position, setPosition] = useState(0)
  const [playing, setPlaying] = useState(false)
  const [error, setError] = useState<string>()
  const frames = useFrames(url, loadSource)

  const kept = trim ?? (duration ? { start: 0, end: duration } : undefined)
  const changed = kept !== undefined && duration !== undefined && !isWholeVideo(kept, duration)
  const pause = () => video.current!.pause()
  const moveTo = (time: number) => {
    video.current!.currentTime = time
    setPosition(time)
  }
  const seek = (time: number) => moveTo(Math.max(0, Math.min(time, duration ?? 0)))
  const setEdge = (edge: keyof Trim, time: number) => {
    const next = moveEdge(kept!, edge, time, duration!)
    onTrimChange(next)
    moveTo(next[edge])
  }
  const togglePlay = () => {
    if (!kept || disabled) return
    if (!video.current!.paused) return pause()
    const isOutside = position < kept.start || position >= kept.end - REPLAY_MARGIN
    if (changed && isOutside) seek(kept.start)
    video.current!.play().catch((failure: Error) => {
      if (failure.name !== 'AbortError') setError(t('videoTrim.unavailable'))
    })
  }

  usePlayhead(playing, () => {
    const { currentTime } = video.current!
    const isOver = changed && currentTime >= kept.end
    if (isOver) pause()
    if (isOver) moveTo(kept.end)
    else setPosition(currentTime)
  })
  useTrimFollower(trim, (time) => {
    pause()
    moveTo(Math.max(0, Math.min(time, (duration ?? 0) - END_GUARD)))
  })
  useEffect(() => {
    if (disabled) video.current!.pause()
  }, [disabled])

  const readDuration = async () => {
    const loaded = video.current!
    const length = await videoLength(loaded)
    if (video.current !== loaded) return
    if (length === undefined) return setError(t('videoTrim.unavailable'))
    setError(undefined)
    setDuration(length)
    moveTo(Math.min(trim?.start ?? 0, length - END_GUARD))
  }
  const giveUp = () => {
    setDuration(undefined)
    setError(t('videoTrim.unavailable'))
  }
  const handleKey = (event: KeyboardEvent, edge?: keyof Trim) => {
    if (isTyping(event.target)) return
    if (event.key === ' ' && !(event.target instanceof HTMLButtonElement)) {
      consume(event)
      togglePlay()
    }
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!direction) return
    consume(event)
    if (disabled) return
    const step = direction * (event.shiftKey ? FINE_STEP : STEP)
    if (edge && kept) setEdge(edge, kept[edge] + step)
    else seek(position + step)
  }
  return (
    <div className="video-trimmer" role="presentation" onKeyDown={handleKey}>
      {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- games' videos come without captions */}
      <video
        ref={video}
        src={url}
        preload="auto"
        playsInline
        aria-label={label}
        onClick={togglePlay}
        onPlay={() => setPlaying(true)}
        onPause={() => setPlaying(false)}
        onLoadedMetadata={readDuration}
        onError={giveUp}
      />
      <div className="video-trim-bar">
        <IconButton
          label={t(playing ? 'videoTrim.pause' : 'videoTrim.play')}
          disabled={disabled || !duration}
          onClick={togglePlay}
        >
          {playing ? <PauseIcon /> : <PlayIcon />}
        </IconButton>
        <TrimTrack
          {...{ duration, position, kept, disabled, frames }}
          onPress={pause}
          onSeek={seek}
          onEdge={setEdge}
          onKey={handleKey}
        />
        <span className="video-trim-times">
          {formatTrimTime(position)} / {formatTrimTime(duration ?? 0)}
        </span>
      </div>
      {error && (
        <p className="video-trim-error" role="alert">
          {error}
        </p>
      )}
      {renderFooter({ trim: kept, duration, changed, reset: () => onTrimChange(undefined) })}
    </div>
  )
}

interface TrimTrackProps {
  duration: number | undefined
  position: number
  kept: Trim | undefined
  disabled: boolean
  frames: readonly string[]
  onPress: () => void
  onSeek: (time: number) => void
  onEdge: (edge: keyof Trim, time: number) => void
  onKey: (event: KeyboardEvent, edge?: keyof Trim) => void
}

function TrimTrack({
  duration = 0,
  position,
  kept,
  disabled,
  frames,
  onPress,
  onSeek,
  onEdge,
  onKey,
}: TrimTrackProps) {
  const track = useRef<HTMLDivElement>(null)
  const drag = useRef<{ pointer: number; edge?: keyof Trim }>(undefined)
  const move = ({ clientX }: PointerEvent, edge?: keyof Trim) => {
    const { left, width } = track.current!.getBoundingClientRect()
    const time = width > 0 ? Math.max(0, Math.min((clientX - left) / width, 1)) * duration : 0
    if (edge) onEdge(edge, time)
    else onSeek(time)
  }
  const draggable = (edge?: keyof Trim) => ({
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0 || disabled || !kept) return
      event.stopPropagation()
      event.currentTarget.setPointerCapture(event.pointerId)
      onPress()
      drag.current = { pointer: event.pointerId, edge }
      move(event, edge)
    },
    onPointerMove(event: PointerEvent) {
      if (drag.current?.pointer === event.pointerId && drag.current.edge === edge) move(event, edge)
    },
    onPointerUp: () => (drag.current = undefined),
    onPointerCancel: () => (drag.current = undefined),
  })
  const at = (time: number) => `${duration > 0 ? (time / duration) * 100 : 0}%`
  const places = {
    '--trim-start': at(kept?.start ?? 0),
    '--trim-end': at(kept?.end ?? duration),
    '--trim-position': at(position),
  } as CSSProperties
  return (
    <div ref={track} className="video-trim-track nodrag" style={places}>
      <TrimSlider
        className="video-trim-strip"
        label={t('videoTrim.position')}
        {...{ duration, disabled }}
        value={position}
        {...draggable()}
        onKeyDown={onKey}
      >
        {frames.map((frame, index) => (
          <img key={index} src={frame} alt="" draggable={false} />
        ))}
        <span className="video-trim-cut is-before" />
        <span className="video-trim-cut is-after" />
        <span className="video-trim-playhead" />
      </TrimSlider>
      <span className="video-trim-kept" />
      {kept &&
        (['start', 'end'] as const).map((edge) => (
          <TrimSlider
            key={edge}
            className={`video-trim-handle is-${edge}`}
            label={t(`videoTrim.${edge}`)}
            {...{ duration, disabled }}
            value={kept[edge]}
            {...draggable(edge)}
            onKeyDown={(event) => onKey(event, edge)}
          />
        ))}
    </div>
  )
}

interface TrimSliderProps extends HTMLAttributes<HTMLDivElement> {
  label: string
  value: number
  duration: number
  disabled: boolean
}

function TrimSlider({ label, value, duration, disabled, ...rest }: TrimSliderProps) {
  return (
    <div
      role="slider"
      tabIndex={disabled ? -1 : 0}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={Number(duration.toFixed(1))}
      aria-valuenow={Number(value.toFixed(1))}
      aria-valuetext={formatTrimTime(value)}
      aria-disabled={disabled}
      {...rest}
    />
  )
}

function consume(event: KeyboardEvent) {
  event.preventDefault()
  event.stopPropagation()
}

function isTyping(target: EventTarget) {
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('input, textarea, [contenteditable]'))
  )
}

/** The pictures on the track. A video that can't be decoded has none. */
function useFrames(url: string, loadSource: () => Promise<Blob>): readonly string[] {
  const [strip, setStrip] = useState<{ url: string; frames: string[] }>()
  const load = useEffectEvent(async () => videoFrameThumbnails(await loadSource(), FRAMES, FRAME_HEIGHT))
  useEffect(() => {
    let current = true
    load().then(
      (frames) => current && setStrip({ url, frames }),
      () => {},
    )
    return () => {
      current = false
    }
  }, [url])
  return strip?.url === url ? strip.frames : []
}

function usePlayhead(playing: boolean, follow: () => void) {
  const step = useEffectEvent(follow)
  useEffect(() => {
    if (!playing) return
    let frame = requestAnimationFrame(function next() {
      step()
      frame = requestAnimationFrame(next)
    })
    return () => cancelAnimationFrame(frame)
  }, [playing])
}

/** Shows the edge that moved when the trim changes. */
function useTrimFollower(trim: Trim | undefined, show: (time: number) => void) {
  const shown = useRef(trim)
  const follow = useEffectEvent(show)
  useEffect(() => {
    const before = shown.current
    shown.current = trim
    if (before?.start === trim?.start && before?.end === trim?.end) return
    const onlyEndMoved = trim && (before?.start ?? 0) === trim.start
    follow(onlyEndMoved ? trim.end : (trim?.start ?? 0))
  }, [trim])
}
