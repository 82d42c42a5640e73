import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { pathBeside, writeFileAtomic, replaceFile } from '../../core/files/atomic-file.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { moveEntry } from '../../core/files/held-file.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { unlessDiskFull } from '../../core/files/unless-disk-full.ts'

/**
 * Journal entries of running deletions, in the project's storage folder: a crash must not leave a file under its
 * temporary name.
 */
const NOTES_FOLDER = 'removals'

const Removal = Type.Object({
  path: Type.String(),
  aside: Type.String(),
  /** The references are gone, so recovery finishes the deletion instead of undoing it. */
  final: Type.Boolean(),
})
type Removal = Type.Static<typeof Removal>
const checkRemoval = jsonCheck(Removal)

interface Place {
  storagePath: string
  workspacePath: string
}

/**
 * Deletes a workspace entry in two steps: it is renamed aside while `release` removes the references to it, and renamed
 * back if that fails.
 */
export async function removeEntry<T>(place: Place, path: string, release: () => Promise<T>): Promise<T> {
  const note = join(place.storagePath, NOTES_FOLDER, `${randomUUID()}.json`)
  const removal: Removal = { path, aside: pathBeside(path, 'removed'), final: false }
  const entry = join(place.workspacePath, path)
  const aside = join(place.workspacePath, removal.aside)

  const takeBack = (undo: () => Promise<void>) => async (error: unknown) => {
    await undo()
    await rm(note, { force: true })
    throw error
  }

  // Without room for a note the entry still goes: that is what makes room.
  await writeNote(note, removal).catch(unlessDiskFull)
  await moveEntry(entry, aside).catch(takeBack(async () => {}))
  const released = await release().catch(takeBack(() => replaceFile(aside, entry)))
  await writeNote(note, { ...removal, final: true }).catch(unlessDiskFull)
  await rm(aside, { recursive: true, force: true })
  await rm(note, { force: true })
  return released
}

/** Recovers deletions that a crash interrupted: the entry gets its name back, or is deleted for good. */
export async function recoverRemovals(place: Place) {
  const folder = join(place.storagePath, NOTES_FOLDER)
  if (!existsSync(folder)) return
  for (const name of (await readdir(folder)).filter((file) => file.endsWith('.json'))) {
    const note = join(folder, name)
    const removal = checkRemoval(JSON.parse(await readFile(note, 'utf8'))).value
    if (removal && (await realFolders(place.workspacePath, dirname(removal.path))))
      await recover(place, removal)
    await rm(note)
  }
}

async function recover({ workspacePath }: Place, { path, aside, final }: Removal) {
  const moved = join(workspacePath, aside)
  if (!(await entryStatus(moved))) return
  const entry = join(workspacePath, path)
  if (final || (await entryStatus(entry))) await rm(moved, { recursive: true, force: true })
  else await replaceFile(moved, entry)
}

function writeNote(path: string, removal: Removal) {
  return writeFileAtomic(path, JSON.stringify(removal))
}
