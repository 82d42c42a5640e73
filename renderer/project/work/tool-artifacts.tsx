/*
 * Shows the media that tool calls produced as a strip of tiles, with a spinner for each one still
 * being made. distinctArtifacts reduces the calls to one artifact per path, and the strip sends
 * models to one kind of tile and images and videos to another. Tiles take the project from the
 * timeline scope and load their files by path. Models and videos open in a dialog whose state
 * lives in the tile; images leave that to ImageGallery.
 */
import { useState } from 'react'
import type { ToolArtifact } from '#shared/agent/turns.ts'
import { t } from '../../i18n/translate.ts'
import { VideoIcon } from '../../ui/icons/icon-set.tsx'
import { useProjectFileImage } from '../../ui/images/use-project-file.ts'
import { LoadingState, Spinner } from '../../ui/kit/waiting.tsx'
import { fileNameOf } from '../../ui/markdown/workspace-path.ts'
import { ImageGallery } from '../../widgets/media/images/image-gallery.tsx'
import { MediaPreview } from '../../widgets/media/media-preview.tsx'
import { ModelThumbnail } from '../../widgets/media/models3d/model-thumbnail.tsx'
import { PreviewDialogFrame } from '../../widgets/media/preview-dialog.tsx'
import { useNearViewport } from '../../widgets/media/use-near-viewport.ts'
import { useTimelineScope } from '../timeline/timeline-context.ts'
import type { ToolCall } from '../timeline/turn-display.ts'
import '../../widgets/media/texts.ts'
import './texts.ts'
import '../../widgets/media/images/texts.ts'
import '../../widgets/media/models3d/texts.ts'

interface ToolArtifactStripProps {
  artifacts: readonly ToolArtifact[]
  /** How many more are being made. */
  pending: number
}

/** The images, videos and models that tools made. */
export function ToolArtifactStrip({ artifacts, pending }: ToolArtifactStripProps) {
  const { projectId } = useTimelineScope()
  // Without a project the tiles would have nothing to load from, and an empty strip would leave a
  // bare div under the group.
  if (!projectId || artifacts.length + pending === 0) return null
  return (
    <div className="tool-artifacts">
      {artifacts.map((artifact) =>
        artifact.type === 'model' ? (
          <ModelArtifactTile key={artifact.path} path={artifact.path} />
        ) : (
          <MediaArtifactTile key={artifact.path} artifact={artifact} />
        ),
      )}
      {Array.from({ length: pending }, (_, at) => (
        <span key={at} className="tool-artifact is-pending">
          <Spinner label={t('timeline.generating')} />
        </span>
      ))}
    </div>
  )
}

/**
 * Keeps the first artifact of each path, in the order of the calls. The strip uses the path as its
 * React key, so a path that came twice would give two tiles the same key. Calls without an
 * artifact are skipped.
 */
export function distinctArtifacts(tools: readonly ToolCall[]) {
  const byPath = new Map<string, ToolArtifact>()
  for (const { artifact } of tools) {
    if (artifact && !byPath.has(artifact.path)) byPath.set(artifact.path, artifact)
  }
  return [...byPath.values()]
}

/**
 * The thumbnail gets the workspace revision along with the path, because the path alone stays the
 * same when the file behind it changes. The preview is mounted while the dialog is open, so its
 * own request for the file starts with the click.
 */
function ModelArtifactTile({ path }: { path: string }) {
  const { projectId, workspaceRevision } = useTimelineScope()
  const [open, setOpen] = useState(false)
  const name = fileNameOf(path)
  return (
    <span className="tool-artifact" title={name}>
      <button type="button" aria-label={t('imageViewer.open', { name })} onClick={() => setOpen(true)}>
        <ModelThumbnail projectId={projectId} path={path} revision={workspaceRevision} label={name} />
      </button>
      {open && (
        <PreviewDialogFrame
          title={name}
          preview={<ModelArtifactPreview path={path} name={name} />}
          footer={null}
          onClose={() => setOpen(false)}
        />
      )}
    </span>
  )
}

function ModelArtifactPreview({ path, name }: { path: string; name: string }) {
  const { projectId } = useTimelineScope()
  const { url, error } = useProjectFileImage(projectId, path)
  // The error is checked before the url, or a failed load would show the loading state for good.
  if (error) return <p role="alert">{error}</p>
  return url ? (
    <MediaPreview mediaType="model" url={url} label={name} />
  ) : (
    <LoadingState label={t('modelPreview.loading')} />
  )
}

function MediaArtifactTile({ artifact: { type, path } }: { artifact: ToolArtifact }) {
  const { projectId } = useTimelineScope()
  // The ref sits on the outer span, which is drawn even while there is no url. The hook needs that
  // element to tell when the tile comes near, and the file is requested from then on.
  const { ref, near } = useNearViewport<HTMLSpanElement>()
  const { url, source } = useProjectFileImage(projectId, path, { enabled: near })
  const name = fileNameOf(path)
  return (
    <span ref={ref} className="tool-artifact" title={name}>
      {url &&
        source &&
        (type === 'image' ? (
          <ImageGallery images={[{ name, blob: source, url }]} alt={() => t('timeline.generatedImage')} />
        ) : (
          <VideoTile url={url} name={name} />
        ))}
    </span>
  )
}

/**
 * The tile shows a muted video without controls as a still picture, and the dialog plays the same
 * url. The button and the player are labelled with the general text for a generated video, the
 * dialog is titled with the file name.
 */
function VideoTile({ url, name }: { url: string; name: string }) {
  const [open, setOpen] = useState(false)
  const label = t('timeline.generatedVideo')
  return (
    <>
      <button type="button" aria-label={t('imageViewer.open', { name: label })} onClick={() => setOpen(true)}>
        <video
          src={url}
          muted
          playsInline
          preload="metadata"
          // Without a seek, the browser paints no frame.
          onLoadedMetadata={({ currentTarget }) => (currentTarget.currentTime = 0.01)}
        />
        <VideoIcon size="sm" className="tool-artifact-badge" />
      </button>
      {open && (
        <PreviewDialogFrame
          title={name}
          preview={<MediaPreview mediaType="video" url={url} label={label} />}
          footer={null}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}
