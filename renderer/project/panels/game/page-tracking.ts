import type { PreviewState } from '#shared/preview/preview-state.ts'

/** Which page of the game the panel shows, and which pages are known. */
interface PageTrack {
  /** The page that the frame loads. */
  framePath: string
  /** The page that the person is on, after links inside the game. */
  currentPath: string
  knownPaths: readonly string[]
}

/** The inputs, other than the person's choice, that decide the page. */
export interface PageSituation {
  projectId: string
  previewPath: string
  preview: Pick<PreviewState, 'status' | 'pages'>
  /** The panel's own view of the game. */
  client: string
  /** The game plays in a window that a browser opened. */
  popupOpen: boolean
}

export function openPage(path: string): PageTrack {
  return { framePath: path, currentPath: path, knownPaths: ['/'] }
}

export function visitPage(track: PageTrack, path: string): PageTrack {
  return { ...track, currentPath: path, knownPaths: withPath(track.knownPaths, path) }
}

/** Where the panel stands after the situation has changed. */
export function followPages(track: PageTrack, before: PageSituation, now: PageSituation): PageTrack {
  if (now.projectId !== before.projectId) return openPage(now.previewPath)
  let next = track
  if (now.previewPath !== before.previewPath)
    next = { ...next, framePath: now.previewPath, currentPath: now.previewPath }

  const isNews =
    now.preview.pages !== before.preview.pages ||
    now.client !== before.client ||
    now.popupOpen !== before.popupOpen
  const reported = isNews ? reportedPath(now) : undefined
  if (reported !== undefined) next = visitPage(next, reported)

  // A game that starts again opens where the person was.
  if (now.preview.status !== before.preview.status && now.preview.status !== 'ready')
    next = { ...next, framePath: next.currentPath }

  const closedOn = before.popupOpen && !now.popupOpen ? playerPath(now.preview) : undefined
  return closedOn === undefined ? next : { ...visitPage(next, closedOn), framePath: closedOn }
}

/** The page that a Play window of the browser shows. */
export function playerPath({ pages }: Pick<PreviewState, 'pages'>): string | undefined {
  return pages?.find(({ source }) => source === 'player')?.path
}

function reportedPath({ preview, client, popupOpen }: PageSituation) {
  return popupOpen ? playerPath(preview) : preview.pages?.find((page) => page.client === client)?.path
}

function withPath(paths: readonly string[], path: string) {
  return paths.includes(path) ? paths : [...paths, path]
}

/** A page's path as typed by a person: "\levels\2" is "/levels/2". */
export function normalizePreviewPath(path: string): string {
  return `/${path.trim().replaceAll('\\', '/').replace(/^\/+/, '')}`
}
