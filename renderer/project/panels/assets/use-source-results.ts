import { useState } from 'react'
import { errorText } from '../../../client/api-error.ts'
import { useRead } from '../../../client/use-read.ts'
import {
  sourceCache,
  sourcePageKey,
  withoutRepeats,
  type SourcePage,
  type SourceRequest,
} from './asset-source-cache.ts'

const SEARCH_DELAY = 300

/** One showing of a request; a new request or a refresh starts the next. */
interface Visit {
  key: string
  id: number
  /** From the cache, or with further pages added. Without it the first page is requested. */
  page?: SourcePage
  /** The last further page brought nothing new, as from a source that repeats its cursor. */
  isExhausted?: boolean
  isLoadingMore?: boolean
  moreError?: string
}

/** The results of a request: from the cache at once, else after typing has paused. */
export function useSourceResults(request: SourceRequest, cacheSeconds: number | undefined) {
  const key = sourcePageKey(request)
  const [visit, setVisit] = useState<Visit>(() => ({ key, id: 0, page: sourceCache.read(request) }))
  if (visit.key !== key) setVisit({ key, id: visit.id + 1, page: sourceCache.read(request) })

  const first = useRead(
    ['asset-source-page', visit.key, visit.id],
    () => sourceCache.fetch(request, cacheSeconds),
    {
      enabled: !visit.page,
      delay: SEARCH_DELAY,
    },
  )
  const page: SourcePage | undefined = visit.page ?? first.data

  const loadMore = async () => {
    if (!page?.next || visit.isLoadingMore) return
    const update = (fields: Partial<Visit>) =>
      setVisit((current) => (current.id === visit.id ? { ...current, ...fields } : current))
    update({ isLoadingMore: true, moreError: undefined })
    try {
      const more = await sourceCache.search({ ...request, cursor: page.next })
      const merged = { items: withoutRepeats([...page.items, ...more.items]), next: more.next }
      sourceCache.patch(request, merged)
      update({ page: merged, isExhausted: merged.items.length === page.items.length, isLoadingMore: false })
    } catch (error) {
      update({ moreError: errorText(error), isLoadingMore: false })
    }
  }
  return {
    ...visit,
    page,
    error: page ? undefined : first.error,
    loadMore,
    refresh: () => setVisit({ key, id: visit.id + 1 }),
  }
}

export type SourceResults = ReturnType<typeof useSourceResults>
