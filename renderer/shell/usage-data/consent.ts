import { desktopBridge } from '../../client/desktop-bridge.ts'
import { readStored, writeStored } from '../../local-storage.ts'

const USAGE_DATA_KEY = 'brivalto:usage-data'

/** Whether the person consents to usage analytics. The desktop shell keeps the same choice for its crash reports. */
let consent = readStored(USAGE_DATA_KEY) !== 'off'

const listeners = new Set<() => void>()

export function onUsageDataConsent(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function readUsageDataConsent(): boolean {
  return consent
}

/** The shell's answer wins. When it refuses the change, nothing changes. */
export async function setUsageDataConsent(enabled: boolean): Promise<void> {
  const bridge = desktopBridge()
  keep(bridge?.updateUsageData ? await bridge.updateUsageData(enabled, false) : enabled)
}

/** At the start: the shell's own choice wins, and a shell without one takes over this one. */
export async function syncUsageDataConsent(): Promise<void> {
  const bridge = desktopBridge()
  if (!bridge?.updateUsageData) return
  try {
    keep(await bridge.updateUsageData(consent, true))
  } catch {
    consent = false // for this run only: the person's choice is unknown
  }
}

function keep(enabled: boolean) {
  consent = enabled
  writeStored(USAGE_DATA_KEY, enabled ? 'on' : 'off')
  for (const listener of listeners) listener()
}
