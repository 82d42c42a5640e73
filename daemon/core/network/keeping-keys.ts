const KEY_HEADER = /(?:authorization|key|token|secret)$/
/** A local server takes any word for a key, and that may stand in its sentences. */
const MIN_KEY_LENGTH = 8
const MAX_REFUSAL_BYTES = 64 * 1024
const MOVED = "The provider's address leads to another one. Check its Base URL in Settings → Providers."

/**
 * A key stays with its provider. A redirect would take it to another host, and some endpoints repeat the key that they
 * refuse, where a refusal is logged, stored and shown.
 */
export function keepingKeys(request: typeof fetch): typeof fetch {
  return async (input, init) => {
    const response = await request(input, { ...init, redirect: 'manual' })
    const { ok, status, statusText } = response
    if (ok) return response
    if (status < 400) {
      await response.body?.cancel()
      return Response.json({ error: { message: MOVED } }, { status, statusText })
    }
    const headers = init?.headers ?? (input instanceof Request ? input.headers : undefined)
    const text = withoutKeys(await refusal(response), headers)
    return new Response(text || null, { status, statusText, headers: response.headers })
  }
}

/** A provider's text without the keys that these request headers carried. */
export function withoutKeys(text: string, headers: RequestInit['headers']): string {
  return [...new Headers(headers)]
    .filter(([name]) => KEY_HEADER.test(name))
    .map(([, value]) => value.replace(/^Bearer[ ;]+/i, ''))
    .filter((key) => key.length >= MIN_KEY_LENGTH)
    .flatMap((key) => [key, JSON.stringify(key).slice(1, -1), key.replaceAll('/', '\\/')])
    .reduce((clean, key) => clean.replaceAll(key, '[redacted]'), text)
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
