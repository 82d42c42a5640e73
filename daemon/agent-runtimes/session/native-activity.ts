/*
 * Keeps the live state of one conversation's tasks and approval requests and hands out snapshots
 * of it. Calls that start, feed and finish tasks change the map of tasks, while each open approval
 * is a promise that an answer, a withdrawal or the end of its task resolves through one shared
 * path. Changes schedule a publish on a single timer, and the earliest due time wins. Closing ends
 * what is open, publishes undefined and stops later publishes.
 */
import { randomUUID } from 'node:crypto'
import type { NativeActivity, NativeApproval, NativeTask } from '#shared/agent/native-activity.ts'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { AgentRefusal } from '../../agent/agent-manager/refusal.ts'

const STATE_PUBLISH_MS = 120
/**
 * Output alone can wait this long. A state change in the meantime brings the publish forward and
 * takes the output along.
 */
const OUTPUT_PUBLISH_MS = 1000
const MAX_OUTPUT = 4000
/**
 * Finished tasks make room at this size. Running ones are never removed, so the map can grow
 * beyond it.
 */
const MAX_TASKS = 80
const MAX_FINISHED_SHOWN = 20
const MAX_TITLE = 500
const MAX_DESCRIPTION = 2000

interface Task extends Omit<NativeTask, 'canCancel'> {
  output: string
  stopping: boolean
  /**
   * Whether the agent offers a stop at all. The published canCancel is worked out from this, the
   * status and a stop already under way.
   */
  cancelOffered: boolean
}

interface PendingApproval {
  /** The agent's own request id, by which it may withdraw the request. */
  rpcId: string | number
  item: NativeApproval
  /**
   * Resolves the promise that ask returned.
   */
  settle: (decision: ApprovalDecision | undefined) => void
}

type TaskDetails = Pick<NativeTask, 'title' | 'description' | 'output' | 'canCancel'>

/** One conversation's subagents and background commands, with their open approvals. Publishes a burst of changes once. */
export class NativeActivityStore {
  readonly #publish?: (activity: NativeActivity | undefined) => void
  /** Oldest first. */
  readonly #tasks = new Map<string, Task>()
  /**
   * Keyed by the requestId made here, which the answer names. A withdrawal has to search by rpcId
   * instead.
   */
  readonly #approvals = new Map<string, PendingApproval>()
  #scheduled?: { timer: NodeJS.Timeout; due: number }
  #closed = false

  constructor(publish?: (activity: NativeActivity | undefined) => void) {
    this.#publish = publish
  }

  hasRunningTasks(): boolean {
    return this.#tasks.values().some(isRunning)
  }

  snapshot(): NativeActivity {
    const newestFirst = [...this.#tasks.values()].reverse()
    const finished = newestFirst.filter((task) => !isRunning(task)).slice(0, MAX_FINISHED_SHOWN)
    return {
      tasks: [...newestFirst.filter(isRunning), ...finished].map(shownTask),
      approvals: Array.from(this.#approvals.values(), ({ item }) => item),
    }
  }

  /** Starts a task, updates a running one, or runs a finished one again. */
  run(id: string, kind: NativeTask['kind'], { title, description, output, canCancel }: TaskDetails = {}) {
    if (this.#closed) return
    const known = this.#tasks.get(id)
    // A running task is changed in place. A finished one is replaced by a fresh record that keeps
    // its kind, title, description and offer to cancel, but not its output.
    const task = known && isRunning(known) ? known : this.#start(known ?? { id, kind, cancelOffered: false })
    if (title !== undefined) task.title = title.slice(0, MAX_TITLE)
    if (description !== undefined) task.description = description.slice(0, MAX_DESCRIPTION)
    // Replaces the output instead of adding to it, with the same line breaks and limit as appended
    // text.
    if (output !== undefined) task.output = appendOutput('', output)
    if (canCancel !== undefined) task.cancelOffered = canCancel
    this.#changed()
  }

  offerCancel(id: string, offered: boolean) {
    const task = this.#tasks.get(id)
    if (!task || task.cancelOffered === offered) return
    task.cancelOffered = offered
    this.#changed()
  }

  output(id: string, text: string) {
    const task = this.#tasks.get(id)
    if (!task || !text) return
    // Text that arrives after the task has finished is still added.
    task.output = appendOutput(task.output, text)
    this.#changed(OUTPUT_PUBLISH_MS)
  }

  finish(id: string, status: Exclude<NativeTask['status'], 'running'>) {
    const task = this.#tasks.get(id)
    // The first final status stays, which lets a disconnect call this for every task.
    if (!task || !isRunning(task)) return
    // A task that completes after a stop counts as cancelled, while one that fails keeps "failed".
    task.status = task.stopping && status === 'completed' ? 'cancelled' : status
    task.stopping = false
    this.#withdrawWhere(({ item }) => item.taskId === id)
    this.#changed()
  }

  /** The person's stop. `send` asks the agent; the task stays stopping until the driver finishes it. */
  async cancel(id: string, send: () => Promise<unknown>): Promise<void> {
    const task = this.#tasks.get(id)
    if (!task || !canCancel(task)) throw new AgentRefusal('This task cannot be stopped')
    // Set before sending, so that a second stop is refused while the first is on its way.
    task.stopping = true
    this.#changed()
    try {
      await send()
    } catch (error) {
      task.stopping = false
      this.#changed()
      throw error
    }
  }

  /** Resolves to `undefined` when the request ends without a decision. */
  async ask(
    taskId: string,
    rpcId: string | number,
    title: string,
    request: ApprovalRequest,
  ): Promise<ApprovalDecision | undefined> {
    if (this.#tasks.get(taskId)?.status !== 'running') return undefined
    const item = { requestId: randomUUID(), taskId, title, request }
    // The publish runs from a timer, and the promise below registers the approval at once, so the
    // snapshot already contains it.
    this.#changed()
    return new Promise((settle) => this.#approvals.set(item.requestId, { rpcId, item, settle }))
  }

  /** Returns whether the request was pending. */
  answer(requestId: string, decision: ApprovalDecision): boolean {
    const approval = this.#approvals.get(requestId)
    if (!approval) return false
    if (decision === 'allow-always' && !approval.item.request.always)
      throw new AgentRefusal('This request can only be allowed once')
    // Settling removes the approval, so a second answer to the same request returns false.
    this.#settle(approval, decision)
    return true
  }

  withdraw(rpcId: string | number) {
    this.#withdrawWhere((approval) => approval.rpcId === rpcId)
  }

  /** Call when the connection to the agent is lost. */
  disconnect() {
    for (const id of this.#tasks.keys()) this.finish(id, 'interrupted')
    this.#changed()
  }

  close() {
    if (this.#closed) return
    // Finishes the running tasks first, which resolves the open approvals so that no caller of ask
    // keeps waiting. The timer this may start is cleared below.
    this.disconnect()
    this.#closed = true
    clearTimeout(this.#scheduled?.timer)
    this.#publish?.(undefined)
  }

  #start(from: Omit<Task, 'output' | 'status' | 'stopping'>): Task {
    const task: Task = { ...from, output: '', status: 'running', stopping: false }
    // Setting an existing key would keep its old place in the map. Deleting it first moves a
    // restarted task to the newest end.
    const isNew = !this.#tasks.delete(task.id)
    this.#tasks.set(task.id, task)
    // The 81st task pushes out the oldest finished one, if there is one. A restart does not add to
    // the size and removes nothing.
    if (isNew && this.#tasks.size > MAX_TASKS) {
      const oldest = this.#tasks.values().find((each) => !isRunning(each))
      if (oldest) this.#tasks.delete(oldest.id)
    }
    return task
  }

  #withdrawWhere(matches: (approval: PendingApproval) => boolean) {
    // A map can lose entries while it is iterated, so settling inside the loop skips none.
    for (const approval of this.#approvals.values()) if (matches(approval)) this.#settle(approval, undefined)
  }

  #settle({ item, settle }: PendingApproval, decision: ApprovalDecision | undefined) {
    this.#approvals.delete(item.requestId)
    settle(decision)
    this.#changed()
  }

  #changed(delay = STATE_PUBLISH_MS) {
    const publish = this.#publish
    const due = Date.now() + delay
    // Output at 0 ms is due at 1000. A finish at 500 is due at 620 and replaces that timer, while
    // output at 550, due at 1550, leaves it alone.
    if (!publish || this.#closed || (this.#scheduled && this.#scheduled.due <= due)) return
    clearTimeout(this.#scheduled?.timer)
    // The snapshot is taken when the timer fires, so it holds everything changed until then.
    const timer = setTimeout(() => {
      this.#scheduled = undefined
      publish(this.snapshot())
    }, delay)
    // Without unref, a waiting publish would keep the process alive.
    this.#scheduled = { timer: timer.unref(), due }
  }
}

function isRunning({ status }: Task): boolean {
  return status === 'running'
}

function canCancel(task: Task): boolean {
  return task.cancelOffered && isRunning(task) && !task.stopping
}

function shownTask(task: Task): NativeTask {
  const { cancelOffered: _, ...shown } = task
  return { ...shown, canCancel: canCancel(task) }
}

function appendOutput(output: string, text: string): string {
  // Cuts from the front, so the newest output remains.
  return (output + text.replaceAll('\r\n', '\n')).slice(-MAX_OUTPUT)
}
