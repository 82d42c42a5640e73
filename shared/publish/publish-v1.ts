import Type from 'typebox'

/** What a project keeps of its published game. */
export const PublicationRecord = Type.Object({
  gameId: Type.String(),
  deploymentId: Type.String(),
  playUrl: Type.String(),
  publishedAt: Type.String(),
  title: Type.Optional(Type.String()),
  description: Type.Optional(Type.String()),
  /** The name of the game's page. */
  name: Type.Optional(Type.String()),
  pageUrl: Type.Optional(Type.String()),
})
export type PublicationRecord = Type.Static<typeof PublicationRecord>

/** A new name of a published game's page. */
export interface PageRename {
  gameId: string
  name?: string
  pageUrl?: string
}

export function hasGamePage({ name, pageUrl }: { name?: string; pageUrl?: string }): boolean {
  return Boolean(name && pageUrl?.endsWith(`/g/${name}`))
}

/** The publication with its page renamed; unchanged when the rename is another game's. */
export function withRename(publication: PublicationRecord, { gameId, name, pageUrl }: PageRename) {
  if (gameId !== publication.gameId) return publication
  return { ...publication, ...(name && { name }), ...(pageUrl && { pageUrl }) }
}
