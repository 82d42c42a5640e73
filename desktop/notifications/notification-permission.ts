/*
 * Reads the system's notification permission, prompts for it and opens the system's settings.
 * `status` is the base: `request` calls it before and after the prompt, and `requestOncePerLaunch`
 * falls back to it after its first call. The center is reached through `#loadCenter`, where a
 * failure is logged and becomes `undefined`, so that `status` answers "unavailable" instead of
 * rejecting.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import type { NotificationPermissionStatus } from '#shared/desktop/bridge.ts'
import {
  loadMacNotificationCenter,
  type NotificationCenter,
  type NotificationSettings,
} from './mac-notification-center.ts'

const MAC_SETTINGS = 'x-apple.systempreferences:com.apple.Notifications-Settings.extension'
const WINDOWS_SETTINGS = 'ms-settings:notifications'

interface NotificationPermissionOptions {
  platform: NodeJS.Platform
  /** The notification framework answers only an application bundle. */
  packaged: boolean
  openExternal(url: string): Promise<void>
  log(message: string): void
  loadCenter?: () => Promise<NotificationCenter>
}

/** Whether the system lets the application notify. Only macOS tells, and only through its own framework. */
export class NotificationPermission {
  #options: NotificationPermissionOptions
  /**
   * Holds the promise, not its result, so that simultaneous calls share one load. A failed load is
   * kept as `undefined` too and isn't tried again by this instance.
   */
  #center: Promise<NotificationCenter | undefined> | undefined
  #wasAsked = false

  constructor(options: NotificationPermissionOptions) {
    this.#options = options
  }

  async status(): Promise<NotificationPermissionStatus> {
    if (this.#options.platform !== 'darwin') return 'unknown'
    const center = await this.#loadCenter()
    const settings = await center
      ?.settings()
      .catch(this.#logged('Could not read the notification permission'))
    return settings ? permissionFromSettings(settings) : 'unavailable'
  }

  /** Shows the system's prompt, which appears only until the person has chosen. */
  async request(): Promise<NotificationPermissionStatus> {
    const status = await this.status()
    if (status !== 'not-determined') return status
    const center = await this.#loadCenter()
    await center?.requestAuthorization().catch(this.#logged('Could not request notification permission'))
    // Read again because the prompt's boolean can't tell "quiet" from "allowed", and a failed
    // request gives no boolean at all.
    return await this.status()
  }

  requestOncePerLaunch(): Promise<NotificationPermissionStatus> {
    if (this.#wasAsked) return this.status()
    // Set before anything is awaited, so a second call while the prompt is still open doesn't
    // prompt again.
    this.#wasAsked = true
    return this.request()
  }

  async openSettings(): Promise<void> {
    const { platform } = this.#options
    if (platform === 'win32') return await this.#options.openExternal(WINDOWS_SETTINGS)
    if (platform !== 'darwin') return
    // An identifier "a b" gives `?id=a%20b`. Without one, the general notification settings open.
    const bundleId = (await this.#loadCenter())?.bundleId
    await this.#options.openExternal(
      bundleId ? `${MAC_SETTINGS}?id=${encodeURIComponent(bundleId)}` : MAC_SETTINGS,
    )
  }

  async #loadCenter() {
    const { packaged, loadCenter = loadMacNotificationCenter } = this.#options
    if (!packaged) return undefined
    return await (this.#center ??= loadCenter().catch(
      this.#logged('Could not load the macOS notification center'),
    ))
  }

  #logged(what: string) {
    return (error: unknown) => {
      this.#options.log(`${what}: ${errorMessage(error)}`)
      return undefined
    }
  }
}

/** The numbers are those of `UNAuthorizationStatus` and `UNAlertStyle`. */
export function permissionFromSettings({
  authorizationStatus,
  alertStyle,
}: NotificationSettings): NotificationPermissionStatus {
  if (authorizationStatus === 0) return 'not-determined'
  // Must come before the alert style is looked at: status 1 with style 0 would otherwise be
  // "quiet".
  if (authorizationStatus === 1) return 'denied'
  const isProvisional = authorizationStatus === 3
  // Status 2 with style 0 is "quiet", and so is status 3 with any style; status 4 with style 2 is
  // "allowed".
  return isProvisional || alertStyle === 0 ? 'quiet' : 'allowed'
}
