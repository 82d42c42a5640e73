import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'

// The catalog of example games that comes with the application.

export const EXAMPLE_ID_PATTERN = '^[a-z0-9]+(?:-[a-z0-9]+)*$'
/** What an example may start; its files run unchanged in the new project. */
export const EXAMPLE_PROJECT_TYPES = ['web-game'] as const
export const EXAMPLE_ARCHIVE_MAX_BYTES = 256 * 1024 * 1024
export const EXAMPLE_ARCHIVE_MAX_ENTRIES = 20_000
/** The code for a failed download; the interface has its own text for it. */
export const EXAMPLE_DOWNLOAD_UNAVAILABLE = 'example-download-unavailable'

/** "files" starts a project; "play" is a build of it. */
export type ExampleFiles = 'files' | 'play'

const ExampleSummary = Type.Object({
  id: Type.String({ pattern: EXAMPLE_ID_PATTERN }),
  type: Type.Enum([...EXAMPLE_PROJECT_TYPES]),
  name: Type.String({ pattern: '\\S' }),
  description: Type.String(),
})
export type ExampleSummary = Type.Static<typeof ExampleSummary>

/** From the catalog's folder, with "/", and never out of it. */
const RelativePath = Type.String({
  pattern: '^(?!\\.{1,2}(?:/|$))[^/\\\\:\\0]+(?:/(?!\\.{1,2}(?:/|$))[^/\\\\:\\0]+)*$',
})
const PreparedExample = Type.Interface([ExampleSummary], {
  directory: RelativePath,
  cover: RelativePath,
  play: Type.Optional(RelativePath),
})
export type PreparedExample = Type.Static<typeof PreparedExample>

const PreparedExampleCatalog = Type.Union([
  // The examples' files lie beside the catalog.
  Type.Object({
    version: Type.Literal(1),
    source: Type.Object({ repository: Type.String(), commit: Type.String() }),
    examples: Type.Array(PreparedExample),
  }),
  // The examples' files are downloaded for this commit.
  Type.Object({
    version: Type.Literal(2),
    source: Type.Object({
      repository: Type.String({ pattern: '^[\\w.-]+/[\\w.-]+$' }),
      commit: Type.String({ pattern: '^[0-9a-f]{40}$' }),
    }),
    examples: Type.Array(PreparedExample),
  }),
])
export type PreparedExampleCatalog = Type.Static<typeof PreparedExampleCatalog>

/** What a release says of one archive of an example's files. */
const ExampleArchive = Type.Object({
  sha256: Type.String({ pattern: '^[0-9a-f]{64}$' }),
  bytes: Type.Integer({ minimum: 1, maximum: EXAMPLE_ARCHIVE_MAX_BYTES }),
})
export type ExampleArchive = Type.Static<typeof ExampleArchive>

const checkCatalog = jsonCheck(PreparedExampleCatalog)
const checkArchive = jsonCheck(ExampleArchive)

export function isPreparedExampleCatalog(value: unknown): value is PreparedExampleCatalog {
  const examples = checkCatalog(value).value?.examples
  return examples !== undefined && new Set(examples.map(({ id }) => id)).size === examples.length
}

export function isExampleArchive(value: unknown): value is ExampleArchive {
  return checkArchive(value).problem === undefined
}

/** The key under which a release lists an archive. */
export function exampleArchiveKey(id: string, files: ExampleFiles): string {
  return `${id}/${files}`
}
