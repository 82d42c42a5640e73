import { Type, type Static } from 'typebox'
import type { BrowserState } from '#shared/desktop/bridge.ts'
import { BROWSER_MAX_URL_LENGTH } from '../core/browser-url.ts'
import { clickAction, closed, coordinate, pressAction, typeAction, waitAction } from './playtest-actions.ts'
import { MAX_COORDINATE, type PageElement } from './playtest.ts'

const delta = Type.Number({ minimum: -MAX_COORDINATE, maximum: MAX_COORDINATE })
const scrollAction = closed({
  type: Type.Literal('scroll'),
  x: coordinate,
  y: coordinate,
  deltaX: Type.Optional(delta),
  deltaY: delta,
})
const browserAction = Type.Union([clickAction, typeAction, pressAction, waitAction, scrollAction])
export type BrowserAction = Static<typeof browserAction>

export const browserUseInput = closed({
  operation: Type.Enum(['tabs', 'open', 'navigate', 'read', 'act', 'capture', 'close'], { type: 'string' }),
  tabId: Type.Optional(Type.String({ minLength: 1, maxLength: 100 })),
  url: Type.Optional(Type.String({ minLength: 1, maxLength: BROWSER_MAX_URL_LENGTH })),
  actions: Type.Optional(Type.Array(browserAction, { minItems: 1, maxItems: 20 })),
})

export type BrowserUseRequest = Static<typeof browserUseInput> & { projectId: string }

export interface BrowserUseResult {
  state: BrowserState
  page?: {
    url: string
    title: string
    viewport: { width: number; height: number }
    text: string
    elements: PageElement[]
  }
  /** `data` is a JPEG in base64. */
  screenshot?: { width: number; height: number; data: string }
}
