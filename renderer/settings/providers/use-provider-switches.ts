/*
 * Saves provider switches and shows the chosen position at once, before the service has answered.
 */
import { useState } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { errorText } from '../../client/api-error.ts'
import { setProviderEnabled } from '../../client/requests/providers.ts'
import type { Read } from '../../client/use-read.ts'

/** Switches of different providers save in parallel. `pending` holds what each shows until its answer arrives. */
export function useProviderSwitches(
  list: Read<ProviderSummary[]>,
  onError: (error: string | undefined) => void,
) {
  const [pending, setPending] = useState<ReadonlyMap<string, boolean>>(new Map())
  const change = async (id: string, enabled: boolean) => {
    onError(undefined)
    // The map is copied from the latest state, so parallel changes keep each other's entries.
    setPending((before) => new Map(before).set(id, enabled))
    try {
      const saved = await setProviderEnabled(id, enabled)
      list.update((all) => all.map((provider) => (provider.id === id ? saved : provider)))
    } catch (failure) {
      onError(errorText(failure))
    }
    // This comes after the list is updated, so the switch doesn't jump back in between. After a
    // failure it returns to the value in the list.
    setPending((before) => new Map([...before].filter(([other]) => other !== id)))
  }
  return { pending, change }
}
