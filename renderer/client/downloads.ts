import { routePath } from '#shared/api.ts'
import { diagnosticsFileName } from '#shared/core/diagnostics.ts'
import { apiErrorFromResponse, readApiError } from './api-error.ts'
import { opaqueBlobUrl } from './blob-url.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { requestResponse } from './request.ts'
import { serviceUrl, workspaceWriteHeaders } from './service-connection.ts'
import { assertWorkspaceVersion, getWorkspaceVersion } from './workspace-versions.ts'

const DIAGNOSTICS_TIMEOUT = 15_000

/** Saves a project's web build or its whole archive. False when the person closed the save dialog. */
export async function saveServiceDownload(
  kind: 'web' | 'project',
  projectId: string,
  fileName: string,
  workspaceVersion = getWorkspaceVersion(projectId),
): Promise<boolean> {
  const bridge = desktopBridge()
  if (!bridge?.saveServiceDownload) {
    const download = kind === 'web' ? downloadWebBuild : downloadProjectExport
    saveBlob(await download(projectId, workspaceVersion), fileName)
    return true
  }

  assertWorkspaceVersion(projectId, workspaceVersion)
  const result = await bridge.saveServiceDownload(downloadRoute(projectId, kind), workspaceVersion, fileName)
  if (result.status === 'refused') throw apiErrorFromResponse(result.code, result.body)
  return result.status === 'saved'
}

export function downloadWebBuild(projectId: string, version?: string): Promise<Blob> {
  return downloadArchive(projectId, 'web', version)
}

export function downloadProjectExport(projectId: string, version?: string): Promise<Blob> {
  return downloadArchive(projectId, 'project', version)
}

/** The service's diagnostics. When it can't give them, the shell's own. */
export async function exportDiagnostics(): Promise<{ blob: Blob; fileName: string }> {
  try {
    const response = await requestResponse('POST /diagnostics/export', {
      signal: AbortSignal.timeout(DIAGNOSTICS_TIMEOUT),
    })
    const named = /filename="([^"]+)"/.exec(response.headers.get('content-disposition') ?? '')
    return { blob: await response.blob(), fileName: named?.[1] ?? diagnosticsFileName(new Date()) }
  } catch (error) {
    const archive = await desktopBridge()?.exportDiagnostics?.()
    if (!archive) throw error
    return {
      blob: new Blob([archive], { type: 'application/zip' }),
      fileName: diagnosticsFileName(new Date()),
    }
  }
}

/** Hands a blob to the browser as a file download. */
export function saveBlob(blob: Blob, fileName: string) {
  const url = opaqueBlobUrl(blob)
  const link = document.createElement('a')
  link.href = url
  link.download = fileName
  link.click()
  setTimeout(() => URL.revokeObjectURL(url)) // the download reads the address after this task
}

function downloadRoute(projectId: string, kind: 'web' | 'project') {
  if (kind === 'web') return routePath('POST /projects/:projectId/build', { params: { projectId } })
  return routePath('POST /projects/:projectId/export', { params: { projectId } })
}

async function downloadArchive(projectId: string, kind: 'web' | 'project', version?: string) {
  const response = await fetch(serviceUrl(downloadRoute(projectId, kind)), {
    method: 'POST',
    headers: workspaceWriteHeaders(projectId, version),
  })
  if (!response.ok) throw await readApiError(response)
  return response.blob()
}
