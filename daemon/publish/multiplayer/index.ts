import { join } from 'node:path'
import type { FastifyBaseLogger } from 'fastify'
import { asRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { sameMultiplayerConfig } from '../../../packages/game-sdk/src/manifest.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readJson } from '../../core/files/read-json.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { GameSdk, Multiplayer } from '../../tools/agent-tools/game-service-tools.ts'
import { LocalMultiplayerRuntime } from './local-multiplayer.ts'
import {
  declaredGameId,
  gameFolder,
  installGameSdk,
  installMultiplayerWorkspace,
  moveLocalGameServices,
  moveWorkspaceMultiplayer,
  readWorkspaceMultiplayer,
  type Game,
} from './multiplayer-workspace.ts'

interface Needs {
  log: Pick<FastifyBaseLogger, 'debug'>
  dataDirectory: string
  projects: { get(projectId: string): unknown }
  /** Only tests name another port than the fixed one. */
  port?: number
}

type GameProject = Game & Pick<ProjectRecord, 'id' | 'type'>

/** Rooms, sign-in, saves and leaderboards for games on this computer, and their files in a project. */
export function createMultiplayerServices({ log, dataDirectory, projects, port }: Needs) {
  const localMultiplayer = new LocalMultiplayerRuntime(port)
  /** By project: a setup and a restore both read the manifest and write it back. */
  const manifests = new KeyedQueue()

  /** By the id of a project on another computer: the project here that plays under it. */
  const visitorsFile = join(dataDirectory, 'visiting-games.json')

  /**
   * A game that came from another computer, such as through git, keeps its id: writing our own would make a change that
   * nobody made, at each pull. A copy of a game that is here too gets an id of its own, whichever is opened first after a
   * restart: browsers keep a player's saves under the id.
   */
  async function gameIdOf({ id }: GameProject, declared: string) {
    if (declared === id || projects.get(declared) !== undefined) return id
    return manifests.run(visitorsFile, async () => {
      const visitors = asRecord(await readJson(visitorsFile).catch(() => undefined))
      const visitor = visitors[declared]
      if (visitor === id) return declared
      if (typeof visitor === 'string' && projects.get(visitor) !== undefined) return id
      await writeFileAtomic(visitorsFile, JSON.stringify({ ...visitors, [declared]: id }))
      return declared
    })
  }

  /** For a setup, which may be repeated in a game that plays under another id already. */
  async function currentGameId(project: GameProject) {
    const declared = await declaredGameId(project)
    return declared === undefined ? project.id : gameIdOf(project, declared)
  }

  async function restoreDeployment(project: GameProject) {
    const declared = await readWorkspaceMultiplayer(project)
    if (!declared) return
    const gameId = await gameIdOf(project, declared.gameId)
    const restored = await localMultiplayer.restore(gameId, declared, await gameRulesFile(project))
    if (restored && !sameMultiplayerConfig(restored, declared))
      await moveWorkspaceMultiplayer(project, declared, restored)
  }

  return {
    localMultiplayer,

    /**
     * Registers a game's rooms again before it plays or publishes locally, since they last only as long as this process,
     * and points its files at the current port. Never fails: the game's own connection reports what is left.
     */
    restoreLocalMultiplayer: async (project: GameProject): Promise<void> => {
      if (project.type !== 'web-game' && project.type !== 'general') return
      const note = (err: unknown) => log.debug({ err }, "Could not restore a game's local services")
      await manifests.run(project.id, async () => {
        await restoreDeployment(project).catch(note)
        const services = () => localMultiplayer.gameServices(project.id)
        await moveLocalGameServices(project, services, (declared) => gameIdOf(project, declared)).catch(note)
      })
    },

    /** What the agent's three game-service tools reach in one project. */
    forTools: (project: GameProject): { gameSdk: GameSdk; multiplayer: Multiplayer } => ({
      gameSdk: {
        localServices: async () => localMultiplayer.gameServices(await currentGameId(project)),
        write: (services) => manifests.run(project.id, () => installGameSdk(project, services)),
      },
      multiplayer: {
        async configure(adapterId, options) {
          const rulesFile = adapterId === 'custom' ? await gameRulesFile(project) : undefined
          return localMultiplayer.configure(await currentGameId(project), adapterId, options, rulesFile)
        },
        write: (deployment, services) =>
          manifests.run(project.id, () => installMultiplayerWorkspace(project, deployment, services)),
        async testRules(file, cancelled) {
          const signal = AbortSignal.any([localMultiplayer.signal, ...(cancelled ? [cancelled] : [])])
          const { runWorkspaceRulesTests } = await import('./rules-tests.ts')
          return runWorkspaceRulesTests(project, file, { signal })
        },
      },
    }),

    /** The game service listens on a port of its own. */
    routes() {},

    async close() {
      await localMultiplayer.close()
      // A restore that was under way may have started it again.
      await manifests.idle()
      await localMultiplayer.close()
    },
  }
}

async function gameRulesFile(game: Game) {
  const { findGameRules } = await import('../../../packages/multiplayer-server/src/rules/index.ts')
  return findGameRules(await gameFolder(game))
}
