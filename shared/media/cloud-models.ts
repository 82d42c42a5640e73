/*
 * Lists the Rodin tiers with their limits and estimated cost, all built by one helper so that they
 * share the same reference limit and polycount presets.
 */
import type { PolycountRange } from './model3d-operations.ts'

/** One quality of the Rodin model; the account's free allowance is counted in cloud credits. */
export interface Hyper3DTier {
  id: string
  name: string
  generationLabel: string
  estimatedCredits: number
  maxReferenceImages: number
  polycount: PolycountRange
}

/** The first one is the default. */
export const HYPER3D_MODELS: readonly Hyper3DTier[] = [
  tier('Gen-2.5-Medium', 1_000_000),
  tier('Gen-2.5-Low', 1_000_000),
  tier('Gen-2.5-High', 2_000_000),
  tier('Gen-2.5-Extreme-Low', 1_000_000),
  tier('Gen-2.5-Extreme-High', 2_000_000, 1),
  tier('Gen-2', 1_000_000),
  tier('Sketch', 200_000),
  tier('Regular', 200_000),
  tier('Detail', 200_000),
  tier('Smooth', 200_000),
]

/**
 * An unknown tier gives `undefined`, not 0, so it can't pass for a free one.
 */
export function hyper3DCredits(tierId: string): number | undefined {
  return HYPER3D_MODELS.find(({ id }) => id === tierId)?.estimatedCredits
}

function tier(id: string, maxPolycount: number, estimatedCredits = 0.5): Hyper3DTier {
  // `Gen-2.5-Low` becomes `Gen 2.5 Low`; an id without that prefix, such as `Sketch`, becomes `Gen
  // 1/1.5 Sketch`.
  const generationLabel = id.startsWith('Gen-') ? id.replaceAll('-', ' ') : `Gen 1/1.5 ${id}`
  return {
    id,
    name: `Rodin ${generationLabel}`,
    generationLabel,
    estimatedCredits,
    maxReferenceImages: 5,
    polycount: { min: 500, max: maxPolycount, default: 4000, presets: [1000, 4000, 10_000, 20_000, 100_000] },
  }
}
