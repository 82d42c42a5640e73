/*
 * Checks a value of unknown shape against the old path-keyed maps, and pairs the paths in such
 * maps with asset records. The two steps are separate: `parseOldRecords` gives `undefined` for a
 * value that doesn't fit, and `recordsByPath` takes any maps by path and adds to the `assets`
 * object it is given.
 */
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import {
  ASSET_ORIGINS,
  ASSET_PREVIEW_PATTERN,
  ASSET_PURPOSES,
  FORWARD_AXES,
  MAX_ASSET_NAME_LENGTH,
  type ProjectAsset,
  type ProjectAssets,
} from '#shared/projects/project-assets.ts'

/** One map from path to value for each fact. Legacy: before beta.5.5. */
const OldRecords = Type.Object({
  version: Type.Optional(Type.Literal(1)),
  prompts: byPath(Type.String({ pattern: '\\S' })),
  previews: Type.Optional(byPath(Type.String({ pattern: ASSET_PREVIEW_PATTERN }))),
  origins: Type.Optional(byPath(Type.Enum([...ASSET_ORIGINS]))),
  purposes: Type.Optional(byPath(Type.Enum([...ASSET_PURPOSES]))),
  sources: Type.Optional(byPath(Type.String({ minLength: 1 }))),
  axes: Type.Optional(byPath(Type.Enum([...FORWARD_AXES]))),
})
export type OldRecords = Type.Static<typeof OldRecords>

const checkOldRecords = jsonCheck(OldRecords)

function byPath<Value extends Type.TSchema>(value: Value) {
  return Type.Unsafe<Record<string, Type.Static<Value>>>({
    type: 'object',
    patternProperties: { '^[\\s\\S]+$': value },
    additionalProperties: false,
  })
}

export function parseOldRecords(value: unknown): OldRecords | undefined {
  return checkOldRecords(value).value
}

/** Each path that the maps name, once, with the records it has; one is made when there is none. */
export function recordsByPath(
  assets: ProjectAssets['assets'],
  maps: (Record<string, unknown> | undefined)[],
  newId: () => string,
): { path: string; assets: ProjectAsset[] }[] {
  // Grouped before anything is added, so several assets with one path stay together. The set below
  // keeps a path that two maps name from getting two new records.
  const existing = Map.groupBy(Object.values(assets), ({ path }) => path)
  const paths = new Set(maps.flatMap((map) => Object.keys(map ?? {})))
  return [...paths].map((path) => {
    const found = existing.get(path)
    if (found) return { path, assets: found }
    // A path that ends in a slash has an empty last part, so the whole path becomes the name.
    const asset = { name: firstCharacters(path.split('/').at(-1) || path), path }
    assets[newId()] = asset
    return { path, assets: [asset] }
  })
}

export function firstCharacters(name: string) {
  // Cuts by code point, not UTF-16 unit, so an emoji at the limit isn't split in half.
  return Array.from(name).slice(0, MAX_ASSET_NAME_LENGTH).join('')
}
