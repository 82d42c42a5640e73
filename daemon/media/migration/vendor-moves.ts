/*
 * Moves each built-in vendor's key and model settings over to its official plugin, as one
 * transaction per vendor. Both kinds of vendor follow the same path: check the plugin, take a
 * snapshot of the files, plan from it, and hand the plan to `apply`, which writes, validates, and
 * commits or rolls back. Conditions that stand in the way come back as "deferred" or "unchanged"
 * before anything is written, while a failed write or validation throws. The groups share the
 * plugin configuration and model preferences, so an interrupted move has to be recovered for all
 * vendors before one of them moves.
 */
import { join } from 'node:path'
import { MODEL3D_PROTOCOLS } from '#shared/media/model3d/model3d-operations.ts'
import type { Native3DProvider } from '#shared/media/model3d/model3d-presets.ts'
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
  /** The move is tried again at the next start. The reasons are fixed codes; no file was written. */
  | { status: 'deferred'; reasons: string[] }
  | { status: 'migrated' }

/** One vendor's way from its built-in connection to its official plugin. */
export interface VendorMove {
  id: VendorId
  transaction: SettingsTransaction
  /**
   * Expects that interrupted moves were recovered and that this vendor hasn't committed yet; the
   * caller checks both.
   */
  move: (safeMode: boolean) => Promise<MoveResult>
  /** The migration of a 3D vendor that has moved. */
  committed3D?: () => Promise<Model3DMigration>
}

export function vendorMoves(needs: MoveNeeds): VendorMove[] {
  return [
    ...MEDIA_VENDOR_IDS.map((id) => mediaMove(id, needs)),
    ...MODEL3D_PROTOCOLS.map((id) => model3DMove(id, needs)),
  ]
}

function mediaMove(id: MediaVendorId, needs: MoveNeeds): VendorMove {
  const { label, keyFiles } = MEDIA_VENDORS[id]
  const files = [...keyFiles, PLUGIN_CONFIGURATION, MODEL_PREFERENCES]
  // `files` is all that the transaction may change, while `sources` are the key files whose
  // presence shows that there may be something to move.
  const group = { vendor: id, label, files, sources: keyFiles }
  const transaction = createSettingsTransaction(needs.directory, group)
  return {
    id,
    transaction,
    move: (safeMode) => migrateMediaSettings(id, { needs, group, transaction, safeMode }),
  }
}

function model3DMove(id: Native3DProvider, needs: MoveNeeds): VendorMove {
  // For "tripo" the key file is "tripo.json", which is also the only source of the group.
  const keyFile = `${id}.json`
  const files = [keyFile, PLUGIN_CONFIGURATION, MODEL_PREFERENCES, MODEL_CHOICES, referenceFile(id)]
  const group = { vendor: id, label: id, files, sources: [keyFile] }
  const transaction = createSettingsTransaction(needs.directory, group)
  return {
    id,
    transaction,
    move: (safeMode) => migrateModel3DSettings(id, { needs, group, transaction, safeMode }),
    // Read from the transaction's committed copy of the reference file, so it has an answer only
    // after a commit.
    committed3D: async () => committedMigration(await transaction.committedFile(referenceFile(id)), id),
  }
}

interface Move {
  needs: MoveNeeds
  group: SettingsGroup
  transaction: SettingsTransaction
  safeMode: boolean
}

/**
 * The plugin's issue is held back until the plan is known: a vendor without a key is then
 * "unchanged" even in safe mode, instead of being deferred at every start.
 */
async function migrateMediaSettings(id: MediaVendorId, move: Move): Promise<MoveResult> {
  const { needs, group, safeMode } = move
  const { directory, plugins } = needs
  const { plugin } = MEDIA_VENDORS[id]
  if (!(await hasKeyFile(directory, group))) return { status: 'unchanged' }
  const issue = safeMode ? 'plugin-safe-mode' : (await plugins.check(plugin)).issue
  // Reading the keys can make the system ask the person to unlock them, which must not be for nothing.
  if (issue === 'plugin-not-installed') return deferred(issue)
  // An unreadable file defers the move, since a plan from half of the files could lose settings.
  const before = await snapshotFiles(directory, group.files).catch(() => undefined)
  if (!before) return deferred('settings-files-unreadable')
  const plan = await planMediaMove(id, before, needs)
  // Blockers come before the missing key, so a plan that could not be completed isn't taken for
  // one with nothing to move.
  if (plan.blockers.length > 0) return deferred(...plan.blockers)
  if (!plan.hasKey) return { status: 'unchanged' }
  if (issue) return deferred(issue)

  await apply(move, before, plan, {
    planAgain: (changed) => planMediaMove(id, changed, needs),
    plugin,
    failure: `${group.label} settings migration failed; original settings restored`,
  })
  return { status: 'migrated' }
}

/**
 * Unlike a media move, this one needs the plugin's manifest to plan at all, so safe mode and
 * plugin issues end it before any settings are read.
 */
async function migrateModel3DSettings(id: Native3DProvider, move: Move): Promise<MoveResult> {
  const { needs, group, safeMode } = move
  const { directory, plugins } = needs
  if (safeMode) return deferred('plugin-safe-mode')
  const checked = await plugins.check(model3DPlugin(id))
  // A plugin that isn't installed matters only to someone with a key file; without one there is
  // nothing to report.
  if (checked.issue === 'plugin-not-installed' && !(await hasKeyFile(directory, group)))
    return { status: 'unchanged' }
  if (!checked.manifest) return deferred(checked.issue)
  const provider = checked.manifest.contributes?.providers?.find((each) => each.id === id)
  const media = provider?.media?.['3d']
  if (!media?.editableModels) return deferred('plugin-models-unavailable')

  // The same manifest data and release serve the first plan and the check after writing, so the
  // two plans can differ only through the files.
  const reviewed = { media, release: checked.release }
  const before = await snapshotFiles(directory, group.files).catch(() => undefined)
  if (!before) return deferred('settings-files-unreadable')
  const plan = await planModel3DMove(id, before, reviewed, needs)
  if (plan.blockers.length > 0) return deferred(...plan.blockers)
  if (!plan.hasKey) return { status: 'unchanged' }

  await apply(move, before, plan, {
    planAgain: (changed) => planModel3DMove(id, changed, reviewed, needs),
    plugin: model3DPlugin(id),
    failure: '3D settings migration failed; original settings restored',
  })
  return { status: 'migrated' }
}

interface Check {
  planAgain: (changed: Snapshot) => Promise<SettingsPlan>
  plugin: string
  failure: string
}

/** Changes the files. When the outcome isn't what was planned, or anything fails, every file is put back as it was. */
async function apply(
  { needs, group, transaction }: Move,
  before: Snapshot,
  plan: SettingsPlan,
  { planAgain, plugin, failure }: Check,
) {
  // The changes are computed and recorded before the first file is written, which is what lets
  // `recover` put the files back.
  await transaction.prepare(before, await plan.changes())
  try {
    await transaction.resume()
    // Takes a new snapshot from disk, so the check judges what was really written and not what was
    // planned.
    const isDone = await isSettled(await planAgain(await snapshotFiles(needs.directory, group.files)))
    // The plugin is checked once more, because it may have been removed or disabled while the
    // files were changing.
    if (!isDone || (await needs.plugins.check(plugin)).issue)
      throw new Error(`${group.label} migration validation failed`)
    await transaction.commit()
  } catch (cause) {
    // The error below says that the settings were restored, so it may be thrown only after this
    // succeeds. If `recover` itself fails, its own error goes to the caller instead.
    await transaction.recover()
    throw new Error(failure, { cause })
  }
}

/** Planned again on the changed files, a move has nothing left to do. */
async function isSettled({ blockers, changes }: SettingsPlan) {
  // Blockers count too: a plan that is blocked may list no changes without the move being
  // complete.
  return blockers.length === 0 && (await changes()).size === 0
}

/**
 * One key file is enough, for vendors that have several.
 */
async function hasKeyFile(directory: string, { sources }: SettingsGroup) {
  const found = await Promise.all(sources.map((file) => entryStatus(join(directory, file))))
  return found.some(Boolean)
}

function deferred(...reasons: string[]): MoveResult {
  return { status: 'deferred', reasons }
}
