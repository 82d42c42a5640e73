import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { AUDIO_KINDS } from '#shared/media/audio-kinds.ts'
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
  /** What the agent generates in no project, unless the project says otherwise. */
  off: readonly MediaModelUsage[]
  loading: boolean
  error?: string
}

/** The media models on offer, read again whenever they change anywhere. */
export function useMediaDefaultCatalogs(enabled = true): MediaDefaultCatalogs {
  const [state, setState] = useState<MediaDefaultCatalogs>({ catalogs: {}, off: [], loading: true })
  const latest = useRef(0)
  const load = useEffectEvent(async () => {
    const turn = ++latest.current
    setState((before) => ({ ...before, loading: true }))
    const next = await loadCatalogs()
    if (latest.current !== turn) return // a newer load, or nobody is here any more
    setState((before) => ({ ...next, off: next.off ?? before.off, loading: false }))
  })
  useEffect(() => {
    if (!enabled) return
    const reload = () => void load()
    queueMicrotask(reload)
    const stop = onModelsChanged(reload)
    return () => {
      stop()
      latest.current += 1
    }
  }, [enabled])
  return state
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
