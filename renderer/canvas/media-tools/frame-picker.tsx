import { useEffect, useRef, useState, type ReactNode } from 'react'
import { MAX_MEDIA_FRAMES } from '#shared/media/media-tools.ts'
import { t } from '../../i18n/translate.ts'
import { ChevronLeftIcon, ChevronRightIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { videoLength } from '../../widgets/media/video-length.ts'
import { clamp } from '../model/board-layout.ts'
import './texts.ts'

const FRAMES_PER_PAGE = 40

interface Sampling {
  fps: number
  /** In seconds, like `duration`. */
  startTime: number
  duration?: number
}

interface FramePickerProps extends Sampling {
  url: string | undefined
  /** Ascending. */
  selected: number[]
  showsSelection: boolean
  /** Must be stable. It hears every frame whenever their number changes. */
  onSelected: (frames: number[]) => void
  onPreviewUnavailable: (isUnavailable: boolean) => void
  /** The host's controls, above the frames. */
  children: ReactNode
}

export function frameCount(videoLength: number, { fps, startTime, duration }: Sampling): number {
  const span = clamp(duration ?? videoLength, 0, videoLength - startTime)
  const isCountable = fps > 0 && Number.isFinite(fps) && Number.isFinite(span)
  return isCountable ? Math.min(MAX_MEDIA_FRAMES, Math.ceil(span * fps)) : 0
}

export function FramePicker(props: FramePickerProps) {
  const { url, fps, startTime, selected, showsSelection, onSelected, onPreviewUnavailable, children } = props
  const video = useRef<HTMLVideoElement>(null)
  const [length, setLength] = useState(0)
  const [current, setCurrent] = useState(0)
  const count = frameCount(length, props)
  useEffect(() => onSelected(allFrames(count)), [count, onSelected])

  const toggle = (frame: number) => {
    video.current!.pause()
    video.current!.currentTime = startTime + frame / fps
    setCurrent(frame)
    onSelected(allFrames(count).filter((other) => selected.includes(other) !== (other === frame)))
  }
  return (
    <div className="canvas-compose-columns">
      <div className="canvas-compose-preview">
        {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- games' videos come without captions */}
        <video
          ref={video}
          src={url}
          controls
          preload="metadata"
          aria-label={t('assetCanvas.mediaTools.animationPreview')}
          onLoadedMetadata={async ({ currentTarget }) => {
            const duration = await videoLength(currentTarget)
            setLength(duration ?? 0)
            onPreviewUnavailable(duration === undefined)
          }}
          onError={() => onPreviewUnavailable(true)}
          onTimeUpdate={({ currentTarget: { paused, currentTime } }) => {
            if (!paused) setCurrent(clamp(Math.floor((currentTime - startTime) * fps), 0, count - 1))
          }}
        />
      </div>
      <div className="canvas-compose-settings">
        {children}
        {showsSelection && count > 0 && (
          <FrameStrip
            key={count}
            count={count}
            current={current}
            selected={selected}
            onSelected={onSelected}
            onToggle={toggle}
          />
        )}
      </div>
    </div>
  )
}

interface FrameStripProps extends Pick<FramePickerProps, 'selected' | 'onSelected'> {
  count: number
  current: number
  onToggle: (frame: number) => void
}

function FrameStrip({ count, current, selected, onSelected, onToggle }: FrameStripProps) {
  const [page, setPage] = useState(0)
  const pages = Math.ceil(count / FRAMES_PER_PAGE)
  const frames = allFrames(count)
  return (
    <div className="canvas-frames">
      <header>
        <span role="status">{t('assetCanvas.mediaTools.selectedFrames', { count: selected.length })}</span>
        <Button size="sm" variant="ghost" onClick={() => onSelected(frames)}>
          {t('assetCanvas.mediaTools.selectAll')}
        </Button>
        <Button size="sm" variant="ghost" disabled={selected.length === 0} onClick={() => onSelected([])}>
          {t('assetCanvas.mediaTools.clearSelection')}
        </Button>
      </header>
      <div className="canvas-frame-strip">
        {frames.slice(page * FRAMES_PER_PAGE, (page + 1) * FRAMES_PER_PAGE).map((frame) => (
          <button
            key={frame}
            type="button"
            aria-label={t('assetCanvas.mediaTools.frameNumber', { number: frame + 1 })}
            aria-pressed={selected.includes(frame)}
            aria-current={frame === current || undefined}
            onClick={() => onToggle(frame)}
          >
            {frame + 1}
          </button>
        ))}
      </div>
      {pages > 1 && (
        <footer>
          <IconButton
            size="sm"
            label={t('assetCanvas.mediaTools.previousPage')}
            disabled={page === 0}
            onClick={() => setPage(page - 1)}
          >
            <ChevronLeftIcon />
          </IconButton>
          {`${page + 1} / ${pages}`}
          <IconButton
            size="sm"
            label={t('assetCanvas.mediaTools.nextPage')}
            disabled={page === pages - 1}
            onClick={() => setPage(page + 1)}
          >
            <ChevronRightIcon />
          </IconButton>
        </footer>
      )}
    </div>
  )
}

function allFrames(count: number) {
  return Array.from({ length: count }, (_, frame) => frame)
}
