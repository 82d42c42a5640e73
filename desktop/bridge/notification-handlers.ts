/*
 * Connects the page's notification requests to the shell's two notification parts. Values for the
 * agent part go through a shared parser first, and a rejected value throws before any state
 * changes. The requests about permission and the waiting target ignore their arguments and return
 * what the called method gives.
 */
import {
  parseAgentNotificationPreferences,
  parseAgentNotificationTarget,
  parseAgentResultRead,
} from '#shared/agent/agent-notifications.ts'
import type { Shell } from '../shell.ts'
import type { BridgeHost } from './bridge-host.ts'

const INVALID_SOURCE = 'Invalid notification source'

export function notificationHandlers(bridge: BridgeHost, { notifications }: Shell) {
  const { agent, permission } = notifications

  bridge.handle('brivalto:notification-preferences', INVALID_SOURCE, (value) => {
    const preferences = parseAgentNotificationPreferences(value)
    if (!preferences) throw new Error('Invalid notification preferences')
    agent.setPreferences(preferences)
  })
  bridge.handle('brivalto:notification-view', INVALID_SOURCE, (value) => {
    const view = parseAgentNotificationTarget(value)
    // Compared with `undefined` instead of tested for truth, so a null from the parser would count
    // as a valid view and reach `setView`. The two handlers around this one refuse every falsy
    // result.
    if (view === undefined) throw new Error('Invalid conversation')
    agent.setView(view)
  })
  bridge.handle('brivalto:notification-result-read', INVALID_SOURCE, (value) => {
    const result = parseAgentResultRead(value)
    if (!result) throw new Error('Invalid result cursor')
    agent.markResultRead(result)
  })
  bridge.handle('brivalto:take-notification-target', INVALID_SOURCE, () => notifications.takeTarget())
  bridge.handle('brivalto:notification-permission', INVALID_SOURCE, () => permission.status())
  bridge.handle('brivalto:request-notification-permission', INVALID_SOURCE, () => permission.request())
  bridge.handle('brivalto:notification-prompt-sent', INVALID_SOURCE, () => permission.requestOncePerLaunch())
  bridge.handle('brivalto:open-notification-settings', INVALID_SOURCE, () => permission.openSettings())
}
