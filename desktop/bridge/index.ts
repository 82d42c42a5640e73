import type { Shell } from '../shell.ts'
import { BridgeHost } from './bridge-host.ts'
import { fileHandlers } from './file-handlers.ts'
import { notificationHandlers } from './notification-handlers.ts'
import { serviceHandlers } from './service-handlers.ts'
import { settingHandlers } from './setting-handlers.ts'
import { windowHandlers } from './window-handlers.ts'

/** The shell's own channels. Those of games and the Browser panel are added by `game/index.ts`. */
export function createBridgeHost(shell: Shell): BridgeHost {
  const bridge = new BridgeHost()
  for (const register of [
    windowHandlers,
    fileHandlers,
    serviceHandlers,
    settingHandlers,
    notificationHandlers,
  ])
    register(bridge, shell)
  return bridge
}
