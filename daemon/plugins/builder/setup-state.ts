import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import type { DraftServerCheck, PluginSetupSummary } from '#shared/plugins/builder/draft.ts'

/** One workspace of the Plugin Builder, as `state.json` keeps it. */
export interface PluginSetupState {
  id: string
  title: string
  mode: PluginSetupSummary['mode']
  /** The installed plugin that the workspace edits or last installed. */
  pluginId?: string
  projectId: string
  /** An operation holds the workspace. Nothing holds one when the service starts. */
  busy: boolean
  /** Milliseconds since 1970. */
  createdAt: number
  updatedAt: number
  /** The draft's folder, from the workspace's real path. */
  draftPath?: string
  /** The draft's revision when it was last installed. */
  installedRevision?: string
  /** The digest of the installed package that the draft builds on. */
  baseRevision?: string
  /** By MCP server. */
  checks?: Record<string, DraftServerCheck>
  /** The run key for which the person allowed the draft's code to run. */
  runAllowed?: string
}

const text = Type.Optional(Type.String())
const StoredState = Type.Object({
  title: text,
  mode: Type.Optional(Type.Enum(['create', 'edit', 'configure'])),
  pluginId: text,
  projectId: text,
  createdAt: Type.Optional(Type.Number()),
  updatedAt: Type.Optional(Type.Number()),
  draftPath: text,
  installedRevision: text,
  baseRevision: text,
  checks: Type.Optional(Type.Unsafe<Record<string, DraftServerCheck>>({ type: 'object' })),
  runAllowed: text,
})
const checkStored = jsonCheck(StoredState)

/** Early workspaces have neither a mode nor a project. */
export function parseSetupState(
  id: string,
  json: string,
): Omit<PluginSetupState, 'projectId'> & { projectId?: string } {
  const { value: stored, problem } = checkStored(parseJson(json))
  if (problem !== undefined) throw new Error(`The plugin workspace can't be read: ${problem}`)
  const { mode = 'create', pluginId, draftPath } = stored
  if (mode === 'configure' || (!stored.mode && pluginId && !draftPath))
    throw new Error('This plugin assistant session is no longer available')
  const now = Date.now()
  return { title: 'Plugin workspace', createdAt: now, updatedAt: now, ...stored, id, mode, busy: false }
}
