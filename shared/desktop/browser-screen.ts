/** For a platform that can't lay a page over the window: the interface draws the page's picture and sends input back. */
export interface BrowserScreenBridge {
  send(projectId: string, tabId: string, input: ScreenInput): Promise<void>
  onMessage(listener: (tabId: string, message: ScreenMessage) => void): () => void
}

/** The limit of all files in one choice. They travel through the bridge as base64. */
export const MAX_UPLOAD_BYTES = 64 * 1024 * 1024

export interface PageDialog {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  url: string
  message: string
  defaultPrompt?: string
}

export interface ScreenMenuItem {
  type?: 'separator'
  /** "cut", "copy", "paste" or "selectAll"; the interface has their labels. */
  role?: string
  label?: string
  enabled?: boolean
}

export type ScreenMessage =
  /**
   * `framesUrl` with "?after=N" answers the next JPEG, and its number in the header "x-frame"; begin with 0. While a
   * popup is open, it takes the place of the tab's own page.
   */
  | { type: 'status'; framesUrl: string; popupUrl?: string; dialog?: PageDialog }
  | { type: 'pointing'; cursor: string; title: string }
  /** Where an input method should show its candidates. */
  | { type: 'caret'; x: number; y: number }
  | { type: 'menu'; items: ScreenMenuItem[] }
  | { type: 'copy'; text: string }
  | { type: 'choose-files'; multiple: boolean }
  | { type: 'download'; name: string; isSaved: boolean }

/** The bits of the DevTools protocol. */
export const MODIFIER_BITS = { alt: 1, control: 2, meta: 4, shift: 8 }

export interface ScreenMouse {
  type: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel'
  x: number
  y: number
  modifiers: number
  button?: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward'
  buttons?: number
  clickCount?: number
  deltaX?: number
  deltaY?: number
}

export interface ScreenKey {
  type: 'keyDown' | 'keyUp'
  key: string
  code: string
  windowsVirtualKeyCode: number
  modifiers: number
  location: number
  autoRepeat: boolean
  /** What the key types. */
  text?: string
}

export type ScreenInput =
  /** Asks for the status. */
  | { type: 'watch' }
  | { type: 'mouse'; event: ScreenMouse }
  | { type: 'key'; event: ScreenKey }
  /** The unfinished text of an input method; "insert" replaces it. */
  | { type: 'compose'; text: string }
  | { type: 'insert'; text: string }
  | { type: 'paste'; text: string; html: string }
  | { type: 'choose-item'; index: number }
  | { type: 'answer-dialog'; accept: boolean; promptText?: string }
  | { type: 'files'; files: { name: string; base64: string }[] }
  | { type: 'close-popup' }
