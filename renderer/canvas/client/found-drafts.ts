import { createStore } from 'zustand/vanilla'
import { canvasTextKey } from '#shared/canvas/canvas-chains.ts'
import { asRecord } from '#shared/core/record.ts'
import { readStored, storedKeys, writeStored } from '../../local-storage.ts'

export type DraftKind = 'board' | 'documents' | 'tables'

export interface DraftPlace {
  kind: DraftKind
  projectId: string
  /** Only for a draft of kind "board". */
  boardId?: string
}

/** Unsaved work that no editor can restore. */
export interface FoundDraft {
  key: string
  kind: DraftKind
  reason: 'invalid' | 'restored' | 'deleted'
}

interface DraftStatus {
  /** The keys whose last draft storage refused, with their project. */
  refused: ReadonlyMap<string, string>
  /** Rises when this window sets a draft aside or discards one. */
  changes: number
}

export const draftStatus = createStore<DraftStatus>(() => ({ refused: new Map(), changes: 0 }))

const KEY_PATTERN = /^canvas-(board|documents|tables|unsaved):([^:]+)(?::(.*))?$/

export function draftKey({ kind, projectId, boardId }: DraftPlace): string {
  return [`canvas-${kind}`, projectId, boardId].filter((part) => part !== undefined).join(':')
}

/** Legacy: before 0.2.0, each undo of a turn began a new key, which ended in the version of the project's files. */
export function versionedKeys(place: DraftPlace): string[] {
  const key = draftKey(place)
  return storedKeys().filter((other) => other.startsWith(key) && /^:[^:]+$/.test(other.slice(key.length)))
}

/** Text that isn't JSON counts as one entry, so that it is kept too. */
export function draftEntries(text: string | undefined): unknown[] {
  if (text === undefined) return []
  try {
    const value: unknown = JSON.parse(text)
    return Array.isArray(value) ? value : [value]
  } catch {
    return [text]
  }
}

/** Stores entries under a key of their own, where no editor overwrites them. */
export function keepAside({ kind, projectId }: DraftPlace, entries: string[]): boolean {
  const text = `[${entries.join(',')}]`
  // Two windows that open at once set the same entries aside.
  const kept = writeStored(`canvas-unsaved:${projectId}:${kind}:${canvasTextKey(text)}`, text)
  announceChange()
  return kept
}

export function noteDraftRefused(place: DraftPlace, isRefused: boolean) {
  const key = draftKey(place)
  const refused = new Map(draftStatus.getState().refused)
  if (refused.has(key) === isRefused) return
  if (isRefused) refused.set(key, place.projectId)
  else refused.delete(key)
  draftStatus.setState({ refused })
}

/** The project's drafts that were set aside, are from before a restore, or whose board is gone. */
export function findDrafts(projectId: string, boardIds: readonly string[]): FoundDraft[] {
  return storedKeys().flatMap((key): FoundDraft[] => {
    const [, name, project, rest] = KEY_PATTERN.exec(key) ?? []
    if (project !== projectId) return []
    const [first = ''] = rest?.split(':') ?? []
    if (name === 'unsaved') return [{ key, kind: first as DraftKind, reason: 'invalid' }]

    const kind = name as DraftKind
    const boardId = kind === 'board' ? first : undefined
    if (key !== draftKey({ kind, projectId, boardId })) return [{ key, kind, reason: 'restored' }]
    return boardId === undefined || boardIds.includes(boardId) ? [] : [{ key, kind, reason: 'deleted' }]
  })
}

/** What the person had written, entry by entry. */
export function foundDraftContents({ key }: FoundDraft): unknown[] {
  return draftEntries(readStored(key)).map((entry) => asRecord(entry).local ?? entry)
}

export function discardFoundDraft({ key }: FoundDraft) {
  writeStored(key, undefined)
  announceChange()
}

/** Makes the notices look at storage again. */
export function announceChange() {
  // Later, because an editor takes its drafts over while React renders it.
  queueMicrotask(() => draftStatus.setState(({ changes }) => ({ changes: changes + 1 })))
}
