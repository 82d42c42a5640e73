import { useEffect, useState } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { startRefreshLoop } from '../../../client/refresh-loop.ts'
import { listProviderSettings } from '../../../client/requests/providers.ts'
import { useReadyGeneration } from '../../../client/use-runtime-state.ts'

export function useProviders() {
  const generation = useReadyGeneration()
  const [attempt, setAttempt] = useState(0)
  const [providers, setProviders] = useState<readonly ProviderSummary[]>()
  const [error, setError] = useState<string>()

  const read = async () => {
    const list = await listProviderSettings()
    setProviders(list)
    setError(undefined)
    return list
  }
  useEffect(
    () => startRefreshLoop(() => read().then(undefined, ({ message }: Error) => setError(message))),
    [generation, attempt],
  )
  return { providers, error, read, retry: () => setAttempt(attempt + 1) }
}
