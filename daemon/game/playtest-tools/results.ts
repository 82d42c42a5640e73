/*
 * Shapes driver answers into tool results on two levels: a shortened JSON text in the content and
 * fuller data in the details. Snapshots, single or one per player, go through compactSnapshot,
 * which caps their game state and, where present, their lists.
 */
import {
  isPlaytestSnapshot,
  type GameUseCapture,
  type GameUseSnapshot,
  type PlayedTogether,
} from '#shared/game/playtest.ts'
import { textResult, type ToolResult } from '../../tools/tool-definition.ts'

const MAX_ELEMENTS = 80
const MAX_ENTRIES = 30
const MAX_LOG_LENGTH = 1000
const MAX_STATE_LENGTH = 20_000

export function snapshotResult(snapshot: GameUseSnapshot): ToolResult {
  return textResult(JSON.stringify(compactSnapshot(snapshot)), { playtest: snapshot })
}

/**
 * The image data goes into the image content alone; the details keep the capture's other fields.
 */
export function captureResult({ data, ...capture }: GameUseCapture): ToolResult {
  const { sessionId, width, height, source, frame, sourceWidth, sourceHeight, notes, analysis } = capture
  const summary = {
    sessionId,
    width,
    height,
    ...(source && { source, frame }),
    ...(sourceWidth && { sourceWidth, sourceHeight }),
    ...(notes && { notes }),
    analysis,
  }
  return {
    content: [
      { type: 'text', text: JSON.stringify(summary) },
      { type: 'image', data, mimeType: capture.mediaType },
    ],
    details: { playtestCapture: capture },
  }
}

export function playersResult({ snapshots, timing, samples }: PlayedTogether): ToolResult {
  const summary = {
    timing,
    players: snapshots.map(compactSnapshot),
    samples: samples?.map((sample) => ({ ...sample, states: boundedJson(sample.states) })),
  }
  return textResult(JSON.stringify(summary), { playtests: snapshots, timing, ...(samples && { samples }) })
}

function compactSnapshot(snapshot: GameUseSnapshot) {
  const bounded = { ...snapshot, gameState: boundedJson(snapshot.gameState) }
  // Only snapshots that pass this guard have their lists trimmed; the rest just get their game
  // state bounded.
  if (!isPlaytestSnapshot(snapshot)) return bounded
  // Elements are kept from the front, logs and failed requests from the back, so of 100 logs the
  // last 30 remain.
  return {
    ...bounded,
    elements: snapshot.elements.slice(0, MAX_ELEMENTS),
    logs: snapshot.logs
      .slice(-MAX_ENTRIES)
      .map((log) => ({ ...log, message: log.message.slice(0, MAX_LOG_LENGTH) })),
    failedRequests: snapshot.failedRequests.slice(-MAX_ENTRIES),
  }
}

function boundedJson(value: unknown) {
  // `JSON.stringify(undefined)` gives undefined, so a missing state needs the fallback. A text of
  // 25,000 characters becomes a preview of its first 20,000; up to that length the value itself is
  // returned.
  const text = JSON.stringify(value) ?? ''
  return text.length > MAX_STATE_LENGTH
    ? { truncated: true, preview: text.slice(0, MAX_STATE_LENGTH) }
    : value
}
