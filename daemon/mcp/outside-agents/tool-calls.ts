/*
 * Runs one tool call of an outside agent and turns whatever happens into an outcome. Calls about
 * projects and jobs are answered here or by the job store; any other name must be a plugin tool or
 * be listed for outside use, and needs a current project. The tool is then looked up afresh for
 * that project and run through a bridge with the project's hooks. Generations go through the job
 * store, while other tools end with the request.
 */
import { isAbsolute } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { asRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ToolBridge } from '../../agent-runtimes/session/tool-bridge.ts'
import type { ToolHooks } from '../../agent/tool-hooks.ts'
import { GENERATION_TOOL_NAMES } from '../../tools/agent-tools/active-tools.ts'
import type { ToolDefinition } from '../../tools/tool-definition.ts'
import type { ClientSession, ClientSessions } from './client-sessions.ts'
import type { GenerationJobs } from './generation-jobs.ts'
import { failure, jsonOutcome, type Outcome } from './outcomes.ts'
import { EXTERNAL_PROJECT_TOOLS } from './tool-catalogue.ts'

/** The application's own names never have two underscores. */
const PLUGIN_TOOL = /^[a-z0-9-]+__[a-z0-9-]+__[a-z0-9_]+$/
const NO_PROJECT =
  'No Brivalto project is selected. Work in a project folder, or call list_projects and open_project.'
const UNAVAILABLE_HINTS = new Map([
  ['browser_use', 'It needs this project open in the Brivalto desktop app.'],
  ['game_use', 'It needs the Brivalto desktop app and a project with a game preview.'],
])

/** Where the tools of a project come from. */
export interface ProjectTools {
  projects: () => readonly ProjectRecord[]
  tools: (project: ProjectRecord, sessionId: string) => Promise<ToolDefinition[]>
  pluginTools: (project: ProjectRecord) => Promise<ToolDefinition[]>
  toolHooks: (project: ProjectRecord) => ToolHooks
}

interface Services extends ProjectTools {
  sessions: ClientSessions
  jobs: GenerationJobs
}

export interface ToolCall {
  name: string
  /** As the client sent them. */
  args: unknown
  /**
   * Joins the session's id and the message's id, so equal message ids from two clients stay apart.
   */
  callId: string
  /** Aborts when the client leaves or loses its access. */
  signal: AbortSignal
}

/** Every failure is an outcome: the launcher would take any other answer for a call that may have run. */
export async function callTool(services: Services, session: ClientSession, call: ToolCall): Promise<Outcome> {
  const { sessions, jobs } = services
  const args = asRecord(call.args)
  try {
    switch (call.name) {
      case 'list_projects':
        return jsonOutcome({
          projects: services
            .projects()
            .map((project) => ({ ...describe(project), current: project.id === session.projectId })),
        })
      case 'open_project':
        // The `await` in these returns matters: without it a rejection would leave the `try` block
        // unseen by the `catch`.
        return await openProject(services, session, args.project)
      case 'get_project': {
        // Looked up in the present list, so a project that has since left it counts as none
        // selected.
        const project = sessions.project(session)
        return project ? jsonOutcome(describe(project)) : failure(NO_PROJECT)
      }
      case 'get_job':
      case 'wait_job':
      case 'cancel_job':
        return await jobs.call(call.name, args)
      default:
        return await callProjectTool(services, session, call)
    }
  } catch (error) {
    return failure(errorMessage(error))
  }
}

async function openProject({ projects, sessions }: Services, session: ClientSession, wanted: unknown) {
  const name = typeof wanted === 'string' ? wanted : ''
  // Only an absolute path or a `file:` address is looked up on disk. For example, `fox` can match
  // an ID only, while `/work/fox/src` can also find the project whose folder holds it. A relative
  // path would depend on the daemon's own working directory.
  const isLocation = isAbsolute(name) || name.startsWith('file:')
  const project =
    projects().find(({ id }) => id === name) ?? (isLocation ? await sessions.projectAt(name) : undefined)
  if (!project)
    return failure(
      `No Brivalto project has the ID or contains the folder ${name}. Call list_projects to see them.`,
    )
  // Set before `bind`, which may wait for the release of the earlier project. A request that is
  // following the client's folders meanwhile sees the flag and doesn't change the project back.
  session.isExplicit = true
  await sessions.bind(session, project.id)
  return jsonOutcome(describe(project))
}

async function callProjectTool(services: Services, session: ClientSession, call: ToolCall): Promise<Outcome> {
  const { name, args, callId, signal } = call
  // For example, `acme__kit__look` has the three parts of a plugin tool, while `generate_image`
  // has none of the double underscores and must be in the set.
  const isPluginTool = PLUGIN_TOOL.test(name)
  if (!isPluginTool && !EXTERNAL_PROJECT_TOOLS.has(name)) return failure(`Tool ${name} is not available`)
  const project = services.sessions.project(session)
  if (!project) return failure(NO_PROJECT)

  // Only the source that can hold the name is asked. The application's tools are made for this
  // session's id, the same id under which a project is later released.
  const tools = isPluginTool ? await services.pluginTools(project) : await services.tools(project, session.id)
  const tool = tools.find((each) => each.name === name)
  if (!tool) return failure(unavailable(name, project, isPluginTool))
  signal.throwIfAborted() // or a paid generation would start for a client that has gone
  const bridge = new ToolBridge([tool], { hooks: services.toolHooks(project), source: 'external' })
  const run = (until: AbortSignal) => bridge.call(name, args, callId, until)
  // A generation gets the job's signal in place of the request's, so it goes on when the client
  // leaves. Any other tool is aborted with its request.
  return GENERATION_TOOL_NAMES.has(name) ? services.jobs.start(name, run) : run(signal)
}

function unavailable(name: string, project: ProjectRecord, isPluginTool: boolean) {
  if (isPluginTool)
    return `Tool ${name} is not available for project ${project.name}. Its plugin may be off, not allowed in this project, or not installed.`
  const hint = UNAVAILABLE_HINTS.get(name) ?? ''
  // Without a hint the text would end in a space, which `trimEnd` removes.
  return `Tool ${name} is not available for project ${project.name} (${project.type}). ${hint}`.trimEnd()
}

/**
 * Names the fields one by one, so that nothing else in the project record reaches the client.
 */
function describe({ id, name, type, workspacePath }: ProjectRecord) {
  return { id, name, type, workspacePath }
}
