/** Numbers from 0 to 1 that are the same for the same seed (mulberry32). */
export function seeded(seed: number) {
  return () => {
    seed = (seed + 0x6d2b79f5) | 0
    let mixed = Math.imul(seed ^ (seed >>> 15), 1 | seed)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/**
 * The seeds with which a random test runs: always the same, so that unchanged code passes or fails alike. One that has
 * found a fault joins them. `npm run test:faults` takes a new one.
 */
export function testSeeds(...fixed: number[]) {
  return process.env.TEST_SEED ? [Number(process.env.TEST_SEED)] : fixed
}
