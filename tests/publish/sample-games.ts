import type { CommunityGame } from '#shared/publish/community.ts'

export function daysAgo(days: number): string {
  return new Date(Date.now() - days * 86_400_000).toISOString()
}

type SampleFields = Partial<CommunityGame> & { views?: number; likes?: number }

/** "Game 7" by Bo, with the id "game-7", published seven days ago. */
export function sampleGame(
  number: number,
  { views = 0, likes = 0, ...fields }: SampleFields = {},
): CommunityGame {
  return {
    id: `game-${number}`,
    title: `Game ${number}`,
    description: '',
    deploymentId: 'first',
    playUrl: `https://play.example/game-${number}/`,
    publishedAt: daysAgo(number),
    author: { id: 'bo', displayName: 'Bo' },
    stats: { viewCount: views, likeCount: likes, commentCount: 0 },
    ...fields,
  }
}
