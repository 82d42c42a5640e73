/*
 * Builds the address, key and headers for a custom provider's media request from its settings and
 * the credentials the runtime holds; a usage's own base URL goes before the provider's.
 */
import type { AuthResult } from '@earendil-works/pi-ai'
import { NO_KEY } from '../runtime/literal-key.ts'

export interface CustomMediaSource {
  baseUrl: string
  apiKey: string
  authentication: 'api_key' | 'none'
  headers: Record<string, string>
}

interface Credentials {
  getAuth(providerId: string, options: { signal?: AbortSignal }): Promise<AuthResult | undefined>
}

interface CustomProvider {
  id: string
  name: string
  baseUrl: string
  authentication: 'api_key' | 'none'
}

/** The connection of a custom provider's image, video or 3D request. */
export async function customMediaSource(
  runtime: Credentials,
  provider: CustomProvider,
  usageBaseUrl: string | undefined,
  signal?: AbortSignal,
): Promise<CustomMediaSource> {
  const { apiKey, headers = {} } = (await runtime.getAuth(provider.id, { signal }))?.auth ?? {}
  // Only a provider with authentication 'none' may go on without a key; it gets NO_KEY below, so
  // apiKey is filled in either case.
  if (provider.authentication !== 'none' && !apiKey)
    throw new Error(`${provider.name} API key is not configured`)
  return {
    baseUrl: usageBaseUrl || provider.baseUrl,
    apiKey: apiKey ?? NO_KEY,
    authentication: provider.authentication,
    headers: Object.fromEntries(
      Object.entries(headers).filter((header): header is [string, string] => typeof header[1] === 'string'),
    ),
  }
}
