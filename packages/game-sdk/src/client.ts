/*
 * Turns a manifest into the object a game works with. The manifest is taken from the options or
 * fetched, then checked, and only then are its values used to build one store and one session.
 * Account, saves and leaderboards all share that session, and saves also get the store directly.
 * The account is restored before the game object is handed out, so callers wait for that step.
 */
import { Account } from './account.ts'
import { BrowserStore } from './browser-store.ts'
import { BrivaltoError } from './errors.ts'
import { Leaderboards } from './leaderboards.ts'
import {
  isCloudConfig,
  isGameAccountConfig,
  isLoopbackUrl,
  isMultiplayerManifestConfig,
  isRecord,
  type AddressOptions,
  type GameManifest,
} from './manifest.ts'
import { Saves } from './saves.ts'
import { Session } from './session.ts'

export { BrivaltoError, type ErrorCode } from './errors.ts'
export { createMultiplayerClient, type MultiplayerClient } from './multiplayer.ts'
export type { AccountUser, LeaderboardEntry, Player, Room } from './protocol.ts'
export { createSmoother } from './smoother.ts'

export interface InitOptions extends AddressOptions {
  /** In place of `manifest.json` beside the page. */
  manifest?: GameManifest
}

export interface Game {
  readonly manifest: GameManifest
  readonly account: Account
  readonly saves: Saves
  readonly leaderboards: Leaderboards
  /** For the SDK's own use. */
  readonly session: Session
}

/** Call it once, at the start. It succeeds offline too: only a missing or invalid manifest fails it. */
export async function init(options: InitOptions = {}): Promise<Game> {
  const manifest = checkManifest(options.manifest ?? (await loadManifest()), options)
  // The id becomes part of every storage key, so changing this order would hide values already
  // stored. Without either entry the keys start with "brivalto:game:".
  const gameId = manifest.cloud?.gameId ?? manifest.multiplayer?.gameId ?? 'game'
  const store = new BrowserStore(`brivalto:${gameId}:`)
  const session = new Session(store)
  const account = new Account(session, manifest.account?.issuer, gameId)
  await account.restore()
  return {
    manifest,
    account,
    saves: new Saves(session, store, manifest.cloud),
    leaderboards: new Leaderboards(session, manifest.cloud),
    session,
  }
}

async function loadManifest() {
  // The preview of a game without a build serves its source folder, where nothing has copied the file yet.
  const paths = isLoopbackUrl(location.href) ? ['manifest.json', 'public/manifest.json'] : ['manifest.json']
  for (const path of paths) {
    // A failed request, an error status and a body that is not JSON all become `undefined`, so the
    // loop moves on to the next path. A file holding `null` is returned and then refused by
    // `checkManifest`.
    const manifest: unknown = await fetch(new URL(path, document.baseURI), { cache: 'no-store' })
      .then((response) => (response.ok ? response.json() : undefined))
      .catch(() => undefined)
    if (manifest !== undefined) return manifest
  }
  throw new BrivaltoError(
    'invalid_manifest',
    'manifest.json was not found beside the page. Copy public/manifest.json into the build output.',
  )
}

function checkManifest(manifest: unknown, options: AddressOptions): GameManifest {
  if (!isRecord(manifest)) throw new BrivaltoError('invalid_manifest', 'manifest.json must hold an object.')
  const checks = {
    multiplayer: isMultiplayerManifestConfig,
    account: isGameAccountConfig,
    cloud: isCloudConfig,
  }
  for (const [name, isValid] of Object.entries(checks)) {
    // An absent entry leaves its service off, but `null` counts as present and fails.
    if (manifest[name] === undefined || isValid(manifest[name], options)) continue
    const advice = isValid(manifest[name], { allowLocalhost: true })
      ? 'names this computer. Call init({ allowLocalhost: true })'
      : 'is not valid. Run the setup tool again'
    throw new BrivaltoError('invalid_manifest', `"${name}" in manifest.json ${advice}.`)
  }
  return manifest
}
