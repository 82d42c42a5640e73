/*
 * Builds the schemas that playtest actions are checked against and derives the static types from
 * them, so the two can't drift apart. Small closed pieces are combined into one schema for each
 * kind of action, and those into a union and a bounded list. The limits are read from
 * `playtest.ts` while this module loads; that works because `playtest.ts` imports only types back,
 * which vanish at run time.
 */
import { Type, type Static, type TProperties } from 'typebox'
import { MAX_ACTIONS, MAX_COORDINATE, MAX_PAUSE, MAX_VIEWPORT, MIN_VIEWPORT } from './playtest.ts'

/**
 * Refusing unknown properties also keeps the shapes of a target apart: an object with both
 * `selector` and `testId` matches none of them.
 */
export const closed = <Properties extends TProperties>(properties: Properties) =>
  Type.Object(properties, { additionalProperties: false })
const text = (maxLength: number) => Type.String({ minLength: 1, maxLength })
export const coordinate = Type.Number({ minimum: 0, maximum: MAX_COORDINATE })
const edge = Type.Integer({ minimum: MIN_VIEWPORT, maximum: MAX_VIEWPORT })

export const viewportSchema = closed({ width: edge, height: edge })
export type Viewport = Static<typeof viewportSchema>

const point = closed({ x: coordinate, y: coordinate })
export type Point = Static<typeof point>

export const semanticTargetSchema = Type.Union([
  closed({ selector: text(500) }),
  closed({ testId: text(200) }),
  closed({ text: text(300) }),
  closed({ role: text(100), name: Type.Optional(text(300)) }),
])
export type SemanticTarget = Static<typeof semanticTargetSchema>

/**
 * Spreading `anyOf` gives one flat union of five shapes instead of a union within a union.
 */
export const targetSchema = Type.Union([...semanticTargetSchema.anyOf, point])
export type Target = Static<typeof targetSchema>

/**
 * Shares its `type` with `clickAction`, so it can't join `webAction`, which holds one shape for
 * each type.
 */
export const pointClickAction = closed({ type: Type.Literal('click'), target: point })
export const clickAction = closed({ type: Type.Literal('click'), target: targetSchema })
/**
 * The text may be empty, unlike strings made by `text`, and a bare point is no target here.
 */
export const typeAction = closed({
  type: Type.Literal('type'),
  target: semanticTargetSchema,
  text: Type.String({ maxLength: 10_000 }),
})
export const pressAction = closed({
  type: Type.Literal('press'),
  key: text(40),
  duration: Type.Optional(
    Type.Integer({
      minimum: 0,
      maximum: MAX_PAUSE,
      description: 'How long to hold the key before releasing it, in milliseconds',
    }),
  ),
})
export const touchAction = closed({ type: Type.Literal('touch'), x: coordinate, y: coordinate })
export const waitAction = closed({
  type: Type.Literal('wait'),
  milliseconds: Type.Integer({ minimum: 0, maximum: MAX_PAUSE }),
})
export const resizeAction = closed({ type: Type.Literal('resize'), viewport: viewportSchema })

const bridgeAction = closed({
  type: Type.Literal('bridge'),
  method: Type.Enum(['reset', 'setSeed', 'step']),
  value: Type.Optional(Type.Number({ description: 'For setSeed and step' })),
})

/** One shape for each type: only then does a wrong action's error speak of the type that was meant. */
export const webAction = Type.Union([
  clickAction,
  typeAction,
  pressAction,
  touchAction,
  waitAction,
  resizeAction,
  bridgeAction,
])
export type PlaytestAction = Static<typeof webAction>

export const webActions = Type.Array(webAction, { minItems: 1, maxItems: MAX_ACTIONS })
