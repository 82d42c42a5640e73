/*
 * Carries a recording out of a page over DevTools. The page posts JSON with a channel and a value
 * through a binding, and the listener here hands it to the matching handler. A chunk is answered
 * by running a script in the page, which settles the promise that the page waits on; the other two
 * channels get no answer.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { ignoreClosedTarget } from '../platform/devtools.ts'
import type { Page } from '../platform/window.ts'

const BINDING = 'brivaltoRecorderPost'
const REPLY = 'brivaltoRecorderReply'
const CHUNK = 'brivalto:game-recorder-chunk'
const FINISHED = 'brivalto:game-recorder-finished'
const FAILED = 'brivalto:game-recorder-failed'

/** The page sends a chunk only after the reply to the one before, so one reply is awaited at a time. */
const PAGE_SIDE = `{
  const post = (channel, value) => ${BINDING}(JSON.stringify({ channel, value }))
  globalThis.brivaltoRecorder = Object.freeze({
    chunk: (bytes) => new Promise((resolve, reject) => {
      globalThis.${REPLY} = (error) => (error === null ? resolve() : reject(new Error(error)))
      post('${CHUNK}', bytes.toBase64())
    }),
    finished: (seconds) => post('${FINISHED}', seconds),
    failed: (message) => post('${FAILED}', message),
  })
}`

interface RecorderHandlers {
  chunk(bytes: Uint8Array): Promise<void>
  finished(seconds: number): void
  failed(message: string | undefined): void
}

/** Gives a loaded recorder page its `brivaltoRecorder`, and nothing else of the shell. */
export async function installRecorderBridge(page: Page, handlers: RecorderHandlers) {
  // `JSON.stringify` turns null into the literal that resolves the page's promise, and an error
  // into a quoted string that rejects it, so its text can't break out into the script.
  const reply = (error: string | null) =>
    page.run(`${REPLY}(${JSON.stringify(error)})`).catch(ignoreClosedTarget)
  page.devtools.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== BINDING) return
    const { channel, value } = asRecord(parseJson(payload))
    const text = typeof value === 'string' ? value : undefined
    if (channel === FINISHED) handlers.finished(typeof value === 'number' ? value : 0)
    if (channel === FAILED) handlers.failed(text)
    if (channel !== CHUNK) return
    handlers.chunk(Buffer.from(text ?? '', 'base64')).then(
      () => reply(null),
      (error: unknown) => reply(errorMessage(error)),
    )
  })
  // The listener is in place before the binding exists, and the binding before the page's
  // functions that call it, so no early message is missed.
  await page.devtools.send('Runtime.enable')
  await page.devtools.send('Runtime.addBinding', { name: BINDING })
  await page.run(PAGE_SIDE)
}
