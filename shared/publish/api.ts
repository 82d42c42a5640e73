import Type from 'typebox'
import type { Bytes } from '#shared/core/route-content.ts'
import type {
  CommentPage,
  CommunityAuthor,
  CommunityGame,
  CommunityGameStats,
  CommunityListOptions,
  CreatorProfile,
  GameNameAvailability,
  PostedComment,
} from './community.ts'
import {
  COMMUNITY_COMMENT_MAX_LENGTH,
  GAME_NAME_MAX_LENGTH,
  PUBLISH_GAME_DESCRIPTION_MAX_LENGTH,
  PUBLISH_GAME_TITLE_MAX_LENGTH,
} from './publish-v1.ts'
import type { PublishContents, PublishResult, PublishState } from './published-game.ts'

const closed = { additionalProperties: false }
const accessToken = Type.String({ minLength: 1, maxLength: 10_000 })

export const GameDetails = Type.Object(
  {
    accessToken,
    title: Type.String({ minLength: 1, maxLength: PUBLISH_GAME_TITLE_MAX_LENGTH }),
    description: Type.Optional(Type.String({ maxLength: PUBLISH_GAME_DESCRIPTION_MAX_LENGTH })),
  },
  closed,
)
export type GameDetails = Type.Static<typeof GameDetails>

export const AccountToken = Type.Object({ accessToken }, closed)
export type AccountToken = Type.Static<typeof AccountToken>

export const LikeChange = Type.Object(
  { accessToken: Type.Optional(accessToken), liked: Type.Boolean() },
  closed,
)
export type LikeChange = Type.Static<typeof LikeChange>

// These two admit twice the limit: the cloud applies it to the normalised text.

export const NewComment = Type.Object(
  { accessToken, body: Type.String({ minLength: 1, maxLength: COMMUNITY_COMMENT_MAX_LENGTH * 2 }) },
  closed,
)
export type NewComment = Type.Static<typeof NewComment>

export const NewGameName = Type.Object(
  { accessToken, name: Type.String({ minLength: 1, maxLength: GAME_NAME_MAX_LENGTH * 2 }) },
  closed,
)
export type NewGameName = Type.Static<typeof NewGameName>

export const NewDisplayName = Type.Object({ displayName: Type.String({ maxLength: 200 }) }, closed)
export type NewDisplayName = Type.Static<typeof NewDisplayName>

/** Where a body has no `accessToken`, the account's token is in the header `x-publish-access-token`. */
export interface PublishApi {
  'POST /projects/:projectId/publish': { body: GameDetails; answer: PublishResult }
  /** For a window that opens meanwhile; others follow the events. */
  'GET /projects/:projectId/publish/state': { answer: PublishState }
  /** Cancels it. Answers once it has ended, which may also be because the cloud had the game already. */
  'DELETE /projects/:projectId/publish': object
  'GET /projects/:projectId/publish/contents': { answer: PublishContents }
  'POST /projects/:projectId/build': { answer: Bytes }

  'GET /community/games': { query: CommunityListOptions & { metrics?: 'true' }; answer: CommunityGame[] }
  'GET /community/games/:gameId': { query: { metrics?: 'true' }; answer: CommunityGame }
  'PUT /community/games/:gameId': { body: GameDetails; answer: { title: string; description: string } }
  'DELETE /community/games/:gameId': { body: AccountToken }
  'GET /community/games/:gameId/deployments/:deploymentId/cover': { answer: Bytes }
  'PUT /community/games/:gameId/like': { body: LikeChange; answer: CommunityGameStats }
  'PUT /community/games/:gameId/name': { body: NewGameName; answer: { name: string; pageUrl: string } }
  'GET /community/game-names/:name': { query: { gameId: string }; answer: GameNameAvailability }

  'GET /community/games/:gameId/comments': { query: { cursor?: string }; answer: CommentPage }
  'POST /community/games/:gameId/comments': { body: NewComment; answer: PostedComment }
  'DELETE /community/comments/:commentId': { body: AccountToken }

  'GET /community/authors/:authorId': { answer: CreatorProfile }
  'GET /community/me/games': { answer: CreatorProfile }
  'GET /account/profile': { answer: CommunityAuthor }
  'PATCH /account/profile': { body: NewDisplayName; answer: CommunityAuthor }
}
