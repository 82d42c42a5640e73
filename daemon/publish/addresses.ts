import {
  isCloudConfig,
  isGameAccountConfig,
  type GameAccountConfig,
} from '../../packages/game-sdk/src/manifest.ts'

type Environment = Record<string, string | undefined>

// A release that has a cloud fills these in. While they are empty, only the settings name a game service.
export const PRODUCTION_CLOUD_API_URL: string = ''
export const PRODUCTION_GAME_SERVICE_URL: string = ''

/** The game service of published games. Only the production cloud implies one, so a test cloud never uses it. */
export function gameServiceUrlFor(
  environment: Environment,
  cloudApiUrl: string | undefined,
): string | undefined {
  const configured =
    environment.BRIVALTO_GAME_SERVICE_URL?.trim() || environment.MULTIPLAYER_PUBLISH_SERVER_URL?.trim()
  if (configured) return configured
  const cloud = withoutFinalSlashes(cloudApiUrl?.trim() ?? '')
  return cloud && cloud === PRODUCTION_CLOUD_API_URL ? PRODUCTION_GAME_SERVICE_URL : undefined
}

/** Where players of published games sign in. `undefined` unless the issuer is HTTPS. */
export function publishedGameAccount(issuer: string | undefined): GameAccountConfig | undefined {
  const account = issuer && { issuer: withoutFinalSlashes(issuer) }
  return isGameAccountConfig(account) ? account : undefined
}

/** The game service's origin with one final slash. `undefined` unless it is HTTPS. */
export function publishedGameService(url: string | undefined): string | undefined {
  const serverUrl = url && `${withoutFinalSlashes(url)}/`
  return isCloudConfig({ serverUrl, gameId: 'check' }) ? serverUrl : undefined
}

export function withoutFinalSlashes(url: string): string {
  return url.replace(/\/+$/, '')
}
