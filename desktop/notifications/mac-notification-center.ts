/**
 * Reaches the notification center of macOS through the Objective-C bridge and turns its completion
 * handlers into promises. Loading imports the bridge, opens two frameworks and returns an object
 * whose two methods share one center. A failed import or framework rejects the load itself; later
 * failures reject only the call concerned.
 */
const USER_NOTIFICATIONS = '/System/Library/Frameworks/UserNotifications.framework/UserNotifications'
const FOUNDATION = '/System/Library/Frameworks/Foundation.framework/Foundation'
/** `UNAuthorizationOptionBadge`, `UNAuthorizationOptionSound` and `UNAuthorizationOptionAlert`. */
const AUTHORIZATION_OPTIONS = 7
const SETTINGS_TIMEOUT = 5000

export interface NotificationSettings {
  authorizationStatus: number
  alertStyle: number
}

export interface NotificationCenter {
  bundleId: string | undefined
  settings(): Promise<NotificationSettings>
  /** Has no timeout: the system's prompt waits for the person. */
  requestAuthorization(): Promise<boolean>
}

/** What we use of `objc-js`, which is installed on macOS only. A "$" stands for a selector's colon. */
interface ObjectiveC {
  NobjcLibrary: new (path: string) => {
    UNUserNotificationCenter: {
      currentNotificationCenter(): {
        getNotificationSettingsWithCompletionHandler$(
          handler: (settings: Record<keyof NotificationSettings, () => number | bigint>) => void,
        ): void
        requestAuthorizationWithOptions$completionHandler$(
          options: number,
          handler: (granted: boolean, error: { localizedDescription(): Text } | null) => void,
        ): void
      }
    }
    NSBundle: { mainBundle(): { bundleIdentifier(): Text | null } }
  }
  typedBlock: <Handler>(signature: { returns: string; args: string[] }, handler: Handler) => Handler
}

interface Text {
  toString(): string
}

export async function loadMacNotificationCenter(): Promise<NotificationCenter> {
  const bridgeName = ['objc', 'js'].join('-') // computed, so that no build on another system looks for it
  const { NobjcLibrary, typedBlock } = (await import(bridgeName)) as ObjectiveC
  const center = new NobjcLibrary(USER_NOTIFICATIONS).UNUserNotificationCenter.currentNotificationCenter()
  // The bundle's identifier is read once, at load, and is `undefined` when the main bundle has
  // none.
  return {
    bundleId: new NobjcLibrary(FOUNDATION).NSBundle.mainBundle().bundleIdentifier()?.toString(),
    settings: () =>
      new Promise((resolve, reject) => {
        // Without this, a handler that never runs would leave the caller waiting for good. An
        // answer after the 5 seconds has no effect, because the promise is already rejected.
        const timer = setTimeout(
          () => reject(new Error('No answer from the notification center')),
          SETTINGS_TIMEOUT,
        )
        // The signature uses Objective-C type codes: "v" returns nothing, "@" is an object and, in
        // the request below, "B" is a boolean.
        center.getNotificationSettingsWithCompletionHandler$(
          typedBlock({ returns: 'v', args: ['@'] }, (settings) => {
            clearTimeout(timer)
            // The bridge may give a number or a bigint. `permissionFromSettings` compares with
            // `===`, and `0n === 0` is false, so both are converted here.
            resolve({
              authorizationStatus: Number(settings.authorizationStatus()),
              alertStyle: Number(settings.alertStyle()),
            })
          }),
        )
      }),
    requestAuthorization: () =>
      new Promise((resolve, reject) => {
        center.requestAuthorizationWithOptions$completionHandler$(
          AUTHORIZATION_OPTIONS,
          typedBlock({ returns: 'v', args: ['B', '@'] }, (granted, error) => {
            // An error wins over `granted`. A plain refusal comes without an error and resolves to
            // `false`.
            if (error) reject(new Error(error.localizedDescription().toString()))
            else resolve(granted)
          }),
        )
      }),
  }
}
