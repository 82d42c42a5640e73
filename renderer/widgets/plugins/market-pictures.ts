import { useEffect, useState } from 'react'
import type { MarketImageQuery } from '#shared/plugins/market/api.ts'
import { blobUrl } from '../../client/blob-url.ts'
import { getPluginMarketAvatar, getPluginMarketImage } from '../../client/requests/plugin-store.ts'
import { countOpenStreams } from '../../client/stream-places.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'
import { AvatarCache } from './avatar-cache.ts'

type Pictures = (string | undefined)[]
const NONE_YET: Pictures = []

/** One address per path, `undefined` for an empty path or a failed picture. Empty until all have settled. */
export function usePluginMarketImages(
  role: MarketImageQuery['role'],
  source: string | undefined,
  paths: readonly string[],
): Pictures {
  const generation = useReadyGeneration()
  const pathList = JSON.stringify(paths)
  const [loaded, setLoaded] = useState<{ key: string; pictures: Pictures }>()
  const key = [role, source, pathList, generation].join('\n')

  useEffect(() => {
    const cancel = new AbortController()
    const { signal } = cancel
    const load = async (path: string) => {
      if (!path) return undefined
      const request = () => getPluginMarketImage(path, role, source, signal)
      return blobUrl(await inPictureQueue(request, role === 'screenshot' ? 'front' : 'back'), signal)
    }
    const loads = (JSON.parse(pathList) as string[]).map((path) => load(path).catch(() => undefined))
    if (loads.length > 0)
      void Promise.all(loads).then((pictures) => signal.aborted || setLoaded({ key, pictures }))
    return () => {
      cancel.abort()
      setLoaded(undefined) // its addresses are revoked, and the same key may come back
    }
  }, [key, role, source, pathList])

  return loaded?.key === key ? loaded.pictures : NONE_YET
}

const avatars = new AvatarCache(async (id) =>
  blobUrl(await inPictureQueue(() => getPluginMarketAvatar(id), 'front')),
)

/** The picture's address; `null` while it loads, `undefined` when there is none. */
export function usePublisherAvatar(id: string | undefined): string | null | undefined {
  const generation = useReadyGeneration()
  const [loaded, setLoaded] = useState<{ id: string; url?: string }>()
  useEffect(() => {
    if (!id) return
    let mounted = true
    const { picture, release } = avatars.retain(id)
    void picture.then((url) => mounted && setLoaded({ id, url }))
    return () => {
      mounted = false
      release()
      setLoaded(undefined)
    }
  }, [id, generation])
  if (!id) return undefined
  return loaded?.id === id ? loaded.url : null
}

// A browser allows six connections to the service, and a slow market keeps a picture's open for long. Three are left
// for the listing, the update check and whatever the person does next.
const CONNECTIONS_FOR_STREAMS_AND_PICTURES = 3
const waiting: (() => Promise<void>)[] = []
let running = 0

/** Keeps connections free for other requests while a slow market sends its pictures. */
export function inPictureQueue(request: () => Promise<Blob>, end: 'front' | 'back'): Promise<Blob> {
  return new Promise((resolve, reject) => {
    waiting[end === 'front' ? 'unshift' : 'push'](() => request().then(resolve, reject))
    void startNextPicture()
  })
}

async function startNextPicture() {
  const limit = Math.max(1, CONNECTIONS_FOR_STREAMS_AND_PICTURES - (await countOpenStreams()))
  const next = running < limit && waiting.shift()
  if (!next) return
  running++
  await next()
  running--
  void startNextPicture()
}
