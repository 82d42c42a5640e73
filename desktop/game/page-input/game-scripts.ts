import type { PageFacts } from '#shared/game/playtest.ts'
import type { TargetHelpers } from './scripts.ts'

/** What a game may expose to playtests. Each function may answer later. */
type GameBridge = Partial<Record<string, (value?: number) => unknown>>
declare global {
  var __BRIVALTO_PLAYTEST__: GameBridge | undefined
}

/** Where a frame's content is drawn in the window. */
export interface FramePlace {
  x: number
  y: number
  scaleX: number
  scaleY: number
}

export function readPage({
  listElements,
  visibleText,
  boxOf,
}: TargetHelpers): Omit<PageFacts, 'gameState' | 'bridgeCapabilities'> {
  const canvases = [...document.querySelectorAll('canvas')].map((canvas, index) => {
    const box = boxOf(canvas)
    const { visibility, display, opacity } = getComputedStyle(canvas)
    const visible =
      box.width > 0 && box.height > 0 && visibility !== 'hidden' && display !== 'none' && Number(opacity) > 0
    return { index, width: canvas.width, height: canvas.height, box, visible }
  })
  return {
    // The page chooses these two, and they go into the agent's context.
    url: location.href.slice(0, 4000),
    title: document.title.slice(0, 500),
    readyState: document.readyState,
    viewport: { width: innerWidth, height: innerHeight },
    elements: listElements(),
    canvases,
    text: visibleText(),
  }
}

/** The functions of the game's bridge. */
export function listCapabilities(): string[] {
  const bridge = globalThis.__BRIVALTO_PLAYTEST__
  return ['snapshot', 'reset', 'setSeed', 'step'].filter(
    (name) => typeof bridge === 'object' && typeof bridge?.[name] === 'function',
  )
}

/** The game's state as JSON text, or `null` without a bridge that tells it. A huge state never leaves the page. */
export async function readGameState(maxLength: number, previewLength: number): Promise<string | null> {
  const bridge = globalThis.__BRIVALTO_PLAYTEST__
  if (typeof bridge !== 'object' || typeof bridge?.snapshot !== 'function') return null
  try {
    const text = JSON.stringify(await bridge.snapshot())
    if (text?.length > maxLength)
      return JSON.stringify({ truncated: true, preview: text.slice(0, previewLength) })
    JSON.parse(text) // throws for a result that has no JSON form
    return text
  } catch (error) {
    return JSON.stringify({ playtestBridgeError: error instanceof Error ? error.message : String(error) })
  }
}

/** Resolves to the reason why the call failed, or to `null`. */
export async function callGameBridge(method: string, values: number[]): Promise<string | null> {
  const bridge = globalThis.__BRIVALTO_PLAYTEST__
  if (typeof bridge?.[method] !== 'function') return `The game playtest bridge does not support ${method}`
  try {
    await bridge[method](...values)
    return null
  } catch (error) {
    return error instanceof Error ? error.message : String(error)
  }
}

export function listFrames({ deepQueryAll }: TargetHelpers): (FramePlace & { src: string })[] {
  return (deepQueryAll('iframe') as HTMLIFrameElement[]).map((frame) => {
    const box = frame.getBoundingClientRect()
    const scaleX = frame.offsetWidth ? box.width / frame.offsetWidth : 1
    const scaleY = frame.offsetHeight ? box.height / frame.offsetHeight : 1
    return {
      src: frame.src,
      x: box.x + frame.clientLeft * scaleX,
      y: box.y + frame.clientTop * scaleY,
      scaleX,
      scaleY,
    }
  })
}
