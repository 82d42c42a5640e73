/*
 * Lists the image, video and audio models that the media catalogs hold for one provider. The three
 * exported sections differ in their texts and in the catalog they read, and hand both to
 * `CatalogSection`, which filters by provider and shows the loading, error and empty states.
 * Drawing is a separate step: `plainList` makes one list, while audio models are grouped by what
 * they can do.
 */
import { Fragment, type ReactNode } from 'react'
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import type { MediaCatalogEntry } from '#shared/media/media-catalog.ts'
import { onModelsChanged } from '../../../client/models-changed.ts'
import {
  getAudioModelCatalog,
  getImageModelCatalog,
  getVideoModelCatalog,
} from '../../../client/requests/media-models.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { SettingsError, SettingsGroup, SettingsLoading } from '../../parts/settings-layout.tsx'
import { CountedTitle } from '../counted-title.tsx'
import { ModelList, ModelRow } from './model-list.tsx'
import './texts.ts'
import '../../../widgets/media/texts.ts'

export function ImageModelsSection({ providerId }: { providerId: string }) {
  const texts = { title: t('providers.imageModels'), empty: t('providers.noImageModels') }
  return <CatalogSection kind="image" providerId={providerId} read={getImageModelCatalog} {...texts} />
}

export function VideoModelsSection({ providerId }: { providerId: string }) {
  const texts = { title: t('providers.videoModels'), empty: t('providers.noVideoModels') }
  return <CatalogSection kind="video" providerId={providerId} read={getVideoModelCatalog} {...texts} />
}

export function AudioModelsSection({ providerId }: { providerId: string }) {
  const texts = { title: t('providers.audioModels'), empty: t('providers.noAudioModels') }
  return (
    <CatalogSection
      kind="audio"
      providerId={providerId}
      read={getAudioModelCatalog}
      draw={audioGroups}
      {...texts}
    />
  )
}

interface CatalogSectionProps<Model> {
  kind: string
  providerId: string
  title: string
  empty: string
  /**
   * Isn't told the provider, so the answer can cover several, and the section picks its own out.
   */
  read: () => Promise<{ models: Model[]; providers: { provider: string; state: string; message?: string }[] }>
  draw?: (models: Model[], label: string) => ReactNode
}

/** What a media catalog lists of one provider. Nothing can be changed here. */
function CatalogSection<Model extends MediaCatalogEntry>({
  kind,
  providerId,
  title,
  empty,
  read,
  draw = plainList,
}: CatalogSectionProps<Model>) {
  // The key leaves out `providerId`, as the answer doesn't depend on it. The filtering comes after
  // the read.
  const catalog = useRead(['provider-media-catalog', kind], () => read(), { reloadOn: onModelsChanged })
  // Undefined until the read has answered, which shows the loading text. An empty array means that
  // the provider has none listed.
  const models = catalog.data?.models.filter(({ provider }) => provider === providerId)
  const status = catalog.data?.providers.find(({ provider }) => provider === providerId)
  // A failed read outranks the provider's own error. A message with another state isn't an error:
  // it replaces the `empty` text when no models are listed.
  const error = catalog.error ?? (status?.state === 'error' ? status.message : undefined)
  return (
    <SettingsGroup
      className="model-section"
      label={title}
      title={<CountedTitle title={title} count={models?.length} />}
    >
      <SettingsError error={error} />
      {!models && !error && <SettingsLoading label={t('providers.loadingModels')} />}
      {models?.length === 0 && !error && <p className="model-list-empty">{status?.message ?? empty}</p>}
      {models && draw(models, title)}
    </SettingsGroup>
  )
}

function plainList(models: MediaCatalogEntry[], label: string) {
  return (
    <ModelList
      label={label}
      models={models}
      keyOf={({ id }) => id}
      row={({ id, name }) => <ModelRow id={id} name={name} />}
    />
  )
}

/** A model is listed under everything that it does. */
function audioGroups(models: AudioCatalogModel[]) {
  // Transcription is read from a flag of its own and not from `produces`, so it is added at the
  // end and tested separately.
  return [...AUDIO_KINDS, 'transcription' as const].map((use) => {
    // A model that produces two kinds and also transcribes lands in three groups, so their counts
    // can add up to 3 where the section's title says 1.
    const fitting = models.filter(({ capabilities }) =>
      use === 'transcription' ? capabilities.transcribes : capabilities.produces.includes(use),
    )
    // A use without models gets no heading.
    if (fitting.length === 0) return null
    const title = t(`mediaDefaults.usage.${use}`)
    return (
      <Fragment key={use}>
        <h3 className="model-list-heading">
          <CountedTitle title={title} count={fitting.length} />
        </h3>
        {plainList(fitting, title)}
      </Fragment>
    )
  })
}
