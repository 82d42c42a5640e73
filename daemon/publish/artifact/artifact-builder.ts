import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { PUBLISH_ARTIFACT_MAX_BYTES } from '#shared/publish/publish-v1.ts'
import type { RootAddress } from '#shared/publish/published-game.ts'
import {
  isCloudConfig,
  isGameAccountConfig,
  type GameAccountConfig,
  type MultiplayerManifestConfig,
} from '../../../packages/game-sdk/src/manifest.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { needsPackage } from '../../preview/needed-package.ts'
import type { DependencyInstalls } from '../../preview/project-dependencies/index.ts'
import { PublishError } from '../errors.ts'
import { makeTemporaryFolder } from '../temporary-folders.ts'
import { copyGameFiles, createGameArchive, gameAddresses, type GameArchive } from './archive.ts'
import {
  checkDeployment,
  configuredDeployment,
  localDeployment,
  registerDeployment,
  type NamedDeployments,
} from './deployments.ts'
import { assertBuildable, GameBuilds, sourceFolder, type GameProject } from './game-build.ts'
import { isOnThisComputer, readGameJson, readGameManifest, type ManifestEntries } from './game-manifest.ts'
import { PublishMediaOptimizer } from './media-optimizer.ts'

interface ArtifactBuilderOptions {
  installs: DependencyInstalls
  /** The variables that installs and builds inherit. */
  environment: NodeJS.ProcessEnv
  dataDirectory: string
  /** Where players of published games sign in. */
  account?: GameAccountConfig
  /** The HTTPS origin, with a final slash, that holds the rooms, saves and leaderboards of published games. */
  gameServiceUrl?: string
}

/** A game that is built and checked. Its temporary files exist until `dispose`. */
export interface PreparedBuild {
  package(gameId?: string, publication?: { accessToken?: string }): Promise<GameArchive>
  /** The folder that would be packed without a game id. */
  folder(): Promise<string>
  dispose(): Promise<void>
}

/** For the cloud, for the local publisher, or for a download. */
type Purpose = 'publish' | 'local' | 'export'

interface BuildOptions {
  cover?: Uint8Array
  multiplayer?: MultiplayerManifestConfig
  signal?: AbortSignal
}

interface BuildRequest extends BuildOptions {
  purpose: Purpose
}

interface CheckedBuild {
  output: string
  /** For files that are renamed: the new path, by the old one. */
  renamed: Map<string, string>
  /** Files to write over the output's own or beside them, by path, as Latin-1. */
  changed: Map<string, string>
  manifest: ManifestEntries | undefined
  /** The manifest isn't where the published page looks for it. */
  isMisplaced: boolean
  /** Whether the manifest's `account` and `cloud` must be fit for players on other computers. */
  usesSdk: boolean
  /** A requested deployment, to be written into the manifest. */
  requested: MultiplayerManifestConfig | undefined
  /** A deployment on this computer, to be registered with the game service. */
  local: MultiplayerManifestConfig | undefined
}

/** Builds and packs games. Callers run one build of a project at a time, since builds share its output folder. */
export class ArtifactBuilder {
  #options: ArtifactBuilderOptions
  #builds: GameBuilds

  constructor(options: ArtifactBuilderOptions) {
    const { account, gameServiceUrl } = options
    if (account && !isGameAccountConfig(account)) throw new Error('The account issuer must be an HTTPS URL.')
    if (gameServiceUrl && !isCloudConfig({ serverUrl: gameServiceUrl, gameId: 'check' }))
      throw new Error('The game service must be an HTTPS origin.')
    this.#options = options
    this.#builds = new GameBuilds(options.installs, options.environment)
  }

  /** Builds for the cloud. Packing waits for the game's id, so that a failed build creates no game there. */
  prepare(project: GameProject, options?: BuildOptions): Promise<PreparedBuild> {
    return this.#prepare(project, { purpose: 'publish', ...options })
  }

  /** `prepare`, packed at once without a game id. */
  async create(project: GameProject, options?: BuildOptions): Promise<GameArchive> {
    return packOnce(await this.prepare(project, options))
  }

  /** For the local publisher: the game keeps using the services on this computer. */
  async createLocal(project: GameProject, options?: BuildOptions): Promise<GameArchive> {
    return packOnce(await this.#prepare(project, { purpose: 'local', ...options }))
  }

  /** The web build for a download: no size limit, no cover, and pictures as they are. */
  async build(project: GameProject, signal?: AbortSignal): Promise<GameArchive> {
    assertBuildable(project)
    return packOnce(await this.#prepare(project, { purpose: 'export', signal }))
  }

  /** The files of `build`, copied into an empty folder. */
  async buildFolder(project: GameProject, destination: string, signal?: AbortSignal): Promise<void> {
    assertBuildable(project)
    const prepared = await this.#prepare(project, { purpose: 'export', signal })
    try {
      await copyGameFiles(await prepared.folder(), destination)
    } finally {
      await prepared.dispose()
    }
  }

  close(): Promise<void> {
    return this.#builds.close()
  }

  async #prepare(project: GameProject, request: BuildRequest): Promise<PreparedBuild> {
    const build = await this.#buildAndCheck(project, request)
    const media = request.purpose === 'export' ? undefined : new PublishMediaOptimizer()
    const copies: string[] = []

    const publishedFolder = async (gameId?: string, accessToken?: string) => {
      const manifest = await this.#publishedManifest(build, gameId, accessToken)
      if (!manifest && build.changed.size === 0 && build.renamed.size === 0) return build.output
      const copy = await makeTemporaryFolder('brivalto-publish-build-')
      copies.push(copy)
      await copyGameFiles(build.output, copy, build.renamed)
      for (const [path, text] of build.changed)
        await replaceFile(join(copy, path), Buffer.from(text, 'latin1'))
      if (manifest) await replaceFile(join(copy, 'manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`)
      return copy
    }
    return {
      folder: () => publishedFolder(),
      package: async (gameId, { accessToken } = {}) =>
        createGameArchive(await publishedFolder(gameId, accessToken), {
          dataDirectory: this.#options.dataDirectory,
          cover: request.cover,
          signal: request.signal,
          ...(media && { media, maxBytes: PUBLISH_ARTIFACT_MAX_BYTES }),
        }),
      async dispose() {
        await media?.close()
        await Promise.all(copies.map(removeFolder))
      },
    }
  }

  async #buildAndCheck(
    project: GameProject,
    { purpose, multiplayer: requested, signal }: BuildRequest,
  ): Promise<CheckedBuild> {
    const source = await sourceFolder(project)
    const declared = (await readGameJson(source, 'multiplayer.json'))?.multiplayer
    const output = await this.#builds.build(project, source, signal)
    const isBuilt = output !== source
    const { renamed, changed, rootAddress, neededPackage } = await gameAddresses({
      folder: output,
      isBuilt,
      isExport: purpose === 'export',
    })
    if (neededPackage)
      throw withCode('build_needs_package', new PublishError(needsPackage(neededPackage)), {
        path: neededPackage,
      })
    // A downloaded build may still be meant for the root of a server.
    if (rootAddress && purpose !== 'export') throw notInFolder(rootAddress)
    const { manifest, isMisplaced } = await readGameManifest(output, isBuilt)
    const local = await this.#checkRooms({ declared, built: manifest?.multiplayer, requested }, purpose)
    return {
      output,
      renamed,
      changed,
      manifest,
      isMisplaced,
      usesSdk: purpose !== 'local' && manifest !== undefined,
      requested,
      local,
    }
  }

  /** Returns the local deployment that must be registered, if there is one. */
  async #checkRooms(named: NamedDeployments, purpose: Purpose) {
    const { gameServiceUrl } = this.#options
    const local = purpose === 'publish' && !named.requested ? localDeployment(named) : undefined
    if (local && !gameServiceUrl)
      throw withCode(
        'rooms_without_service',
        new PublishError(
          "Publishing a multiplayer game needs Brivalto's game service. Set BRIVALTO_GAME_SERVICE_URL.",
        ),
      )
    if (local) return local

    const allowLocalhost = purpose !== 'publish'
    const deployment = configuredDeployment(named, allowLocalhost)
    if (deployment && purpose !== 'export') await checkDeployment(deployment, allowLocalhost, gameServiceUrl)
    return undefined
  }

  /** `undefined` when the build's own manifest can be published as it is. */
  async #publishedManifest(
    { manifest = {}, isMisplaced, usesSdk, requested, local }: CheckedBuild,
    gameId?: string,
    accessToken?: string,
  ) {
    const { account, gameServiceUrl } = this.#options
    const entries: ManifestEntries = {}
    if (requested) entries.multiplayer = requested
    if (local) {
      if (!gameId || !accessToken)
        throw new PublishError(
          "Publishing a multiplayer game needs its Brivalto game and the publisher's sign-in.",
        )
      entries.multiplayer = await registerDeployment(local, {
        gameServiceUrl: gameServiceUrl!,
        gameId,
        accessToken,
      })
    }
    if (usesSdk) {
      // A published game must never point at this computer's test services. JSON leaves `undefined` out.
      for (const name of ['account', 'cloud']) if (isOnThisComputer(manifest[name])) entries[name] = undefined
      if (account) entries.account = account
      if (gameServiceUrl && gameId) entries.cloud = { serverUrl: gameServiceUrl, gameId }
    }
    return isMisplaced || Object.keys(entries).length > 0 ? { ...manifest, ...entries } : undefined
  }
}

function notInFolder({ file, path }: RootAddress) {
  const message = `${file} loads ${path} from the root of its server, but published games are served from a folder, where it can't be found. Ask the agent to use relative addresses.`
  return withCode('build_root_address', new PublishError(message), { file, path })
}

/** For a temporary copy of the build, never for the project's own files. */
async function replaceFile(path: string, content: string | Buffer) {
  await rm(path, { force: true }) // the copy may be read-only
  await writeFile(path, content, { flag: 'wx' })
}

async function packOnce(prepared: PreparedBuild): Promise<GameArchive> {
  const archive = await prepared.package().catch(async (error: unknown) => {
    await prepared.dispose()
    throw error
  })
  await prepared.dispose().catch(async (error: unknown) => {
    await archive.dispose()
    throw error
  })
  return archive
}
