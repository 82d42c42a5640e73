import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import type { MediaConnection } from './requests/keyed-request.ts'

/** What media needs of the model runtime: its providers and their credentials. */
export type MediaRuntime = Pick<
  ModelRuntime,
  'getProvider' | 'hasConfiguredAuth' | 'isUsingOAuth' | 'getAuth'
>

/** A provider of the model runtime with its stored key; `undefined` when it has no key or no address. */
export async function runtimeConnection(
  runtime: MediaRuntime,
  providerId: string,
  signal?: AbortSignal,
): Promise<MediaConnection | undefined> {
  if (!runtime.getProvider(providerId) || !runtime.hasConfiguredAuth(providerId)) return undefined
  const {
    apiKey,
    baseUrl: ownUrl,
    headers = {},
  } = (await runtime.getAuth(providerId, { signal }))?.auth ?? {}
  // Read after the credentials: resolving those brings OpenAI's address up to date.
  const baseUrl = ownUrl ?? runtime.getProvider(providerId)?.baseUrl
  if (!apiKey || !baseUrl) return undefined
  const texts = Object.entries(headers).filter((header): header is [string, string] => header[1] !== null)
  return { baseUrl: baseUrl.replace(/\/$/, ''), apiKey, headers: Object.fromEntries(texts) }
}
