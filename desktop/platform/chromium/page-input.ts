import type { DevToolsSession } from '../devtools.ts'
import type { KeyPress } from '../window.ts'

/** An isolated world: the page's scripts can neither see the bindings nor get ahead of the listeners. */
const WORLD = 'brivalto-input'
const SHORTCUT = 'brivaltoShortcut'
const PRESS = 'brivaltoPress'

/** Takes matching keys in the frames of one process. Their repeats are swallowed too, or the browser would act on them. */
export function reserveShortcut(
  session: DevToolsSession,
  matches: (key: KeyPress) => boolean,
  pressed: () => void,
) {
  const source = `addEventListener('keydown', (event) => {
    const { key, ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift } = event
    if (!event.isTrusted || !(${String(matches)})({ key, control, meta, alt, shift, isAutoRepeat: false })) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!event.repeat) ${SHORTCUT}('')
  }, true)`
  return listenInPage(session, { source, binding: SHORTCUT, heard: pressed })
}

/** Tells of what the person presses in the frames of one process. */
export function watchPresses(session: DevToolsSession, pressed: () => void) {
  const source = `for (const name of ['pointerdown', 'keydown'])
    addEventListener(name, ({ isTrusted, repeat }) => isTrusted && !repeat && ${PRESS}(''), true)`
  return listenInPage(session, { source, binding: PRESS, heard: pressed })
}

function listenInPage(
  session: DevToolsSession,
  { source, binding, heard }: { source: string; binding: string; heard: () => void },
) {
  session.on('Runtime.bindingCalled', ({ name }) => name === binding && heard())
  return Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: binding, executionContextName: WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD }),
  ])
}
