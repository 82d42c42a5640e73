/*
 * Wraps the bridge and answer functions that do the real work, so that a plugin's request reaches
 * them only after its scope and declared capabilities have been checked. Game and models requests
 * share one capability lookup, which asks admission again on each request and keeps no result.
 * Session requests have a stricter check of their own, which also ties the caller to the current
 * app host. A refusal is thrown before the wrapped function is called, except for the last session
 * check, which runs on a finished answer.
 */
import type { ModelsRequest, OperationRequest } from '#shared/plugins/host/extension-host-protocol.ts'
import { APP, type Admission } from './admission.ts'
import { unavailable } from './extension-host/index.ts'
import {
  APP_SCOPE,
  type GameService,
  type HostCaller,
  type HostService,
} from './extension-host/served-requests.ts'
import { DRAFT_SCOPE_PREFIX } from './extension-hosts.ts'

// The way back through the gate: what native code asks of the service. The plugin is checked at every request.

/** Plays the project's game for a plugin. Must refuse while the person has not engaged the project: opening the game starts its scripts. */
export interface GameBridge {
  handle(
    caller: { folder: string; plugin: string; generation: number },
    request: OperationRequest,
    signal: AbortSignal,
  ): Promise<unknown>
  release(owner: { folder: string; generation: number; plugin?: string }): unknown
}

export type ModelsAnswerer = (
  caller: { plugin: string; folder: string | undefined },
  request: ModelsRequest,
  signal: AbortSignal,
) => Promise<unknown>

/** Answers a `sessions.request`. Runs `authorize` again before each change that it makes. */
export type SessionsAnswerer = (
  caller: { plugin: string; authorize: () => Promise<void> },
  request: OperationRequest,
  signal: AbortSignal,
) => Promise<unknown>

export interface Gate {
  admission: Admission
  isStopping(): boolean
  appGeneration(): number | undefined
}

export function gameService(gate: Gate, bridge: GameBridge): GameService {
  return {
    // The app scope is refused before the capability lookup, so from here on the scope stands for
    // the project's folder and is passed to the bridge as such.
    async handle(caller, request, signal) {
      const { scope: folder, project, plugin, generation } = caller
      if (folder === APP_SCOPE || project === undefined)
        throw unavailable("Only a project's plugins can play its game")
      if (!(await capabilitiesOf(gate, caller)).game)
        throw unavailable(`${plugin} doesn't ask to play the game`)
      return bridge.handle({ folder, plugin, generation }, request, signal)
    },
    // App-scope owners are skipped because `handle` never lets them reach the bridge.
    release: ({ scope: folder, ...owner }) => folder !== APP_SCOPE && bridge.release({ folder, ...owner }),
  }
}

export function modelsService(gate: Gate, answer: ModelsAnswerer): HostService<ModelsRequest> {
  return {
    async handle(caller, request, signal) {
      const { plugin, project: folder } = caller
      if (gate.isStopping()) throw unavailable('Plugins are stopping')
      const { models } = await capabilitiesOf(gate, caller)
      // The request may have been cancelled during the lookup, and then it must not reach
      // `answer`.
      signal.throwIfAborted()
      if (!models) throw unavailable(`${plugin} doesn't ask for the models capability`)
      return answer({ plugin, folder }, request, signal)
    },
  }
}

export function sessionsService(gate: Gate, answer: SessionsAnswerer): HostService<OperationRequest> {
  return {
    async handle({ scope, project, generation, plugin }, request, signal) {
      const authorize = async () => {
        signal.throwIfAborted()
        if (gate.isStopping()) throw unavailable('App plugins are stopping')
        // The generation ties the request to one run of the app host: a caller from generation 4
        // is refused once the gate reports 5, or undefined.
        if (scope !== APP_SCOPE || project !== undefined || generation !== gate.appGeneration())
          throw unavailable('Session access requires the app host')
        const { manifest } = await gate.admission.allowed(APP, plugin)
        signal.throwIfAborted()
        if (!manifest.capabilities?.sessions) throw unavailable('Session access is not granted')
      }
      await authorize()
      const value = await answer({ plugin, authorize }, request, signal)
      // Access can end while the answer is being made. The value is then withheld, but changes
      // already made stay.
      await authorize()
      return value
    },
  }
}

async function capabilitiesOf({ admission }: Gate, { scope, plugin }: HostCaller) {
  if (scope.startsWith(DRAFT_SCOPE_PREFIX))
    throw unavailable("A Plugin Builder draft can't ask for this. Try it once the plugin is installed.")
  // A manifest without capabilities gives an empty object, so each capability reads as undefined
  // and the callers refuse.
  return (await admission.allowed({ scope }, plugin)).manifest.capabilities ?? {}
}
