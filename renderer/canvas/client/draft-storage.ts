import { asRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { readStored, writeStored } from '../../local-storage.ts'
import {
  announceChange,
  draftEntries,
  draftKey,
  keepAside,
  noteDraftRefused,
  versionedKeys,
  type DraftPlace,
} from './found-drafts.ts'
import { otherWindows, OWN_WINDOW } from './open-windows.ts'

interface DraftFormat<Draft> {
  /** Checks a stored entry. `undefined` or a throw sets the entry aside for the person. */
  parse: (entry: unknown) => Draft | undefined
}

/**
 * One editor's drafts in local storage. A key holds a list of entries, or a board's only entry by itself.
 * All windows of a project share the key, so this removes only entries that it wrote or took over.
 */
export class DraftStorage<Draft> {
  readonly #place: DraftPlace
  readonly #key: string
  readonly #format: DraftFormat<Draft>
  /** The JSON texts of this editor's entries, as last written or taken over. */
  #own = new Set<string>()
  /** Each draft that was taken over, as it is stored. */
  #takenOver = new Map<Draft, string>()
  /** The stored text while it holds no foreign entry; it spares parsing on every keystroke. */
  #onlyOwn: string | undefined

  constructor(place: DraftPlace, format: DraftFormat<Draft>) {
    this.#place = place
    this.#key = draftKey(place)
    this.#format = format
  }

  /**
   * Legacy: before 0.2.0, drafts from before the project's files were put back had keys of their own. Brings over those
   * whose own file was left as it was. Call it before `takeOver`.
   */
  bringOver(isFileUnchanged: (draft: Draft) => boolean) {
    for (const key of versionedKeys(this.#place)) {
      const entries = draftEntries(readStored(key))
      const kept = entries.filter((entry) => {
        const draft = this.#parse(entry)
        return draft === undefined || !isFileUnchanged(draft)
      })
      if (kept.length === entries.length) continue
      const brought = entries.filter((entry) => !kept.includes(entry))
      const here = draftEntries(readStored(this.#key))
      if (!writeStored(this.#key, this.#text([...brought, ...here].map((entry) => JSON.stringify(entry)))))
        continue // they stay where the person can copy them
      writeStored(key, this.#text(kept.map((entry) => JSON.stringify(entry))))
      announceChange()
    }
  }

  /**
   * Reads the stored drafts, the last written first. From now on they are this editor's: `write` drops those that it
   * isn't given again. What can't be restored is set aside for the person. Another open window keeps its own drafts: it
   * saves them itself, and would take ours for someone else's change.
   */
  async takeOver(): Promise<Draft[]> {
    const others = await otherWindows()
    this.#takenOver = new Map()
    const unusable: string[] = []
    for (const entry of draftEntries(readStored(this.#key))) {
      if (others.has(String(asRecord(entry).window))) continue
      const text = JSON.stringify(entry)
      const draft = this.#parse(entry)
      if (draft === undefined) unusable.push(text)
      else this.#takenOver.set(draft, text)
    }
    this.#own = new Set(this.#takenOver.values())
    if (unusable.length > 0) this.#moveAside(unusable)
    return [...this.#takenOver.keys()]
  }

  /** Replaces this editor's entries. Tells whether storage took them. */
  write(drafts: readonly Draft[]): boolean {
    const stored = readStored(this.#key)
    const own = new Set(drafts.map((draft) => JSON.stringify({ ...draft, window: OWN_WINDOW })))
    const replaced = own.union(this.#own)
    const foreign = (stored === this.#onlyOwn ? [] : draftEntries(stored))
      .map((entry) => JSON.stringify(entry))
      .filter((text) => !replaced.has(text))

    const text = this.#text([...own, ...foreign])
    const written = text === stored || writeStored(this.#key, text)
    if (written) {
      this.#own = own
      this.#onlyOwn = foreign.length === 0 ? text : undefined
    }
    noteDraftRefused(this.#place, !written && drafts.length > 0)
    return written
  }

  /** Makes one draft of several windows' drafts of one file, the newest first. What `merge` can't join is set aside. */
  join(drafts: readonly Draft[], merge: (newer: Draft, older: Draft) => Draft | undefined): Draft {
    return drafts.reduce((newer, older) => {
      const joined = merge(newer, older)
      if (!joined) this.setAside(older)
      return joined ?? newer
    })
  }

  /** Keeps a draft that was taken over but can't be used, until the person has copied or discarded it. */
  setAside(draft: Draft) {
    const text = this.#takenOver.get(draft)!
    this.#own.delete(text) // where it can't be moved, `write` must leave it
    this.#moveAside([text])
  }

  #moveAside(entries: string[]) {
    const stored = readStored(this.#key)
    const others = draftEntries(stored).map((entry) => JSON.stringify(entry))
    // Removed first: storage may have no room for both copies.
    writeStored(this.#key, this.#text(others.filter((text) => !entries.includes(text))))
    if (!keepAside(this.#place, entries)) writeStored(this.#key, stored)
  }

  #parse(entry: unknown) {
    try {
      return this.#format.parse(entry)
    } catch {
      return undefined
    }
  }

  #text(entries: string[]) {
    if (entries.length === 0) return undefined
    return this.#place.kind === 'board' && entries.length === 1 ? entries[0] : `[${entries.join(',')}]`
  }
}

interface FileDraft<Content, Detail> {
  base: Detail
  local: Content
}

interface FileMerge<Content, Detail> {
  /** The file as it is now. */
  saved: Detail | undefined
  contentOf: (detail: Detail) => Content
  merge: (base: Content, local: Content, remote: Content) => Content | undefined
}

/** Both drafts' changes on the saved file. `undefined` when they changed the same thing. */
export function mergeDrafts<Content, Detail>(
  newer: FileDraft<Content, Detail>,
  older: FileDraft<Content, Detail>,
  { saved, contentOf, merge }: FileMerge<Content, Detail>,
): FileDraft<Content, Detail> | undefined {
  if (sameJson(newer.local, older.local)) return newer
  if (!saved) return undefined
  const current = contentOf(saved)
  const [one, other] = [newer, older].map(({ base, local }) => merge(contentOf(base), local, current))
  if (other && sameJson(other, current)) return newer // the older one has been saved since
  const both = one && other && merge(current, one, other)
  return both && { base: saved, local: both }
}
