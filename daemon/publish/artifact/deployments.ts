import { withCode } from '#shared/core/known-errors.ts'
import { isRecord } from '#shared/core/record.ts'
import {
  isMultiplayerManifestConfig,
  sameMultiplayerConfig,
  type MultiplayerManifestConfig,
} from '../../../packages/game-sdk/src/manifest.ts'
import { networkReason } from '../../core/network/network-reason.ts'
import { withoutFinalSlashes } from '../addresses.ts'
import { PublishError } from '../errors.ts'
import { isOnThisComputer } from './game-manifest.ts'

/** The places that can name a game's multiplayer deployment. */
export interface NamedDeployments {
  /** In the project's `multiplayer.json`. */
  declared: unknown
  /** In the build's `manifest.json`. */
  built: unknown
  /** In the publish request. */
  requested: MultiplayerManifestConfig | undefined
}

const CHECK_TIMEOUT = 5000
const REGISTER_TIMEOUT = 15_000

/** The deployment on this computer that the build names. Publishing registers its equal with the game service. */
export function localDeployment({
  declared,
  built,
}: NamedDeployments): MultiplayerManifestConfig | undefined {
  assertBuildKeptDeployment(declared, built)
  if (!isMultiplayerManifestConfig(built, { allowLocalhost: true }) || !isOnThisComputer(built))
    return undefined
  if (declared !== undefined && !isSameDeployment(declared, built, true))
    throw withCode(
      'rooms_differ',
      new PublishError(
        'The source and build multiplayer deployments do not match. Run multiplayer_setup again, then rebuild.',
      ),
    )
  return built
}

/** The deployment that source, build and request agree on, if any names one. */
export function configuredDeployment(
  { declared, built, requested }: NamedDeployments,
  allowLocalhost: boolean,
): MultiplayerManifestConfig | undefined {
  assertBuildKeptDeployment(declared, built)
  const deployment = requested ?? built
  if (deployment === undefined) return undefined
  if (!isMultiplayerManifestConfig(deployment, { allowLocalhost }))
    throw withCode(
      'rooms_invalid',
      new PublishError(
        'The multiplayer configuration is invalid. Public publishing requires an HTTPS Colyseus backend. Loopback URLs are only for local testing.',
      ),
    )
  if (
    [declared, built].some(
      (other) => other !== undefined && !isSameDeployment(other, deployment, allowLocalhost),
    )
  )
    throw withCode(
      'rooms_differ',
      new PublishError('The source, build and requested multiplayer deployments do not match.'),
    )
  return deployment
}

/** Asks the deployment's service whether it has it. Only the configured game service, or a local one, is asked. */
export async function checkDeployment(
  deployment: MultiplayerManifestConfig,
  allowLocalhost: boolean,
  gameServiceUrl: string | undefined,
): Promise<void> {
  const { serverUrl, gameId, deploymentId } = deployment
  const isLocal =
    allowLocalhost &&
    new URL(serverUrl).protocol === 'http:' &&
    isMultiplayerManifestConfig(deployment, { allowLocalhost })
  if (!isLocal && !isSameServer(serverUrl, gameServiceUrl))
    throw withCode(
      'rooms_without_service',
      new PublishError('Multiplayer publishing requires a configured game service URL.'),
    )
  try {
    const url = new URL(`${deploymentsPath(gameId)}/${encodeURIComponent(deploymentId)}`, serverUrl)
    const response = await fetch(url, { redirect: 'error', signal: AbortSignal.timeout(CHECK_TIMEOUT) })
    const registered: unknown = await response.json().catch(() => undefined)
    if (!response.ok || !isSameDeployment(registered, deployment, isLocal))
      throw new Error('The registered deployment does not match.')
  } catch (cause) {
    const reason = networkReason(cause)
    const message = `Multiplayer deployment check failed: ${reason}`
    throw withCode('rooms_not_found', new PublishError(message, 409, { cause }), { reason })
  }
}

/** Registers rooms like those of `local` under the game's cloud id, and returns their deployment. */
export async function registerDeployment(
  local: MultiplayerManifestConfig,
  { gameServiceUrl, gameId, accessToken }: { gameServiceUrl: string; gameId: string; accessToken: string },
): Promise<MultiplayerManifestConfig> {
  const { mode, adapterId, maxClients, roomPolicy, reconnectSeconds, tickMs } = local
  const response = await fetch(new URL(deploymentsPath(gameId), gameServiceUrl), {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${accessToken}` },
    body: JSON.stringify({ mode, adapterId, maxClients, roomPolicy, reconnectSeconds, tickMs }),
    redirect: 'error',
    signal: AbortSignal.timeout(REGISTER_TIMEOUT),
  }).catch((cause: unknown) => {
    const reason = networkReason(cause)
    const message = `Brivalto's game service could not be reached to register the game's rooms: ${reason}`
    throw withCode('rooms_unreachable', new PublishError(message, 502, { cause }), { reason })
  })
  const answer: unknown = await response.json().catch(() => undefined)
  if (!response.ok) {
    const reason =
      isRecord(answer) && typeof answer.error === 'string' ? answer.error : `HTTP ${response.status}`
    const message = `Brivalto's game service refused the game's rooms: ${reason}`
    throw withCode('rooms_refused', new PublishError(message, 502), { reason })
  }
  const compared = ['adapterId', 'mode', 'maxClients', 'roomPolicy', 'tickMs'] as const
  if (
    !isMultiplayerManifestConfig(answer) ||
    answer.gameId !== gameId ||
    !isSameServer(answer.serverUrl, gameServiceUrl) ||
    compared.some((field) => answer[field] !== local[field])
  )
    throw withCode(
      'rooms_answer_invalid',
      new PublishError("Brivalto's game service answered with a different deployment.", 502),
    )
  return answer
}

function assertBuildKeptDeployment(declared: unknown, built: unknown) {
  if (declared !== undefined && built === undefined)
    throw withCode(
      'build_without_rooms',
      new PublishError(
        'The build dropped the multiplayer manifest. Copy public/manifest.json into the published output.',
      ),
    )
}

function isSameDeployment(value: unknown, deployment: MultiplayerManifestConfig, allowLocalhost: boolean) {
  return isMultiplayerManifestConfig(value, { allowLocalhost }) && sameMultiplayerConfig(value, deployment)
}

function isSameServer(serverUrl: string, gameServiceUrl: string | undefined) {
  return (
    gameServiceUrl !== undefined && withoutFinalSlashes(serverUrl) === withoutFinalSlashes(gameServiceUrl)
  )
}

function deploymentsPath(gameId: string) {
  return `/v1/games/${encodeURIComponent(gameId)}/deployments`
}
