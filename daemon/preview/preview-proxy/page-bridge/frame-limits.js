/** Keeps a game from disturbing the interface around its frame. */
export function limitFrame({ leaveKey, alive }) {
  if (!isInInterface()) return
  // The interface can't see otherwise that a game hangs or has crashed.
  if (parent === top) {
    const showLife = () => parent.postMessage(alive.message, '*')
    showLife()
    setInterval(showLife, alive.interval)
  }
  keepKey(leaveKey)
  holdFocus()
  window.print = () => console.info('Brivalto: a game can print only in a browser tab of its own.')
  // The frame would have the permission that the person gave to the interface.
  if (window.Notification) window.Notification = DeniedNotification
}

/** A game may take Tab for itself. Its own listeners come after this one, so they can't take this key. */
function keepKey({ key, message }) {
  const leave = (event) => {
    if (event.key !== key || !event.isTrusted) return
    event.preventDefault()
    event.stopImmediatePropagation()
    top.postMessage(message, '*')
  }
  addEventListener('keydown', leave, true)
}

function isInInterface() {
  try {
    return !top.document
  } catch {
    return true // it is of another origin
  }
}

/** A game may focus its elements while it has the keyboard. Otherwise the last one waits until the person goes there. */
function holdFocus() {
  let waiting
  const hold = (owner, name) => {
    const take = owner[name]
    owner[name] = function (...options) {
      if (hasKeyboard()) take.apply(this, options)
      else waiting = () => take.apply(this, options)
    }
  }
  for (const type of [HTMLElement, SVGElement, MathMLElement]) hold(type.prototype, 'focus')
  for (const type of [HTMLInputElement, HTMLTextAreaElement]) hold(type.prototype, 'select')
  hold(window, 'focus')

  addEventListener('focus', () => {
    waiting?.()
    waiting = undefined
  })

  // These focus something by themselves, unless it is inert.
  for (const name of ['show', 'showModal', 'close']) actQuietly(HTMLDialogElement.prototype, name)
  for (const name of ['showPopover', 'hidePopover']) actQuietly(HTMLElement.prototype, name)
}

function actQuietly(owner, name) {
  const act = owner[name]
  if (!act) return // an older browser
  owner[name] = function (...options) {
    const quiet = hasKeyboard() ? [] : [this, document.documentElement].filter(({ inert }) => !inert)
    for (const element of quiet) element.inert = true
    try {
      act.apply(this, options)
    } finally {
      for (const element of quiet) element.inert = false
    }
  }
}

/** Also while another frame of the same game has it. */
function hasKeyboard() {
  try {
    let frame = window
    while (!frame.document.hasFocus()) frame = frame.parent
    return true
  } catch {
    return false // the next frame is the interface's
  }
}

class DeniedNotification extends EventTarget {
  static permission = 'denied'

  static async requestPermission(answered) {
    answered?.('denied')
    return 'denied'
  }

  close() {}
}
