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
  stop: AbortController
}

interface RunControls {
  /** Aborts when the person stops the command. */
  signal: AbortSignal
  showProgress: (message: string, url?: string) => void
}

/** The commands that run in each project, as all its windows show them. None ends with the window that asked for it. */
export class RunningCommands {
  #events: Pick<RuntimeEventBus, 'publish'>
  #shown = new Set<Run>()
  #closing = new AbortController()

  constructor(events: Pick<RuntimeEventBus, 'publish'>) {
    this.#events = events
  }

  list(projectId: string): RunningPluginCommand[] {
    return [...this.#shown].filter((run) => run.projectId === projectId).map(({ command }) => command)
  }

  /** Does nothing when the command has ended already. */
  stop(projectId: string, id: string) {
    const run = [...this.#shown].find((each) => each.projectId === projectId && each.command.id === id)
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
    const run: Run = { projectId, command: { id: randomUUID(), ...work }, stop: new AbortController() }
    const show = setTimeout(() => {
      this.#shown.add(run)
      this.#publish(projectId)
    }, SHOWN_AFTER_MS)
    const end = (outcome: object) => {
      clearTimeout(show)
      if (!this.#shown.delete(run)) return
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

  /** Stops all commands, since the service can't close before they are answered. */
  close() {
    this.#closing.abort()
  }

  #change(run: Run, change: Partial<RunningPluginCommand>) {
    run.command = { ...run.command, ...change }
    if (this.#shown.has(run)) this.#publish(run.projectId)
  }

  #publish(projectId: string) {
    this.#events.publish(projectId, 'plugin.commands.running', { commands: this.list(projectId) })
  }
}
