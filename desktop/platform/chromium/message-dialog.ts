/*
 * Shows a question with its buttons in a small browser window and gives back the index of the
 * pressed one. `askInWindow` loads the fixed markup of `PAGE`, then runs `ASK` in it with the
 * dialog as JSON. The promise that `ASK` returns stays open until a click or Escape settles it,
 * and the page is destroyed however the wait ends.
 */
import { evaluate } from '../devtools.ts'
import type { MessageDialog } from '../index.ts'
import type { Window } from '../window.ts'

export const DIALOG_SIZE = { width: 480, height: 230 }

const PAGE = `<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark">
<style>
  body { display: flex; flex-direction: column; gap: 8px; box-sizing: border-box; height: 100vh; margin: 0; padding: 24px;
    font: 13px/1.45 system-ui, sans-serif; background: light-dark(#fff, #171717); color: light-dark(#171717, #ededed) }
  h1 { margin: 0; font-size: 15px; font-weight: 600 }
  p { flex: 1; margin: 0; overflow: auto; white-space: pre-wrap; opacity: .75 }
  footer { display: flex; flex-direction: row-reverse; gap: 8px }
  button { min-width: 84px; padding: 7px 14px; border: 1px solid light-dark(#d4d4d4, #404040); border-radius: 8px;
    font: inherit; font-weight: 500; background: none; color: inherit; outline-offset: 2px }
  button:first-child { border-color: transparent; background: light-dark(#171717, #ededed); color: light-dark(#fff, #171717) }
</style>
<body role="alertdialog" aria-labelledby="message" aria-describedby="detail"><h1 id="message"></h1><p id="detail"></p><footer></footer>`

/**
 * Texts go in through `textContent`, so markup in a message shows as plain text. The footer's row
 * is reversed, so the first button stands at the far end, and it has the focus.
 */
const ASK = `({ title = 'Brivalto', message, detail = '', buttons, cancelId }) => new Promise((answer) => {
  document.title = title
  document.querySelector('h1').textContent = message
  document.querySelector('p').textContent = detail
  document.querySelector('footer').append(...buttons.map((textContent, index) =>
    Object.assign(document.createElement('button'), { textContent, onclick: () => answer(index) })))
  document.querySelector('button').focus()
  addEventListener('keydown', ({ key }) => key === 'Escape' && answer(cancelId))
})`

/** A browser has no message dialogs, so a small window stands in. Resolves to the index of the pressed button. */
export async function askInWindow(window: Window, dialog: MessageDialog): Promise<number> {
  const { page } = window
  try {
    await page.load(`data:text/html,${encodeURIComponent(PAGE)}`)
    window.bringForward()
    return await evaluate<number>(page.devtools, `(${ASK})(${JSON.stringify(dialog)})`)
  } catch {
    // A failed load or script ends here too, so the caller sees a cancelled dialog rather than a
    // rejection.
    return dialog.cancelId // its window was closed
  } finally {
    page.destroy()
  }
}
