import { useCallback, useEffect, useState } from 'react'
import { errorText } from '../../client/api-error.ts'
import { blobUrl } from '../../client/blob-url.ts'
import { getProjectFileBlob } from '../../client/requests/project-files.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'
import type { ImageLoaderStore } from './image-loader-store.ts'
import { useAssetLookup } from './project-assets.tsx'
import { retainProjectFileUrl } from './shared-file-urls.ts'
import { useImageLoader } from './use-image-loader.tsx'

interface FileImage {
  /** What this state belongs to; results of an earlier file are never shown. */
  key: string
  url?: string
  source?: Blob
  error?: string
}

interface ProjectFileImageOptions {
  revision?: unknown
  assetId?: string
  enabled?: boolean
  /** Takes the object URL that all viewers of this revision share. */
  shared?: boolean
}

/** A whole file of a project as an object URL. */
export function useProjectFileImage(
  project: string | undefined,
  path: string,
  { revision = 0, assetId, enabled = true, shared = false }: ProjectFileImageOptions = {},
) {
  const { projectId, filePath, local } = useAssetLookup(project, path, assetId)
  const [attempt, setAttempt] = useState(0)
  const fileRevision = local?.revision ?? revision
  const key = JSON.stringify([projectId, filePath, fileRevision, local?.error, shared, attempt])
  const [image, setImage] = useState<FileImage>()

  useEffect(() => {
    if (!enabled || !projectId) return
    let current = true
    const file = shared ? openShared(projectId, filePath, fileRevision) : openOwn(projectId, filePath)
    const load = async () => {
      try {
        const opened = await file.result
        if (current) setImage({ key, ...opened })
      } catch (error) {
        if (current) setImage({ key, error: local?.error ?? errorText(error) })
      }
    }
    void load()
    return () => {
      current = false
      file.release()
      setImage(undefined) // its address is revoked, and the same key may come back
    }
    // The key covers all dependencies of the read.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [key, enabled])

  const shown = enabled && image?.key === key ? image : undefined
  return {
    url: shown?.url,
    source: shown?.source,
    error: shown ? shown.error : local?.error,
    loading: enabled && projectId !== undefined && !shown,
    size: local?.size,
    retry: () => setAttempt(attempt + 1),
  }
}

/** Reads small pictures through a cache and a few requests at a time. */
export interface ThumbnailReader {
  read(key: string, signal: AbortSignal, fetchBlob: () => Promise<Blob>): Promise<Blob>
  previews: ImageLoaderStore
}

/** A picture of a project's file: its small form through a reader, the whole file without one. */
export function useProjectFileThumbnail(
  project: string | undefined,
  path: string,
  revision: unknown = 0,
  assetId?: string,
  reader?: ThumbnailReader,
) {
  const { projectId, filePath, local } = useAssetLookup(project, path, assetId)
  const generation = useReadyGeneration() // reload after the service restarts
  const key = projectId && JSON.stringify([projectId, filePath, local?.error])
  const revisionKey = JSON.stringify([revision, local?.revision, generation])
  const loader = useCallback(
    async (signal: AbortSignal) => {
      if (!reader) return getProjectFileBlob(projectId!, filePath, signal)
      const tile = () => getProjectFileBlob(projectId!, filePath, signal, true)
      const blob = await reader.read(JSON.stringify([key, revisionKey]), signal, tile)
      return blob.size > 0 ? blob : undefined
    },
    [reader, projectId, filePath, key, revisionKey],
  )
  const image = useImageLoader(key, revisionKey, loader, reader?.previews)
  return { ...image, error: image.error ?? (image.url ? undefined : local?.error) }
}

interface OpenFile {
  result: Promise<{ url: string; source?: Blob }>
  release: () => void
}

function openShared(projectId: string, path: string, revision: unknown): OpenFile {
  const { result, release } = retainProjectFileUrl(projectId, path, revision)
  return { result: result.then((url) => ({ url })), release }
}

function openOwn(projectId: string, path: string): OpenFile {
  const request = new AbortController()
  const load = async () => {
    const source = await getProjectFileBlob(projectId, path, request.signal)
    return { url: await blobUrl(source, request.signal), source }
  }
  return { result: load(), release: () => request.abort() }
}
