/*
 * Gives the agent of one workspace a single tool, `plugin_manage`, whose `action` picks the work
 * to do. The workspace's id is bound when the tool is built, so a call can't choose another draft.
 * Apart from "preview", an action is looked up in a table of functions, and its value is turned
 * into JSON, cut to length and returned as text. "preview" takes its own path because its answer
 * holds an image. Bad arguments are refused by throwing.
 */
import Type from 'typebox'
import { asRecord } from '#shared/core/record.ts'
import type { DraftRunTarget } from '#shared/plugins/builder/api.ts'
import type { PluginDraftView } from '#shared/plugins/builder/draft.ts'
import { DRAFT_PLAYGROUND, draftPlugin } from '#shared/plugins/builder/plugin-setup.ts'
import { defineTool, textResult, type ToolDefinition } from '../../tools/tool-definition.ts'
import { cutToolText } from '../runtime/contributions/agent-tools.ts'
import { displayNameOf } from '../runtime/contributions/views.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import type { DraftCaptures } from './draft-captures.ts'
import { LOG_ENTRIES_FOR_AGENT, type DraftRuns } from './draft-runs.ts'
import type { PluginDrafts } from './plugin-drafts.ts'
import type { PluginSetupManager } from './plugin-setup.ts'

const DESCRIPTION = [
  'Work on the plugin draft of this Plugin Builder workspace. Leave `id` out: the tool always works on this draft.',
  'Actions: "list" gives the installed plugins. "read" gives the draft, with its files and what is wrong with it. "read-skill" (server: the id of one of the draft\'s skills) gives that skill\'s text.',
  '"prepare" (input: {path: the draft\'s folder}) checks the draft\'s files and refreshes the preview. "test" (server: the id of an MCP server of the draft) starts that server and lists its tools.',
  '"logs" gives what the draft\'s panels and code reported since the last prepare, and the log of the installed version.',
  `"run" (input: {tool, command or hook: a name, input: what it takes}) runs the draft's native code with "${DRAFT_PLAYGROUND}/" as its project, and gives its result and what it logged. For a hook, make up an event as the input.`,
  '"preview" (input: {panel: a panel\'s id}, which may be left out) shows a screenshot of one of the draft\'s panels, as the workspace shows it in the desktop app.',
  "The person allows the draft's code to run once in the Overview, and again whenever what it asks for changes.",
  `After a change, edit the draft's files and prepare it again. People install drafts from the preview. Once prepared, the draft's panels run beside the chat as a live preview, whose project files are the workspace's "${DRAFT_PLAYGROUND}/" folder.`,
].join(' ')

interface Services {
  plugins: PluginServices
  workspaces: PluginSetupManager
  drafts: PluginDrafts
  runs: DraftRuns
  captures: DraftCaptures
}

interface Call {
  /**
   * A skill's id for "read-skill", an MCP server's id for "test"; the other actions ignore it.
   */
  server?: string
  /**
   * The schema lets any value through, so each action that uses this has to check its own part.
   */
  input?: unknown
  signal: AbortSignal | undefined
}

/** What a workspace's agent does with its draft. The agent can't install it: that is for the person. */
export function pluginManageTool(services: Services, setupId: string): ToolDefinition {
  const { plugins, workspaces, drafts, runs, captures } = services

  async function installed() {
    await plugins.ready()
    return plugins.index
      .entries()
      .map((entry) => ({ id: entry.id, version: entry.version, displayName: displayNameOf(entry, 'en') }))
  }

  async function skill(id: string | undefined) {
    const { plugin } = await drafts.draft(setupId)
    // The agent's string reaches `drafts.file` only if the draft lists it as a skill. A draft
    // without a readable `plugin` refuses every id.
    if (!id || !plugin?.skills.some((listed) => listed.id === id))
      throw new Error('Skill not found in this draft')
    return drafts.file(setupId, id)
  }

  async function logs() {
    await plugins.ready()
    // `load` drops the `pluginId` of a plugin that is no longer installed, unless the workspace is
    // busy, so `installed` is then left out of the answer.
    const { pluginId } = await workspaces.load(setupId)
    const newest = (id: string) => plugins.logs.read(id).slice(-LOG_ENTRIES_FOR_AGENT)
    return {
      draft: newest(draftPlugin(setupId)),
      ...(pluginId && {
        installed: {
          plugin: pluginId,
          quarantined: plugins.native.quarantined(pluginId),
          entries: newest(pluginId),
        },
      }),
    }
  }

  async function prepare(input: unknown) {
    const { path } = asRecord(input)
    if (typeof path !== 'string' || !path) throw new Error('Specify the plugin draft directory')
    return drafts.prepare(setupId, path)
  }

  async function preview({ input, signal }: Call) {
    const { panel } = asRecord(input)
    // A panel that isn't a string counts as left out and isn't refused.
    const named = typeof panel === 'string' ? panel : undefined
    // The picture is split from the rest, so that its data goes into the image part and not into
    // the JSON text as well.
    const { data, mediaType, ...shown } = await captures.capture(setupId, named, signal)
    const { content, details } = textResult(JSON.stringify(shown), {})
    return { content: [...content, { type: 'image' as const, data, mimeType: mediaType }], details }
  }

  /** Each answers with a value that the agent reads as JSON. */
  const actions: Record<string, ((call: Call) => Promise<unknown>) | undefined> = {
    list: installed,
    read: async () => filesLast(await drafts.draft(setupId)),
    'read-skill': ({ server }) => skill(server),
    prepare: async ({ input }) => filesLast(await prepare(input)),
    test: ({ server }) => drafts.testForAgent(setupId, server ?? ''),
    logs,
    // The outer `input` names the target and its inner `input` is handed to the code: {tool:
    // "greet", input: {n: 1}} runs `greet` with {n: 1}.
    run: async ({ input, signal }) =>
      runs.runDraft(setupId, draftRunInput(input), asRecord(input).input, signal),
  }

  return defineTool({
    name: 'plugin_manage',
    label: 'Manage plugin',
    description: DESCRIPTION,
    parameters: Type.Object({
      action: Type.Enum(['list', 'read', 'read-skill', 'prepare', 'test', 'logs', 'run', 'preview']),
      id: Type.Optional(Type.String()),
      server: Type.Optional(Type.String()),
      input: Type.Optional(Type.Unknown()),
    }),
    async execute(_callId, { action, id, server, input }, signal) {
      // An empty id passes as if it were left out.
      if (id) throw new Error('This session works on its own draft; omit id')
      const call = { server, input, signal }
      // Has to come before the lookup, since the table has no entry for "preview".
      if (action === 'preview') return preview(call)
      const act = actions[action]
      // An action added to the enum but not to the table ends here.
      if (!act) throw new Error(`Unknown action: ${action}`)
      // The cut is made on finished JSON, so a long answer may no longer parse.
      return textResult(cutToolText(JSON.stringify(await act(call))), {})
    },
  })
}

/** A long answer is cut, and the errors matter more than the thousandth file. */
function filesLast({ files, ...view }: PluginDraftView) {
  // `JSON.stringify` writes these keys in the order they were added, so `files` lands at the end,
  // where the cut falls first.
  return { ...view, files }
}

/** Exactly one of the three names says what to run. */
function draftRunInput(input: unknown): DraftRunTarget {
  const { tool, command, hook } = asRecord(input)
  // Values that aren't strings are dropped: {tool: "a", command: 3} leaves only `tool`. An empty
  // string still counts as a name.
  const named = Object.entries({ tool, command, hook }).filter(([, name]) => typeof name === 'string')
  if (named.length !== 1) throw new Error('Name one of tool, command or hook to run')
  // The cast holds only because of the count above: exactly one key is left.
  return Object.fromEntries(named) as DraftRunTarget
}
