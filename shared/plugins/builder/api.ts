import Type from 'typebox'
import type { Bytes } from '#shared/core/route-content.ts'
import { exactlyOneOf, PanelCapture } from '../pages/api.ts'
import type { PluginChangeEntry } from '../pages/files-api.ts'
import { PLUGIN_ICON_MEDIA_TYPES } from '../plugin-icon.ts'
import { PLUGIN_ICON_MAX_BYTES } from '../plugin-package.ts'
import type { PluginMcpTestResult } from '../plugin-views.ts'
import type { DraftRunOutcome, PluginDraftView, PluginSetupSummary } from './draft.ts'

const closed = { additionalProperties: false }
const text = (minLength: number, maxLength: number) => Type.String({ minLength, maxLength })
const Revision = Type.String({ pattern: '^[0-9a-f]{64}$' })

/** The length of the largest icon as base64. */
export const DRAFT_ICON_MAX_LENGTH = Math.ceil(PLUGIN_ICON_MAX_BYTES / 3) * 4

export interface NewWorkspace {
  /** The installed plugin to edit. */
  pluginId?: string
  /** "edit" when a plugin is named, otherwise "create". */
  mode?: 'create' | 'edit'
}
/** A request without a body is checked as `null`. */
export const NewWorkspaceBody = Type.Unsafe<NewWorkspace | null>({
  ...Type.Object(
    { pluginId: Type.Optional(Type.String()), mode: Type.Optional(Type.Enum(['create', 'edit'])) },
    closed,
  ),
  type: ['object', 'null'],
})

export const DraftRevisionBody = Type.Object({ revision: Revision }, closed)
export const DraftIconQuery = Type.Object({ path: Type.Optional(text(1, 1000)) }, closed)
export const DraftFileQuery = Type.Object({ path: Type.String({ minLength: 1 }) }, closed)
export const AllowRunBody = Type.Object({ key: Type.String({ pattern: '^[0-9a-f]{32}$' }) }, closed)
export const DraftCommandBody = Type.Object(
  { command: text(1, 200), input: Type.Optional(Type.Unknown()) },
  closed,
)

const IconChoice = Type.Object(
  { type: Type.Literal('asset'), path: Type.String({ maxLength: 1000 }) },
  closed,
)
const IconImage = Type.Object(
  { mediaType: Type.Enum(Object.values(PLUGIN_ICON_MEDIA_TYPES)), data: text(1, DRAFT_ICON_MAX_LENGTH) },
  closed,
)
/** A file of the draft, `null` for no icon, or a new picture (base64). */
export type DraftIconChange = { revision: string } & (
  | { icon: Type.Static<typeof IconChoice> | null }
  | { image: Type.Static<typeof IconImage> }
)
export const DraftIconChange = exactlyOneOf<DraftIconChange>(
  { icon: Type.Union([Type.Null(), IconChoice]), image: IconImage },
  { revision: Revision },
)

export type DraftCaptureAnswer = { image: PanelCapture } | { error: string }
export const DraftCaptureAnswer = exactlyOneOf<DraftCaptureAnswer>({
  error: text(1, 1000),
  image: PanelCapture,
})

/** A tool, a command or a hook of the draft, by its name. */
export type DraftRunTarget = { tool: string } | { command: string } | { hook: string }
export type DraftRunBody = DraftRunTarget & { input?: unknown }
export const DraftRunBody = exactlyOneOf<DraftRunBody>(
  { tool: text(1, 200), command: text(1, 200), hook: text(1, 200) },
  {},
  { input: Type.Unknown() },
)

/** The workspaces of the Plugin Builder and their drafts. `:id` is a workspace's. */
export interface PluginBuilderApi {
  /** The last changed first. */
  'GET /plugins/setup-sessions': { answer: PluginSetupSummary[] }
  'POST /plugins/setup-sessions': { body: NewWorkspace | undefined; answer: PluginSetupSummary }
  'GET /plugins/setup-sessions/:id': { answer: PluginSetupSummary }
  'DELETE /plugins/setup-sessions/:id': object

  'GET /plugins/setup-sessions/:id/draft': { answer: PluginDraftView }
  'GET /plugins/setup-sessions/:id/file': {
    query: Type.Static<typeof DraftFileQuery>
    answer: { path: string; content: string }
  }
  /** `path` asks for another picture of the draft than its icon. */
  'GET /plugins/setup-sessions/:id/icon': { query: Type.Static<typeof DraftIconQuery>; answer: Bytes }
  'PUT /plugins/setup-sessions/:id/icon': { body: DraftIconChange; answer: PluginDraftView }
  'POST /plugins/setup-sessions/:id/install': {
    body: Type.Static<typeof DraftRevisionBody>
    answer: PluginSetupSummary
  }
  'POST /plugins/setup-sessions/:id/test/:server': {
    body: Type.Static<typeof DraftRevisionBody>
    answer: PluginMcpTestResult
  }

  /** The person allows the draft's native code to run. */
  'POST /plugins/setup-sessions/:id/allow-run': {
    body: Type.Static<typeof AllowRunBody>
    answer: PluginDraftView
  }
  /** The person tries the draft's native code. A failed run is an answer as well. */
  'POST /plugins/setup-sessions/:id/run': { body: DraftRunBody; answer: DraftRunOutcome }
  /** Ends such a run, which then answers. */
  'DELETE /plugins/setup-sessions/:id/run': object
  /** A page of the draft runs one of its commands; `change` is there when files changed. */
  'POST /plugins/setup-sessions/:id/page-commands': {
    body: Type.Static<typeof DraftCommandBody>
    answer: { result: unknown; change?: PluginChangeEntry }
  }
  /** A window's answer to "plugin.draft.capture"; 404 when nothing waits for it. */
  'POST /plugins/setup-sessions/:id/captures/:request': { body: DraftCaptureAnswer }

  /** Begins to make a plugin for every project of one that the project made for itself. `prompt` is for the workspace's agent. */
  'POST /projects/:projectId/plugins/project/:name/builder': {
    answer: PluginSetupSummary & { prompt: string }
  }
}
