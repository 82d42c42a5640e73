/*
 * Connects `PluginHooks` to the rest of the daemon. On the way in, it turns events about projects,
 * turns, assets and builds into hook calls on the project's workspace folder. On the way out, it
 * publishes plugins' notices on the event bus, writes failures to the logs and puts the tool
 * gate's questions to the person in the conversation. Announcements are started without being
 * awaited, while `beforeImage` and the tool gate hold up their caller until the plugins have
 * answered.
 */
import type { FastifyBaseLogger } from 'fastify'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import { HOOK_CHANGES_MAX } from '#shared/plugins/host/plugin-hooks.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { pluginToolApprovalRequest } from '../../agent/tool-hooks.ts'
import type { ToolRequest } from '../../tools/runner/tool-request.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { PluginHooks } from './plugin-hooks.ts'

export interface ProjectHookNeeds {
  events: RuntimeEventBus
  projects: { get(id: string): ProjectRecord | undefined }
  log: FastifyBaseLogger
  /** Asks the person in a conversation's running turn. */
  askApproval: (
    projectId: string,
    conversationId: string,
    requestId: string,
    request: ApprovalRequest,
    signal: AbortSignal,
  ) => Promise<ApprovalDecision>
}

/**
 * The part of a finished turn that plugins may learn about.
 */
interface EndedTurn {
  conversationId: string
  status: string
  changes: { path: string; kind: string }[]
}

/** The plugins' hooks, in the shapes in which the other subsystems announce a project's events. */
export function projectHooks(
  services: PluginServices,
  { events, projects, log, askApproval }: ProjectHookNeeds,
) {
  const hooks = new PluginHooks({
    approvals: services.approvals,
    resolve: (folder) => services.resolve(folder),
    native: services.native,
    // Hooks know a project by its folder but the bus by its id, so the folder is looked up first.
    // If no project is found there, the notice is dropped.
    onNotice: (folder, notice) =>
      void services
        .projectAt(folder)
        .then((project) => project && events.publish(project.id, 'plugin.notice', notice)),
    onError(plugin, event, err) {
      log.warn({ err, plugin, event }, 'A plugin hook failed')
      // The host manager logs a failed call itself, and a refusal of the gate is not the plugin's failure.
      if (err instanceof ExtensionHostError) return
      services.logs.add(plugin, {
        level: 'error',
        source: 'call',
        text: `Hook ${event} failed: ${errorMessage(err)}`,
      })
    },
  })

  return {
    hooks,

    toolHooks: (project: ProjectRecord, conversationId: string) =>
      hooks.tools(project.workspacePath, async ({ plugin, call, reason, remember }, signal) => {
        // The question's id below joins plugin and call, so two plugins that ask about the same
        // tool call get separate questions.
        const request = pluginToolApprovalRequest(plugin, call, reason, remember)
        const decision = await askApproval(
          project.id,
          conversationId,
          `plugin:${plugin}:${call.callId}`,
          request,
          signal,
        )
        // The gate expects `allow-always` as it stands and otherwise a boolean: `allow` becomes
        // true, and any other decision false.
        return decision === 'allow-always' ? decision : decision === 'allow'
      }),

    beforeImage: async (request: ToolRequest, projectId: string) => {
      const project = projects.get(projectId)
      // An unknown project id has no plugins to ask, so the request passes unchanged.
      return project ? hooks.beforeImage(project.workspacePath, request) : request
    },

    onAssetAdded: (project: ProjectRecord, asset: object) =>
      void hooks.notify(project.workspacePath, 'asset.added', asset),

    // Plugins get at most `HOOK_CHANGES_MAX` changes, the first ones in the turn's order.
    // Rebuilding each with its path and kind keeps other properties of the objects from reaching
    // them.
    onTurnEnded: (project: ProjectRecord, { conversationId, status, changes }: EndedTurn) =>
      void hooks.notify(project.workspacePath, 'turn.completed', {
        conversationId,
        status,
        changes: changes.slice(0, HOOK_CHANGES_MAX).map(({ path, kind }) => ({ path, kind })),
      }),

    buildNotices: {
      // Announces the start at once and returns the function that reports the outcome. The
      // `purpose` is remembered from the start, so the caller needn't repeat it.
      started({ workspacePath }: ProjectRecord, purpose: 'publish' | 'export') {
        const heard = hooks.notify(workspacePath, 'build.started', { purpose })
        // A build that fails at once must not overtake its own start.
        return (outcome: object) =>
          void heard.then(() => hooks.notify(workspacePath, 'build.completed', { purpose, ...outcome }))
      },
    },
  }
}
