import Type from 'typebox'

/** The name and URL of a game's page on the community site. Older and local games have none. */
const page = { name: Type.Optional(Type.String()), pageUrl: Type.Optional(Type.String()) }

/** A game with its current deployment. */
export const PublishedGame = Type.Object({
  id: Type.String(),
  title: Type.String(),
  description: Type.String(),
  deploymentId: Type.String(),
  playUrl: Type.String(),
  coverUrl: Type.Optional(Type.String()),
  publishedAt: Type.String(),
  ...page,
})
export type PublishedGame = Type.Static<typeof PublishedGame>

/** One uploaded version of a game. */
export const Deployment = Type.Object({
  id: Type.String({ minLength: 1 }),
  gameId: Type.Optional(Type.String()),
  artifactSha256: Type.Optional(Type.String()),
  versionUrl: Type.Optional(Type.String()),
  coverUrl: Type.Optional(Type.String()),
  publishedAt: Type.String(),
})
export type Deployment = Type.Static<typeof Deployment>

export interface PublishResult {
  game: PublishedGame
  deployment: Deployment
}

/** In bytes. */
export interface PublishUpload {
  sent: number
  total: number
}

export interface PublishState {
  publishing: boolean
  /** Once the game is built and packed. */
  upload?: PublishUpload
}

export interface GameMetadata {
  title: string
  description?: string
}

/** Checks the `PublicationRecord` in a project's file. */
export const StoredPublication = Type.Object({
  gameId: Type.String(),
  deploymentId: Type.String(),
  playUrl: Type.String(),
  publishedAt: Type.String(),
  title: Type.Optional(Type.String()),
  description: Type.Optional(Type.String()),
  ...page,
})

export interface SizedPath {
  path: string
  bytes: number
}

/** What publishing would pack, measured without building. */
export interface PublishContents {
  /** A static game's files, the last build, or nothing to measure yet. */
  source: 'files' | 'build' | 'pending'
  bytes: number
  files: number
  /** The largest top-level entries. A folder's path ends in "/". */
  folders: SizedPath[]
  largest: SizedPath[]
  /** What isn't published, since it may hold keys or can't be read. */
  leftOut?: string[]
  /** The game's rooms are on this computer, so players elsewhere can't meet in an exported build. */
  hasLocalRooms?: true
  rootAddress?: RootAddress
  /** The game takes its page from the path of the address, so it is empty where it lies in a folder. */
  hasPathRoutes?: true
  /** An exported build surely works when its page is opened by a double click. */
  opensFromFolder?: true
}

/** What a page loads from the root of its server, and the build doesn't have. */
export interface RootAddress {
  file: string
  path: string
}
