import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { packagePathPattern } from './manifest/index.ts'

/** By file extension. */
export const PLUGIN_ICON_MEDIA_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  webp: 'image/webp',
  svg: 'image/svg+xml',
}

/** A manifest writes its icon as a plain path; records and answers wrap it like this. */
export const PluginIconSchema = Type.Object(
  {
    type: Type.Literal('asset'),
    path: Type.String({ maxLength: 1000, pattern: packagePathPattern('png', 'webp', 'svg') }),
  },
  { additionalProperties: false },
)
export type PluginIcon = Type.Static<typeof PluginIconSchema>

const checkIcon = jsonCheck(PluginIconSchema)

export function isPluginIcon(value: unknown): value is PluginIcon {
  return checkIcon(value).problem === undefined
}
