import { EventEmitter } from 'node:events'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  MODIFIER_BITS,
  type PageDialog,
  type ScreenInput,
  type ScreenKey,
  type ScreenMessage,
} from '#shared/desktop/browser-screen.ts'
import { evaluate, ignoreClosedTarget, type DevToolsSession } from '../../devtools.ts'
import { leaveLocks } from '../../escape-key.ts'
import type { Size } from '../../window.ts'
import type { ChromiumPage } from '../page.ts'
import { announceClipboardWrites, fillClipboard, WATCHERS, type PageReport } from './page-scripts/index.ts'

const JPEG_QUALITY = 80
const MAX_DIALOG_TEXT = 2000
const WORLD = 'brivalto-tab'
const BINDING = 'brivaltoReport'
const WATCH_SCRIPT = `for (const watch of [${WATCHERS.map(String).join()}]) watch((report) => ${BINDING}(JSON.stringify(report)))`

const { alt, meta, shift } = MODIFIER_BITS
/** On macOS the system turns keys into editing commands, and injected keys bypass it. By modifier bits and key. */
const MAC_COMMANDS: Record<string, string> = {
  [`${meta} a`]: 'selectAll',
  [`${meta} c`]: 'copy',
  [`${meta} x`]: 'cut',
  [`${meta} z`]: 'undo',
  [`${meta | shift} z`]: 'redo',
  [`${meta} arrowleft`]: 'moveToLeftEndOfLine',
  [`${meta} arrowright`]: 'moveToRightEndOfLine',
  [`${meta | shift} arrowleft`]: 'moveToLeftEndOfLineAndModifySelection',
  [`${meta | shift} arrowright`]: 'moveToRightEndOfLineAndModifySelection',
  [`${meta} backspace`]: 'deleteToBeginningOfLine',
  [`${alt} arrowleft`]: 'moveWordLeft',
  [`${alt} arrowright`]: 'moveWordRight',
  [`${alt} backspace`]: 'deleteWordBackward',
  '0 backspace': 'deleteBackward',
  '0 delete': 'deleteForward',
}

interface CastPageEvents {
  report: [report: PageReport]
  screen: [message: ScreenMessage]
  frame: [jpeg: string]
  /** A link was clicked with the middle button or a key held. */
  link: [url: string]
  'dialog-changed': []
}

/** A headless page as the person sees and works it: its picture, their input, its dialogs and file choosers. */
export class CastPage extends EventEmitter<CastPageEvents> {
  readonly page: ChromiumPage
  readonly ready: Promise<unknown>
  dialog: PageDialog | undefined
  /** What the page last asked `window.open` for. */
  windowRequest: { url: string; isPopup: boolean } | undefined
  #uploads: string
  #shownAt: Size | undefined
  #fileInput: { session: DevToolsSession; backendNodeId?: number } | undefined

  /** Files that the person hands to the page lie in a folder of `uploads` until the page closes. */
  constructor(page: ChromiumPage, uploads: string) {
    super()
    const { devtools } = page
    this.page = page
    this.#uploads = join(uploads, page.targetId)
    page.once('closed', () => void rm(this.#uploads, { recursive: true, force: true }).catch(console.warn))
    devtools.on('Page.screencastFrame', ({ data, sessionId }) => {
      // At once: the browser drops frames while it waits, and the last of an animation could be among them.
      devtools.send('Page.screencastFrameAck', { sessionId }).catch(ignoreClosedTarget)
      this.emit('frame', data)
    })
    devtools.on('Page.javascriptDialogOpening', ({ type, url, message, defaultPrompt }) =>
      this.#setDialog({ type, url, message: message.slice(0, MAX_DIALOG_TEXT), defaultPrompt }),
    )
    devtools.on('Page.javascriptDialogClosed', () => this.#setDialog(undefined))
    this.ready = Promise.all([
      page.forEachSession((session) => this.#watch(session)),
      this.#minimize(),
    ]).catch(ignoreClosedTarget)
  }

  /** Without a size the page is hidden, and stops drawing as a background tab does. */
  show(size: Size | undefined) {
    const before = this.#shownAt
    if (size?.width === before?.width && size?.height === before?.height) return
    this.#shownAt = size
    const { devtools } = this.page
    // Not one after the other: a page that hangs answers none of them.
    Promise.all([
      size &&
        devtools.send('Emulation.setDeviceMetricsOverride', {
          width: size.width,
          height: size.height,
          deviceScaleFactor: 0,
          mobile: false,
        }),
      devtools.send('Emulation.setFocusEmulationEnabled', { enabled: size !== undefined }),
      size && !before && devtools.send('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY }),
      !size && devtools.send('Page.stopScreencast'),
    ]).catch(ignoreClosedTarget)
  }

  async receive(
    input: Exclude<ScreenInput, { type: 'watch' | 'choose-item' | 'close-popup' }>,
  ): Promise<unknown> {
    const { devtools } = this.page
    switch (input.type) {
      case 'mouse':
        return await devtools.send('Input.dispatchMouseEvent', input.event)
      case 'key':
        // Asked for the release too, so that it can't overtake its press.
        if (input.event.key === 'Escape' && (await leaveLocks(this.page)) && input.event.type === 'keyDown')
          return
        return await devtools.send('Input.dispatchKeyEvent', {
          ...input.event,
          commands: macCommands(input.event),
        })
      case 'compose': {
        const { text } = input
        return await devtools.send('Input.imeSetComposition', {
          text,
          selectionStart: text.length,
          selectionEnd: text.length,
        })
      }
      case 'insert':
        return await devtools.send('Input.insertText', { text: input.text })
      case 'paste':
        return await this.#paste(input.text, input.html)
      case 'answer-dialog':
        return await devtools.send('Page.handleJavaScriptDialog', {
          accept: input.accept,
          promptText: input.promptText,
        })
      case 'files':
        return await this.#upload(input.files)
    }
  }

  /** An editing command, such as "copy". */
  edit(command: string) {
    return this.page.devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
  }

  #watch(session: DevToolsSession) {
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === BINDING) this.emit('report', JSON.parse(payload) as PageReport)
    })
    session.on('Page.windowOpen', ({ url, windowFeatures }) => {
      this.windowRequest = { url, isPopup: !windowFeatures.includes('toolbar') }
    })
    session.on('Page.frameRequestedNavigation', ({ disposition, url }) => {
      if (disposition === 'newTab' || disposition === 'newWindow') this.emit('link', url)
    })
    session.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
      this.#fileInput = { session, backendNodeId }
      this.emit('screen', { type: 'choose-files', multiple: mode === 'selectMultiple' })
    })
    return Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: WATCH_SCRIPT, worldName: WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${String(announceClipboardWrites)})()`,
      }),
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
    ])
  }

  /** A minimised page draws only while its focus is emulated. */
  async #minimize() {
    const { root } = this.page.browser.connection
    const { windowId } = await root.send('Browser.getWindowForTarget', { targetId: this.page.targetId })
    await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
  }

  #setDialog(dialog: PageDialog | undefined) {
    this.dialog = dialog
    this.emit('dialog-changed')
  }

  /** As a real paste, since editors and fields for codes listen for that event. */
  async #paste(text: string, html: string) {
    const { devtools, targetId } = this.page
    const world = await devtools.send('Page.createIsolatedWorld', { frameId: targetId, worldName: WORLD })
    const content = JSON.stringify({ 'text/plain': text, 'text/html': html })
    await evaluate(devtools, `(${String(fillClipboard)})(${content})`, {
      contextId: world.executionContextId,
      userGesture: true,
    })
    await this.edit('paste')
  }

  async #upload(chosen: { name: string; base64: string }[]) {
    if (!this.#fileInput) return
    const { session, backendNodeId } = this.#fileInput
    this.#fileInput = undefined
    await mkdir(this.#uploads, { recursive: true })
    const files = await Promise.all(
      chosen.map(async ({ name, base64 }) => {
        const path = join(await mkdtemp(join(this.#uploads, 'file-')), basename(name))
        await writeFile(path, base64, 'base64')
        return path
      }),
    )
    await session.send('DOM.setFileInputFiles', { files, backendNodeId })
  }
}

function macCommands({ type, modifiers, key }: ScreenKey) {
  const command = MAC_COMMANDS[`${modifiers} ${key.toLowerCase()}`]
  return process.platform === 'darwin' && type === 'keyDown' && command ? [command] : undefined
}
