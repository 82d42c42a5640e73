/*
 * Makes an HTTPS request for a plugin's page and returns a trimmed answer with its body as text.
 * The address is checked against the allowed hosts before anything is sent, then the answer is
 * reduced to a few headers and a body of limited size. Refusals and failures to connect become
 * errors with an HTTP status, while an error status from the host itself is returned as an
 * ordinary answer.
 */
import { sizeText } from '#shared/core/limit-text.ts'
import type { PluginFetchAnswer, PluginFetchRequest } from '#shared/plugins/pages/api.ts'
import {
  PLUGIN_UI_FETCH_RESPONSE_MAX_BYTES,
  PLUGIN_UI_FETCH_TIMEOUT_MS,
} from '#shared/plugins/pages/protocol.ts'
import { networkReason } from '../../core/network/network-reason.ts'
import { AnswerTooLargeError, readLimited } from '../../core/network/read-limited.ts'

/** No other header of an answer reaches the page. */
const ANSWER_HEADERS = ['content-type', 'content-length', 'etag', 'last-modified', 'location', 'retry-after']

export class PluginPageFetchError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 400, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}

/** A page's request to one of the hosts that the person allowed. A redirect goes back to the page unfollowed. */
export async function pluginPageFetch(
  network: readonly string[],
  { url, method = 'GET', headers, body }: PluginFetchRequest,
  signal: AbortSignal,
): Promise<PluginFetchAnswer> {
  const address = allowedAddress(network, url)
  // The signal also covers reading the body, so the timeout limits the whole exchange and not just
  // the wait for headers.
  const response = await fetch(address, {
    method,
    headers,
    ...(method !== 'GET' && method !== 'HEAD' && { body }),
    redirect: 'manual',
    credentials: 'omit',
    signal: AbortSignal.any([signal, AbortSignal.timeout(PLUGIN_UI_FETCH_TIMEOUT_MS)]),
  }).catch((cause: Error) => {
    const message = `${address.hostname} could not be reached: ${networkReason(cause)}`
    throw new PluginPageFetchError(message, 502, { cause })
  })
  return {
    status: response.status,
    statusText: response.statusText,
    url,
    headers: Object.fromEntries([...response.headers].filter(([name]) => ANSWER_HEADERS.includes(name))),
    body: await boundedText(response),
  }
}

function allowedAddress(network: readonly string[], url: string) {
  const address = URL.parse(url)
  // URL parsing drops port 443 from an https: address, so writing it out is accepted, while 8443
  // is refused. An unparsable address gives null and fails the first comparison.
  if (address?.protocol !== 'https:' || address.username || address.password || address.port)
    throw new PluginPageFetchError('net.fetch needs an https: address without a port or user name')
  const host = address.hostname
  // Hosts must match exactly, so allowing a domain doesn't allow its subdomains.
  if (network.includes(host) || network.includes(`${host}:443`)) return address
  throw new PluginPageFetchError(
    `This page may not reach ${host}; add it to capabilities.network in the plugin's manifest`,
    403,
  )
}

async function boundedText(response: Response) {
  const tooLarge = () =>
    new PluginPageFetchError(`The answer is larger than ${sizeText(PLUGIN_UI_FETCH_RESPONSE_MAX_BYTES)}`, 502)
  // A missing length counts as 0 and passes, so the size is limited again while reading.
  if (Number(response.headers.get('content-length')) > PLUGIN_UI_FETCH_RESPONSE_MAX_BYTES) {
    await response.body?.cancel()
    throw tooLarge()
  }
  const bytes = await readLimited(response, PLUGIN_UI_FETCH_RESPONSE_MAX_BYTES).catch((error: unknown) => {
    throw error instanceof AnswerTooLargeError ? tooLarge() : error
  })
  return new TextDecoder().decode(bytes)
}
