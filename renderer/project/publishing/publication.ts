import type { PublicationRecord } from '#shared/publish/publish-v1.ts'

/** What the game service tells of a game that was just published. */
export interface PublishedGame {
  id: string
  deploymentId: string
  title: string
  description: string
  playUrl: string
  publishedAt: string
  name?: string
  pageUrl?: string
}

export function publicationFromGame({
  id,
  deploymentId,
  playUrl,
  publishedAt,
  title,
  description,
  name,
  pageUrl,
}: PublishedGame): PublicationRecord {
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
