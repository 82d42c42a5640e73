import { useSyncExternalStore } from 'react'
import type { DesktopUpdateState } from '#shared/desktop/update-state.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

// All readers share one subscription.
let current: DesktopUpdateState | undefined
let unsubscribe: (() => void) | undefined
const listeners = new Set<() => void>()

/** The updater's state. `undefined` until it is known, and outside the desktop. */
export function useUpdateState(): DesktopUpdateState | undefined {
  return useSyncExternalStore(subscribe, () => current)
}

export function installingUpdateText(): string {
  return t(
    desktopBridge()?.platform === 'darwin' ? 'settings.about.installingMac' : 'settings.about.installing',
  )
}

function subscribe(listener: () => void) {
  listeners.add(listener)
  if (listeners.size === 1) start()
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    unsubscribe?.()
    unsubscribe = undefined
    current = undefined
  }
}

function start() {
  const updates = desktopBridge()?.updates
  if (!updates?.onState) return
  const stop = updates.onState(accept)
  unsubscribe = stop
  void updates
    .state?.()
    .then((state) => {
      // A pushed state is newer than this answer.
      if (state && unsubscribe === stop && current === undefined) accept(state)
    })
    .catch(() => {}) // the next push reports the state
}

function accept(state: DesktopUpdateState) {
  current = state
  for (const listener of listeners) listener()
}
