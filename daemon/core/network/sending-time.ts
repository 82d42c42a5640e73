/** 0.4 Mbit/s. */
const SLOWEST_BYTES_PER_MS = 50

/** How long a request's body may take to leave, beside its timeout. `fetch` doesn't tell whether it still moves. */
export function sendingMs(body: RequestInit['body']): number {
  const parts = body instanceof FormData ? [...body.values()] : [body]
  return Math.ceil(parts.reduce((sum, part) => sum + sizeOf(part), 0) / SLOWEST_BYTES_PER_MS)
}

function sizeOf(part: RequestInit['body']) {
  if (typeof part === 'string') return part.length
  if (part instanceof Blob) return part.size
  return part instanceof Uint8Array ? part.length : 0
}
