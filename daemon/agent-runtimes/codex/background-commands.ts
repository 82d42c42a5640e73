import { optionalText } from '#shared/core/outside-values.ts'
import { AgentRefusal } from '../../agent/agent-manager/refusal.ts'
import type { NativeActivityStore } from '../session/native-activity.ts'
import { commandText, idOf, type Params } from './protocol.ts'

const TERMINAL_POLL_MS = 2000
const MAX_COMMAND_OUTPUT = 4000
const MAX_COMMANDS = 200

export interface TerminalControl {
  /** The thread's background terminals that still live. */
  terminals(threadId: string): Promise<{ itemId: string; processId?: string }[]>
  terminate(threadId: string, processId: string): Promise<unknown>
}

interface Command {
  threadId: string
  itemId: string
  turnId?: string
  command: string
  output: string
  /** The command has outlasted its turn and is shown as a task. */
  background: boolean
  processId?: string
  /** The person is stopping it, so the exit code of its killed process is no failure. */
  stopping?: boolean
}

/** Follows every command, since any may outlast its turn. Codex doesn't always report the end of those, so it is polled. */
export class BackgroundCommands {
  readonly #store: NativeActivityStore
  readonly #control: TerminalControl
  /** By item id, oldest first. */
  readonly #commands = new Map<string, Command>()
  #timer?: NodeJS.Timeout
  #isChecking = false

  constructor(store: NativeActivityStore, control: TerminalControl) {
    this.#store = store
    this.#control = control
  }

  started(threadId: string, turnId: string | undefined, item: Params) {
    const itemId = idOf(item)
    if (!itemId || this.#commands.has(itemId) || item.status !== 'inProgress') return
    const [command, processId] = [commandText(item.command), optionalText(item.processId)]
    this.#commands.set(itemId, {
      threadId,
      itemId,
      turnId,
      command,
      processId,
      output: '',
      background: false,
    })
    if (this.#commands.size <= MAX_COMMANDS) return
    this.#commands.delete(this.#commands.values().find(({ background }) => !background)!.itemId)
  }

  output({ itemId, delta }: Params) {
    const command = this.#commands.get(optionalText(itemId) ?? '')
    if (!command || typeof delta !== 'string') return
    command.output = (command.output + delta).slice(-MAX_COMMAND_OUTPUT)
    if (command.background) this.#store.output(taskId(command), delta)
  }

  completed({ id, aggregatedOutput, status, exitCode }: Params) {
    const command = this.#commands.get(optionalText(id) ?? '')
    if (!command) return
    if (!command.output) this.#store.output(taskId(command), optionalText(aggregatedOutput) ?? '')
    const isFailed = status === 'failed' || (typeof exitCode === 'number' && exitCode !== 0)
    this.#finish(command, isFailed && !command.stopping ? 'failed' : 'completed')
  }

  /** Call at a turn's end: its commands that still run become tasks. */
  moveToBackground(threadId: string, turnId: string | undefined) {
    for (const command of this.#commands.values()) {
      if (command.background || command.threadId !== threadId) continue
      if (turnId && command.turnId && command.turnId !== turnId) continue
      command.background = true
      const { command: title, output, processId } = command
      this.#store.run(taskId(command), 'terminal', { title, output, canCancel: Boolean(processId) })
      this.#scheduleCheck(0)
    }
  }

  /** Ends what a stopped turn runs, even unreported. Commands that earlier turns left in the background go on. */
  async endTurn(threadId: string, turnId: string) {
    try {
      const terminals = await this.#control.terminals(threadId)
      await Promise.all(
        terminals.flatMap(({ itemId, processId }) =>
          processId && !this.#commands.get(itemId)?.background
            ? this.#control.terminate(threadId, processId)
            : [],
        ),
      )
    } catch {
      this.moveToBackground(threadId, turnId) // as tasks, the person can still stop them
    }
  }

  /** Returns whether the task is a background command's. */
  async terminate(id: string): Promise<boolean> {
    const command = this.#background().find((each) => taskId(each) === id)
    if (!command) return false
    if (!command.processId) throw new AgentRefusal("Codex has not identified this command's process")
    command.stopping = true
    await this.#control.terminate(command.threadId, command.processId).catch((error: unknown) => {
      command.stopping = false
      throw error
    })
    this.#scheduleCheck(0)
    return true
  }

  async terminateAll(): Promise<void> {
    await Promise.allSettled(
      [...this.#commands.values()].flatMap(({ threadId, processId }) =>
        processId ? this.#control.terminate(threadId, processId) : [],
      ),
    )
  }

  forget() {
    clearTimeout(this.#timer)
    this.#commands.clear()
  }

  #background(): Command[] {
    return [...this.#commands.values()].filter(({ background }) => background)
  }

  #scheduleCheck(delay: number) {
    if (this.#isChecking) return // that check schedules the next
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.#check(), delay).unref()
  }

  async #check() {
    this.#isChecking = true
    const byThread = Map.groupBy(this.#background(), ({ threadId }) => threadId)
    // A thread whose list can't be read is asked again by the next check.
    await Promise.allSettled(
      [...byThread].map(([threadId, commands]) => this.#checkThread(threadId, commands)),
    )
    this.#isChecking = false
    if (this.#background().length > 0) this.#scheduleCheck(TERMINAL_POLL_MS)
  }

  async #checkThread(threadId: string, commands: Command[]) {
    const terminals = await this.#control.terminals(threadId)
    for (const command of commands) {
      const live = terminals.find(({ itemId }) => itemId === command.itemId)
      if (!live) this.#finish(command, 'completed')
      else if (live.processId && !command.processId) {
        command.processId = live.processId
        this.#store.offerCancel(taskId(command), true)
      }
    }
  }

  #finish(command: Command, status: 'completed' | 'failed') {
    this.#commands.delete(command.itemId)
    this.#store.finish(taskId(command), status)
  }
}

function taskId({ threadId, itemId }: Command): string {
  return `terminal:${threadId}:${itemId}`
}
