/*
 * Decides when a node's asset is loaded and draws what the stage shows meanwhile. The preview hook
 * waits for the stage element to be in view, holds back large models until the person agrees, and
 * folds damaged, unknown and failed files into one preview object. The components take that object
 * or its URL and draw the media, a placeholder with a retry button, or the question about a large
 * model. The hook's stageRef must be attached to an element, or no load begins.
 */
import { useEffect, useState, type ComponentType, type ReactNode } from 'react'
import type { MediaKind } from '#shared/media/media-files.ts'
import { t } from '../../../i18n/translate.ts'
import { BoxIcon, FullscreenIcon, SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { useAssetLookupById } from '../../../ui/images/project-assets.tsx'
import { useProjectFileImage } from '../../../ui/images/use-project-file.ts'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { formatFileSize } from '../../../widgets/media/assets/asset.ts'
import '../../../widgets/media/assets/texts.ts'
import { isSmallImage } from '../../../widgets/media/media-assets.ts'
import { ModelPreview } from '../../../widgets/media/models3d/model-preview.tsx'
import { useInView } from '../../../widgets/media/use-near-viewport.ts'
import '../../documents/texts.ts'
import '../texts.ts'
import { InlineAudioPlayer, InlineVideoPlayer } from './inline-players.tsx'
import type { useMediaAspect } from './media-box.ts'
import './media.css'
import './texts.ts'

/**
 * Exactly 32 MiB still loads by itself, because the comparison is strict.
 */
const LARGE_MODEL_BYTES = 32 * 1024 * 1024
/** A new output reaches the board a moment before it reaches the asset list. */
const UNKNOWN_ASSET_GRACE = 5000

export interface NodePreview {
  url?: string
  error?: string
  loading: boolean
  retry: () => void
  /** For the element that shows `url`, when the file turns out to be damaged. */
  onError: () => void
}

interface LargeModel {
  size?: number
  onLoad: () => void
}

/** Loads the asset once the element with `stageRef` has come into sight. `largeModel` waits for the person's consent. */
export function useNodeMediaPreview(assetId: string | undefined, isModel: boolean, fallbackSize?: number) {
  // Kept in state and not in a ref object, so that mounting the element causes a render in which
  // the visibility hook receives it.
  const [stage, stageRef] = useState<HTMLElement | null>(null)
  const inView = useInView(assetId ? stage : null)
  const known = useAssetLookupById().get(assetId ?? '')
  // The clock runs only while the stage is in view and the asset is missing from the list. If the
  // asset turns up in time, the key becomes undefined and the timer is cancelled.
  const isLost = useHasLasted(inView && !known ? assetId : undefined, UNKNOWN_ASSET_GRACE)
  const [consented, setConsented] = useState(false)
  const [damagedUrl, setDamagedUrl] = useState<string>()

  const size = known?.size ?? fallbackSize
  // An unknown size counts as infinite, so such a model waits for consent too.
  const isLarge = isModel && assetId !== undefined && (size ?? Infinity) > LARGE_MODEL_BYTES
  // A known error or a lost asset lifts the hold, so the person sees what is wrong instead of an
  // offer to load.
  const isHeld = isLarge && !consented && !known?.error && !isLost
  const file = useProjectFileImage(undefined, '', { assetId, enabled: inView && !isHeld, shared: isModel })
  // Damage is tied to the URL that failed, so a different URL gets a fresh chance. The check for
  // undefined is needed because both values start out undefined and would otherwise match.
  const isDamaged = file.url !== undefined && file.url === damagedUrl
  // Damage outranks a lost asset, which outranks the loader's own error. A damaged file also loses
  // its URL, so callers stop showing it.
  const preview: NodePreview = {
    url: isDamaged ? undefined : file.url,
    error: isDamaged ? t('assets.damaged') : isLost ? t('assetCanvas.assetUnknown') : file.error,
    loading: file.loading,
    retry: () => {
      // Cleared before the retry, since the same URL may come back and would still be marked as
      // damaged.
      setDamagedUrl(undefined)
      file.retry()
    },
    onError: () => setDamagedUrl(file.url),
  }
  const largeModel: LargeModel | undefined = isHeld ? { size, onLoad: () => setConsented(true) } : undefined
  return { preview, stageRef, largeModel }
}

/**
 * True once the same key has been passed for `duration` milliseconds. The key itself is stored,
 * not a flag, so a switch to another key reads as false in that very render, before the effect has
 * run.
 */
function useHasLasted(key: string | undefined, duration: number) {
  const [lasted, setLasted] = useState<string>()
  useEffect(() => {
    if (key === undefined) return
    const timer = setTimeout(() => setLasted(key), duration)
    return () => clearTimeout(timer)
  }, [key, duration])
  return key !== undefined && lasted === key
}

interface StageMediaProps {
  type: MediaKind
  url: string
  label: string
  /**
   * Image and video report their dimensions through its handlers. Until then its size is
   * undefined, so the pixel-art class can only be judged by size after the load.
   */
  aspect: ReturnType<typeof useMediaAspect>
  onError: () => void
}

/** Loaded media on a node's stage. The board editor opens its viewer on a click of the view button. */
export function StageMedia({ type, url, label, aspect, onError }: StageMediaProps) {
  // Audio returns early and so gets neither the view button nor a measured shape.
  if (type === 'audio') return <InlineAudioPlayer src={url} onError={onError} />
  return (
    <>
      {type === 'image' && (
        <img
          src={url}
          alt={label}
          className={isSmallImage({ mediaType: type, ...aspect.size }) ? 'is-pixel-art' : undefined}
          decoding="async"
          draggable={false}
          onLoad={aspect.onImageLoad}
          onError={onError}
        />
      )}
      {type === 'video' && (
        <InlineVideoPlayer src={url} onLoadedMetadata={aspect.onVideoMetadata} onError={onError} />
      )}
      {type === 'model' && <ModelPreview source={url} label={label} minHeight={220} interactive={false} />}
      <MediaViewButton />
    </>
  )
}

export function MediaViewButton() {
  return (
    <IconButton
      size="sm"
      className="canvas-media-view-button canvas-node-action nodrag"
      label={t('assetCanvas.viewAction')}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <FullscreenIcon size="sm" />
    </IconButton>
  )
}

interface StageMessageProps {
  icon: ComponentType<{ size: number }>
  title: string
  children?: ReactNode
}

export function StageMessage({ icon: Icon, title, children }: StageMessageProps) {
  return (
    <div className="canvas-media-empty">
      <Icon size={34} />
      <strong>{title}</strong>
      {children}
    </div>
  )
}

/** Stands in for an asset that isn't shown: it is loading, or `error` or the preview says why it can't be. */
export function AssetPlaceholder(props: {
  icon: StageMessageProps['icon']
  preview: NodePreview
  error?: string
}) {
  // An `error` from the caller replaces the preview's message and comes without a retry button, as
  // a retry only repeats the load. An error in the preview brings the button along.
  const { icon, preview, error } = props
  return (
    <StageMessage
      icon={icon}
      title={t(error || preview.error ? 'assetCanvas.assetUnavailable' : 'assetCanvas.loadingAsset')}
    >
      {error ? <span>{error}</span> : <PreviewRetry preview={preview} />}
    </StageMessage>
  )
}

export function PreviewRetry({ preview: { error, loading, retry } }: { preview: NodePreview }) {
  // While a first load runs there is no error and so nothing to show. During a retry the old error
  // may still stand, and the button is then disabled.
  if (!error) return null
  return (
    <>
      <span role="status">{error}</span>
      <Button size="sm" className="nodrag" disabled={loading} onClick={retry}>
        {t(loading ? 'assetCanvas.checking' : 'canvasDoc.checkAgain')}
      </Button>
    </>
  )
}

export function LargeModelPlaceholder({ size, onLoad }: LargeModel) {
  // The size is undefined when neither the asset list nor the fallback gave one, so the title says
  // that instead of naming a number.
  const title =
    size === undefined
      ? t('assetCanvas.modelSizeUnknown')
      : t('assetCanvas.largeModel', { size: formatFileSize(size) })
  return (
    <StageMessage icon={BoxIcon} title={title}>
      <Button size="sm" className="nodrag" onClick={onLoad}>
        {t('assetCanvas.loadModel')}
      </Button>
    </StageMessage>
  )
}

/** Lies over whatever the stage shows while a job runs. */
export function StageProgress({ title, hint }: { title: string; hint?: string }) {
  return (
    <div className="canvas-media-progress" role="status">
      <SpinnerIcon size={22} />
      <strong>{title}</strong>
      {hint && <span>{hint}</span>}
    </div>
  )
}
