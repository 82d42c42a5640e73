import { keepPreviousData, QueryClient, useQuery, type QueryKey } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import { errorText } from './api-error.ts'
import { onModelsChanged } from './models-changed.ts'
import { getReadyGeneration, subscribeRuntimeState } from './runtime-state.ts'

interface ReadOptions {
  /** While false, nothing is requested and the last answer stays: for a hidden panel or a closed menu. */
  enabled?: boolean
  /** Shows the previous key's answer until the new one arrives: for a key that holds a revision or a search text. */
  keepPrevious?: boolean
  /** Reads again whenever this subscription fires, e.g. `onModelsChanged`. Must be a stable function. */
  reloadOn?: (listener: () => void) => () => void
  /** Polls at this interval while the page is visible, and when it becomes visible again. */
  interval?: number
  /** Waits this long before each read: for a key that changes as the person types. */
  delay?: number
}

/** For providers, accounts and agents, which also change in other windows and in other programs. */
export const FOLLOW_MODELS = { interval: 30_000, reloadOn: onFocusOrModelsChanged } satisfies ReadOptions

/** A `reloadOn` for what may change while the person is in another window. */
export function onFocus(listener: () => void) {
  window.addEventListener('focus', listener)
  return () => window.removeEventListener('focus', listener)
}

function onFocusOrModelsChanged(listener: () => void) {
  const stop = onModelsChanged(listener)
  window.addEventListener('focus', listener)
  return () => {
    stop()
    window.removeEventListener('focus', listener)
  }
}

export interface Read<Data> {
  /** The last answer. It stays when a later read fails. */
  data: Data | undefined
  /** The sentence for the last read, if it failed. */
  error: string | undefined
  /** What that read threw, for callers that tell failures apart. */
  failure: Error | undefined
  /** A read is under way; `data` may still hold the answer before it. */
  loading: boolean
  /** Cancels a read under way and starts a new one. Never rejects. */
  reload: () => Promise<void>
  /** Replaces the answer with what a save returned. A read under way is cancelled, since it is older. */
  set: (data: Data) => void
  /** Edits the last answer, if there is one, e.g. for an event. A read under way goes on. */
  update: (change: (data: Data) => Data) => void
}

const client = new QueryClient({
  defaultOptions: {
    queries: {
      networkMode: 'always', // the service is local, so "offline" says nothing about it
      retry: false,
      refetchOnWindowFocus: false,
      refetchOnReconnect: false,
      gcTime: 0, // a screen that opens again must not start from an old answer
    },
  },
})

let generation = getReadyGeneration()
subscribeRuntimeState(() => {
  if (generation === getReadyGeneration()) return
  generation = getReadyGeneration()
  void reloadReads([])
})

/**
 * Reads from the service while the component is mounted. The key names the data and holds everything that `read`
 * depends on; components with equal keys share one request. The newest answer wins, a read is cancelled when its last
 * reader leaves, and everything is read again after the service has restarted.
 */
export function useRead<Data extends NonNullable<unknown> | null>(
  key: QueryKey,
  read: (signal: AbortSignal) => Promise<Data>,
  { enabled = true, keepPrevious = false, reloadOn, interval, delay }: ReadOptions = {},
): Read<Data> {
  const { data, error, isFetching } = useQuery<Data>(
    {
      queryKey: key,
      queryFn: async ({ signal }) => {
        if (delay) await new Promise((resolve) => setTimeout(resolve, delay))
        signal.throwIfAborted()
        return read(signal)
      },
      enabled,
      placeholderData: keepPrevious ? keepPreviousData : undefined,
      refetchInterval: interval,
      refetchOnWindowFocus: interval !== undefined,
    },
    client,
  )
  const reload = () => reloadReads(key)
  const onChange = useEffectEvent(() => void reload())
  useEffect(() => (enabled ? reloadOn?.(() => onChange()) : undefined), [enabled, reloadOn])

  return {
    data,
    error: error ? errorText(error) : undefined,
    failure: error ?? undefined,
    loading: isFetching,
    reload,
    set: (next) => {
      void client.cancelQueries({ queryKey: key, exact: true })
      client.setQueryData(key, next)
    },
    update: (change) =>
      void client.setQueryData<Data>(key, (last) => (last === undefined ? last : change(last))),
  }
}

/** Reloads every read whose key begins like this one. */
export async function reloadReads(key: QueryKey) {
  // Invalidating alone would keep a first read that is under way, although it may predate the change.
  await client.cancelQueries({ queryKey: key })
  await client.invalidateQueries({ queryKey: key })
}
