import { useState } from 'react'
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { errorText } from '../../../client/api-error.ts'
import { onModelsChanged } from '../../../client/models-changed.ts'
import {
  getAudioModelCatalog,
  getImageModelCatalog,
  getMediaModelsOff,
  getModel3DCatalog,
  getVideoModelCatalog,
} from '../../../client/requests/media-models.ts'
import { useRead } from '../../../client/use-read.ts'
import { audioUsageCatalog } from '../media-choices.ts'

export interface MediaModel extends ModelRef {
  name: string
  providerName: string
}

/** The models of one usage. */
export interface MediaCatalog {
  models: MediaModel[]
  defaultModel?: ModelRef
}

interface MediaDefaultCatalogs {
  /** A usage whose models can't be read has none. */
  catalogs: Partial<Record<MediaModelUsage, MediaCatalog>>
  /** The usages that are off for every project that doesn't override them. */
  off: readonly MediaModelUsage[]
  loading: boolean
  error?: string
}

/** The media models on offer, read again whenever they change anywhere. */
export function useMediaDefaultCatalogs(enabled = true): MediaDefaultCatalogs {
  const { data, loading } = useRead(['media-default-catalogs'], loadCatalogs, {
    enabled,
    reloadOn: onModelsChanged,
  })
  // A failed read of the usages that are off keeps the last known ones.
  const [off, setOff] = useState<readonly MediaModelUsage[]>([])
  if (data?.off && data.off !== off) setOff(data.off)
  return { catalogs: data?.catalogs ?? {}, off, loading: loading || !data, error: data?.error }
}

async function loadCatalogs() {
  const [image, video, model3d, audio, off] = await Promise.allSettled([
    getImageModelCatalog(),
    getVideoModelCatalog(),
    getModel3DCatalog(),
    getAudioModelCatalog(),
    getMediaModelsOff(),
  ])
  const failure = [image, video, model3d, audio, off].find(({ status }) => status === 'rejected')
  const sounds = settled(audio)
  return {
    catalogs: {
      image: settled(image),
      video: settled(video),
      '3d': settled(model3d),
      ...(sounds && Object.fromEntries(AUDIO_KINDS.map((kind) => [kind, audioUsageCatalog(sounds, kind)]))),
    },
    off: settled(off),
    error: failure && errorText((failure as PromiseRejectedResult).reason),
  }
}

function settled<Value>(result: PromiseSettledResult<Value>): Value | undefined {
  return result.status === 'fulfilled' ? result.value : undefined
}
