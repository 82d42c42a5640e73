import Type from 'typebox'
import type { TurnChange } from '#shared/agent/turns.ts'
import type { LocaleQuery } from '#shared/core/api.ts'
import type { Bytes } from '#shared/core/route-content.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { UsageRow } from '#shared/models/usage-stats.ts'
import type { PluginLogLine } from '../api.ts'
import type { PluginModelAnswer, PluginModelSummary } from '../plugin-models.ts'
import type { PluginCommandView, PluginPanelView } from '../plugin-views.ts'
import { PLUGIN_UI_FETCH_METHODS, PLUGIN_UI_LIBRARY_PROMPT_MAX } from './methods.ts'
import type { PluginAssistantEntry } from './plugin-assistant.ts'
import type { PluginGenerationResult } from './plugin-generation.ts'

const closed = { additionalProperties: false }
const text = (minLength: number, maxLength: number) => Type.String({ minLength, maxLength })

/** A panel that a project shows. */
export interface PluginPanelEntry extends PluginPanelView {
  /** The page's address. It changes with the package, so an open panel loads again. */
  url?: string
  /** The plugin lies in the project. */
  copy?: true
  /** The panel belongs to the draft of a Plugin Builder workspace, as do the commands. */
  draft?: true
  draftCommands?: PluginCommandView[]
}

/** A turn that changed files. */
export interface PluginHistoryTurn {
  conversation: { id: string; title: string }
  at?: string
  message: string
  changes: Pick<TurnChange, 'path' | 'kind' | 'lines'>[]
  undone?: true
}

export type PluginUsageRow = Omit<UsageRow, 'projectId'>

export const PluginFetchRequest = Type.Object(
  {
    url: text(1, 2000),
    method: Type.Optional(Type.Enum(PLUGIN_UI_FETCH_METHODS)),
    headers: Type.Optional(
      Type.Unsafe<Record<string, string>>({
        type: 'object',
        maxProperties: 30,
        additionalProperties: { type: 'string', maxLength: 4000 },
      }),
    ),
    body: Type.Optional(Type.String()),
  },
  closed,
)
export type PluginFetchRequest = Type.Static<typeof PluginFetchRequest>

export interface PluginFetchAnswer {
  status: number
  statusText: string
  url: string
  headers: Record<string, string>
  body: string
}

export const PanelCapture = Type.Object(
  {
    panel: text(1, 200),
    mediaType: Type.Enum(['image/webp', 'image/png']),
    /** Base64. */
    data: Type.String({ minLength: 1, maxLength: 11 * 1024 * 1024, pattern: '^[A-Za-z0-9+/]+={0,2}$' }),
    width: Type.Integer({ minimum: 1, maximum: 10_000 }),
    height: Type.Integer({ minimum: 1, maximum: 10_000 }),
    theme: Type.Enum(['light', 'dark']),
  },
  closed,
)
export type PanelCapture = Type.Static<typeof PanelCapture>

/** A window claims the request, or says why it can't take it. Only the claiming window reports how it ended. */
type WindowAnswer = { started: true } | { declined: string } | { error: string }

export type PageToolAnswer = WindowAnswer | { progress: string } | { result: unknown }
export const PageToolAnswer = exactlyOneOf<PageToolAnswer>({
  started: Type.Literal(true),
  declined: text(0, 2000),
  progress: text(0, 2000),
  result: Type.Unknown(),
  error: text(0, 4000),
})

export type PanelCaptureAnswer = WindowAnswer | { image: PanelCapture }
export const PanelCaptureAnswer = exactlyOneOf<PanelCaptureAnswer>({
  started: Type.Literal(true),
  declined: text(1, 1000),
  error: text(1, 1000),
  image: PanelCapture,
})

/**
 * An object with one of `members`, all of `required` and any of `optional`. Not a union of closed objects: the validator
 * would strip the body while it tried the first alternative.
 */
export function exactlyOneOf<Value>(
  members: Record<string, Type.TSchema>,
  required: Record<string, Type.TSchema> = {},
  optional: Record<string, Type.TSchema> = {},
) {
  return Type.Unsafe<Value>({
    type: 'object',
    properties: { ...members, ...required, ...optional },
    required: Object.keys(required),
    additionalProperties: false,
    oneOf: Object.keys(members).map((name) => ({ required: [name] })),
  })
}

export const PluginMediaQuery = Type.Object(
  { media: Type.Enum(['image', 'audio']), kind: Type.Optional(Type.Enum(AUDIO_KINDS)) },
  closed,
)
export const PluginLibraryQuery = Type.Object(
  { name: text(1, 200), prompt: Type.Optional(text(0, PLUGIN_UI_LIBRARY_PROMPT_MAX)) },
  closed,
)
export const PluginPanelOpenBody = Type.Object({ plugin: text(0, 200), panel: text(0, 64) }, closed)

/**
 * What the window asks on behalf of a plugin's page. A body of type `object` is the page's own, forwarded unread: the
 * service checks it and refuses with a sentence for the plugin's author.
 */
export interface PluginPagesApi {
  'GET /projects/:projectId/plugin-panels': { query: LocaleQuery; answer: PluginPanelEntry[] }
  /** Only decides whether the plugin may open the panel now; the interface shows it. */
  'POST /projects/:projectId/plugin-panel-open': { body: Type.Static<typeof PluginPanelOpenBody> }
  /** 404 when nothing waits for the answer, also for a claim that another window made first. */
  'POST /projects/:projectId/plugin-page-tools/:request': { body: PageToolAnswer }
  'POST /projects/:projectId/plugin-panel-captures/:request': { body: PanelCaptureAnswer }

  /** An uncaught error of a page whose plugin lies in the project. */
  'POST /projects/:projectId/plugin-errors/:publisher/:name': { body: Type.Static<typeof PluginLogLine> }
  'POST /projects/:projectId/plugin-net/:publisher/:name': {
    body: PluginFetchRequest
    answer: PluginFetchAnswer
  }
  'GET /projects/:projectId/plugin-data/:publisher/:name/history': {
    query: { limit?: number }
    answer: { turns: PluginHistoryTurn[] }
  }
  'GET /projects/:projectId/plugin-data/:publisher/:name/usage': { answer: { rows: PluginUsageRow[] } }

  'GET /projects/:projectId/plugin-models/:publisher/:name': { answer: { models: PluginModelSummary[] } }
  'POST /projects/:projectId/plugin-models/:publisher/:name/complete': {
    body: object
    answer: PluginModelAnswer
  }
  /** Each model is described as it is to the agent. */
  'GET /projects/:projectId/plugin-media/:publisher/:name': {
    query: Type.Static<typeof PluginMediaQuery>
    answer: { models: object[]; default?: ModelRef }
  }
  'POST /projects/:projectId/plugin-media/:publisher/:name/generate': {
    body: object
    answer: PluginGenerationResult
  }
  'POST /projects/:projectId/plugin-library/:publisher/:name': {
    query: Type.Static<typeof PluginLibraryQuery>
    body: Bytes
    answer: { path: string; name: string; mediaType: string }
  }

  /** Answers with one `PluginAssistantLine` of JSON per line. */
  'POST /projects/:projectId/plugin-assistant/:publisher/:name': { body: { panel: string }; answer: Bytes }
  'GET /projects/:projectId/plugin-assistant/:publisher/:name': {
    query: { panel: string }
    answer: { entries: PluginAssistantEntry[] }
  }
  'DELETE /projects/:projectId/plugin-assistant/:publisher/:name': { query: { panel: string } }
}
