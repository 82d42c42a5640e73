/*
 * Checks one provider: its key, its chat settings and the media it makes. `providerFindings`
 * passes each section to a generator and prefixes the paths, so an empty path means the section
 * itself. Sections can depend on each other: chat settings may be missing only if there is media,
 * and media needs the network capability. References to configuration fields go through
 * `namesField`, which takes the field types that are allowed in that place.
 */
import { ownEntry } from '#shared/core/record.ts'
import type { ManifestProvider } from '../connections-schema.ts'
import { PLUGIN_MEDIA_KINDS, type Finding } from '../index.ts'
import { mediaModelIssues } from '../media-models.ts'
import type { ManifestProviderMedia } from '../media-schema.ts'
import type { PluginConfigurationField, PluginManifest } from '../schema.ts'
import { under } from './findings.ts'

const NEEDS_RECOVERABLE = 'requires recoverable image generation'
const SAME_ID = 'must differ from generation model IDs'

export function* providerFindings(manifest: PluginManifest, provider: ManifestProvider): Generator<Finding> {
  const { apiKey, media } = provider
  if (apiKey && !namesField(manifest, apiKey, ['secret']))
    yield ['/apiKey', 'must name a secret configuration field']
  // This also runs for a provider without audio; the generator then returns at once.
  yield* under('/media/audio/defaultVoiceSetting', defaultVoiceFindings(manifest, media?.audio))
  yield* chatFindings(provider)
  if (media) yield* under('/media', mediaFindings(manifest, media))
}

function* defaultVoiceFindings(
  manifest: PluginManifest,
  audio: ManifestProviderMedia['audio'],
): Generator<Finding> {
  // Without a default voice setting there is nothing to compare, and `listVoices` is free to be
  // set.
  if (!audio?.defaultVoiceSetting) return
  if (!namesField(manifest, audio.defaultVoiceSetting, ['text', 'select'])) {
    yield ['', 'must name a text or select configuration field']
  }
  if (audio.listVoices) yield ['', 'account voices require an explicit voice selection']
}

function* chatFindings({
  api,
  baseUrl,
  models,
  discoverModels,
  media,
}: ManifestProvider): Generator<Finding> {
  const hasModels = models || discoverModels
  // One of the two is enough to count as chat. With `api` alone and no models, both findings below
  // appear.
  if (api || baseUrl) {
    if (!api || !baseUrl) yield ['', 'chat needs both api and baseUrl']
    if (!hasModels) yield ['', 'list models or discover them']
  } else {
    // Without chat, models have nothing to serve. A provider with models and no media gets both
    // findings of this branch.
    if (hasModels) yield ['', 'models and discoverModels are for chat, which needs api and baseUrl']
    if (!media) yield ['', 'a provider needs chat (api and baseUrl) or media']
  }
}

function* mediaFindings(manifest: PluginManifest, media: ManifestProviderMedia): Generator<Finding> {
  // The empty path becomes `/media`, since no single kind is at fault.
  if (PLUGIN_MEDIA_KINDS.every((kind) => !media[kind]))
    yield ['', 'list what it makes: image, video, audio or 3d']
  for (const kind of PLUGIN_MEDIA_KINDS) {
    for (const [index, model] of (media[kind]?.models ?? []).entries()) {
      // The prefix ends in a slash because `under` joins the two strings as they stand.
      yield* under(`/${kind}/models/${index}/`, mediaModelIssues(kind, model))
    }
  }

  const { image } = media
  if (image?.configuration && !image.recoverable) yield ['/image/configuration', NEEDS_RECOVERABLE]
  for (const kind of ['image', 'audio'] as const) {
    for (const name of media[kind]?.configuration ?? []) {
      // Secret and path fields are not in this list, so naming one is reported just like naming a
      // field that doesn't exist.
      if (namesField(manifest, name, ['text', 'select', 'boolean', 'json'])) continue
      yield [`/${kind}/configuration`, `${name} must name a text, select, boolean or json setting`]
    }
  }
  if (image?.maxMinutes && !image.recoverable) yield ['/image/maxMinutes', NEEDS_RECOVERABLE]

  // Both generators accept an undefined section, so no test is needed here.
  yield* under('/image/backgroundRemoval', backgroundRemovalFindings(image))
  yield* under('/3d/processing', processingFindings(media['3d']))
  if (!manifest.capabilities?.network)
    yield ['', 'media needs capabilities.network, the hosts its adapter reaches']
}

function* backgroundRemovalFindings(section: ManifestProviderMedia['image']): Generator<Finding> {
  if (!section?.backgroundRemoval) return
  const { backgroundRemoval, models } = section
  // The id is compared with those of the section's ordinary models, which must stay distinct from
  // it. The rules for a media model apply to it as well.
  if (models.some(({ id }) => id === backgroundRemoval.id)) yield ['/id', SAME_ID]
  yield* under('/', mediaModelIssues('image', backgroundRemoval))
}

function* processingFindings(section: ManifestProviderMedia['3d']): Generator<Finding> {
  if (!section?.processing) return
  const { processing, inputFiles, models } = section
  if (!inputFiles) yield ['', 'processing requires inputFiles']
  // The axis has a use only where `animate` is among the operations.
  if (processing.animationSourceAxis && !processing.operations.includes('animate')) {
    yield ['/animationSourceAxis', 'requires animate']
  }
  if (models.some(({ id }) => id === processing.id)) yield ['/id', SAME_ID]
  yield* under('/', mediaModelIssues('3d', processing))
}

function namesField(
  { configuration }: PluginManifest,
  name: string,
  types: PluginConfigurationField['type'][],
) {
  // An undeclared field has the type undefined, which matches none of `types`. A missing field and
  // one of the wrong type therefore fail alike.
  return types.some((type) => type === ownEntry(configuration, name)?.type)
}
