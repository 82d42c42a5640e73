/**
 * While picking is on, capturing listeners on the window outline the element under the pointer,
 * and the next click or Escape ends the mode and hands a description, or null, to `picked`. `set`
 * adds and removes the listeners together, and both ways for the person to end go through
 * `finish`. Turning it off with `set(false)` calls nothing back.
 */
const SWALLOWED = [
  'pointerdown',
  'pointerup',
  'mousedown',
  'mouseup',
  'touchstart',
  'touchend',
  'contextmenu',
]
const MAX_TEXT = 120
const MAX_SELECTOR_PARTS = 5

/** Turns the next click into an element pick, and hides that click from the game. */
export function createPicker(picked) {
  let isOn = false
  let outline

  const finish = (event, pick) => {
    swallow(event)
    // Picking goes off before the callback runs, so a callback may start the next pick with
    // `set(true)`.
    set(false)
    picked(pick)
  }
  const listeners = {
    pointermove: (event) => showOutline(targetOf(event)),
    click: (event) => {
      const target = targetOf(event)
      finish(event, target ? describe(target) : null)
    },
    keydown: (event) => {
      if (event.key === 'Escape') finish(event, null)
    },
    ...Object.fromEntries(SWALLOWED.map((type) => [type, swallow])),
  }

  function set(active) {
    if (active === isOn) return
    isOn = active
    for (const [type, listener] of Object.entries(listeners)) {
      // Not passive: a touch must be stopped from becoming a click on the game.
      if (active) addEventListener(type, listener, { capture: true, passive: false })
      else removeEventListener(type, listener, true)
    }
    document.documentElement.style.cursor = active ? 'crosshair' : ''
    if (!active) showOutline(undefined)
  }

  function showOutline(target) {
    if (!target) {
      outline?.remove()
      outline = undefined
      return
    }
    if (!outline) {
      outline = document.createElement('div')
      outline.style.cssText =
        'all:initial;position:fixed;z-index:2147483647;pointer-events:none;box-sizing:border-box;' +
        'border:2px solid #4c8dff;border-radius:3px;transition:all 60ms'
      document.documentElement.append(outline)
    }
    const { x, y, width, height } = target.getBoundingClientRect()
    // The 2px border lies just outside the element: x 10 and width 100 become left 8 and width
    // 104.
    const place = { left: x - 2, top: y - 2, width: width + 4, height: height + 4 }
    for (const [side, value] of Object.entries(place)) outline.style[side] = `${value}px`
  }

  return { set }
}

function swallow(event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Also an element within a shadow tree. */
function targetOf(event) {
  // For a listener on the window, `event.target` would be the shadow host; the composed path
  // starts at the inner element of an open tree.
  const [target] = event.composedPath()
  const isPart = target instanceof Element && target !== document.documentElement && target !== document.body
  return isPart ? target : undefined
}

function describe(element) {
  const { x, y, width, height } = element.getBoundingClientRect()
  const text =
    ['aria-label', 'alt', 'title'].map((name) => element.getAttribute(name)).find(Boolean) ??
    element.textContent
  return {
    tag: element.tagName.toLowerCase(),
    text: text.replace(/\s+/g, ' ').trim().slice(0, MAX_TEXT),
    selector: selectorOf(element),
    box: { x, y, width, height },
  }
}

function selectorOf(element) {
  const parts = []
  // Climbs until an id, the root or five parts. A span in a p within the element with id app gives
  // `#app > p > span`.
  for (let at = element; at && at !== document.documentElement; at = at.parentElement) {
    if (at.id) {
      parts.unshift(`#${CSS.escape(at.id)}`)
      break
    }
    parts.unshift(selectorPart(at))
    if (parts.length === MAX_SELECTOR_PARTS) break
  }
  return parts.join(' > ')
}

function selectorPart(element) {
  const classes = [...element.classList].slice(0, 2).map((name) => `.${CSS.escape(name)}`)
  const alike = [...(element.parentElement?.children ?? [])].filter(
    ({ tagName }) => tagName === element.tagName,
  )
  // Counts siblings of the same tag from 1, so the second of three li elements gets
  // `:nth-of-type(2)` and a lone one gets nothing.
  const place = alike.length > 1 ? `:nth-of-type(${alike.indexOf(element) + 1})` : ''
  return element.tagName.toLowerCase() + classes.join('') + place
}
