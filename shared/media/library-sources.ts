import Type from 'typebox'
import type { MediaKind } from './media-files.ts'

/** At the root of each workspace, with a line for each asset from a source: "- `path`: credit". */
export const CREDITS_FILE = 'CREDITS.md'

/** A place to look for ready-made assets, which a plugin that is active in the project offers. */
export interface LibrarySource {
  /** "publisher/name:source". */
  id: string
  plugin: string
  pluginName: string
  title: string
  description?: string
  media: MediaKind[]
  cacheSeconds?: number
  collections?: { id: string; title: string }[]
  /** The hosts whose pages its results may embed. */
  embedHosts?: string[]
}

export const MediaKindSchema = Type.Enum(['image', 'video', 'audio', 'model'])
export const ResultId = Type.String({ minLength: 1, maxLength: 500 })
const ShortText = Type.String({ minLength: 1, maxLength: 200 })

export const Credit = Type.Object({
  author: Type.Optional(ShortText),
  license: Type.Optional(ShortText),
  /** The result's page. */
  url: Type.Optional(Type.String({ maxLength: 2000, pattern: '^https://' })),
})
export type Credit = Type.Static<typeof Credit>

export const LibraryItem = Type.Object({
  id: ResultId,
  name: ShortText,
  mediaType: MediaKindSchema,
  thumbnail: Type.Optional(
    Type.String({ maxLength: 1_000_000, pattern: '^(?:https://|data:image/(?:png|jpeg|webp|gif);base64,)' }),
  ),
  width: Type.Optional(Type.Integer({ minimum: 1 })),
  height: Type.Optional(Type.Integer({ minimum: 1 })),
  /** In seconds. */
  duration: Type.Optional(Type.Number({ minimum: 0 })),
  ...Credit.properties,
  /** A sound to play before adding it. */
  preview: Type.Optional(
    Type.String({ maxLength: 4_000_000, pattern: '^(?:https://|data:audio/(?:wav|mpeg|ogg|mp4);base64,)' }),
  ),
  /** A page to show in the result's details, such as a 3D viewer. */
  embed: Type.Optional(Type.String({ minLength: 1, maxLength: 2000 })),
})
export type LibraryItem = Type.Static<typeof LibraryItem>

/** What a source's search command must return. Members that aren't listed are allowed, and dropped. */
export const SearchResults = Type.Object({
  items: Type.Array(LibraryItem, { maxItems: 100 }),
  /** The cursor of the next page. */
  next: Type.Optional(Type.String({ minLength: 1, maxLength: 2000 })),
})
export type LibraryPage = Type.Static<typeof SearchResults>

/** What a source's fetch command must return. */
export const FetchResult = Type.Object({
  /** Relative to the plugin's data folder. */
  file: Type.String({ minLength: 1, maxLength: 1000 }),
  name: Type.Optional(ShortText),
  ...Credit.properties,
})
export type FetchResult = Type.Static<typeof FetchResult>
