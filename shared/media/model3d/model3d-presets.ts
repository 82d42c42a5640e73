import { hasControlCharacter } from '#shared/core/control-characters.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { isRecord } from '#shared/core/record.ts'
import { defaultModel3DSettings, type Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import { normalizeModelUsages } from '#shared/models/custom-models/normalize.ts'
import { isModelId } from '#shared/models/model-id.ts'
import { VENDOR_API_ORIGINS } from '../vendors.ts'
import { HYPER3D_MODELS } from './cloud-models.ts'
import type { Model3DProtocol, PolycountRange } from './model3d-operations.ts'

export const NATIVE_3D_PROVIDER_NAMES = { meshy: 'Meshy', tripo: 'Tripo', hyper3d: 'Hyper3D' } as const
/** A vendor whose models come as documented presets, since it has no list of them to ask for. */
export type Native3DProvider = Model3DProtocol

export interface NativeModel3D {
  id: string
  name: string
  settings: Model3DUsageSettings
}

/** The day on which the presets were last compared with the vendors' documentation. */
export const MODEL_3D_CATALOG_REVIEWED = '2026-10-23'
export const MODEL_3D_CATALOG_DOCS: Record<Native3DProvider, string> = {
  meshy: 'https://docs.meshy.ai/en/api/v2/image-to-3d',
  tripo: 'https://platform.tripo3d.ai/docs/generation',
  hyper3d: 'https://developer.hyper3d.ai/api-specification/rodin-generation-gen2',
}

const MESHY_SMART_PRESETS = [1000, 4000, 10_000, 15_000]
const TRIPO_DETAILED_PRESETS = [10_000, 30_000, 100_000, 300_000]

/** Official model versions; the first of each vendor also stands for its processing connection. */
export const MODEL_3D_PRESETS: Record<Native3DProvider, readonly NativeModel3D[]> = {
  meshy: [
    smartTopology('meshy-t2', 'Meshy T2', { max: 15_000, default: 4000, presets: MESHY_SMART_PRESETS }),
    smartTopology('meshy-t2.5', 'Meshy T2.5', {
      max: 30_000,
      default: 15_000,
      presets: [...MESHY_SMART_PRESETS, 30_000],
    }),
    meshyStandard('meshy-7.1', 'Meshy 7.1'),
    meshyStandard('meshy-7', 'Meshy 7 (now 7.1)'),
    meshyStandard('meshy-6', 'Meshy 6'),
    meshyStandard('meshy-6-lite', 'Meshy 6 Lite'),
    meshyStandard('latest', 'Meshy Latest'),
  ],
  tripo: [
    tripo('P1-20260311', 'Tripo P1', {}),
    tripo('v3.1-20260211', 'Tripo V3.1', detailed(1_500_000)),
    tripo('P2-20260801', 'Tripo P2 (preview)', {
      min: 48,
      max: 50_000,
      presets: [1000, 4000, 10_000, 20_000, 50_000],
    }),
    tripo('v3.0-20250812', 'Tripo V3.0', detailed(1_000_000)),
    tripo('v2.5-20250123', 'Tripo V2.5', detailed(500_000)),
  ],
  hyper3d: HYPER3D_MODELS.map(({ id, name, polycount }) => ({
    id,
    name,
    settings: { ...defaultModel3DSettings('standard', 'hyper3d'), polycount },
  })),
}

export function isNative3DProvider(id: unknown): id is Native3DProvider {
  return typeof id === 'string' && Object.hasOwn(NATIVE_3D_PROVIDER_NAMES, id)
}

export function model3DPreset(provider: string, modelId: string): NativeModel3D | undefined {
  return isNative3DProvider(provider)
    ? MODEL_3D_PRESETS[provider].find(({ id }) => id === modelId)
    : undefined
}

/** Whether an address is the vendor's own interface, which has no model list: its presets stand in for one. */
export function usesModel3DPresets(baseUrl: string, preset: string | undefined): boolean {
  return isNative3DProvider(preset) && URL.parse(baseUrl)?.origin === VENDOR_API_ORIGINS[preset]
}

/**
 * Validates and normalizes a vendor's model definition. Official versions can't be edited. A stored definition
 * ("restore") is replaced by the preset instead, since an update may make a hand-added id official.
 */
export function normalizeNativeModel3D(
  provider: Native3DProvider,
  value: unknown,
  mode: 'edit' | 'restore' = 'edit',
): NativeModel3D {
  if (!isRecord(value)) throw new Error('Invalid 3D model')
  const id = trimmedText(value.id)
  const name = trimmedText(value.name) || id
  if (!isModelId(id) || name.length > 200 || hasControlCharacter(name))
    throw new Error('Enter a model ID and name (up to 200 characters)')
  const settings = normalizeModelUsages({ '3d': value.settings ?? null })!['3d']!
  if (settings.protocol !== provider || settings.baseUrl !== undefined)
    throw new Error("Use this provider's 3D protocol and connection")

  const preset = model3DPreset(provider, id)
  if (!preset) return { id, name, settings }
  if (mode === 'restore') return { id, name, settings: adoptPreset(preset.settings, settings) }
  refuseOfficialChanges(preset.settings, settings)
  return { id, name, settings }
}

function adoptPreset(official: Model3DUsageSettings, stored: Model3DUsageSettings): Model3DUsageSettings {
  const { min, max } = official.polycount
  const kept = stored.polycount.presets.filter((count) => count >= min && count <= max)
  return {
    ...official,
    polycount: {
      min,
      max,
      default: Math.min(max, Math.max(min, stored.polycount.default)),
      presets: kept.length > 0 ? kept : official.polycount.presets,
    },
    ...(stored.defaults && { defaults: stored.defaults }),
  }
}

function refuseOfficialChanges(official: Model3DUsageSettings, edited: Model3DUsageSettings) {
  const fixed = [
    'protocol',
    'operation',
    'modelType',
    'maxReferenceImages',
    'supportsTexture',
    'supportsPbr',
  ] as const
  if (fixed.some((field) => official[field] !== edited[field]))
    throw new Error('Official model capabilities cannot be changed. Add a custom version instead.')
  if (official.polycount.min !== edited.polycount.min || official.polycount.max !== edited.polycount.max)
    throw new Error("Keep the official model's face-count range")
}

function smartTopology(id: string, name: string, polycount: Omit<PolycountRange, 'min'>): NativeModel3D {
  const settings = defaultModel3DSettings('smart-topology')
  return { id, name, settings: { ...settings, polycount: { min: 100, ...polycount } } }
}

function meshyStandard(id: string, name: string): NativeModel3D {
  const settings = defaultModel3DSettings()
  return { id, name, settings: { ...settings, operation: 'multi-image-to-3d', maxReferenceImages: 4 } }
}

function tripo(id: string, name: string, polycount: Partial<PolycountRange>): NativeModel3D {
  const settings = defaultModel3DSettings('standard', 'tripo')
  return { id, name, settings: { ...settings, polycount: { ...settings.polycount, ...polycount } } }
}

function detailed(max: number): PolycountRange {
  return { min: 100, max, default: 30_000, presets: TRIPO_DETAILED_PRESETS }
}
