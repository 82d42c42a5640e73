import { useEffect, useRef, useState } from 'react'
import { t } from '../../../i18n/translate.ts'
import { BoxIcon, PauseIcon, PlayIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { useInView } from '../use-near-viewport.ts'
import { checkModel } from './check-model.ts'
import { queueModelLoad } from './model-load-queue.ts'
import './model-preview.css'
import { isModelViewerLoaded, loadModelViewer, type ModelViewer } from './model-viewer-module.ts'
import './texts.ts'

/** Takes a picture of a model once it is on show. */
export interface ThumbnailCapture {
  capture(viewer: ModelViewer): void
  /** The model has loaded out of sight, so another one may load. */
  settled(): void
  failed(): void
}

interface ModelPreviewProps {
  /** The address of a GLB file. */
  source: string
  label: string
  minHeight?: number
  /** The camera follows pointer and keyboard. */
  interactive?: boolean
  /** Animations can be played. Without this and `interactive` the preview is a still picture. */
  controls?: boolean
  autoPlay?: boolean
  thumbnail?: ThumbnailCapture
}

/** A 3D model, loaded when it comes near the screen. */
export function ModelPreview({ autoPlay = false, ...preview }: ModelPreviewProps) {
  return <SourcePreview key={`${autoPlay} ${preview.source}`} autoPlay={autoPlay} {...preview} />
}

function SourcePreview({
  source,
  label,
  minHeight = 320,
  interactive = true,
  controls = true,
  autoPlay = false,
  thumbnail,
}: ModelPreviewProps) {
  const viewerState = useModelViewer(thumbnail)
  const [area, setArea] = useState<HTMLElement | null>(null)
  const { granted, settle } = useLoadSlot(area, autoPlay, thumbnail)
  const [viewer, setViewer] = useState<ModelViewer | null>(null)
  const check = useModelCheck(source, granted, settle, thumbnail)
  const { loaded, progress, error = check.error } = useViewerEvents(viewer, settle, thumbnail)
  const [clip, setClip] = useState<string>()
  const [playing, setPlaying] = useState(autoPlay)
  usePlaying(viewer, playing && controls && !error)

  const isStill = !interactive && !controls
  if (viewerState !== 'ready') {
    const failure = viewerState === 'failed' ? t('modelPreview.viewerFailed') : undefined
    if (isStill) return <ModelViewerPlaceholder error={failure} />
    return (
      <div className="model-preview-standalone" role={failure ? 'alert' : undefined}>
        {failure ?? (
          <>
            <Spinner label={t('modelPreview.loadingViewer')} /> {t('modelPreview.loadingViewer')}
          </>
        )}
      </div>
    )
  }
  const clips = loaded && controls && !error ? viewer!.availableAnimations : []
  return (
    <div ref={setArea} className="model-preview" style={{ minHeight }}>
      {check.passed && (
        <model-viewer
          ref={setViewer}
          src={source}
          alt={label}
          loading="eager"
          cameraControls={interactive}
          interactionPrompt="none"
          animationName={clip}
          shadowIntensity={1}
          inert={!interactive}
        />
      )}
      {isStill && !loaded && <ModelViewerPlaceholder error={error} />}
      {!isStill && error && (
        <p className="model-preview-note" role="alert">
          {error}
        </p>
      )}
      {!isStill && !error && !loaded && (
        <p className="model-preview-note">
          <Spinner />
          {progress > 0
            ? t('modelPreview.loadingProgress', { percent: Math.round(progress * 100) })
            : t('modelPreview.loading')}
        </p>
      )}
      {clips.length > 0 && (
        <div className="model-preview-controls nodrag nowheel">
          <Button
            size="sm"
            icon={playing ? <PauseIcon size="sm" /> : <PlayIcon size="sm" />}
            title={t(playing ? 'modelPreview.pause' : 'modelPreview.play')}
            aria-pressed={playing}
            onClick={() => setPlaying(!playing)}
          >
            {t(playing ? 'modelPreview.pauseAction' : 'modelPreview.playAction')}
          </Button>
          {clips.length > 1 && (
            <Select
              size="sm"
              label={t('modelPreview.clip')}
              value={clip ?? clips[0]}
              options={clips.map((name) => ({ value: name, label: name.replaceAll('_', ' ') }))}
              onChange={setClip}
            />
          )}
        </div>
      )}
    </div>
  )
}

/** Stands where a model is not shown, or not yet. */
export function ModelViewerPlaceholder({ error }: { error?: string }) {
  return (
    <span className="model-viewer-placeholder" title={error}>
      <BoxIcon size={28} alt={error} />
    </span>
  )
}

function useModelViewer(thumbnail: ThumbnailCapture | undefined) {
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>(() =>
    isModelViewerLoaded() ? 'ready' : 'loading',
  )
  useEffect(() => {
    if (state !== 'loading') return
    let isHere = true
    loadModelViewer().then(
      () => isHere && setState('ready'),
      (error: unknown) => {
        if (!isHere) return
        console.error('3D viewer failed to load', error)
        setState('failed')
      },
    )
    return () => {
      isHere = false
    }
  }, [state])
  useEffect(() => {
    if (state === 'failed') thumbnail?.failed()
  }, [state, thumbnail])
  return state
}

/** Whether the model may load now. A thumbnail capture already holds its own slot. */
function useLoadSlot(area: HTMLElement | null, priority: boolean, thumbnail: ThumbnailCapture | undefined) {
  const near = useInView(area)
  const [granted, setGranted] = useState(thumbnail !== undefined)
  const release = useRef<() => void>(undefined)
  useEffect(() => {
    if (!near || thumbnail) return
    release.current = queueModelLoad(() => setGranted(true), priority)
    return () => release.current!()
  }, [near, priority, thumbnail])
  const [settle] = useState(() => () => release.current?.())
  return { granted, settle }
}

/** Keeps a model that would freeze the window from the viewer. */
function useModelCheck(
  source: string,
  granted: boolean,
  settle: () => void,
  thumbnail: ThumbnailCapture | undefined,
) {
  const [check, setCheck] = useState<{ passed: boolean; error?: string }>({ passed: false })
  useEffect(() => {
    if (!granted) return
    let isHere = true
    checkModel(source).then(
      () => isHere && setCheck({ passed: true }),
      (error: unknown) => {
        if (!isHere) return
        console.error('3D model refused', error)
        settle()
        thumbnail?.failed()
        setCheck({ passed: false, error: t('modelPreview.displayFailed') })
      },
    )
    return () => {
      isHere = false
    }
  }, [source, granted, settle, thumbnail])
  return check
}

interface ViewerError {
  type: 'webglcontextlost' | 'loadfailure'
  sourceError?: unknown
}

function useViewerEvents(
  viewer: ModelViewer | null,
  settle: () => void,
  thumbnail: ThumbnailCapture | undefined,
) {
  const [state, setState] = useState<{ loaded: boolean; progress: number; error?: string }>({
    loaded: false,
    progress: 0,
  })
  useEffect(() => {
    if (!viewer) return
    const isDrawn = () => viewer.loaded && viewer.modelIsVisible && !document.hidden
    const capture = () => {
      if (isDrawn()) thumbnail?.capture(viewer)
    }
    const finish = () => {
      settle()
      if (isDrawn()) thumbnail?.capture(viewer)
      else thumbnail?.settled()
      setState({ loaded: true, progress: 1 })
    }
    const advance = (event: Event) => {
      const progress = (event as CustomEvent<{ totalProgress: number }>).detail.totalProgress
      setState((before) => (before.loaded || before.error ? before : { ...before, progress }))
    }
    const fail = (event: Event) => {
      const { type, sourceError } = (event as CustomEvent<ViewerError>).detail
      settle()
      thumbnail?.failed()
      console.error('3D preview failed', sourceError)
      const key = type === 'webglcontextlost' ? 'contextLost' : 'displayFailed'
      setState((before) => ({ ...before, error: t(`modelPreview.${key}`) }))
    }
    const stop = new AbortController()
    const { signal } = stop
    viewer.addEventListener('load', finish, { signal })
    viewer.addEventListener('progress', advance, { signal })
    viewer.addEventListener('error', fail, { signal })
    viewer.addEventListener('model-visibility', capture, { signal })
    document.addEventListener('visibilitychange', capture, { signal })
    if (viewer.loaded) queueMicrotask(() => !signal.aborted && finish())
    return () => stop.abort()
  }, [viewer, settle, thumbnail])
  return state
}

/** Animations move only where somebody can see them. */
function usePlaying(viewer: ModelViewer | null, playing: boolean) {
  useEffect(() => {
    if (!viewer) return
    const follow = () => {
      if (playing && viewer.modelIsVisible && !document.hidden) viewer.play()
      else viewer.pause()
    }
    const stop = new AbortController()
    const { signal } = stop
    viewer.addEventListener('load', follow, { signal })
    viewer.addEventListener('model-visibility', follow, { signal })
    document.addEventListener('visibilitychange', follow, { signal })
    follow()
    return () => {
      stop.abort()
      viewer.pause()
    }
  }, [viewer, playing])
}
