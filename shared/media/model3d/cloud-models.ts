import type { PolycountRange } from './model3d-operations.ts'

export const HYPER3D_CONNECTION_ID = 'cloud-hyper3d'
export const HYPER3D_DEFAULT_TIER = 'Gen-2.5-Medium'

/** What the account's cloud offers. Fields that aren't named here are passed on unchanged. */
export interface CloudCatalog {
  providers: readonly CloudProvider[]
  models: readonly CloudModel[]
}

export interface CloudProvider {
  id: string
  name: string
  capabilities: string[]
  upstreamProvider?: string
}

export interface CloudModel {
  provider: string
  id: string
  name: string
  capability: string
  generationLabel?: string
  /** The cost of one generation, counted against the free allowance. */
  estimatedCredits?: number
  maxReferenceImages?: number
  polycount?: PolycountRange
  supportsTexture?: boolean
  supportsPbr?: boolean
}

/** "ready", "personal_exhausted", "unavailable", "sign_in_required", or another word of the cloud's. */
type CloudAvailability = string

/** What an account may still generate for free today with one provider. */
export interface CloudQuota {
  provider: string
  availability: CloudAvailability
  message?: string
  unit: 'requests' | 'tokens' | 'images' | 'models' | 'credits'
  personal: { remaining: number | null; limit: number | null; reserved: number; resetsAt: string | number }
}

export interface CloudQuotaSnapshot {
  userId: string
  quotas: CloudQuota[]
}

export interface CloudConnectionState {
  availability: CloudAvailability
  /** The account that the allowance belongs to. */
  userId?: string
  quota?: CloudQuota
  message?: string
}

/** One quality of the Rodin model. */
type Hyper3DTier = Required<CloudModel>

/** The first one is the default. */
export const HYPER3D_MODELS: readonly Hyper3DTier[] = [
  tier(HYPER3D_DEFAULT_TIER, 1_000_000),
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

/** Stands in until the cloud has answered with its own. */
export const BUILTIN_CLOUD_CATALOG = {
  providers: [
    { id: HYPER3D_CONNECTION_ID, upstreamProvider: 'hyper3d', name: 'Hyper3D', capabilities: ['3d'] },
  ],
  models: HYPER3D_MODELS,
} satisfies CloudCatalog

/** Saved boards and requests still name "rodin", the one model of the first cloud catalog. */
export function cloudModelId(provider: string, id: string): string {
  return provider === HYPER3D_CONNECTION_ID && id === 'rodin' ? HYPER3D_DEFAULT_TIER : id
}

export function hyper3DCredits(tierId: string): number | undefined {
  return HYPER3D_MODELS.find(({ id }) => id === tierId)?.estimatedCredits
}

function tier(id: string, maxPolycount: number, estimatedCredits = 0.5): Hyper3DTier {
  const generationLabel = id.startsWith('Gen-') ? id.replaceAll('-', ' ') : `Gen 1/1.5 ${id}`
  return {
    provider: HYPER3D_CONNECTION_ID,
    id,
    name: `Rodin ${generationLabel}`,
    capability: '3d',
    generationLabel,
    estimatedCredits,
    maxReferenceImages: 5,
    polycount: { min: 500, max: maxPolycount, default: 4000, presets: [1000, 4000, 10_000, 20_000, 100_000] },
    supportsTexture: true,
    supportsPbr: true,
  }
}
