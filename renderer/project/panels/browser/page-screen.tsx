/*
 * Shows a browser tab as a canvas and sends the person's input back over the screen bridge.
 * Messages for this tab drive the rest: status brings the frames' address, a dialog or a popup,
 * and others set the cursor, move the caret, open a menu, copy text or ask for files. An invisible
 * partner of the canvas is the textarea, which holds the keyboard focus and follows the caret.
 * Each effect ties its listeners or its frame loop to a cleanup, so that changing the tab leaves
 * nothing running for the old one.
 */
import { useCallback, useEffect, useEffectEvent, useRef, useState, type MouseEvent } from 'react'
import {
  MAX_UPLOAD_BYTES,
  type BrowserScreenBridge,
  type ScreenInput,
  type ScreenMenuItem,
  type ScreenMessage,
} from '#shared/desktop/browser-screen.ts'
import { t } from '../../../i18n/translate.ts'
import { CloseIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { ContextMenu, type MenuItem } from '../../../ui/overlays/menu.tsx'
import { useToast } from '../../../ui/overlays/toast.tsx'
import { hostOf } from './addresses.ts'
import type { BrowserStore } from './browser-store.ts'
import { PageDialogCard } from './page-dialog-card.tsx'
import { drawFrames } from './screen-frames.ts'
import { forwardKeys, forwardPointer } from './screen-input.ts'
import './texts.ts'

interface PageScreenProps {
  browser: BrowserStore
  screen: BrowserScreenBridge
  tabId: string
  visible: boolean
}

/** A tab's page as a live picture that takes input. It is part of this document, so menus simply lie over it. */
export function PageScreen({ browser, screen, tabId, visible }: PageScreenProps) {
  const area = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const keys = useRef<HTMLTextAreaElement>(null)
  const files = useRef<HTMLInputElement>(null)
  // Window coordinates of the last mouse press. A menu message carries no position, so the menu
  // opens here.
  const lastPress = useRef({ x: 0, y: 0 })
  const [status, setStatus] = useState<Extract<ScreenMessage, { type: 'status' }>>()
  const [menu, setMenu] = useState<{ point: { x: number; y: number }; items: ScreenMenuItem[] }>()
  const toast = useToast()
  // Input fails only when its page has just gone, which the tab's state tells.
  const send = useCallback(
    (input: ScreenInput) => void screen.send(browser.projectId, tabId, input).catch(() => {}),
    [screen, browser, tabId],
  )

  // An effect event sees the latest props and state without being a dependency, so a render
  // doesn't detach and attach the listeners again.
  const onMessage = useEffectEvent((message: ScreenMessage) => {
    switch (message.type) {
      case 'status':
        return setStatus(message)
      case 'pointing':
        canvas.current!.style.cursor = message.cursor
        return void (canvas.current!.title = message.title)
      case 'caret':
        // The textarea sits at the page's caret, so an input method opens its window next to the
        // text being written.
        return moveTo(keys.current!, message)
      case 'menu':
        return setMenu({ point: lastPress.current, items: message.items })
      case 'copy':
        return void navigator.clipboard
          .writeText(message.text)
          .catch(() => toast({ title: t('common.copyFailed'), tone: 'danger' }))
      case 'choose-files':
        // Emptying `value` lets the same file be chosen twice in a row; otherwise the second
        // choice would fire no change event.
        return Object.assign(files.current!, { multiple: message.multiple, value: '' }).click()
      case 'download':
        return // the panel tells, whichever tab is selected
    }
  })
  useEffect(() => {
    const ended = new AbortController()
    // `screen.onMessage` subscribes right away and returns the function that unsubscribes, which
    // then runs on abort. The messages of all tabs arrive here, so the id is compared.
    ended.signal.addEventListener(
      'abort',
      screen.onMessage((id, message) => id === tabId && onMessage(message)),
    )
    forwardPointer(canvas.current!, send, ended.signal)
    forwardKeys(keys.current!, send, ended.signal)
    // Sent last, when the subscription already stands, so the first answer can't be missed.
    send({ type: 'watch' })
    return () => ended.abort()
  }, [screen, tabId, send])
  // Taken out of the status so that a new status with the same address doesn't restart the frame
  // loop.
  const framesUrl = status?.framesUrl
  useEffect(() => {
    if (!framesUrl) return
    const ended = new AbortController()
    drawFrames(canvas.current!, framesUrl, ended.signal).catch(() => {}) // its browser ended, which the tab's state tells
    return () => ended.abort()
  }, [framesUrl])
  useEffect(() => reportLayout(browser, area.current!, canvas.current!, visible), [browser, visible])
  // When a dialog or popup goes away along with the focused control, the focus falls back to the
  // body; this returns it to the page. Effects of children run first, so a dialog card that has
  // just taken the focus keeps it.
  useEffect(() => {
    if (document.activeElement === document.body) keys.current!.focus({ preventScroll: true })
  }, [status?.dialog, status?.popupUrl])

  const takeFocus = ({ clientX, clientY, nativeEvent }: MouseEvent) => {
    lastPress.current = { x: clientX, y: clientY }
    moveTo(keys.current!, { x: nativeEvent.offsetX, y: nativeEvent.offsetY })
    // The canvas's own mousedown listener prevents the default action, so the browser moves no
    // focus by itself. `preventScroll` keeps the panel from scrolling to the textarea.
    keys.current!.focus({ preventScroll: true })
  }
  // The limit holds for the files together, and a sum equal to it still passes. It is checked
  // before reading, so oversized files are never loaded into memory. A file that can't be read
  // rejects, and the caller reports that.
  const upload = async (chosen: File[]) => {
    if (chosen.reduce((bytes, { size }) => bytes + size, 0) > MAX_UPLOAD_BYTES)
      return toast({
        title: t('browser.uploadTooLarge', { size: MAX_UPLOAD_BYTES / 2 ** 20 }),
        tone: 'danger',
      })
    const read = async (file: File) => ({ name: file.name, base64: (await file.bytes()).toBase64() })
    send({ type: 'files', files: await Promise.all(chosen.map(read)) })
  }
  // `index` is the position in the full list the page sent, separators included, and the other
  // side finds the item by it. Entries with a `type` pass through unchanged. A missing `enabled`
  // counts as enabled.
  const menuItem = ({ type, role, label, enabled }: ScreenMenuItem, index: number): MenuItem => {
    // Pasting reads the clipboard in this window and sends its text, instead of choosing the item
    // in the page.
    const paste = () =>
      navigator.clipboard.readText().then((text) => send({ type: 'paste', text, html: '' }), browser.report)
    const onSelect = () => (role === 'paste' ? void paste() : send({ type: 'choose-item', index }))
    return type ?? { label: label ?? t(`browser.menu.${role}`), disabled: enabled === false, onSelect }
  }

  return (
    <div className="browser-screen">
      {status?.popupUrl !== undefined && (
        <header className="browser-popup-bar">
          <span className="browser-label" title={status.popupUrl}>
            {t('browser.popup', { host: hostOf(status.popupUrl) })}
          </span>
          <IconButton size="sm" label={t('browser.closePopup')} onClick={() => send({ type: 'close-popup' })}>
            <CloseIcon size="sm" />
          </IconButton>
        </header>
      )}
      <div ref={area} className="browser-page">
        <canvas ref={canvas} onMouseDown={takeFocus} />
        <textarea
          ref={keys}
          className="browser-screen-keys"
          aria-label={t('browser.page')}
          autoComplete="off"
          spellCheck={false}
        />
        {status?.dialog && (
          <PageDialogCard
            key={JSON.stringify(status.dialog)}
            dialog={status.dialog}
            onAnswer={(answer) => send({ type: 'answer-dialog', ...answer })}
          />
        )}
      </div>
      <input
        ref={files}
        type="file"
        hidden
        onChange={({ target }) => upload([...target.files!]).catch(browser.report)}
      />
      <ContextMenu
        point={menu?.point}
        items={menu?.items.map(menuItem) ?? []}
        label={t('browser.menu.label')}
        onClose={() => setMenu(undefined)}
      />
    </div>
  )
}

/** Tells the shell the page's size, and whether anybody can see it. */
function reportLayout(browser: BrowserStore, area: HTMLElement, canvas: HTMLElement, visible: boolean) {
  const tell = (isSeen: boolean) => {
    // Whole pixels on both sides, or the picture would be resampled.
    const { clientWidth: width, clientHeight: height } = area
    Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` })
    void browser.layout({ bounds: { x: 0, y: 0, width, height }, visible: isSeen })
  }
  // A minimized or covered window can be hidden although the tab is selected, so both must hold.
  const update = () => tell(visible && !document.hidden)
  const resized = new ResizeObserver(update)
  resized.observe(area)
  document.addEventListener('visibilitychange', update)
  update()
  // Observers go first, so no late update can report the page as visible after the final
  // `tell(false)`.
  return () => {
    resized.disconnect()
    document.removeEventListener('visibilitychange', update)
    tell(false)
  }
}

function moveTo(element: HTMLElement, { x, y }: { x: number; y: number }) {
  element.style.translate = `${x}px ${y}px`
}
