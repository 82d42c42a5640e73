import { isRevisionConflict } from './canvas-requests.ts'

const MAX_SAVE_ATTEMPTS = 3

interface MergingSave<Content, Detail> {
  base: Detail
  content: Content
  put: (content: Content, base: Detail) => Promise<Detail>
  /** Gives nothing when the file is gone. */
  get: () => Promise<Detail | null>
  merge: (base: Detail, content: Content, latest: Detail) => Content | undefined
}

type SaveOutcome<Detail> =
  | { status: 'saved'; saved: Detail }
  | { status: 'conflict'; remote: Detail }
  | { status: 'keeps-changing' }

/** Saves a document or table. When the file has changed, it merges with the latest copy and tries again. */
export async function saveMerging<Content, Detail>({
  base,
  content,
  put,
  get,
  merge,
}: MergingSave<Content, Detail>): Promise<SaveOutcome<Detail>> {
  for (let attempt = 0; attempt < MAX_SAVE_ATTEMPTS; attempt++) {
    try {
      return { status: 'saved', saved: await put(content, base) }
    } catch (error) {
      const latest = isRevisionConflict(error) && (await get())
      if (!latest) throw error
      const merged = merge(base, content, latest)
      if (!merged) return { status: 'conflict', remote: latest }
      ;[base, content] = [latest, merged]
    }
  }
  return { status: 'keeps-changing' }
}
