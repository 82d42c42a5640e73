import { realpath } from 'node:fs/promises'
import type { Model3DMigration } from './model3d-references.ts'
import type { MoveNeeds } from './settings-plan.ts'
import { vendorMoves, type MoveResult, type VendorId, type VendorMove } from './vendor-moves.ts'

export interface StartupResult {
  id: VendorId
  /** "committed" from an earlier start. A vendor that "failed" goes on with its built-in connection. */
  status: MoveResult['status'] | 'committed' | 'failed'
  reasons?: string[]
  /** Present for a 3D vendor that has moved. */
  migration?: Model3DMigration
}

interface Needs extends Omit<MoveNeeds, 'directory'> {
  dataDirectory: string
  safeMode: boolean
  warn: (message: string, error: unknown) => void
}

/**
 * Moves the settings of the built-in vendors to their official plugins, vendor by vendor. It must run before anything
 * else reads those settings. No failure is thrown: the vendor stays as it was, and the application starts.
 */
export async function migrateMediaSettingsAtStartup(needs: Needs): Promise<StartupResult[]> {
  const { dataDirectory, safeMode, warn } = needs
  const moves = vendorMoves({ ...needs, directory: await realpath(dataDirectory) })

  // All first: the vendors share files, and half a change of one would end up in the next one's.
  let canMove = true
  for (const { id, transaction } of moves) {
    try {
      await transaction.recover()
    } catch (error) {
      canMove = false
      warn(`Could not undo an interrupted move of the ${id} settings`, error)
    }
    await transaction
      .removeStrayFiles()
      .catch((error: unknown) => warn(`Could not remove what a crash left of the ${id} settings`, error))
  }

  const results: StartupResult[] = []
  for (const move of moves) {
    const { id, transaction } = move
    try {
      const result = await moveVendor(move, { canMove, safeMode })
      results.push(result)
      if (result.status === 'migrated' || result.status === 'committed')
        await transaction
          .clearReceipt()
          .catch((error: unknown) => warn(`Could not clear the keys from the ${id} receipt`, error))
    } catch (error) {
      warn(`Could not move the ${id} settings to their plugin`, error)
      results.push({ id, status: 'failed' })
      canMove &&= !(await transaction.isOpen())
    }
  }
  return results
}

async function moveVendor(
  { id, transaction, move, committed3D }: VendorMove,
  { canMove, safeMode }: { canMove: boolean; safeMode: boolean },
): Promise<StartupResult> {
  if (await transaction.committed()) return { id, status: 'committed', migration: await committed3D?.() }
  if (!canMove) return { id, status: 'deferred', reasons: ['interrupted-move'] }
  const result = await move(safeMode)
  return { id, ...result, migration: result.status === 'migrated' ? await committed3D?.() : undefined }
}
