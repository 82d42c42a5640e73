/*
 * Defines what a caller and a driver that runs games say to each other: limits, requests, results
 * and snapshots, with helpers that tell what a runtime can do. Requests and results are unions
 * told apart by `operation`. Opening a game yields a snapshot, whose session id later requests
 * carry. The imports are types alone and must stay so, since the action schemas read the limits
 * below while they load.
 */
import type { WindowArea } from '#shared/desktop/bridge.ts'
import type { CaptureAnalysis } from './capture-analysis.ts'
import type { SavedGameRecording } from './game-recording.ts'
import type { PlaytestAction, Viewport } from './playtest-actions.ts'

/**
 * The requests `reload`, `network` and `closeAll` are not in this list, so `GameUseOperation` and
 * the support check don't cover them.
 */
export const GAME_USE_OPERATIONS = [
  'open',
  'inspect',
  'act',
  'actTogether',
  'capture',
  'captureFrame',
  'recordStart',
  'recordStop',
  'close',
] as const
export type GameUseOperation = (typeof GAME_USE_OPERATIONS)[number]

/** What a plugin's project type may declare beside "open" and "close". */
export const PLUGIN_GAME_USE_OPERATIONS = ['inspect', 'act', 'capture', 'captureFrame'] as const
/** No "text": typing needs page elements, and a plugin's snapshot has none. */
export const PLUGIN_GAME_USE_INPUT = ['pointer', 'keyboard', 'touch', 'resize'] as const

export const MAX_CAPTURE_FRAME = 100_000
export const ACT_TOGETHER_MIN_PLAYERS = 2
export const ACT_TOGETHER_MAX_PLAYERS = 4
export const ACT_TOGETHER_MAX_SAMPLES = 5
export const ACT_TOGETHER_MAX_SAMPLE_MS = 10_000
export const MAX_ACTIONS = 20
/** The longest wait, and the longest that a key is held, in milliseconds. */
export const MAX_PAUSE = 5000
/**
 * Twice `MAX_VIEWPORT`, so a coordinate that passes its schema can still lie outside the viewport.
 */
export const MAX_COORDINATE = 8192
export const MIN_VIEWPORT = 240
export const MAX_VIEWPORT = 4096
export const DEFAULT_VIEWPORT: Viewport = { width: 1280, height: 720 }

/** Runs games for an agent: the shell's hidden pages, or a plugin's engine. */
export interface GameUseDriver {
  /** Read it before each use. */
  readonly available: boolean
  readonly capabilities: GameUseCapabilities
  /**
   * The type doesn't tie the result to the request, so a caller has to check the result's
   * `operation` before reading its fields.
   */
  request(request: GameUseRequest, signal?: AbortSignal): Promise<GameUseResult>
  close(): void
}

export type GameInput = 'pointer' | 'keyboard' | 'text' | 'touch' | 'resize'
export type GameObservation = 'screenshot' | 'video' | 'dom' | 'canvas' | 'console' | 'network'

export interface GameUseCapabilities {
  runtime: 'web' | 'plugin'
  projectTypes: string[]
  input: GameInput[]
  observation: GameObservation[]
  /**
   * `never[]` admits only an empty list, so no runtime can claim anything here.
   */
  deterministic: never[]
  /** Whether a person can watch the sessions. */
  watch: boolean
  /** Only a plugin's runtime lists them. */
  operations?: GameUseOperation[]
}

export const WEB_GAME_USE_CAPABILITIES: GameUseCapabilities = {
  runtime: 'web',
  projectTypes: ['web-game', 'general'],
  input: ['pointer', 'keyboard', 'text', 'touch', 'resize'],
  observation: ['screenshot', 'video', 'dom', 'canvas', 'console', 'network'],
  deterministic: [],
  watch: true,
}

/**
 * An operation must pass two tests: the runtime has it, and the runtime offers the observation
 * that it rests on. A plugin that lists `capture` without observing `screenshot` gets `false`.
 */
export function supportsGameUseOperation(
  capabilities: GameUseCapabilities,
  operation: GameUseOperation,
): boolean {
  // The fallback applies only where no list is declared, as for the web runtime, which thereby has
  // everything but `captureFrame`. An empty list is still a list and rules out each operation.
  const isListed = capabilities.operations?.includes(operation) ?? operation !== 'captureFrame'
  const observation = neededObservation(operation)
  return isListed && (!observation || capabilities.observation.includes(observation))
}

/**
 * `undefined` means that the operation rests on no particular observation, as with `act`; the
 * support check then looks at the list alone.
 */
export function neededObservation(operation: GameUseOperation): GameObservation | undefined {
  if (operation === 'capture' || operation === 'captureFrame') return 'screenshot'
  if (operation === 'recordStart' || operation === 'recordStop') return 'video'
  return undefined
}

export type GameUseTarget =
  | { runtime: 'web'; url: string }
  | { runtime: 'plugin'; provider: string; projectPath: string }

export interface Player {
  sessionId: string
  actions: PlaytestAction[]
}

/**
 * `open`, `actTogether` and `closeAll` have no `sessionId` at the top level, so narrow by
 * `operation` before reading one.
 */
export type GameUseRequest =
  | { operation: 'open'; target: GameUseTarget; viewport?: Viewport; networkControl?: boolean }
  | { operation: 'reload' | 'inspect' | 'capture' | 'recordStop' | 'close'; sessionId: string }
  | { operation: 'network'; sessionId: string; online: boolean }
  | { operation: 'act'; sessionId: string; actions: PlaytestAction[] }
  | { operation: 'actTogether'; players: Player[]; samples?: number[] }
  | { operation: 'captureFrame'; sessionId: string; frame: number }
  | { operation: 'recordStart'; sessionId: string; projectId: string; title?: string }
  | { operation: 'closeAll' }

export type GameUseResult =
  | { operation: 'open' | 'reload' | 'network' | 'inspect' | 'act'; snapshot: GameUseSnapshot }
  | ({ operation: 'actTogether' } & PlayedTogether)
  | { operation: 'capture' | 'captureFrame'; capture: GameUseCapture }
  | { operation: 'recordStart'; sessionId: string; maxSeconds: number }
  | { operation: 'recordStop'; sessionId: string; recording: SavedGameRecording }
  | { operation: 'close' | 'closeAll' }

export interface PlayedTogether {
  /** In the players' order. */
  snapshots: GameUseSnapshot[]
  timing: { elapsedMs: number; players: { sessionId: string; elapsedMs: number }[] }
  samples?: StateSample[]
}

export interface StateSample {
  atMs: number
  /** By session id. */
  states: Record<string, unknown>
}

export interface GameUseSnapshot {
  sessionId: string
  runtime: GameUseCapabilities['runtime']
  capabilities: GameUseCapabilities
  viewport?: Viewport
  gameState?: unknown
}

/** What the web runtime reads in the game's page. */
export interface PageFacts {
  url: string
  title: string
  readyState: string
  viewport: Viewport
  elements: PageElement[]
  canvases: { index: number; width: number; height: number; box: WindowArea; visible: boolean }[]
  text?: string
  gameState?: unknown
  bridgeCapabilities?: string[]
}

/**
 * The optional `viewport` of the general snapshot is left out because it would clash with the
 * required one in `PageFacts`: TypeScript refuses to extend two bases that declare a property
 * differently.
 */
export interface PlaytestSnapshot extends PageFacts, Omit<GameUseSnapshot, 'viewport'> {
  /** Oldest first, like the failed requests. */
  logs: PlaytestLog[]
  failedRequests: FailedRequest[]
}

/**
 * Looks only for the presence of four fields that the general snapshot lacks, not at their types
 * or at `runtime`. A snapshot that loses one of them on the way, even an empty `logs`, no longer
 * counts as a web snapshot.
 */
export function isPlaytestSnapshot(snapshot: GameUseSnapshot): snapshot is PlaytestSnapshot {
  return ['url', 'elements', 'logs', 'failedRequests'].every((field) => field in snapshot)
}

export interface PageElement {
  index: number
  tag: string
  role?: string
  name?: string
  text?: string
  testId?: string
  disabled: boolean
  box: WindowArea
}

export interface PlaytestLog {
  level: string
  message: string
  source?: string
  line?: number
  timestamp: string
}

export interface FailedRequest {
  url: string
  error: string
  timestamp: string
}

export interface GameUseCapture {
  sessionId: string
  mediaType: 'image/jpeg'
  /** Base64. */
  data: string
  width: number
  height: number
  analysis: CaptureAnalysis
  /** With `frame`: the picture is of a new run from the game's start, not of the session. */
  source?: 'fresh-run'
  frame?: number
  /** Only when the picture was scaled down. */
  sourceWidth?: number
  sourceHeight?: number
  notes?: string
}

/**
 * Carries the name `AbortError`, as the platform's own aborts do, so a handler can tell both from
 * real failures by the same check.
 */
export function abortError(message = 'Game use request aborted'): Error {
  return new DOMException(message, 'AbortError')
}
