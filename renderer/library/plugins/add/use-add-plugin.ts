/*
 * Holds the state behind the add-plugin dialog. Reading a source or a file yields a review, and
 * installing works from that review, so nothing is installed that wasn't previewed first. Both run
 * through one shared action, which supplies the busy flag and the error.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import type { PluginSource, PluginSourcePreview } from '#shared/plugins/market/sources.ts'
import { PLUGIN_ARCHIVE_MAX_BYTES } from '#shared/plugins/plugin-package.ts'
import { ApiError } from '../../../client/api-error.ts'
import {
  inspectPluginFile,
  inspectPluginSource,
  installPluginFile,
  installPluginSource,
} from '../../../client/requests/plugin-store.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import './texts.ts'

/** With any of these the dialog is about that package, and shows no form. */
export interface AddPluginOptions {
  /**
   * Wins over `source` when both are given.
   */
  listed?: ListedPlugin
  source?: PluginSource
  /** Already read. */
  preview?: PluginSourcePreview
}

export interface Review {
  preview: PluginSourcePreview
  folder?: string
  /**
   * Kept because installing an upload sends the file again.
   */
  file?: File
}

export function marketSource({ id, version }: { id: string; version: string }): PluginSource {
  return { type: 'market', id, version }
}

export function useAddPlugin(
  { listed, source, preview }: AddPluginOptions,
  onAdded: (pluginId: string) => void,
) {
  // A preview that was handed in opens the dialog at the review, with no reading step.
  const [review, setReview] = useState<Review | undefined>(preview && { preview })
  const [errorCode, setErrorCode] = useState<string>()
  const step = useAction()
  const run = (work: () => Promise<void>) =>
    void step.run(() =>
      work().catch((failure: unknown) => {
        // Stored before rethrowing, so that the action still sees the failure. Other errors reset
        // the code, and the dialog then shows their own message.
        setErrorCode(failure instanceof ApiError ? failure.code : undefined)
        throw failure
      }),
    )

  const inspect = (what: PluginSource | File) => run(async () => setReview(await readPackage(what)))
  const given = listed ? marketSource(listed) : source
  // An effect event sees current props without being a dependency, so the package is read on mount
  // and not again when the options change.
  const inspectGiven = useEffectEvent(() => given && !preview && inspect(given))
  useEffect(() => void inspectGiven(), [])

  const install = ({ preview: reviewed, file }: Review) =>
    run(async () => {
      // The digest from the preview goes along, tying the request to the package that was
      // reviewed.
      if (file) await installPluginFile(file, reviewed.digest)
      else await installPluginSource(reviewed.source!, reviewed.digest) // only an upload has no source
      // Reached only after the installation succeeded, since a failure throws past it.
      onAdded(reviewed.id)
    })

  return {
    review,
    hasForm: !given && !preview,
    busy: step.busy,
    error: step.error,
    errorCode,
    clearError: step.clearError,
    inspect,
    install,
    back: () => {
      setReview(undefined)
      step.clearError()
    },
  }
}

async function readPackage(what: PluginSource | File): Promise<Review> {
  if (!(what instanceof File)) {
    return {
      preview: await inspectPluginSource(what),
      folder: what.type === 'directory' ? what.path : undefined,
    }
  }
  // Checked before the upload starts. A file of exactly the limit passes.
  if (what.size > PLUGIN_ARCHIVE_MAX_BYTES) throw new Error(t('pluginAdd.tooLarge'))
  return { preview: await inspectPluginFile(what), file: what }
}
