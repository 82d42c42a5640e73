import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type {
  CommentPage,
  CommunityAuthor,
  CommunityGame,
  CommunityGameStats,
  CommunityListOptions,
  CreatorProfile,
  GameNameAvailability,
  NamedGame,
  PostedComment,
} from '#shared/publish/community.ts'
import type { GameMetadata, PublishResult } from '#shared/publish/published-game.ts'
import type { GameArchive } from '../artifact/archive.ts'
import { RemotePublishError } from '../errors.ts'
import type { CloudRequest } from './cloud-client.ts'

export type PublishedProject = Pick<ProjectRecord, 'id' | 'publication'>

/** Packs the game once its id is known, because the id goes into its manifest. The caller disposes of the archive. */
export type ArtifactMaker = (gameId: string) => Promise<GameArchive>

/** A refusal is a `RemotePublishError`. Where `token` is optional, a call without one is answered as for a visitor. */
export interface Publisher {
  publish(
    project: PublishedProject,
    artifact: GameArchive | ArtifactMaker,
    token: string,
    metadata: GameMetadata,
    upload?: Pick<CloudRequest, 'signal' | 'onSent'>,
  ): Promise<PublishResult>
  unpublish(gameId: string, token: string): Promise<void>
  updateCommunityGame(gameId: string, token: string, metadata: GameMetadata): Promise<void>
  setGameName(gameId: string, token: string, name: string): Promise<NamedGame>
  gameNameAvailability(name: string, gameId: string, token: string): Promise<GameNameAvailability>

  community(metrics: boolean, token?: string, options?: CommunityListOptions): Promise<CommunityGame[]>
  communityGame(gameId: string, metrics: boolean, token?: string): Promise<CommunityGame>
  communityGameCover(gameId: string, deploymentId: string, token?: string): Promise<Buffer>
  setLike(gameId: string, token: string | undefined, liked: boolean): Promise<CommunityGameStats>

  comments(gameId: string, cursor?: string): Promise<CommentPage>
  addComment(gameId: string, token: string, body: string): Promise<PostedComment>
  deleteComment(commentId: string, token: string): Promise<void>

  profile(authorId: string, token?: string): Promise<CreatorProfile>
  myGames(token: string): Promise<CreatorProfile>
  accountProfile(token: string): Promise<CommunityAuthor>
  renameAccount(token: string, displayName: string): Promise<CommunityAuthor>
}

export function signInToLike(): RemotePublishError {
  return new RemotePublishError('Sign in to like games.', 401, 'authentication_required')
}
