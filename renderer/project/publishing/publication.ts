import type { PublicationRecord } from '#shared/publish/publish-v1.ts'
import type { PublishedGame } from '#shared/publish/published-game.ts'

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
