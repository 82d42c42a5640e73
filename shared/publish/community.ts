import Type from 'typebox'
import { PublishedGame } from './published-game.ts'

/** A creator, and the profile of the signed-in account. */
export const CommunityAuthor = Type.Object({
  id: Type.String(),
  displayName: Type.String(),
  avatarUrl: Type.Optional(Type.String()),
})
export type CommunityAuthor = Type.Static<typeof CommunityAuthor>

export const CommunityGameStats = Type.Object({
  viewCount: Type.Number(),
  likeCount: Type.Number(),
  /** Whether the account of the request's token likes the game. */
  liked: Type.Optional(Type.Boolean()),
  commentCount: Type.Number(),
})
export type CommunityGameStats = Type.Static<typeof CommunityGameStats>

export const CommunityGame = Type.Object({
  ...PublishedGame.properties,
  author: CommunityAuthor,
  /** With `firstListedAt`, present when metrics were requested. */
  stats: Type.Optional(CommunityGameStats),
  firstListedAt: Type.Optional(Type.String()),
  /** With `updatedAt`, present in a creator's list. Absent means listed. */
  listingStatus: Type.Optional(Type.Enum(['listed', 'unlisted'])),
  updatedAt: Type.Optional(Type.String()),
})
export type CommunityGame = Type.Static<typeof CommunityGame>

export const CreatorProfile = Type.Object({
  author: CommunityAuthor,
  /** May count games that `games` leaves out. */
  totalLikes: Type.Number(),
  games: Type.Array(CommunityGame),
})
export type CreatorProfile = Type.Static<typeof CreatorProfile>

export const CommunityComment = Type.Object({
  id: Type.String(),
  body: Type.String(),
  createdAt: Type.String(),
  author: CommunityAuthor,
})
export type CommunityComment = Type.Static<typeof CommunityComment>

/** Newest first. */
export const CommentPage = Type.Object({
  comments: Type.Array(CommunityComment),
  nextCursor: Type.Optional(Type.String()),
})
export type CommentPage = Type.Static<typeof CommentPage>

export const PostedComment = Type.Object({ comment: CommunityComment, commentCount: Type.Number() })
export type PostedComment = Type.Static<typeof PostedComment>

export const NamedGame = Type.Object({ id: Type.String(), name: Type.String(), pageUrl: Type.String() })
export type NamedGame = Type.Static<typeof NamedGame>

export const GameNameAvailability = Type.Object({
  available: Type.Boolean(),
  reason: Type.Optional(Type.Enum(['taken', 'reserved', 'invalid'])),
})
export type GameNameAvailability = Type.Static<typeof GameNameAvailability>

export interface CommunityListOptions {
  /** From 1 to 50. */
  limit?: number
  excludeGameId?: string
}
