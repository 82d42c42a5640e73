/*
 * Puts the SDK, a deployment and a guide into a game's folder, and later updates the addresses and
 * ids written there. The deployment is stored twice: multiplayer.json decides whether a game has
 * rooms, and the manifest holds it beside the account and cloud entries. Installing reads the
 * manifest strictly and fails before the first write if it is broken. The functions that look up
 * or move entries treat an unreadable file as absent and leave it alone.
 */
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord, ownEntry } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  isLoopbackUrl,
  isMultiplayerManifestConfig,
  sameMultiplayerConfig,
  type MultiplayerManifestConfig,
} from '../../../packages/game-sdk/src/manifest.ts'
import { resolveStartupDirectory } from '../../projects/startup-folder.ts'
import type { LocalGameServices } from '../../tools/agent-tools/game-service-tools.ts'
import { readGameFile, writeGameFile, writeGameJson } from './game-files.ts'
import { multiplayerSdkResources, workspaceGuide, type SdkFiles } from './multiplayer-sdk.ts'

export type Game = Pick<ProjectRecord, 'workspacePath' | 'startupDirectory'>
type Manifest = Record<string, unknown>

const PATHS = {
  sdkPath: 'src/brivalto',
  manifestPath: 'public/manifest.json',
  guidePath: 'src/brivalto/README.md',
}
const DECLARATION_PATH = 'multiplayer.json'
/**
 * Allows no slash, digit or capital, so a name can't lead out of the SDK folder:
 * 'multiplayer.d.ts' passes, '../a.js' doesn't.
 */
const SDK_FILE_NAME = /^[a-z-]+\.(?:js|d\.ts)$/

/** Writes the SDK, the deployment and the multiplayer guide into a game. */
export async function installMultiplayerWorkspace(
  game: Game,
  deployment: unknown,
  services: LocalGameServices,
) {
  if (!isDeployment(deployment)) throw new Error('Invalid multiplayer deployment.')
  const root = await gameFolder(game)
  const { sdk, games } = await loadResources('The multiplayer SDK is missing.')
  // Read before anything is written, so a manifest that is refused leaves the game as it was.
  const manifest = await readManifest(root)

  // The adapter's files are spread last and win over SDK files of the same name.
  await writeSdkFiles(
    root,
    { ...sdk, ...ownEntry(games, deployment.adapterId) },
    'Invalid bundled multiplayer SDK.',
  )
  const withRooms = { ...manifest, version: 1, multiplayer: deployment }
  await writeGameJson(root, PATHS.manifestPath, withLocalServices(withRooms, services))
  await writeGameJson(root, DECLARATION_PATH, { multiplayer: deployment })
  await writeGameFile(root, PATHS.guidePath, await workspaceGuide('MULTIPLAYER_WORKSPACE_GUIDE'))
  return { manifest: deployment, ...PATHS }
}

/** Writes the SDK and its guide into a game, and keeps what multiplayer setup wrote. */
export async function installGameSdk(game: Game, services: LocalGameServices) {
  const root = await gameFolder(game)
  const { sdk } = await loadResources('The Brivalto SDK is missing.')
  const manifest = await readManifest(root)
  // Asks multiplayer.json, not the manifest, and so decides both the file list and the guide
  // below.
  const hasRooms = (await readWorkspaceMultiplayer(game)) !== undefined

  const files = Object.entries(sdk).filter(([name]) => hasRooms || !name.startsWith('testing.'))
  await writeSdkFiles(root, Object.fromEntries(files), 'Invalid bundled SDK.')
  // Here `version` comes before the spread, so a version already in the manifest stays: 7 remains
  // 7, whereas multiplayer setup sets it to 1.
  await writeGameJson(root, PATHS.manifestPath, withLocalServices({ version: 1, ...manifest }, services))
  const guide = await workspaceGuide(hasRooms ? 'MULTIPLAYER_WORKSPACE_GUIDE' : 'SDK_WORKSPACE_GUIDE')
  await writeGameFile(root, PATHS.guidePath, guide)
  return { ...PATHS }
}

/**
 * Gives `undefined` both when no rooms are declared and when the declared deployment isn't valid.
 */
export async function readWorkspaceMultiplayer(game: Game): Promise<MultiplayerManifestConfig | undefined> {
  const declared = (await readObject(await gameFolder(game), DECLARATION_PATH))?.multiplayer
  return isDeployment(declared) ? declared : undefined
}

/** The id under which a game keeps its saves on this computer, or else its rooms. */
export async function declaredGameId(game: Game): Promise<string | undefined> {
  const manifest = (await readObject(await gameFolder(game), PATHS.manifestPath)) ?? {}
  const { gameId } = asRecord(hasLocalCloud(manifest) ? manifest.cloud : undefined)
  // The cloud id comes first, since existing saves lie under it; the rooms' id counts only if
  // their server is on this computer.
  if (typeof gameId === 'string') return gameId
  const rooms = await readWorkspaceMultiplayer(game)
  return rooms && isLoopbackUrl(rooms.serverUrl) ? rooms.gameId : undefined
}

/** Replaces a deployment in the files that still declare it. Saves and leaderboards under the game's id move with it. */
export async function moveWorkspaceMultiplayer(
  game: Game,
  previous: MultiplayerManifestConfig,
  next: MultiplayerManifestConfig,
): Promise<void> {
  const root = await gameFolder(game)
  for (const path of [DECLARATION_PATH, PATHS.manifestPath]) {
    const file = await readObject(root, path)
    // Each file is compared on its own, so one that was edited by hand keeps its deployment while
    // the other moves.
    if (!isDeployment(file?.multiplayer) || !sameMultiplayerConfig(file.multiplayer, previous)) continue
    // The cloud entry follows only if it shared the old id. When rooms go from 'p1' to 'copy', a
    // cloud with 'p1' goes along and one with 'own' stays.
    const movesCloud = hasLocalCloud(file) && asRecord(file.cloud).gameId === previous.gameId
    const cloud = movesCloud && { cloud: { ...asRecord(file.cloud), gameId: next.gameId } }
    await writeGameJson(root, path, { ...file, multiplayer: next, ...cloud })
  }
}

/**
 * Points local sign-in, saves and leaderboards at the current service, which is asked for only when there are any.
 * `gameIdOf` returns the id to use in place of the one that the game declares.
 */
export async function moveLocalGameServices(
  game: Game,
  current: () => Promise<LocalGameServices>,
  gameIdOf: (declared: string) => Promise<string>,
): Promise<void> {
  const root = await gameFolder(game)
  const manifest = await readObject(root, PATHS.manifestPath)
  // Must come before `current()`, so that a game without local services never asks for the
  // service.
  if (!manifest || (!hasLocalAccount(manifest) && !hasLocalCloud(manifest))) return

  const { account, cloud } = await current()
  const { gameId: declared } = asRecord(manifest.cloud)
  // A cloud entry without a text id takes the id that the service offers.
  const gameId = typeof declared === 'string' ? await gameIdOf(declared) : cloud.gameId
  const moved = {
    ...manifest,
    ...(hasLocalAccount(manifest) && { account }),
    ...(hasLocalCloud(manifest) && { cloud: { ...cloud, gameId } }),
  }
  // Saves a write when nothing moved. The comparison is by text, so a different key order also
  // counts as a change.
  if (JSON.stringify(moved) !== JSON.stringify(manifest)) await writeGameJson(root, PATHS.manifestPath, moved)
}

export async function gameFolder({ workspacePath, startupDirectory = '.' }: Game): Promise<string> {
  return (await resolveStartupDirectory(workspacePath, startupDirectory)).absolutePath
}

/** A game that names services off this computer keeps them. */
function withLocalServices(manifest: Manifest, services: LocalGameServices): Manifest {
  return {
    ...manifest,
    ...((!manifest.account || hasLocalAccount(manifest)) && { account: services.account }),
    ...((!manifest.cloud || hasLocalCloud(manifest)) && { cloud: services.cloud }),
  }
}

function hasLocalAccount({ account }: Manifest) {
  return isLoopbackUrl(asRecord(account).issuer)
}

function hasLocalCloud({ cloud }: Manifest) {
  return isLoopbackUrl(asRecord(cloud).serverUrl)
}

/**
 * Loopback addresses are allowed because the local service's deployments carry them. The callers
 * rely on the type guard that TypeScript infers here, so the body should remain a single returned
 * check.
 */
function isDeployment(value: unknown) {
  return isMultiplayerManifestConfig(value, { allowLocalhost: true })
}

function loadResources(missing: string) {
  return multiplayerSdkResources().catch((cause: unknown) => {
    throw new Error(`${missing} Run npm run setup and restart the app.`, { cause })
  })
}

async function readManifest(root: string): Promise<Manifest> {
  // A missing manifest counts as an empty one. Broken JSON throws, which keeps setup from
  // overwriting a file that its owner could still repair.
  const manifest: unknown = JSON.parse((await readGameFile(root, PATHS.manifestPath)) ?? '{}')
  if (!isRecord(manifest)) throw new Error('This project does not have a supported Web Game manifest.')
  return manifest
}

/** `undefined` for a file that is missing, unreadable, behind a link or not a JSON object. */
async function readObject(root: string, path: string) {
  const value = parseJson((await readGameFile(root, path).catch(() => undefined)) ?? '')
  return isRecord(value) ? value : undefined
}

/**
 * `SdkFiles` values are unchecked, so name and text are both tested before each write; `refusal`
 * is the error message of the calling setup.
 */
async function writeSdkFiles(root: string, files: SdkFiles, refusal: string) {
  for (const [name, text] of Object.entries(files)) {
    if (!SDK_FILE_NAME.test(name) || typeof text !== 'string') throw new Error(refusal)
    await writeGameFile(root, `${PATHS.sdkPath}/${name}`, text)
  }
}
