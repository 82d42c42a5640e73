/*
 * Connects the agent's notifications and the notification permission to one shell by giving them
 * callbacks over its window, service, platform, badges and log. Notices are read from the service
 * from a sequence number onwards, and counts go on to the badges. A click travels the other way:
 * its target is stored, the interface is told and the window shown, and the interface then
 * collects the target with `takeTarget`.
 */
import type { AgentNoticePage } from '#shared/agent/agent-notices.ts'
import type { AgentNotificationTarget } from '#shared/agent/agent-notifications.ts'
import { askService } from '../service/ask-service.ts'
import type { Shell } from '../shell.ts'
import { AgentNotifications } from './agent-notifications.ts'
import { NotificationPermission } from './notification-permission.ts'

const NOTICES_TIMEOUT = 5000

/** The agent's notifications on this shell's window, service and platform. */
export class ShellNotifications {
  readonly agent: AgentNotifications
  readonly permission: NotificationPermission
  #shell: Shell
  /** What a clicked notification asks to open, until the interface takes it. */
  #notificationTarget: AgentNotificationTarget | undefined

  constructor(shell: Shell) {
    const { platform, mainWindow, badges, logs } = shell
    const log = (message: string) => logs.main.line(message)
    this.#shell = shell
    this.permission = new NotificationPermission({
      platform: platform.os,
      packaged: platform.application.folders.resources !== undefined,
      openExternal: (url) => platform.system.openExternal(url),
      log: (message) => console.warn(message),
    })
    this.agent = new AgentNotifications({
      notices: (after) => this.#readNotices(after),
      // A visible window without focus counts as not in front. With no window, the comparison with
      // `true` makes this `false` instead of `undefined`.
      focused: () => mainWindow.current?.isVisible === true && mainWindow.current.isFocused,
      permission: () => this.permission.status(),
      show(content, clicked) {
        const accepted = () => log('Notification accepted by the system')
        const failed = (error: string) => console.warn(`Could not show a notification: ${error}`)
        // On a platform without `notifications` this returns `undefined`, and neither `accepted`
        // nor `failed` is called.
        return platform.notifications?.show(content, { clicked, accepted, failed }, mainWindow.current)
      },
      showWaiting: (count, description) => badges.set('waiting', { count, description }),
      showUnread: (count, description) => badges.set('unread', { count, description }),
      requestAttention() {
        if (platform.os === 'darwin') platform.badges?.bounceDock()
        else mainWindow.current?.frame?.flash(true)
      },
      log,
      open: (target) => {
        // Stored before the message goes out, so the interface finds it when it asks. A second
        // click before that replaces the first target.
        this.#notificationTarget = target
        mainWindow.send('brivalto:notification-target') // a new window asks for it by itself
        void mainWindow.show()
      },
    })
  }

  /** Handed out once. */
  takeTarget(): AgentNotificationTarget | undefined {
    const target = this.#notificationTarget
    this.#notificationTarget = undefined
    return target
  }

  async #readNotices(after: number) {
    // A response that isn't ok becomes `undefined`, but a body that isn't JSON rejects.
    const response = await askService(this.#shell.runtime, `/agent-notices?after=${after}`, {
      signal: AbortSignal.timeout(NOTICES_TIMEOUT),
    })
    return response.ok ? (JSON.parse(response.body) as AgentNoticePage) : undefined
  }
}
