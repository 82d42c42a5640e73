import { useEffect, useEffectEvent } from 'react'

interface PendingSave {
  /** `undefined` when there is nothing to save. */
  save: () => Promise<unknown> | undefined
  onError: (error: unknown) => void
}

/** The newest page with edits; one window shows one such page at a time. */
let current: PendingSave | undefined

/** Makes every navigation away from the calling page wait for its save. */
export function useSaveBeforeNavigate(save: PendingSave['save'], onError: PendingSave['onError']) {
  const latestSave = useEffectEvent(save)
  const latestOnError = useEffectEvent(onError)
  useEffect(() => {
    const registration = { save: () => latestSave(), onError: (error: unknown) => latestOnError(error) }
    current = registration
    return () => {
      if (current === registration) current = undefined
    }
  }, [])
}

export function flushPendingSave() {
  return current?.save()
}

/** Runs a navigation after the page's save. When that fails, the page tells the person and stays. */
export function runAfterPendingSave(navigate: () => void) {
  const registration = current
  const saving = registration?.save()
  if (!saving) return navigate()
  void saving.then(navigate).catch(registration!.onError)
}
