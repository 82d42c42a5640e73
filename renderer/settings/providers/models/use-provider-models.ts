/*
 * Reads the models of one or two providers into a single list and runs the requests that change
 * them. A change of one provider puts its answer straight into the read data; a change across
 * providers, or a refresh, reads everything again. While the service reports a catalog refresh,
 * the read repeats on an interval. The requests share one action, which supplies the busy flag and
 * the error.
 */
import { useId, useState } from 'react'
import type { ProviderModelEntry, ProviderModelsView } from '#shared/models/provider-views.ts'
import { errorText } from '../../../client/api-error.ts'
import { notifyModelsChanged } from '../../../client/models-changed.ts'
import { getCloudQuotas } from '../../../client/requests/models.ts'
import {
  listProviderModels,
  refreshProviderModels,
  setProviderModelVisibility,
} from '../../../client/requests/providers.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import './texts.ts'

/**
 * In milliseconds; used only while a catalog is being refreshed.
 */
const CATALOG_POLL_INTERVAL = 1000

export type ProviderModels = ReturnType<typeof useProviderModels>

/** A provider's models, after those of an additional provider, and the requests that change them. */
export function useProviderModels(providerId: string, additionalProviderId?: string) {
  const ids = additionalProviderId ? [providerId, additionalProviderId] : [providerId]
  const [polling, setPolling] = useState(false)
  // The id keeps a list that is mounted again from sharing the read of the one before it.
  const read = useRead(['provider-models', useId(), ...ids], () => listAll(ids), {
    interval: polling ? CATALOG_POLL_INTERVAL : undefined,
  })
  const views = read.data?.views ?? {}
  // A provider whose read failed has no view and drops out, so the first answer can be that of the
  // additional provider.
  const answered = ids.flatMap((id) => views[id] ?? [])
  const refreshing = answered.some(({ refreshingCatalog }) => refreshingCatalog)
  // Sets state during render, which is fine only because of the comparison: the next render finds
  // both equal and stops.
  if (polling !== refreshing) setPolling(refreshing)
  // Undefined until a provider has answered. The flags and notices come from the first answer, but
  // the models are joined in reverse: answers [A, B] list B's models before A's.
  const list = answered[0] && {
    ...answered[0],
    models: answered.toReversed().flatMap(({ models }) => models),
  }
  const action = useAction()

  /** Resolves to whether the request succeeded. Its answer replaces the models of that provider. */
  const change = (id: string, request: () => Promise<ProviderModelsView>) =>
    action.run(async () => read.set({ views: { ...views, [id]: await request() } }))

  const setVisible = (models: readonly ProviderModelEntry[], visible: boolean) => {
    // The request takes ids of one provider, so a mixed selection becomes one request for each
    // provider.
    const requests = [...Map.groupBy(models, ({ provider }) => provider)].map(([id, own]) => ({
      id,
      send: () =>
        setProviderModelVisibility(
          id,
          own.map((model) => model.id),
          visible,
        ),
    }))
    if (requests.length === 1) return change(requests[0]!.id, requests[0]!.send)
    return action.run(async () => {
      // Waits for all requests, even if one fails, and reads again before throwing: some may have
      // succeeded, and the list has to show that. Only the first failure is reported.
      const results = await Promise.allSettled(requests.map(({ send }) => send()))
      await read.reload()
      const failed = results.find((result) => result.status === 'rejected')
      if (failed) throw failed.reason
    })
  }

  // The steps run in order, and a failure ends the refresh before the reload. A failed catalog
  // refresh is reported with a translated text and keeps the original as its cause.
  const refresh = async () => {
    if (additionalProviderId?.startsWith('cloud-')) await getCloudQuotas().then(notifyModelsChanged)
    if (list?.canRefreshCatalog) {
      await refreshProviderModels(providerId).catch((cause) => {
        throw new Error(t('models.refreshFailed'), { cause })
      })
    }
    await read.reload()
  }

  return {
    list,
    busy: action.busy,
    /** The person or the service is refreshing the catalog. */
    refreshing: refreshing || action.running === 'refresh',
    error: action.error ?? read.data?.error,
    clearError: action.clearError,
    // The name lets refreshing tell this action from the others, which only set busy.
    refresh: () => action.run(refresh, 'refresh'),
    change,
    setVisible,
  }
}

/** One provider's failure doesn't hide the other's models. */
async function listAll(
  ids: string[],
): Promise<{ views: Record<string, ProviderModelsView>; error?: string }> {
  // Pairs each answer with its id, so the views can still be keyed correctly after failed reads
  // are dropped. Views and an error can therefore be returned together.
  const results = await Promise.allSettled(ids.map(async (id) => [id, await listProviderModels(id)] as const))
  const failed = results.find((result) => result.status === 'rejected')
  return {
    views: Object.fromEntries(
      results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : [])),
    ),
    error: failed && errorText(failed.reason),
  }
}
