import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { LOCAL_DEBUG_USER } from '#shared/core/local-debug.ts'
import type {
  CommunityAuthor,
  CommunityComment,
  CommunityGame,
  CommunityListOptions,
  CreatorProfile,
} from '#shared/publish/community.ts'
import {
  COMMUNITY_COMMENT_MAX_LENGTH,
  LOCAL_ID_PREFIX,
  PUBLISH_GAME_COVER_PATH,
} from '#shared/publish/publish-v1.ts'
import type { GameMetadata, PublishedGame, PublishResult } from '#shared/publish/published-game.ts'
import { extractArchive, type ExtractionFailure } from '../../core/files/archive-extraction/index.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import type { GameArchive } from '../artifact/archive.ts'
import { RemotePublishError } from '../errors.ts'
import { LoopbackFileServer } from '../loopback-file-server.ts'
import { makeTemporaryFolder } from '../temporary-folders.ts'
import { signInToLike, type ArtifactMaker, type PublishedProject, type Publisher } from './publisher.ts'

interface LocalGame {
  game: PublishedGame
  firstListedAt: string
  updatedAt: string
  viewCount: number
  liked: boolean
  /** Newest first. */
  comments: CommunityComment[]
}

interface LocalDeployment {
  gameId: string
  folder: string
  mountToken: string
}

const EXTRACTION_ERRORS: Partial<Record<ExtractionFailure, string>> = {
  'invalid-path': 'Invalid publish archive path',
  unreadable: 'Could not read publish archive',
}

/** Replaces the cloud in local debug mode: one account, and games that last as long as the service runs. */
export class LocalPublisher implements Publisher {
  #token: string
  #files = new LoopbackFileServer()
  /** In the order of their first publication. */
  #games = new Map<string, LocalGame>()
  /** A game's older deployments stay served, for those who still play them. */
  #deployments = new Map<string, LocalDeployment>()
  #author: CommunityAuthor = { id: LOCAL_DEBUG_USER.id, displayName: LOCAL_DEBUG_USER.name }

  /** `token` is the only access token that it accepts. */
  constructor(token: string) {
    this.#token = token
  }

  async publish(
    project: PublishedProject,
    artifact: GameArchive | ArtifactMaker,
    token: string,
    { title, description = '' }: GameMetadata,
  ): Promise<PublishResult> {
    this.#authorize(token)
    const earlierId = project.publication?.gameId
    const gameId = earlierId?.startsWith(LOCAL_ID_PREFIX) ? earlierId : localId()
    const archive = typeof artifact === 'function' ? await artifact(gameId) : artifact
    const { deploymentId, playUrl, cover } = await this.#deploy(gameId, archive)

    const publishedAt = new Date().toISOString()
    const game = { id: gameId, title, description, deploymentId, playUrl, ...cover, publishedAt }
    const before = this.#games.get(gameId) ?? {
      firstListedAt: publishedAt,
      viewCount: 0,
      liked: false,
      comments: [],
    }
    this.#games.set(gameId, { ...before, game, updatedAt: publishedAt })
    return {
      game,
      deployment: {
        id: deploymentId,
        gameId,
        artifactSha256: archive.sha256,
        versionUrl: playUrl,
        ...cover,
        publishedAt,
      },
    }
  }

  async unpublish(gameId: string, token: string) {
    this.#authorize(token)
    this.#games.delete(gameId)
    await this.#removeDeployments((deployment) => deployment.gameId === gameId)
  }

  async updateCommunityGame(gameId: string, token: string, { title, description = '' }: GameMetadata) {
    this.#authorize(token)
    const record = this.#require(gameId)
    record.game = { ...record.game, title: title.trim(), description: description.trim() }
    record.updatedAt = new Date().toISOString()
  }

  async setGameName(): Promise<never> {
    throw noPageNames()
  }

  async gameNameAvailability(): Promise<never> {
    throw noPageNames()
  }

  async community(metrics: boolean, token?: string, { limit, excludeGameId }: CommunityListOptions = {}) {
    this.#authorizeIfGiven(token)
    return this.#newestFirst()
      .filter(({ game }) => game.id !== excludeGameId)
      .slice(0, limit)
      .map((record) => this.#publicGame(record, metrics))
  }

  async communityGame(gameId: string, metrics: boolean, token?: string) {
    this.#authorizeIfGiven(token)
    return this.#publicGame(this.#require(gameId), metrics)
  }

  async communityGameCover(gameId: string, deploymentId: string, token?: string) {
    this.#authorizeIfGiven(token)
    const deployment = this.#deployments.get(deploymentId)
    const cover =
      deployment?.gameId === gameId &&
      (await readFile(join(deployment.folder, PUBLISH_GAME_COVER_PATH)).catch(ifMissing(undefined)))
    if (!cover) throw new RemotePublishError('Local cover not found', 404)
    return cover
  }

  async setLike(gameId: string, token: string | undefined, liked: boolean) {
    if (!token) throw signInToLike()
    this.#authorize(token)
    const record = this.#require(gameId)
    record.liked = liked
    return statsOf(record)
  }

  async comments(gameId: string) {
    return { comments: structuredClone(this.#require(gameId).comments) }
  }

  async addComment(gameId: string, token: string, text: string) {
    this.#authorize(token)
    const { comments } = this.#require(gameId)
    const body = text.trim()
    if (!body || Array.from(body).length > COMMUNITY_COMMENT_MAX_LENGTH)
      throw new RemotePublishError(
        `A comment must have 1 to ${COMMUNITY_COMMENT_MAX_LENGTH} characters`,
        400,
        'validation_failed',
      )
    const comment = { id: randomUUID(), body, createdAt: new Date().toISOString(), author: this.#author }
    comments.unshift(comment)
    return { comment: structuredClone(comment), commentCount: comments.length }
  }

  async deleteComment(commentId: string, token: string) {
    this.#authorize(token)
    const record = this.#games.values().find(({ comments }) => comments.some(({ id }) => id === commentId))
    if (!record) throw new RemotePublishError('Comment not found', 404)
    record.comments = record.comments.filter(({ id }) => id !== commentId)
  }

  async profile(authorId: string, token?: string) {
    this.#authorizeIfGiven(token)
    if (authorId !== this.#author.id || this.#games.size === 0)
      throw new RemotePublishError('Creator has no public games', 404)
    return this.#profile()
  }

  async myGames(token: string) {
    this.#authorize(token)
    return this.#profile()
  }

  async accountProfile(token: string) {
    this.#authorize(token)
    return this.#author
  }

  async renameAccount(token: string, displayName: string) {
    this.#authorize(token)
    this.#author = { ...this.#author, displayName }
    return this.#author
  }

  async close(): Promise<void> {
    this.#games.clear()
    await this.#files.close()
    await this.#removeDeployments(() => true)
  }

  /** Extracts the archive and serves it. */
  async #deploy(gameId: string, archive: GameArchive) {
    const folder = await makeTemporaryFolder('brivalto-local-publish-')
    try {
      await extractArtifact(archive.file, folder)
      const hasCover = (await entryStatus(join(folder, PUBLISH_GAME_COVER_PATH)))?.isFile()
      const deploymentId = localId()
      const { token, url } = await this.#files.mount(folder, () => {
        const record = this.#games.get(gameId)
        if (record?.game.deploymentId === deploymentId) record.viewCount++
      })
      this.#deployments.set(deploymentId, { gameId, folder, mountToken: token })
      return {
        deploymentId,
        playUrl: `${url}index.html`,
        cover: hasCover ? { coverUrl: url + PUBLISH_GAME_COVER_PATH } : {},
      }
    } catch (error) {
      await removeFolder(folder)
      throw error
    }
  }

  async #removeDeployments(matches: (deployment: LocalDeployment) => boolean) {
    const removed = [...this.#deployments].filter(([, deployment]) => matches(deployment))
    for (const [id, { mountToken }] of removed) {
      this.#deployments.delete(id)
      this.#files.unmount(mountToken)
    }
    await Promise.all(removed.map(([, { folder }]) => removeFolder(folder)))
  }

  #profile(): CreatorProfile {
    const records = this.#newestFirst()
    return {
      author: this.#author,
      totalLikes: records.filter(({ liked }) => liked).length,
      games: records.map((record) => ({
        ...this.#publicGame(record, true),
        listingStatus: 'listed',
        updatedAt: record.updatedAt,
      })),
    }
  }

  #publicGame(record: LocalGame, metrics: boolean): CommunityGame {
    const { game, firstListedAt } = record
    return { ...game, author: this.#author, ...(metrics && { stats: statsOf(record), firstListedAt }) }
  }

  #newestFirst() {
    return [...this.#games.values()].reverse()
  }

  #require(gameId: string) {
    const record = this.#games.get(gameId)
    if (!record) throw new RemotePublishError('Local game not found', 404)
    return record
  }

  #authorize(token: string) {
    if (token !== this.#token) throw new RemotePublishError('Sign in with the local debug account', 401)
  }

  #authorizeIfGiven(token: string | undefined) {
    if (token !== undefined) this.#authorize(token)
  }
}

/** Sets no limits: the archive is the one that the builder has just made. */
function extractArtifact(file: string, folder: string) {
  return extractArchive(file, folder, {
    maxBytes: Infinity,
    maxEntries: Infinity,
    error: (reason) => new Error(EXTRACTION_ERRORS[reason] ?? 'Invalid publish archive'),
  })
}

function statsOf({ viewCount, liked, comments }: LocalGame) {
  return { viewCount, likeCount: liked ? 1 : 0, liked, commentCount: comments.length }
}

function localId() {
  return LOCAL_ID_PREFIX + randomUUID()
}

function noPageNames() {
  return new RemotePublishError('Local games have no page names', 501)
}
