import { expect, onTestFinished } from 'vitest'
import { LocalMultiplayerRuntime } from '../../daemon/publish/multiplayer/local-multiplayer.ts'
import { init } from '../../packages/game-sdk/src/client.ts'
import type { Rules } from '../../packages/game-sdk/src/define-game.ts'
import type { MultiplayerManifestConfig } from '../../packages/game-sdk/src/manifest.ts'
import { createMultiplayerClient } from '../../packages/game-sdk/src/multiplayer.ts'

/** A game service on a free port, which ends with the test. */
export function startRuntime() {
  const runtime = new LocalMultiplayerRuntime(0)
  onTestFinished(() => runtime.close())
  return runtime
}

/** A guest with the SDK in Node. Without a browser's storage each is another player. */
export async function newPlayer<View>(multiplayer: MultiplayerManifestConfig, rules?: Rules<unknown, View>) {
  const cloud = { serverUrl: multiplayer.serverUrl, gameId: multiplayer.gameId }
  const game = await init({ manifest: { multiplayer, cloud }, allowLocalhost: true })
  const client = createMultiplayerClient<View>(game, { rules })
  const errors: string[] = []
  client.onError(({ code }) => errors.push(code))
  onTestFinished(() => client.leave())
  return Object.assign(client, { game, errors })
}

/** The code of the error that a call fails with, or "ok". */
export function outcome(call: Promise<unknown>): Promise<string> {
  return call.then(
    () => 'ok',
    (error: { code: string }) => error.code,
  )
}

export const until = <Value>(read: () => Value) => expect.poll(read, { interval: 10 })
