import { isRecord } from '#shared/core/record.ts'
import { previewDiagnostic } from '#shared/preview/preview-diagnostics.ts'
import type { PreviewPick } from '#shared/preview/preview-element-context.ts'
import { previewPagePath } from '#shared/preview/preview-page.ts'
import type { PreviewDiagnostic } from '#shared/preview/preview-state.ts'

const MAX_PATH = 2000
const MAX_TEXT = 120
const MAX_SELECTOR = 500
const TAG = /^[a-z][a-z0-9-]{0,40}$/

const PLAIN_TYPES = ['heartbeat', 'resume', 'navigation', 'close', 'tuning'] as const

/** A page's message to the proxy. `null` clears a diagnostic, or means that the person picked nothing. */
export type BridgeMessage = { path?: string } & (
  | { type: (typeof PLAIN_TYPES)[number] }
  | { type: 'source'; source: 'editor' | 'player' }
  | { type: 'pick'; pick: PreviewPick | null }
  | { type: 'diagnostic'; diagnostic: PreviewDiagnostic | null | undefined }
)

/** Validates a page's message, since the game's own code can send anything. `undefined` when it is invalid. */
export function receiveBridgeMessage(value: unknown): BridgeMessage | undefined {
  if (!isRecord(value)) return undefined
  const path = typeof value.path === 'string' ? value.path.slice(0, MAX_PATH) : undefined
  const diagnostic = value.diagnostic === null ? null : previewDiagnostic(value.diagnostic)
  if (value.diagnostic !== undefined && diagnostic === undefined) return undefined

  if (value.type === 'diagnostic') return { type: 'diagnostic', path, diagnostic }
  if (value.type === 'source') {
    const { source } = value
    return source === 'editor' || source === 'player' ? { type: 'source', path, source } : undefined
  }
  if (value.type === 'pick') {
    const pick = value.pick === null ? null : previewPick(value.pick, path)
    return pick === undefined ? undefined : { type: 'pick', path, pick }
  }
  const type = PLAIN_TYPES.find((plain) => plain === value.type)
  return type && { type, path }
}

function previewPick(value: unknown, path = '/'): PreviewPick | undefined {
  if (!isRecord(value) || !isRecord(value.box)) return undefined
  const { tag, selector, text } = value
  const { x, y, width, height } = value.box
  if (typeof tag !== 'string' || !TAG.test(tag) || typeof selector !== 'string' || selector === '')
    return undefined
  if (!isNumber(x) || !isNumber(y) || !isNumber(width) || !isNumber(height)) return undefined

  const label = typeof text === 'string' ? text.replace(/\s+/g, ' ').trim().slice(0, MAX_TEXT) : ''
  return {
    tag,
    ...(label && { text: label }),
    selector: selector.slice(0, MAX_SELECTOR),
    box: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
    path: isPagePath(path) ? previewPagePath(path) : '/',
  }
}

/** Whether a path that a page named is one of its own server. */
export function isPagePath(path: string): boolean {
  return path.startsWith('/') && !path.startsWith('//')
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value)
}
