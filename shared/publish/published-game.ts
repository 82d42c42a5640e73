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
