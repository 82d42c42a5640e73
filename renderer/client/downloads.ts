import { routePath } from '#shared/api.ts'
import { diagnosticsFileName } from '#shared/core/diagnostics.ts'
import { t } from '../i18n/translate.ts'
import { apiErrorFromResponse } from './api-error.ts'
import { opaqueBlobUrl } from './blob-url.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { requestResponse } from './request.ts'
import './texts.ts'
import { assertWorkspaceVersion, getWorkspaceVersion } from './workspace-versions.ts'

const DIAGNOSTICS_TIMEOUT = 15_000

interface SavedDownload {
  /** Says what the file lacks, for the person. */
  missing?: string
}

/** Saves a project's web build or its whole archive. `undefined` when the person closed the save dialog. */
export async function saveServiceDownload(
  kind: 'web' | 'project',
  projectId: string,
  fileName: string,
  workspaceVersion = getWorkspaceVersion(projectId),
): Promise<SavedDownload | undefined> {
  assertWorkspaceVersion(projectId, workspaceVersion)
  const route = kind === 'web' ? 'POST /projects/:projectId/build' : 'POST /projects/:projectId/export'
  const params = { projectId }
  const bridge = desktopBridge()
  if (!bridge?.saveServiceDownload) {
    const headers = { 'x-workspace-version': workspaceVersion }
    const response = await requestResponse(route, { params, headers })
    saveBlob(await response.blob(), fileName)
    return { missing: missingText(decodeURIComponent(response.headers.get('x-left-out') ?? '')) }
  }
  const result = await bridge.saveServiceDownload(routePath(route, { params }), workspaceVersion, fileName)
  if (result.status === 'refused') throw apiErrorFromResponse(result.code, result.body)
  return result.status === 'saved' ? { missing: missingText(result.leftOut) } : undefined
}

/** Without the shell's dialog the browser chooses the place, and no toolbar shows the download. */
export function savesToDownloads(): boolean {
  return !desktopBridge()?.saveServiceDownload
}

/** A sentence about what a copy of a project lacks; `undefined` for a whole copy. */
export function missingText(leftOut: string | undefined): string | undefined {
  return leftOut ? t('api.leftOut', { paths: leftOut }) : undefined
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
