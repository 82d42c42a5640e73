import { ignoreClosedTarget, type DevToolsSession } from '../devtools.ts'
import type { NotificationHandlers, Notifications } from '../index.ts'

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

/** A browser notifies only through a page, so the main window's page does it. */
export const pageNotifications: Notifications = {
  show(content, handlers, window) {
    if (!window) return undefined
    const { devtools } = window.page
    const created = devtools.send('Runtime.evaluate', { expression: `(${SHOW})(${JSON.stringify(content)})` })
    const handle = created.then(({ result, exceptionDetails }) => {
      if (exceptionDetails) handlers.failed(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.objectId!
    })
    handle.then((objectId) => follow(devtools, objectId, handlers)).catch(ignoreClosedTarget)
    return {
      close: () =>
        void handle.then((objectId) => ask(devtools, objectId, 'close()')).catch(ignoreClosedTarget),
    }
  },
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
