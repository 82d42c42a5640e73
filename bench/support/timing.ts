/** In milliseconds. */
export async function timed(work: () => Promise<unknown>) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

export function median(times: number[]) {
  return times.toSorted((a, b) => a - b)[times.length >> 1]!
}
