import { randomUUID } from 'node:crypto'
import { errorMessage } from '#shared/core/error-message.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { knownError } from '#shared/core/known-errors.ts'
import type { PluginCommandAnswer } from '#shared/plugins/api.ts'
import type { PluginWork, RunningPluginCommand } from '#shared/plugins/plugin-views.ts'

/** A page may run many short commands, whose names nobody could read. */
const SHOWN_AFTER_MS = 1000

interface Run {
  projectId: string
  command: RunningPluginCommand
  isShown: boolean
  stop: AbortController
  ended: PromiseWithResolvers<void>
}

interface RunControls {
  /** Aborts when the person stops the command. */
  signal: AbortSignal
  showProgress: (message: string, url?: string) => void
}

/** The commands that run in each project, as all its windows show them. None ends with the window that asked for it. */
export class RunningCommands {
  #events: Pick<RuntimeEventBus, 'publish'>
  #runs = new Set<Run>()
  #closing = new AbortController()

  constructor(events: Pick<RuntimeEventBus, 'publish'>) {
    this.#events = events
  }

  list(projectId: string): RunningPluginCommand[] {
    return this.#shown(projectId).map(({ command }) => command)
  }

  /** Does nothing when the command has ended already. */
  stop(projectId: string, id: string) {
    const run = this.#shown(projectId).find(({ command }) => command.id === id)
    if (!run) return
    this.#change(run, { stopping: true })
    run.stop.abort()
  }

  /** `client` aborts when whoever asked has gone. The project's windows are then told how the command ended. */
  async run(
    projectId: string,
    work: PluginWork,
    client: AbortSignal,
    operation: (controls: RunControls) => Promise<PluginCommandAnswer>,
  ): Promise<PluginCommandAnswer> {
    const run: Run = {
      projectId,
      command: { id: randomUUID(), ...work },
      isShown: false,
      stop: new AbortController(),
      ended: Promise.withResolvers(),
    }
    this.#runs.add(run)
    const show = setTimeout(() => {
      run.isShown = true
      this.#publish(projectId)
    }, SHOWN_AFTER_MS)
    const end = (outcome: object) => {
      clearTimeout(show)
      this.#runs.delete(run)
      run.ended.resolve()
      if (!run.isShown) return
      this.#publish(projectId)
      if (client.aborted) this.#events.publish(projectId, 'plugin.command.ended', { ...work, ...outcome })
    }
    try {
      const answer = await operation({
        signal: AbortSignal.any([run.stop.signal, this.#closing.signal]),
        showProgress: (message, url) => this.#change(run, { message, ...(url && { url }) }),
      })
      const { result: _result, ...outcome } = answer
      end(outcome)
      return answer
    } catch (error) {
      end({ error: errorMessage(error), ...knownError(error) })
      throw error
    }
  }

  /** Stops all commands, and waits until what they have changed is recorded. */
  async close(): Promise<void> {
    this.#closing.abort()
    await Promise.all([...this.#runs].map(({ ended }) => ended.promise))
  }

  #shown(projectId: string): Run[] {
    return [...this.#runs].filter((run) => run.isShown && run.projectId === projectId)
  }

  #change(run: Run, change: Partial<RunningPluginCommand>) {
    run.command = { ...run.command, ...change }
    if (run.isShown) this.#publish(run.projectId)
  }

  #publish(projectId: string) {
    this.#events.publish(projectId, 'plugin.commands.running', { commands: this.list(projectId) })
  }
}
