import { routePath } from '#shared/api.ts'
import { diagnosticsFileName } from '#shared/core/diagnostics.ts'
import { apiErrorFromResponse } from './api-error.ts'
import { opaqueBlobUrl } from './blob-url.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { requestBytes, requestResponse } from './request.ts'
import { assertWorkspaceVersion, getWorkspaceVersion } from './workspace-versions.ts'

const DIAGNOSTICS_TIMEOUT = 15_000

/** Saves a project's web build or its whole archive. False when the person closed the save dialog. */
export async function saveServiceDownload(
  kind: 'web' | 'project',
  projectId: string,
  fileName: string,
  workspaceVersion = getWorkspaceVersion(projectId),
): Promise<boolean> {
  assertWorkspaceVersion(projectId, workspaceVersion)
  const route = kind === 'web' ? 'POST /projects/:projectId/build' : 'POST /projects/:projectId/export'
  const params = { projectId }
  const bridge = desktopBridge()
  if (!bridge?.saveServiceDownload) {
    const headers = { 'x-workspace-version': workspaceVersion }
    saveBlob(await requestBytes(route, { params, headers }), fileName)
    return true
  }
  const result = await bridge.saveServiceDownload(routePath(route, { params }), workspaceVersion, fileName)
  if (result.status === 'refused') throw apiErrorFromResponse(result.code, result.body)
  return result.status === 'saved'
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
