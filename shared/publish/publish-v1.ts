import type { PublishedGame } from './published-game.ts'

export const PUBLISH_GAME_TITLE_MAX_LENGTH = 200
export const PUBLISH_GAME_DESCRIPTION_MAX_LENGTH = 2000
export const PUBLISH_ARTIFACT_MAX_BYTES = 100 * 1024 * 1024
/** The artifact's entry for the game's cover. A build may not use it. */
export const PUBLISH_GAME_COVER_PATH = '__brivalto/cover.webp'
/** In code points. */
export const COMMUNITY_COMMENT_MAX_LENGTH = 500
export const GAME_NAME_PATTERN = /^[a-z0-9][a-z0-9-]{1,30}[a-z0-9]$/
export const GAME_NAME_MAX_LENGTH = 32
/** The `code` of a failed community request when no cloud is configured and none runs on this computer. */
export const NO_COMMUNITY = 'no_community'
/** The `code` of a publication that the person cancelled. */
export const PUBLISH_CANCELLED = 'publish_cancelled'
/** How the ids of the local publisher begin. */
export const LOCAL_ID_PREFIX = 'local-'

/** What a project keeps of its published game. */
export interface PublicationRecord {
  gameId: string
  deploymentId: string
  playUrl: string
  publishedAt: string
  title?: string
  description?: string
  /** The name of the game's page. */
  name?: string
  pageUrl?: string
}

export function publicationOf(game: PublishedGame): PublicationRecord {
  const { id, deploymentId, playUrl, publishedAt, title, description, name, pageUrl } = game
  return {
    gameId: id,
    deploymentId,
    playUrl,
    publishedAt,
    title,
    description,
    ...(name && { name }),
    ...(pageUrl && { pageUrl }),
  }
}

/** A new name of a published game's page. */
export interface PageRename {
  gameId: string
  name?: string
  pageUrl?: string
}

export function hasGamePage({ name, pageUrl }: { name?: string; pageUrl?: string }): boolean {
  return Boolean(name && pageUrl?.endsWith(`/g/${name}`))
}

/** The publication with its page renamed; unchanged when the rename is another game's. */
export function withRename(publication: PublicationRecord, { gameId, name, pageUrl }: PageRename) {
  if (gameId !== publication.gameId) return publication
  return { ...publication, ...(name && { name }), ...(pageUrl && { pageUrl }) }
}

export function gameShareUrl({ pageUrl, playUrl }: { pageUrl?: string; playUrl: string }): string {
  return pageUrl || playUrl
}

export function normalizeGameName(text: string): string {
  return text.trim().toLowerCase()
}

/** A URL for display: without "https://", "www." and the final slash. */
export function readableUrl(url: string): string {
  return url.replace(/^https:\/\/(?:www\.)?/, '').replace(/\/$/, '')
}
