import { canvasDocumentPath } from '#shared/canvas/canvas-document.ts'

/** The workspace path of an image link. Nothing for an address elsewhere, or a path that could leave the workspace. */
export function resolveDocumentImagePath(documentId: string, source: string): string | undefined {
  if (!source || /^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(source)) return undefined
  try {
    const { pathname } = new URL(source, `https://workspace.invalid/${canvasDocumentPath(documentId)}`)
    const path = decodeURIComponent(pathname).replace(/^\/+/, '')
    return path.includes('\\') || path.split('/').includes('..') ? undefined : path
  } catch {
    return undefined
  }
}
