import { ownEntry } from '#shared/core/record.ts'
import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import { parsePluginJson, PLUGIN_JSON_MAX_BYTES } from '#shared/plugins/plugin-json.ts'
import type { MediaTaskJournal } from '../../../media/jobs/media-task-journal/index.ts'
import type { FailureClass } from '../adapters.ts'
import type { MediaPlugins, MediaProviderItem } from '../provider-items.ts'

interface PinRequest {
  item: MediaProviderItem
  kind: PluginMediaKind
  /** The configuration fields, sorted. */
  names: string[]
  journal: MediaTaskJournal | undefined
  Failure: FailureClass
}

/** The person's settings as they were when the generation first started, whatever has changed since. */
export async function pinnedSettings(
  { values }: MediaPlugins,
  { item, kind, names, journal, Failure }: PinRequest,
): Promise<Record<string, unknown>> {
  if (!journal)
    throw new Failure(`${kind === 'image' ? 'Image' : 'Audio'} settings require a durable job`, 409)
  const { digest } = item.entry
  return journal.reference(`_reuse-${kind}-configuration`, digest, { keys: names }, async () => snapshot())

  function snapshot() {
    const view = values.view(item.entry)
    const settings = Object.fromEntries(
      names.flatMap((name) => {
        const setting = ownEntry(view, name)
        if (!setting || !('value' in setting) || setting.type === 'path')
          throw new Failure(`Invalid ${kind} setting: ${name}`, 400)
        const { type, value } = setting
        if (value !== null && value !== '')
          return [[name, type === 'json' ? parsePluginJson(String(value)) : value]]
        if (item.entry.manifest.configuration?.[name]?.required)
          throw new Failure(
            `Configure ${name} before generating ${kind === 'image' ? 'an image' : 'audio'}`,
            400,
          )
        return []
      }),
    )
    if (Buffer.byteLength(JSON.stringify(settings)) > PLUGIN_JSON_MAX_BYTES)
      throw new Failure(`Combined ${kind} settings must be at most ${PLUGIN_JSON_MAX_BYTES / 1024} KiB`, 400)
    return settings
  }
}
