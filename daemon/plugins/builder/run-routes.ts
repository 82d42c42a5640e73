/*
 * Runs a draft's code over HTTP in two ways: as a page command, whose failure becomes an HTTP
 * error, and as a trial, whose failed run comes back as an ordinary outcome with `ok: false`. Both
 * find the workspace's project, refuse early if the code may not run, and then go through `run`,
 * which turns a failed outcome into an exception. Trials are also registered in `tries`, through
 * which the DELETE route aborts them.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import { DraftCommandBody, DraftRunBody, type DraftRunTarget } from '#shared/plugins/builder/api.ts'
import type { DraftRunOutcome } from '#shared/plugins/builder/draft.ts'
import { draftPlugin } from '#shared/plugins/builder/plugin-setup.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { clientSignal } from '../../core/http/client-signal.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import type { PluginWrites } from '../pages/writes/plugin-writes.ts'
import type { DraftRuns } from './draft-runs.ts'
import type { PluginSetupManager } from './plugin-setup.ts'

interface Services {
  workspaces: PluginSetupManager
  runs: DraftRuns
  writes: PluginWrites
  projects: { get(id: string): ProjectRecord | undefined }
}

type FailedRun = Extract<DraftRunOutcome, { ok: false }>

/** Thrown inside a recorded change, so that the change counts as failed too. */
class DraftRunFailure extends Error {
  readonly outcome: FailedRun

  constructor(outcome: FailedRun) {
    // `||` rather than `??`, so that an empty error text gets the fallback too.
    super(outcome.error || "The draft's code failed")
    this.outcome = outcome
  }
}

/** Runs of a draft's code for its pages and for the person. What they do to files can be undone. */
export function draftRunRoutes(server: HttpServer, { workspaces, runs, writes, projects }: Services) {
  // A set of objects, not a map by id: one workspace may have several trials under way, and each
  // must remove only its own entry.
  const tries = new Set<{ id: string; stop: AbortController }>()

  async function projectOf(id: string) {
    const workspace = await workspaces.read(id).catch(() => undefined)
    const project = workspace && projects.get(workspace.projectId)
    if (!project) throw new RequestError(404, 'Plugin workspace not found')
    return project
  }

  /** Before anything is recorded, so that a run which can't happen takes no snapshot. */
  async function refuseRun(id: string) {
    // A check that itself fails also refuses the run, with its error message as the reason.
    const refusal = await runs.runRefusal(id).catch(errorMessage)
    if (refusal !== undefined) throw new RequestError(409, refusal)
  }

  async function run(id: string, target: DraftRunTarget, input: unknown, signal: AbortSignal) {
    const outcome = await runs.runDraft(id, target, input, signal)
    if (!outcome.ok) throw new DraftRunFailure(outcome)
    // JSON leaves out a property that is `undefined`; `null` keeps `result` in the reply.
    return { ...outcome, result: outcome.result ?? null }
  }

  route(
    server,
    'POST /plugins/setup-sessions/:id/page-commands',
    { body: DraftCommandBody },
    async ({ params: { id }, body: { command, input } }, reply) => {
      const project = await projectOf(id)
      const declared = await runs.draftCommand(id, command)
      if (!declared) throw new RequestError(404, `The draft has no command ${command}`)
      if (!declared.isCode) throw new RequestError(409, `${command} runs in the app, not in the draft's code`)
      await refuseRun(id)

      const signal = clientSignal(reply)
      const call = async () => (await run(id, { command }, input, signal)).result
      // Without file changes there is nothing to undo, so the call skips `writes` and builds the
      // `{ result }` reply itself.
      if (!declared.changesFiles) return { result: await call().catch(refusedAs(409)) }
      const action = { plugin: draftPlugin(id), action: `command:${command}`, title: command }
      return await writes.run(project, action, call).catch(refusedAs(409))
    },
  )
  route(
    server,
    'POST /plugins/setup-sessions/:id/run',
    { body: DraftRunBody },
    async ({ params: { id }, body }, reply): Promise<DraftRunOutcome> => {
      const stop = new AbortController()
      const signal = AbortSignal.any([clientSignal(reply), stop.signal])
      const current = { id, stop }
      // Registered before the first wait, so that a DELETE which arrives during the checks already
      // finds the trial.
      tries.add(current)
      try {
        const project = await projectOf(id)
        await refuseRun(id)
        const { input, ...target } = body
        // What remains beside `input` names the target: `{ command: 'build', input: 1 }` leaves `{
        // command: 'build' }`, and the title becomes "Try build".
        const [name] = Object.values(target) as string[]
        const action = { plugin: draftPlugin(id), action: 'draft-run', title: `Try ${name}` }
        return (await writes.run(project, action, () => run(id, target, input, signal))).result
      } catch (error) {
        // The order matters: code that ran and failed keeps its own outcome and log, even after a
        // stop. Only `stop` is asked next, so a lost client isn't reported as a stopped trial.
        if (error instanceof DraftRunFailure) return error.outcome
        if (stop.signal.aborted) return { ok: false, error: 'Stopped before it began', log: [] }
        return refusedAs(409)(error)
      } finally {
        tries.delete(current)
      }
    },
  )
  route(server, 'DELETE /plugins/setup-sessions/:id/run', {}, ({ params }) => {
    for (const { id, stop } of tries) if (id === params.id) stop.abort()
  })
}
