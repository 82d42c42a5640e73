import type { ModelRef } from '#shared/models/model-ref.ts'

export const PLUGIN_GENERATION_LIMITS = {
  /** Requests of one plugin. */
  concurrent: 2,
  perMinute: 10,
  /** Of one image to work from, as base64. */
  imageChars: 7_000_000,
  imagePrompt: 32_000,
} as const

/** The largest image to work from, before its encoding. */
export const PLUGIN_GENERATION_IMAGE_MAX_BYTES = Math.floor(PLUGIN_GENERATION_LIMITS.imageChars / 4) * 3

export interface PluginGenerationResult {
  model?: ModelRef
  /** `data` is base64. */
  files: { name: string; type: string; data: string }[]
}
