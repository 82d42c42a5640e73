/** Returns a function that answers whether one more use is allowed now. A refused use isn't counted. */
export function rateLimiter(count: number, windowMs: number): () => boolean {
  let times: number[] = []
  return () => {
    const now = performance.now()
    times = times.filter((time) => now - time < windowMs)
    if (times.length >= count) return false
    times.push(now)
    return true
  }
}
