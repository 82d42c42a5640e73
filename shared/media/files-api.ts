/*
 * Describes the requests for uploading, copying and finding project media. The schemas can check
 * input at runtime, and the types derived from them under the same names feed the route map at the
 * end, so a changed limit or field is edited in one place.
 */
import Type from 'typebox'
import type { Bytes } from '../core/route-content.ts'
import { Credit, MediaKindSchema, ResultId, type LibraryPage, type LibrarySource } from './library-sources.ts'
import { MEDIA_CONTENT_TYPES } from './media-files.ts'

/**
 * Makes a schema refuse fields that it doesn't declare.
 */
const closed = { additionalProperties: false }
/**
 * Required text can't be empty; a field that may be empty, such as the search query, spells out
 * its own schema.
 */
const text = (maxLength: number) => Type.String({ minLength: 1, maxLength })

/**
 * `Type.Unsafe` widens only the static type to `string`; the check still accepts just the listed
 * media types.
 */
export const MediaUploadQuery = Type.Object(
  { name: text(200), mediaType: Type.Unsafe<string>(Type.Enum(MEDIA_CONTENT_TYPES)) },
  closed,
)
export type MediaUploadQuery = Type.Static<typeof MediaUploadQuery>

/** The file to copy: of this project or another. */
export const MediaCopy = Type.Object({ projectId: text(200), path: text(1000) }, closed)
export type MediaCopy = Type.Static<typeof MediaCopy>

export const AssetSourcesQuery = Type.Object({ locale: Type.Optional(Type.String()) })
export type AssetSourcesQuery = Type.Static<typeof AssetSourcesQuery>

export const LibrarySearch = Type.Object(
  {
    source: text(300),
    /** Empty to browse. */
    query: Type.String({ maxLength: 200 }),
    media: Type.Optional(MediaKindSchema),
    cursor: Type.Optional(text(2000)),
    collection: Type.Optional(text(64)),
  },
  closed,
)
export type LibrarySearch = Type.Static<typeof LibrarySearch>

/** A chosen result, with the credit that it showed; the source's own credit for the fetched file goes first. */
export const LibraryAdd = Type.Object(
  { source: text(300), id: ResultId, mediaType: MediaKindSchema, ...Credit.properties },
  closed,
)
export type LibraryAdd = Type.Static<typeof LibraryAdd>

/**
 * Types only: a key joins the method and the path, and its entry gives what goes in and what comes
 * back.
 */
export interface MediaFilesApi {
  'POST /projects/:projectId/media': { query: MediaUploadQuery; body: Bytes; answer: { path: string } }
  'POST /projects/:projectId/media/copy': { body: MediaCopy; answer: { path: string } }
  'GET /projects/:projectId/asset-sources': { query: AssetSourcesQuery; answer: LibrarySource[] }
  'POST /projects/:projectId/asset-sources/search': { body: LibrarySearch; answer: LibraryPage }
  'POST /projects/:projectId/assets/source': { body: LibraryAdd; answer: { path: string; name: string } }
}
