import { ownEntry } from '#shared/core/record.ts'

export const SEEDREAM_REFERENCE_LIMITS: Record<string, number> = {
  'doubao-seedream-5-0-pro-260628': 10,
  'doubao-seedream-5-0-flash-260915': 10,
  'doubao-seedream-5-0-260128': 14,
}

/** How many reference images a well-known model takes, with or without a vendor's name before its id. */
export function knownImageReferenceLimit(modelId: string): number | undefined {
  const id = modelId.slice(modelId.lastIndexOf('/') + 1)
  if (id.startsWith('gpt-image-')) return 16
  if (/^gemini-3(?:\.\d+)?-[\w.-]*-image(?:-|$)/.test(id)) return 14
  if (/^gemini-2\.5-flash-image(?:-|$)/.test(id)) return 3
  return ownEntry(SEEDREAM_REFERENCE_LIMITS, id)
}
