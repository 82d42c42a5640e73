import type { LibraryAdd, LibrarySearch, MediaCopy } from '#shared/media/files-api.ts'
import type { ModelThumbnailQuery } from '#shared/media/providers-api.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { request, requestResponse } from '../request.ts'

/** Lists one folder, or without one the whole workspace. */
export function listProjectFiles(projectId: string, directory?: string) {
  return request('GET /projects/:projectId/files', { params: { projectId }, query: { directory } })
}

export function getProjectFileContent(projectId: string, path: string) {
  return request('GET /projects/:projectId/files/content', { params: { projectId }, query: { path } })
}

/** A project's file. As a tile it is a small picture of it, empty where the service has none. */
export async function getProjectFileBlob(
  projectId: string,
  path: string,
  signal?: AbortSignal,
  tile = false,
): Promise<Blob> {
  const response = await requestResponse('GET /projects/:projectId/files/raw', {
    params: { projectId },
    query: { path, thumbnail: tile ? 'tile' : undefined },
    signal,
  })

  // A video without a small picture comes whole, and nobody wants to wait for it.
  if (tile && response.headers.get('content-type')?.startsWith('video/')) {
    await response.body?.cancel()
    return new Blob()
  }
  return response.blob()
}

export function createProjectFile(projectId: string, parent: string, name: string, kind: 'file' | 'folder') {
  return request('POST /projects/:projectId/files', { params: { projectId }, body: { parent, name, kind } })
}

export function renameProjectFile(projectId: string, path: string, name: string) {
  return request('PATCH /projects/:projectId/files', {
    params: { projectId },
    query: { path },
    body: { name },
  })
}

export function deleteProjectFile(projectId: string, path: string) {
  return request('DELETE /projects/:projectId/files', { params: { projectId }, query: { path } })
}

export function getGitChanges(projectId: string, signal?: AbortSignal) {
  return request('GET /projects/:projectId/git/changes', { params: { projectId }, signal })
}

export function getGitFileDiff(projectId: string, path: string) {
  return request('GET /projects/:projectId/git/file', { params: { projectId }, query: { path } })
}

export function uploadProjectMedia(projectId: string, file: File, mediaType: string) {
  return request('POST /projects/:projectId/media', {
    params: { projectId },
    query: { name: file.name, mediaType },
    body: file,
  })
}

export function copyProjectMedia(projectId: string, body: MediaCopy) {
  return request('POST /projects/:projectId/media/copy', { params: { projectId }, body })
}

/** Where the project can look for ready-made assets: its plugins offer them. */
export function listAssetSources(projectId: string) {
  return request('GET /projects/:projectId/asset-sources', {
    params: { projectId },
    query: { locale: currentLanguage },
  })
}

export function searchAssetSource(projectId: string, body: LibrarySearch, signal?: AbortSignal) {
  return request('POST /projects/:projectId/asset-sources/search', { params: { projectId }, body, signal })
}

export function addAssetFromSource(projectId: string, source: string, item: Omit<LibraryAdd, 'source'>) {
  const { id, mediaType, author, license, url } = item
  const credit = { author: author || undefined, license: license || undefined, url: url || undefined }
  return request('POST /projects/:projectId/assets/source', {
    params: { projectId },
    body: { source, id, mediaType, ...credit },
  })
}

export function uploadCanvasAsset(projectId: string, file: File, mediaType: string) {
  return request('POST /projects/:projectId/canvas/assets', {
    params: { projectId },
    query: { name: file.name, mediaType },
    body: file,
  })
}

export function addCanvasAssetFromMedia(projectId: string, source: { projectId: string; path: string }) {
  return request('POST /projects/:projectId/canvas/assets/media', { params: { projectId }, body: source })
}

export function uploadCanvasFile(projectId: string, file: File, directory?: string) {
  return request('POST /projects/:projectId/canvas/files', {
    params: { projectId },
    query: { name: file.name, directory },
    body: file,
  })
}

export function createCanvasFolder(projectId: string, name: string) {
  return request('POST /projects/:projectId/canvas/folders', { params: { projectId }, body: { name } })
}

/** Names one frame of a 3D model file to the two functions below. */
export function modelThumbnailQuery(projectId: string, path: string, large: boolean): ModelThumbnailQuery {
  return { project: projectId, path, size: large ? 'large' : 'small' }
}

/** The stored frame of a 3D model, or only the version of the model file when none is stored for it. */
export async function getModelThumbnail(
  thumbnail: ModelThumbnailQuery,
  signal?: AbortSignal,
): Promise<{ image?: Blob; version: string }> {
  const response = await requestResponse('GET /model-thumbnails', { query: thumbnail, signal })
  if (!response.headers.get('content-type')?.startsWith('image/png')) return response.json()
  const version = (response.headers.get('etag') ?? '').replaceAll('"', '')
  return { image: await response.blob(), version }
}

/** Refused with 409 when the model file is no longer the one that the frame was drawn from. */
export function putModelThumbnail(thumbnail: ModelThumbnailQuery, version: string, png: Blob): Promise<void> {
  return request('PUT /model-thumbnails', { query: { ...thumbnail, version }, body: png })
}
