import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { CLIENT_IDENTITY } from './client-identity.ts'

const KEY_HEADERS = ['authorization', 'x-api-key', 'api-key', 'x-goog-api-key']
/** A local server takes any word for a key, and that may stand in its sentences. */
const MIN_KEY_LENGTH = 8
const MAX_REFUSAL_BYTES = 64 * 1024
const MOVED = "The provider's address leads to another one. Check its Base URL in Settings → Providers."

/** What holds for every request to a language model: those of conversations, and single answers. */
export function prepareModelRequests(runtime: ModelRuntime) {
  const send = runtime.streamSimple.bind(runtime)
  runtime.streamSimple = (model, context, options) =>
    send(model, context, {
      ...options,
      // Headers would be too strong for this: some sign-ins work only under the name of the provider's own tool.
      identity: CLIENT_IDENTITY,
      // This one's adapter takes no client function.
      ...(model.api !== 'bedrock-converse-stream' && {
        fetch: keepingKeys(options?.fetch ?? fetch),
      }),
    })
}

/**
 * A key stays with its provider. A redirect would take it to another host, and some endpoints repeat the key that they
 * refuse, where a refusal is logged, stored and shown.
 */
function keepingKeys(request: typeof fetch): typeof fetch {
  return async (input, init) => {
    const response = await request(input, { ...init, redirect: 'manual' })
    const { ok, status, statusText } = response
    if (ok) return response
    if (status < 400) {
      await response.body?.cancel()
      return Response.json({ error: { message: MOVED } }, { status, statusText })
    }
    const headers = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined))
    const keys = KEY_HEADERS.map((name) => headers.get(name)?.replace(/^Bearer /i, '') ?? '')
    const text = keys
      .filter((key) => key.length >= MIN_KEY_LENGTH)
      .reduce((clean, key) => clean.replaceAll(key, '[redacted]'), await refusal(response))
    return new Response(text || null, { status, statusText, headers: response.headers })
  }
}

/** The beginning of a refusal says enough, also when the rest never comes. */
async function refusal({ body }: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  try {
    for await (const chunk of body ?? []) {
      chunks.push(chunk)
      size += chunk.length
      if (size >= MAX_REFUSAL_BYTES) break
    }
  } catch {
    // The connection was lost; the status counts all the same.
  }
  return Buffer.concat(chunks).toString('utf8', 0, MAX_REFUSAL_BYTES)
}
