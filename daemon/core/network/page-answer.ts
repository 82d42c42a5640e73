export const PAGE_ANSWERED =
  "A web page answered in the provider's place. Check the Base URL, or sign in to your network in a browser."

/**
 * Whether a web page came in place of an API's answer: the website at a Base URL without its "/v1", or the page where a
 * network asks people to sign in. A refusal or an outage can come as a page too and keeps its status.
 */
export async function isPage(response: Response): Promise<boolean> {
  const { ok, status, headers, body } = response
  if (!isHtml(headers) || !body || !(ok || status === 404 || status === 405)) return false
  const reader = response.clone().body!.getReader()
  const { value = new Uint8Array() } = await reader.read()
  void reader.cancel().catch(() => {}) // settles with the response's own body
  return beginsPage(headers, value)
}

/** Small relays label their JSON, their streams and files as HTML as well, so the content counts, too. */
export function beginsPage(headers: Headers, content: Uint8Array): boolean {
  return isHtml(headers) && /^\s*</.test(new TextDecoder().decode(content.subarray(0, 100)))
}

function isHtml(headers: Headers) {
  return /^text\/html\b/i.test(headers.get('content-type') ?? '')
}

/** Wraps `fetch` so that a page counts as a refusal with a reason. Repeating the request wouldn't help. */
export function refusingPages(request: typeof fetch): typeof fetch {
  return async (...call) => {
    const response = await request(...call)
    if (!(await isPage(response))) return response
    await response.body?.cancel()
    return Response.json({ error: { message: PAGE_ANSWERED } }, { status: 421 }) // "Misdirected Request"
  }
}
