/*
 * Connects the page's settings and update requests to the shell. Usage data can be reached
 * everywhere, while the other channels are registered only if the platform offers the feature
 * behind them. Values are checked in the handlers before anything is stored, and several channels
 * serve for both reading and writing: a call without a value reads.
 */
import { gpuFallbackFile, readGpuFallback, setGpuFallback } from '../preferences/gpu-fallback.ts'
import type { Shell } from '../shell.ts'
import type { BridgeHost } from './bridge-host.ts'

const INVALID_USAGE_DATA = 'Invalid usage data request'
const INVALID_UPDATE_SOURCE = 'Invalid update source'

/** The shell's preferences, and its updates. */
export function settingHandlers(bridge: BridgeHost, shell: Shell) {
  const { platform, usageData, updates } = shell

  bridge.handle('brivalto:read-usage-data', INVALID_USAGE_DATA, () => usageData.readUsageData())
  bridge.handle('brivalto:update-usage-data', INVALID_USAGE_DATA, (enabled, initialize) => {
    if (typeof enabled !== 'boolean' || typeof initialize !== 'boolean') throw new Error(INVALID_USAGE_DATA)
    return usageData.updateUsageData(enabled, initialize)
  })
  if (platform.system.keepAwake) {
    bridge.handle('brivalto:set-keep-awake', 'Invalid keep-awake source', (enabled) =>
      shell.setKeepAwake(enabled === true),
    )
  }
  if (platform.trays) {
    bridge.handle('brivalto:background-running', 'Invalid background-running source', (enabled) =>
      backgroundRunning(shell, enabled),
    )
  }
  if (platform.gpu) {
    bridge.handle('brivalto:gpu-fallback', 'Invalid GPU fallback source', (disabled) => {
      const file = gpuFallbackFile(platform.application)
      // A boolean is stored first and `undefined` stores nothing; both then answer with what the
      // file holds, so the page sees the stored setting and not its own request.
      if (typeof disabled === 'boolean') setGpuFallback(file, disabled)
      else if (disabled !== undefined) throw new Error('Invalid GPU fallback setting')
      return { disabled: readGpuFallback(file) }
    })
  }
  if (platform.loadUpdateLibrary) {
    // While no updater exists the state is null, and the download, install and automatic-update
    // calls below do nothing.
    bridge.handle('brivalto:update-state', INVALID_UPDATE_SOURCE, () => updates.updater?.state() ?? null)
    bridge.handle('brivalto:check-for-update', INVALID_UPDATE_SOURCE, () => updates.check())
    bridge.handle('brivalto:download-update', INVALID_UPDATE_SOURCE, () => updates.updater?.download())
    bridge.handle('brivalto:install-update', INVALID_UPDATE_SOURCE, () => updates.updater?.install())
    bridge.handle('brivalto:set-automatic-updates', INVALID_UPDATE_SOURCE, (enabled) => {
      if (typeof enabled !== 'boolean') throw new Error('Invalid automatic update setting')
      updates.updater?.setAutomatic(enabled)
    })
  }
}

async function backgroundRunning(
  { platform, backgroundRunning: setting, mainWindow }: Shell,
  value: unknown,
) {
  if (platform.os !== 'darwin' && platform.os !== 'win32')
    throw new Error('Background running is unavailable on this platform')
  if (!setting) throw new Error('Background running is not ready')
  // Reading ends here, before the type check, which would refuse `undefined`.
  if (value === undefined) return setting.read()
  if (typeof value !== 'boolean') throw new Error('Invalid background-running setting')
  // The setting's own answer counts from here on, not the requested value, since the two may
  // differ.
  const enabled = await setting.set(value)
  // Without the tray a hidden window would be out of reach.
  if (!enabled && mainWindow.current?.isVisible === false) await mainWindow.show()
  return enabled
}
