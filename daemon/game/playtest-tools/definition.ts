/*
 * Builds the text and parameter schema that an agent sees for the game tool, in three variants:
 * web runtime, plugin runtime, and a catalogue that spans both. Each variant picks its operations
 * and one action schema, and gameUseParameters then adds the fields these call for. All operations
 * share one object in which every field but `operation` is optional, so what a given operation
 * needs is checked when the tool runs.
 */
import { Type, type TSchema } from 'typebox'
import {
  pointClickAction,
  pressAction,
  resizeAction,
  touchAction,
  viewportSchema,
  waitAction,
  webAction,
  type PlaytestAction,
  type Viewport,
} from '#shared/game/playtest-actions.ts'
import {
  ACT_TOGETHER_MAX_PLAYERS,
  ACT_TOGETHER_MAX_SAMPLE_MS,
  ACT_TOGETHER_MAX_SAMPLES,
  ACT_TOGETHER_MIN_PLAYERS,
  GAME_USE_OPERATIONS,
  MAX_ACTIONS,
  MAX_CAPTURE_FRAME,
  supportsGameUseOperation,
  type GameUseCapabilities,
  type GameUseOperation,
} from '#shared/game/playtest.ts'

/** What any variant of the parameters lets through. */
export interface GameUseInput {
  operation: GameUseOperation
  path?: string
  viewport?: Viewport
  sessionId?: string
  actions?: PlaytestAction[]
  /**
   * The actions are `unknown` because the schema demands just a `type` string of each one here;
   * the full check comes when the tool runs.
   */
  players?: { sessionId: string; actions: unknown[] }[]
  samples?: number[]
  frame?: number
}

const WEB_TEXTS = {
  description:
    'Use the current game runtime as a player: open and control the game, inspect interactive elements and canvas state, capture screenshots, review console and network failures, and call an optional deterministic game bridge. Open and act return a fresh state snapshot. Reuse the returned sessionId and close the session when finished.',
  promptSnippet: 'Use the current game with real player input, runtime inspection, and screenshots',
  promptGuidelines: [
    'Use game_use for game runtime or visual verification; a successful build alone is not a playtest',
    'Batch adjacent input and wait steps into one act call; open and act already return fresh state, so inspect only when a separate refresh is needed',
    "For a multiplayer game, open one session per player: each is a separate browser and so a separate guest. Use actTogether to give several players input at the same time, such as moving toward each other, and samples to compare every player's game state while they move; act moves one player while the others wait",
    'Capture screenshots for Canvas or WebGL verification and close playtest sessions when finished',
    "Record video only when the person asks for a clip or a video of the game: recordStart, then act, then recordStop. A recording lasts at most 60 seconds, goes to the project's media, and is not something you can watch, so use screenshots for your own verification",
  ],
}
const CAPTURE_FRAME_GUIDELINE =
  'captureFrame runs the game again from its start and captures that frame; it does not show what an open session shows now, and two runs may differ. Pick a frame after the game has loaded, and try a later one if the capture is blank or still loading'

export function webDefinition() {
  // Dropping captureFrame goes with passing no maxFrame below, so the web variant has no `frame`
  // field either.
  const operations = GAME_USE_OPERATIONS.filter((operation) => operation !== 'captureFrame')
  return { ...WEB_TEXTS, parameters: gameUseParameters(webAction, operations, { path: true }) }
}

/** For agents outside the application, whose list of tools must fit every project. */
export function catalogDefinition() {
  // Lists more than a given runtime may support. The tool checks the driver's capabilities on each
  // call, so an operation offered here can still be refused.
  const options = { path: true, maxFrame: MAX_CAPTURE_FRAME }
  return { ...WEB_TEXTS, parameters: gameUseParameters(webAction, [...GAME_USE_OPERATIONS], options) }
}

/**
 * With the default maxFrame of 1, a plugin that captures frames is offered frame 1 alone.
 */
export function pluginDefinition(capabilities: GameUseCapabilities, maxFrame = 1) {
  // The optional parts of the text and of the fields below depend on this one list, so a change in
  // capabilities reaches both.
  const operations = GAME_USE_OPERATIONS.filter((operation) =>
    supportsGameUseOperation(capabilities, operation),
  )
  const hasFrames = operations.includes('captureFrame')
  const { input } = capabilities
  // Waiting needs no input ability, so the union has a member even for a runtime that lists no
  // inputs. Typing and bridge actions aren't offered for plugin games.
  const action = Type.Union([
    ...(input.includes('pointer') ? [pointClickAction] : []),
    ...(input.includes('keyboard') ? [pressAction] : []),
    ...(input.includes('touch') ? [touchAction] : []),
    waitAction,
    ...(input.includes('resize') ? [resizeAction] : []),
  ])
  // The parts are joined with commas: a runtime with act but neither capture operation reads "open
  // a session, send input, and close the session when finished".
  return {
    description: [
      "Use the current game, which its engine's plugin runs outside Brivalto: open a session",
      ...(hasFrames ? ['capture a frame of a fresh run'] : []),
      ...(operations.includes('capture') ? ['capture the current frame'] : []),
      ...(operations.includes('act') ? ['send input'] : []),
      'and close the session when finished. Reuse the returned sessionId.',
    ].join(', '),
    promptSnippet: "Use the current game through its engine's plugin, including screenshots",
    promptGuidelines: [
      'Use game_use to see the game after changing it; a successful build alone is not a playtest',
      ...(hasFrames ? [CAPTURE_FRAME_GUIDELINE] : []),
      'Close game sessions when finished',
    ],
    parameters: gameUseParameters(action, operations, { maxFrame: hasFrames ? maxFrame : undefined }),
  }
}

function gameUseParameters(
  action: TSchema,
  operations: GameUseOperation[],
  { path, maxFrame }: { path?: boolean; maxFrame?: number },
) {
  const sessionId = { minLength: 1, maxLength: 100 }
  // Shared by `actions` and each player's list, so both take 1 to MAX_ACTIONS entries.
  const list = { minItems: 1, maxItems: MAX_ACTIONS }
  // The players' actions are listed by type alone, so that the large union stands once in the definition.
  const player = Type.Object(
    {
      sessionId: Type.String(sessionId),
      actions: Type.Array(Type.Object({ type: Type.String() }), {
        ...list,
        description: 'Actions in the same shapes as actions',
      }),
    },
    { additionalProperties: false },
  )
  // Spreading false, undefined or 0 adds nothing, so a field whose condition fails is absent from
  // the schema. A maxFrame of 50 yields `frame` from 1 to 50; undefined yields no `frame`.
  const fields: Record<string, TSchema> = {
    operation: Type.Enum(operations, { type: 'string' }),
    ...(path && {
      path: Type.Optional(
        Type.String({
          maxLength: 1000,
          description: 'Path, query, or hash within a web game target; used only by open',
        }),
      ),
    }),
    viewport: Type.Optional(viewportSchema),
    sessionId: Type.Optional(
      Type.String({
        ...sessionId,
        description: 'Session returned by open; required for every operation but open and actTogether',
      }),
    ),
    ...(operations.includes('act') && {
      actions: Type.Optional(
        Type.Array(action, { ...list, description: 'Actions to run; required for act' }),
      ),
    }),
    ...(operations.includes('actTogether') && {
      players: Type.Optional(
        Type.Array(player, {
          minItems: ACT_TOGETHER_MIN_PLAYERS,
          maxItems: ACT_TOGETHER_MAX_PLAYERS,
          description:
            'One entry per player, each its own open session; their actions all start at once. Required for actTogether',
        }),
      ),
      samples: Type.Optional(
        Type.Array(Type.Integer({ minimum: 0, maximum: ACT_TOGETHER_MAX_SAMPLE_MS }), {
          maxItems: ACT_TOGETHER_MAX_SAMPLES,
          description:
            "For actTogether: increasing milliseconds after the start at which to read every session's game state from __BRIVALTO_PLAYTEST__.snapshot(), while the players act",
        }),
      ),
    }),
    ...(maxFrame && {
      frame: Type.Optional(
        Type.Integer({
          minimum: 1,
          maximum: maxFrame,
          description: 'The frame captureFrame runs the game to from its start; required for captureFrame',
        }),
      ),
    }),
  }
  // With extra properties refused, a field that a variant leaves out doesn't validate, such as
  // `path` in the plugin variant.
  return Type.Object(fields, { additionalProperties: false })
}
