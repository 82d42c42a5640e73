import { LOOPBACK } from '../../../daemon/core/http/loopback.ts'
import { ignoreClosedTarget, type DevToolsSession } from '../devtools.ts'
import type { NotificationHandlers, Notifications } from '../index.ts'
import type { Browser } from './browser.ts'
import type { Session } from './connection.ts'

/** Runs in the page. `close` also ends the two waits, since a notification that the page closes tells nothing. */
const SHOW = `({ title, body }) => {
  const notification = new Notification(title, { body })
  const closing = Promise.withResolvers()
  const first = (...names) => Promise.race([closing.promise, ...names.map((name) =>
    new Promise((resolve) => notification.addEventListener(name, () => resolve(name))))])
  return {
    shown: first('show', 'error'),
    answered: first('click', 'close', 'error'),
    close() {
      closing.resolve('close')
      notification.close()
    },
  }
}`

/** `openPage` gives the page of `openNotifier`, which all notifications share. */
export function pageNotifications(openPage: () => Promise<DevToolsSession>): Notifications {
  return {
    show(content, handlers, window) {
      if (!window) return undefined
      const showing = openPage().then(async (devtools) => {
        const expression = `(${SHOW})(${JSON.stringify(content)})`
        const { result, exceptionDetails } = await devtools.send('Runtime.evaluate', { expression })
        if (exceptionDetails)
          throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
        return { devtools, objectId: result.objectId! }
      })
      showing.then(
        ({ devtools, objectId }) => follow(devtools, objectId, handlers).catch(ignoreClosedTarget),
        (error: Error) => handlers.failed(error.message),
      )
      return {
        close: () =>
          void showing
            .then(({ devtools, objectId }) => ask(devtools, objectId, 'close()'))
            .catch(ignoreClosedTarget),
      }
    },
  }
}

/**
 * A hidden page that may notify. A browser notifies only through a page, and what a page may do, all frames in it may:
 * in the main window a game could notify in our name. So this one has another origin, the interface's second name.
 */
export async function openNotifier(browser: Browser, interfaceOrigin: string): Promise<Session> {
  const origin = interfaceOrigin.replace(LOOPBACK, 'localhost')
  const permission = { name: 'notifications' }
  await browser.connection.root.send('Browser.setPermission', { origin, permission, setting: 'granted' })
  return await browser.openHiddenPage(`${origin}/web-game-host.html`)
}

async function follow(devtools: DevToolsSession, objectId: string, handlers: NotificationHandlers) {
  void ask(devtools, objectId, 'shown').then((outcome) => {
    if (outcome === 'show') handlers.accepted()
    if (outcome === 'error') handlers.failed('the browser refused it')
  }, ignoreClosedTarget)
  if ((await ask(devtools, objectId, 'answered')) === 'click') handlers.clicked()
  await ask(devtools, objectId, 'close()')
  await devtools.send('Runtime.releaseObject', { objectId })
}

async function ask(devtools: DevToolsSession, objectId: string, member: string): Promise<unknown> {
  const functionDeclaration = `function () { return this.${member} }`
  return (
    await devtools.send('Runtime.callFunctionOn', { objectId, functionDeclaration, awaitPromise: true })
  ).result.value
}
