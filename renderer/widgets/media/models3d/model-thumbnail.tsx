import { useEffect, useState } from 'react'
import { modelThumbnailQuery } from '../../../client/requests/project-files.ts'
import { useReadyGeneration } from '../../../client/use-runtime-state.ts'
import { useAssetLookup } from '../../../ui/images/project-assets.tsx'
import { ModelPreview, ModelViewerPlaceholder } from './model-preview.tsx'
import './model-preview.css'
import { ModelThumbnailCapture, type ThumbnailView } from './model-thumbnail-capture.ts'

interface ModelThumbnailProps {
  projectId: string | undefined
  path: string
  assetId?: string
  revision?: unknown
  label: string
  large?: boolean
}

/** By model, revision and start of the service: all who show the same model share its capture. */
const captures = new Map<string, ModelThumbnailCapture>()

/** A still picture of a project's 3D model. */
export function ModelThumbnail(props: ModelThumbnailProps) {
  const { projectId, filePath, local } = useAssetLookup(props.projectId, props.path, props.assetId)
  const generation = useReadyGeneration()
  const revision = local?.revision ?? props.revision ?? 0
  const query = projectId && modelThumbnailQuery(projectId, filePath, props.large ?? false)
  const key = query && JSON.stringify([query, revision, generation])
  const [element, setElement] = useState<HTMLElement | null>(null)
  const [{ of, view }, setView] = useState<{ of?: string; view: ThumbnailView }>({ view: {} })

  useEffect(() => {
    if (!element || !key || !query || !projectId) return
    const listener = (next: ThumbnailView) => setView({ of: key, view: next })
    let capture: ModelThumbnailCapture | undefined
    const observer = new IntersectionObserver((changes) => {
      const visible = changes.at(-1)!.isIntersecting
      if (!capture && !visible) return
      const isNew = !captures.has(key)
      capture ??= captures.get(key) ?? new ModelThumbnailCapture(query)
      captures.set(key, capture)
      capture.show(listener, visible)
      if (isNew) void capture.start(projectId, filePath, revision)
    })
    observer.observe(element)
    return () => {
      observer.disconnect()
      capture?.leave(listener)
      if (!capture?.isUnused) return
      captures.delete(key)
      capture.dispose()
    }
    // The key covers all dependencies of a capture.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [element, key])

  const { image, model, error, capture } = of === key ? view : {}
  return (
    <span ref={setElement} className="model-thumbnail">
      {image ? (
        <img src={image} alt="" draggable={false} />
      ) : model ? (
        <ModelPreview
          source={model}
          label={props.label}
          interactive={false}
          controls={false}
          minHeight={0}
          thumbnail={capture}
        />
      ) : (
        <ModelViewerPlaceholder error={error} />
      )}
    </span>
  )
}
