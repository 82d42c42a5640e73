/*
 * Turns a running game page into what an agent gets back: a snapshot of its text, elements, state
 * and logs, or a JPEG with an analysis of its pixels. A snapshot reads its parts in parallel, then
 * merges the child frames' content into the top page's, with frame boxes converted to the top
 * page's coordinates. A child frame that can't be read is left out, while a failed read of the top
 * page rejects the whole snapshot.
 */
import type { WindowArea } from '#shared/desktop/bridge.ts'
import { analyzeBitmap } from '#shared/game/capture-analysis.ts'
import {
  WEB_GAME_USE_CAPABILITIES,
  type GameUseCapture,
  type PlaytestSnapshot,
} from '#shared/game/playtest.ts'
import { loadSharp } from '../../../daemon/core/image-library.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import type { Frame, Page } from '../../platform/window.ts'
import {
  listCapabilities,
  listFrames,
  readGameState,
  readPage,
  type FramePlace,
} from '../page-input/game-scripts.ts'
import { runInGame, runScript } from '../page-input/index.ts'
import { readContent } from '../page-input/scripts.ts'
import type { PlaytestSession } from './session.ts'

const MAX_ELEMENTS = 100
const MAX_TEXT = 4000
/** The longest game state, as JSON. It travels through two processes and is stored with the conversation. */
const MAX_STATE_LENGTH = 1_000_000
const STATE_PREVIEW_LENGTH = 15_000
/** Captures are sent again with every later model request, so they must stay small. */
const CAPTURE_JPEG_QUALITY = 80

export async function inspect(session: PlaytestSession, signal: AbortSignal): Promise<PlaytestSnapshot> {
  const { page, journal } = session
  const readFrames = async () => {
    const frames = await placedChildFrames(page, signal)
    return await Promise.all(frames.map(({ frame, place }) => readFrame(frame, place, signal)))
  }
  const [facts, capabilities, state, frames] = await Promise.all([
    runScript(page, readPage, [], signal),
    runInGame(page, listCapabilities, [], signal),
    readState(page, signal),
    readFrames(),
  ])
  // A cancelled read of a child frame ends as `undefined`, like any other failure there, so
  // without this check a snapshot that lacks its frames could pass for a complete one.
  signal.throwIfAborted()

  const contents = [facts, ...frames.filter((content) => content !== undefined)]
  // The top page comes first and uses up the limit first: with 90 elements of its own, 10 of the
  // frames' remain. Indexes are given after this cut, so they run from 0 without gaps across all
  // frames.
  const elements = contents.flatMap((content) => content.elements).slice(0, MAX_ELEMENTS)
  const texts = contents.map((content) => content.text).filter(Boolean)
  return {
    ...facts,
    elements: elements.map((element, index) => ({ ...element, index })),
    text: texts.join('\n').slice(0, MAX_TEXT) || undefined,
    bridgeCapabilities: capabilities.length > 0 ? capabilities : undefined,
    ...state,
    sessionId: session.id,
    runtime: 'web',
    capabilities: WEB_GAME_USE_CAPABILITIES,
    logs: [...journal.logs],
    failedRequests: [...journal.failedRequests],
  }
}

/** `undefined` when the game has no bridge that tells its state. */
export async function readState(
  page: Page,
  signal: AbortSignal,
): Promise<{ gameState: unknown } | undefined> {
  const text = await runInGame(page, readGameState, [MAX_STATE_LENGTH, STATE_PREVIEW_LENGTH], signal)
  // A bridge whose state is null sends the text "null", which gives `{ gameState: null }` and so
  // stays distinct from having no bridge.
  return text === null ? undefined : { gameState: JSON.parse(text) }
}

/** The top frame's direct children, each with the place of the `<iframe>` that most likely holds it. */
export async function placedChildFrames(
  page: Page,
  signal: AbortSignal,
): Promise<{ frame: Frame; place: FramePlace }[]> {
  const frames = page.childFrames()
  if (frames.length === 0) return []
  const free = await runScript(page, listFrames, [], signal)
  return frames.flatMap((frame) => {
    // A frame whose address matches no element gets -1 here, which becomes 0, the first place
    // left. Splicing removes the place, so no two frames share one, and yields nothing once the
    // places run out, which drops the frame.
    const sameAddress = free.findIndex(({ src }) => src === frame.url)
    return free.splice(Math.max(0, sameAddress), 1).map((place) => ({ frame, place }))
  })
}

/** In CSS pixels, so that the agent can click what it sees. */
export async function capture(session: PlaytestSession, signal: AbortSignal): Promise<GameUseCapture> {
  const { page } = session
  const [jpeg, sharp] = await untilAborted(
    Promise.all([page.captureJpeg(CAPTURE_JPEG_QUALITY), loadSharp()]),
    signal,
  )
  const pixels = await sharp(jpeg).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  // A capture 2560 wide of a page 1280 wide is halved, its height in proportion. One that is no
  // wider goes out as it came, without a second lossy compression. The analysis reads the unscaled
  // pixels in both cases.
  const scaled =
    pixels.info.width > page.size.width
      ? await sharp(jpeg)
          .resize(page.size.width)
          .jpeg({ quality: CAPTURE_JPEG_QUALITY })
          .toBuffer({ resolveWithObject: true })
      : { data: Buffer.from(jpeg), info: pixels.info }
  return {
    sessionId: session.id,
    mediaType: 'image/jpeg',
    data: scaled.data.toString('base64'),
    width: scaled.info.width,
    height: scaled.info.height,
    analysis: analyzeBitmap(pixels.data, pixels.info.width, pixels.info.height, 'rgba'),
  }
}

async function readFrame(frame: Frame, place: FramePlace, signal: AbortSignal) {
  const content = await runScript(frame, readContent, [], signal).catch(() => undefined) // it only adds information
  return (
    content && {
      ...content,
      elements: content.elements.map((element) => ({ ...element, box: frameBox(element.box, place) })),
    }
  )
}

/**
 * With a place at 200,100 and a scale of 0.5, a box at 10,20 of 80 by 40 becomes one at 205,110 of
 * 40 by 20.
 */
function frameBox(box: WindowArea, { x, y, scaleX, scaleY }: FramePlace): WindowArea {
  return {
    x: Math.round(x + box.x * scaleX),
    y: Math.round(y + box.y * scaleY),
    width: Math.round(box.width * scaleX),
    height: Math.round(box.height * scaleY),
  }
}
