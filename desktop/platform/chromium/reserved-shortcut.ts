import type { DevToolsSession } from '../devtools.ts'
import type { KeyPress } from '../window.ts'

/** An isolated world: the page's scripts can neither see the binding nor get ahead of the listener. */
const WORLD = 'brivalto-shortcut'
const BINDING = 'brivaltoShortcut'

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
    if (!event.repeat) ${BINDING}('')
  }, true)`
  session.on('Runtime.bindingCalled', ({ name }) => name === BINDING && pressed())
  return Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD }),
  ])
}
