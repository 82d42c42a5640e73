/*
 * Describes the plugin routes of the HTTP API. TypeBox schemas give the shape and limits of bodies
 * and queries, and an interface maps each method and path to the types of its query, body and
 * answer. Where a route has a schema here, its type is derived from that schema, so the two change
 * together. The schemas exist at run time; the interface exists only for the compiler and checks
 * no request by itself.
 */
import Type from 'typebox'
import type { PluginCanvasNode } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { LocaleQuery } from '#shared/core/api.ts'
import type { Bytes } from '#shared/core/route-content.ts'
import type { PluginChangeEntry } from './pages/files-api.ts'
import type { PluginSettingsStatus } from './plugin-settings.ts'
import type {
  InstalledPluginView,
  PluginBrowserShortcut,
  PluginCommandView,
  PluginConfigurationView,
  PluginLog,
  PluginMcpTestResult,
  PluginPreview,
  PluginStarter,
  ProjectPlugin,
  RunningPluginCommand,
  ToolApprovalGrant,
  UninstallPreview,
} from './plugin-views.ts'
import type { PluginTheme } from './theme-tokens.ts'

/**
 * Makes a schema refuse properties that it doesn't list, so a misspelled optional one fails
 * instead of being ignored.
 */
const closed = { additionalProperties: false }

/**
 * Serves both the switch for every project and the switch for a single one.
 */
export const PluginSwitchBody = Type.Object(
  {
    on: Type.Boolean(),
    /** The `capabilities` that the person saw. A package that has come to ask for more isn't allowed yet. */
    seen: Type.Optional(Type.Array(Type.String())),
  },
  closed,
)
/**
 * One line for a plugin's log; an empty one is refused.
 */
export const PluginLogLine = Type.Object({ text: Type.String({ minLength: 1, maxLength: 4000 }) }, closed)
export const ToolAccessKey = Type.Object({ key: Type.String({ minLength: 1, maxLength: 200 }) }, closed)
/**
 * A query carries text, so the flag is the word "true" and not a boolean. Leave it out to say no:
 * "false" doesn't match the schema.
 */
export const UninstallQuery = Type.Object({ keepData: Type.Optional(Type.Literal('true')) }, closed)
/**
 * The limits apply to the command's name. `input` may have any shape here, so whatever takes it
 * must check it.
 */
export const PluginCommandBody = Type.Object(
  { command: Type.String({ minLength: 3, maxLength: 512 }), input: Type.Optional(Type.Unknown()) },
  closed,
)
/**
 * As a query value, the id can contain "/" without being split into path segments.
 */
export const PluginSkillQuery = Type.Object({ id: Type.String({ minLength: 1, maxLength: 1000 }) }, closed)

/** `null` restores a field's default. Each field's type decides how long its value may be. */
export const PluginConfigurationBody = Type.Unsafe<Record<string, string | boolean | null>>({
  type: 'object',
  maxProperties: 100,
  additionalProperties: { type: ['string', 'boolean', 'null'] },
})

/**
 * `result` has no known type, so a reader must narrow it before use. `change` and `stopped` are
 * left out rather than set to false or `null`.
 */
export interface PluginCommandAnswer {
  /** `null` when the command gave none. */
  result: unknown
  /** Absent when no file changed. */
  change?: PluginChangeEntry
  /** The person stopped it. */
  stopped?: true
}

/**
 * Has no answer type, so a caller that needs the new state must ask for it with another request.
 */
type Switch = { body: Type.Static<typeof PluginSwitchBody> }
/**
 * Shared by two routes: one answers with the Skill's text, the other with a path.
 */
type SkillQuery = Type.Static<typeof PluginSkillQuery>

/** The installed plugins, and the plugins of a project. `:pluginId` is a whole id, with its "/" encoded. */
export interface PluginsApi {
  'GET /plugin-themes': { query: LocaleQuery; answer: PluginTheme[] }
  /** `plugins` are the ids of those that a new project starts with. */
  'GET /plugin-starters': { query: LocaleQuery; answer: { plugins: string[]; commands: PluginStarter[] } }
  'GET /plugin-store/status': { answer: { safeMode: boolean } }
  'GET /plugin-store/plugins': { query: LocaleQuery; answer: InstalledPluginView[] }

  'PUT /plugin-store/:publisher/:name/every-project': Switch
  'POST /plugin-store/:publisher/:name/restart': object
  /** `projects` are the names of those that use the version. */
  'GET /plugin-store/:publisher/:name/:version/uninstall': {
    /**
     * Adds the projects to the preview, so that one request tells both what uninstalling means and
     * whom it concerns.
     */
    answer: UninstallPreview & { projects: string[] }
  }
  'DELETE /plugin-store/:publisher/:name/:version': { query: Type.Static<typeof UninstallQuery> }
  'GET /plugin-store/:publisher/:name/log': { answer: PluginLog }
  'POST /plugin-store/:publisher/:name/log': { body: Type.Static<typeof PluginLogLine> }
  'GET /plugin-store/:publisher/:name/settings-status': { query: LocaleQuery; answer: PluginSettingsStatus }
  'POST /plugin-store/:publisher/:name/settings-actions/:command': {
    query: LocaleQuery
    /**
     * The same status that "settings-status" gives, so a caller can show it without asking again.
     * The flag is optional: treat a missing one like false.
     */
    answer: PluginSettingsStatus & { configurationChanged?: boolean }
  }
  'POST /plugin-store/:publisher/:name/mcp-servers/:server/test': {
    query: LocaleQuery
    answer: PluginMcpTestResult
  }
  'GET /plugin-store/:publisher/:name/tool-access': { answer: ToolApprovalGrant[] }
  'DELETE /plugin-store/:publisher/:name/tool-access': {
    /**
     * This DELETE takes its key in the body, unlike the uninstall route, whose option is in the
     * query. It answers with a list of the same type as the GET above.
     */
    body: Type.Static<typeof ToolAccessKey>
    answer: ToolApprovalGrant[]
  }
  'GET /plugin-store/:publisher/:name/configuration': { answer: PluginConfigurationView }
  'PUT /plugin-store/:publisher/:name/configuration': {
    /**
     * This type is written by hand beside its JSON schema, so a change to one needs the same
     * change to the other.
     */
    body: Type.Static<typeof PluginConfigurationBody>
    answer: PluginConfigurationView
  }

  'GET /plugins/:pluginId/skill-content': { query: SkillQuery; answer: { id: string; content: string } }
  'GET /plugins/:pluginId/skill-file': { query: SkillQuery; answer: { path: string } }
  'GET /plugins/:pluginId/directory': { answer: { path: string } }

  'GET /projects/:projectId/plugins': { query: LocaleQuery; answer: { plugins: ProjectPlugin[] } }
  'PUT /projects/:projectId/plugins/:publisher/:name': Switch
  'GET /projects/:projectId/plugin-commands': { query: LocaleQuery; answer: PluginCommandView[] }
  /** `command` is "publisher/name:command". */
  'POST /projects/:projectId/plugin-commands': {
    /**
     * The full command name goes in the body, since it contains a "/". A command that is still
     * running is listed by the "running" route and ended there by its id; `stopped` in this answer
     * then tells that the person ended it.
     */
    body: Type.Static<typeof PluginCommandBody>
    answer: PluginCommandAnswer
  }
  'GET /projects/:projectId/plugin-commands/running': { answer: RunningPluginCommand[] }
  'DELETE /projects/:projectId/plugin-commands/running/:id': object
  'GET /projects/:projectId/plugin-canvas': { query: LocaleQuery; answer: { nodes: PluginCanvasNode[] } }
  'GET /projects/:projectId/plugin-preview': { query: LocaleQuery; answer: PluginPreview }
  'GET /projects/:projectId/plugin-browser-shortcuts': { query: LocaleQuery; answer: PluginBrowserShortcut[] }
  /** Only decides whether the plugin may open a page now; the interface opens it. */
  'POST /projects/:projectId/plugin-browser-open': { body: { plugin: string } }

  'GET /plugins/:pluginId/project-types/:typeId/cover': { answer: Bytes }
  'GET /plugin-agents/:agentId/icon': { answer: Bytes }
  'GET /plugin-providers/:providerId/icon': { answer: Bytes }
  'GET /plugins/:pluginId/screenshots/:index': { answer: Bytes }
  'GET /plugins/:pluginId/icon': { answer: Bytes }
}
