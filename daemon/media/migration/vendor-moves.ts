import { join } from 'node:path'
import { MODEL3D_PROTOCOLS } from '#shared/media/model3d-operations.ts'
import type { Native3DProvider } from '#shared/media/model3d-presets.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { planMediaMove } from './media-plan.ts'
import { MEDIA_VENDOR_IDS, MEDIA_VENDORS, type MediaVendorId } from './media-vendors.ts'
import { MODEL_CHOICES, planModel3DMove } from './model3d-plan.ts'
import {
  committedMigration,
  model3DPlugin,
  referenceFile,
  type Model3DMigration,
} from './model3d-references.ts'
import type { MoveNeeds, SettingsPlan } from './settings-plan.ts'
import {
  createSettingsTransaction,
  MODEL_PREFERENCES,
  PLUGIN_CONFIGURATION,
  snapshotFiles,
  type SettingsGroup,
  type SettingsTransaction,
  type Snapshot,
} from './settings-transaction.ts'

export type VendorId = MediaVendorId | Native3DProvider

export type MoveResult =
  /** There is nothing to move. */
  | { status: 'unchanged' }
  /** It is tried again at the next start. The reasons are fixed codes; no file was written. */
  | { status: 'deferred'; reasons: string[] }
  | { status: 'migrated' }

/** One vendor's way from its built-in connection to its official plugin. */
export interface VendorMove {
  id: VendorId
  transaction: SettingsTransaction
  move: (safeMode: boolean) => Promise<MoveResult>
  /** Of a 3D vendor that has moved. */
  committed3D?: () => Promise<Model3DMigration>
}

export function vendorMoves(needs: MoveNeeds): VendorMove[] {
  return [
    ...MEDIA_VENDOR_IDS.map((id) => mediaMove(id, needs)),
    ...MODEL3D_PROTOCOLS.map((id) => model3DMove(id, needs)),
  ]
}

function mediaMove(id: MediaVendorId, needs: MoveNeeds): VendorMove {
  const { label, plugin, keyFiles } = MEDIA_VENDORS[id]
  const files = [...keyFiles, PLUGIN_CONFIGURATION, MODEL_PREFERENCES]
  const group: SettingsGroup = { vendor: id, label, files, sources: keyFiles }
  const transaction = createSettingsTransaction(needs.directory, group)
  const plan = (before: Snapshot) => planMediaMove(id, before, needs)

  return {
    id,
    transaction,
    async move(safeMode) {
      if (!(await hasAny(needs.directory, keyFiles))) return { status: 'unchanged' }
      const before = await snapshotFiles(needs.directory, files).catch(() => undefined)
      if (!before) return deferred('settings-files-unreadable')
      const { blockers, hasKey, changes } = await plan(before)
      if (blockers.length > 0) return deferred(...blockers)
      if (!hasKey) return { status: 'unchanged' }
      const issue = safeMode ? 'plugin-safe-mode' : (await needs.plugins.check(plugin)).issue
      if (issue) return deferred(issue)

      await transaction.prepare(before, await changes())
      return finish(
        transaction,
        `${label} settings migration failed; original settings restored`,
        async () => {
          const isAllowed = !(await needs.plugins.check(plugin)).issue
          return isAllowed && isSettled(await plan(await snapshotFiles(needs.directory, files)))
        },
      )
    },
  }
}

function model3DMove(id: Native3DProvider, needs: MoveNeeds): VendorMove {
  const { directory, plugins } = needs
  const keyFile = `${id}.json`
  const files = [keyFile, PLUGIN_CONFIGURATION, MODEL_PREFERENCES, MODEL_CHOICES, referenceFile(id)]
  const transaction = createSettingsTransaction(directory, {
    vendor: id,
    label: id,
    files,
    sources: [keyFile],
  })

  return {
    id,
    transaction,
    async move(safeMode) {
      if (safeMode) return deferred('plugin-safe-mode')
      const checked = await plugins.check(model3DPlugin(id))
      if (checked.issue === 'plugin-not-installed' && !(await hasAny(directory, [keyFile])))
        return { status: 'unchanged' }
      if (!checked.manifest) return deferred(checked.issue)
      const provider = checked.manifest.contributes?.providers?.find((each) => each.id === id)
      const media = provider?.media?.['3d']
      if (!media?.editableModels) return deferred('plugin-models-unavailable')

      const plugin = { media, release: checked.release }
      const before = await snapshotFiles(directory, files).catch(() => undefined)
      if (!before) return deferred('settings-files-unreadable')
      const { blockers, hasKey, changes } = await planModel3DMove(id, before, plugin, needs)
      if (blockers.length > 0) return deferred(...blockers)
      if (!hasKey) return { status: 'unchanged' }

      await transaction.prepare(before, await changes())
      return finish(transaction, '3D settings migration failed; original settings restored', async () => {
        const isAllowed = !(await plugins.check(model3DPlugin(id))).issue
        return (
          isAllowed &&
          isSettled(await planModel3DMove(id, await snapshotFiles(directory, files), plugin, needs))
        )
      })
    },
    committed3D: async () => committedMigration(await transaction.committedFile(referenceFile(id)), id),
  }
}

/** Applies a prepared move. Anything that fails, `isDone` included, puts every file back as it was. */
async function finish(
  transaction: SettingsTransaction,
  failure: string,
  isDone: () => Promise<boolean>,
): Promise<MoveResult> {
  try {
    await transaction.resume()
    if (!(await isDone())) throw new Error('The moved settings are not what was planned')
    await transaction.commit()
  } catch (cause) {
    await transaction.recover()
    throw new Error(failure, { cause })
  }
  return { status: 'migrated' }
}

/** Planned again on the changed files, a move has nothing left to do. */
async function isSettled({ blockers, changes }: SettingsPlan) {
  return blockers.length === 0 && (await changes()).size === 0
}

async function hasAny(directory: string, files: readonly string[]) {
  const found = await Promise.all(files.map((file) => entryStatus(join(directory, file))))
  return found.some(Boolean)
}

function deferred(...reasons: string[]): MoveResult {
  return { status: 'deferred', reasons }
}
