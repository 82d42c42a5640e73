/*
 * Inspects a plugin's newer source and installs it at once when it asks for nothing new; otherwise
 * the preview is handed back for a person to decide on. Single and batch updates share that step,
 * and both report progress through the page's `operation`, which also makes the rest of the page
 * count as busy. A single update can end in an open review, while a batch merely counts the
 * plugins that need one and moves on.
 */
import { useState } from 'react'
import type { PluginSource } from '#shared/plugins/market/sources.ts'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { ApiError, errorText } from '../../../client/api-error.ts'
import { inspectPluginSource, installPluginSource } from '../../../client/requests/plugin-store.ts'
import { t } from '../../../i18n/translate.ts'
import type { PluginsPageState } from '../use-plugins-page.ts'
import '../add/texts.ts'
import type { UpdateTarget } from './update-rules.ts'
import './texts.ts'

/**
 * After a batch, `updated`, `review` and the length of `failed` add up to the number of plugins
 * tried. A single update sets a result just when it fails.
 */
export interface UpdateResult {
  updated: number
  /** These ask for more than was allowed, and kept their version. */
  review: number
  /** "Name: reason" */
  failed: string[]
}

/** Updates one plugin or all. One that asks for anything new is never installed without a review. */
export function usePluginUpdates(
  { operation, setOperation, refreshAfterChange }: PluginsPageState,
  targets: ReadonlyMap<string, UpdateTarget | undefined>,
) {
  const [result, setResult] = useState<UpdateResult>()

  async function updateOne(plugin: InstalledPluginView) {
    // The map may hold `undefined` for a plugin, so callers must pass one whose target is set.
    const { source, listed } = targets.get(plugin.id)!
    setResult(undefined)
    setOperation({ kind: 'card', pluginId: plugin.id })
    try {
      const preview = await inspectAndInstallQuietly(source)
      // Returning here skips the reset below, so the operation stays set and the page opens the
      // add dialog from its `review`.
      if (preview) return setOperation({ kind: 'card', pluginId: plugin.id, review: { preview, listed } })
      await refreshAfterChange()
    } catch (error) {
      setResult({ updated: 0, review: 0, failed: [failureText(plugin, error)] })
    }
    setOperation(undefined)
  }

  async function updateAll(plugins: readonly InstalledPluginView[]) {
    const outcome: UpdateResult = { updated: 0, review: 0, failed: [] }
    setResult(undefined)
    // One plugin at a time, and a failure is recorded instead of ending the loop: one install, one
    // review and one error give 1, 1 and one entry in `failed`.
    for (const plugin of plugins) {
      setOperation({ kind: 'batch', pluginId: plugin.id })
      await inspectAndInstallQuietly(targets.get(plugin.id)!.source).then(
        (preview) => outcome[preview ? 'review' : 'updated']++,
        (error) => outcome.failed.push(failureText(plugin, error)),
      )
    }
    // Without a plugin id no card is marked as updating, yet the page stays busy until the lists
    // are read again.
    setOperation({ kind: 'batch' })
    await refreshAfterChange()
    setResult(outcome)
    setOperation(undefined)
  }

  return {
    isBatch: operation?.kind === 'batch',
    /** The plugin that is being updated. */
    pluginId: operation?.kind === 'dialog' ? undefined : operation?.pluginId,
    result,
    clearResult: () => setResult(undefined),
    updateOne,
    updateAll,
  }
}

export function updateLabel(target: UpdateTarget): string {
  // A target without a version is named by the first seven characters of its commit.
  return 'version' in target
    ? t('pluginStore.updateTo', { version: target.version })
    : t('pluginStore.updateToCommit', { commit: target.commit.slice(0, 7) })
}

/** Returns the preview when the person has to review it, and nothing once the update is installed. */
async function inspectAndInstallQuietly(source: PluginSource) {
  const preview = await inspectPluginSource(source)
  // A missing `newAsks` also leads to a review, because `undefined !== 0`; an empty list is what
  // lets the install go ahead.
  if (!preview.source || preview.newAsks?.length !== 0) return preview
  await installPluginSource(preview.source, preview.digest)
  return undefined
}

function failureText({ displayName }: InstalledPluginView, error: unknown) {
  const code = error instanceof ApiError ? error.code : undefined
  if (code === 'needs-app-update') return `${displayName}: ${t('pluginAdd.needsAppUpdate')}`
  if (code === 'needs-plugin-update') return `${displayName}: ${t('pluginAdd.needsPluginUpdate')}`
  return `${displayName}: ${errorText(error)}`
}
