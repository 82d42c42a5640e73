import { readResult, withinTimeout } from './bounded-answer.ts'
import { untilDownloaded } from './paid-task.ts'

const MAX_REDIRECTS = 20
const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308])

interface DownloadRequest {
  url: string
  maxBytes: number
  /** The wait before another try. */
  retryMs: number
  /** Gives the memory for a body of the announced size. */
  allocate?: (size: number) => Buffer
  /** Sent only while the download stays at the origin of `baseUrl`. */
  keyed?: { baseUrl: string; headers: Record<string, string> }
}

export interface Download {
  ok: boolean
  status: number
  headers: Headers
  /** Empty unless `ok`. */
  bytes: Buffer
}

/**
 * Downloads a result that is paid for, in many tries. Throws the signal's reason when cancelled, else
 * `NoAnswerError` or `AnswerTooLargeError`.
 */
export function downloadResult(
  request: typeof fetch,
  download: DownloadRequest,
  signal?: AbortSignal,
): Promise<Download> {
  const attempt = () =>
    withinTimeout(undefined, signal, async (limit) => {
      const response = await followRedirects(request, download, limit)
      const { ok, status, headers } = response
      if (ok)
        return {
          ok,
          status,
          headers,
          bytes: await readResult(response, download.maxBytes, download.allocate),
        }
      await response.body?.cancel()
      return { ok, status, headers, bytes: Buffer.alloc(0) }
    })
  return untilDownloaded(attempt, download.retryMs, signal)
}

/** The value as an HTTP or HTTPS address; `undefined` for anything else that a provider names. */
export function httpUrl(value: unknown): string | undefined {
  const url = typeof value === 'string' ? URL.parse(value.trim()) : null
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.href : undefined
}

export function isSameOrigin(url: string, baseUrl: string): boolean {
  const origin = URL.parse(url)?.origin
  return origin !== undefined && origin === URL.parse(baseUrl)?.origin
}

/** `fetch` would drop only `authorization` at another origin, and keep every other header that holds a key. */
async function followRedirects(request: typeof fetch, download: DownloadRequest, signal: AbortSignal) {
  let { url, keyed } = download
  for (let redirects = 0; ; redirects++) {
    if (keyed && !isSameOrigin(url, keyed.baseUrl)) keyed = undefined
    const response = await request(url, { headers: keyed?.headers, redirect: 'manual', signal })
    const location = REDIRECT_STATUSES.has(response.status) && response.headers.get('location')
    const next = location && httpUrl(URL.parse(location, url)?.href)
    if (!next || redirects === MAX_REDIRECTS) return response
    await response.body?.cancel()
    url = next
  }
}
