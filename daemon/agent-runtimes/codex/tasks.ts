import type { NativeActivity } from '#shared/agent/native-activity.ts'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord, ownEntry } from '#shared/core/record.ts'
import { textStart } from '#shared/core/text-start.ts'
import { AgentRefusal } from '../../agent/agent-manager/refusal.ts'
import type { RpcId } from '../processes/json-rpc-process.ts'
import type { NativeActivityStore } from '../session/native-activity.ts'
import { BackgroundCommands, type TerminalControl } from './background-commands.ts'
import { idOf, type Notification, type Params } from './protocol.ts'

export const DEFAULT_SUBAGENT_TITLE = 'Codex subagent'
const MAX_TITLE = 80
const COLLAB_STATUS = {
  completed: 'completed',
  interrupted: 'cancelled',
  shutdown: 'cancelled',
  errored: 'failed',
  notFound: 'failed',
} as const

export interface TaskControl extends TerminalControl {
  /** Routes a subagent's thread to this conversation. */
  bind(threadId: string): void
  interrupt(threadId: string, turnId: string): Promise<void>
}

/** A thread that works for the conversation's own thread, the root. */
export interface Subagent {
  threadId: string
  title: string
  /** Started in a planning turn. */
  readOnly: boolean
  /** The id of the task's running turn. */
  turnId?: string
  /** The root's turn that it works for. */
  rootTurnId?: string
}

/** Follows the work that may outlast a turn, subagents and background commands, as the conversation's tasks. */
export class CodexTasks {
  readonly #store: NativeActivityStore
  readonly #control: TaskControl
  readonly #commands: BackgroundCommands
  /** By thread id. */
  readonly #children = new Map<string, Subagent>()
  #isClosed = false

  constructor(store: NativeActivityStore, control: TaskControl) {
    this.#store = store
    this.#control = control
    this.#commands = new BackgroundCommands(store, control)
  }

  child(threadId: unknown): Subagent | undefined {
    return typeof threadId === 'string' ? this.#children.get(threadId) : undefined
  }

  hasBackgroundWork(): boolean {
    return this.#store.hasRunningTasks()
  }

  snapshot(): NativeActivity {
    return this.#store.snapshot()
  }

  answer(requestId: string, decision: ApprovalDecision): boolean {
    return this.#store.answer(requestId, decision)
  }

  /** Takes a notification of the root or of a subagent. `readOnly` is for the subagents that it starts. */
  notification({ method, params }: Notification, readOnly: boolean) {
    const { threadId, requestId } = params
    if (this.#isClosed || typeof threadId !== 'string') return
    const child = this.child(threadId)
    switch (method) {
      case 'item/started':
      case 'item/completed':
        return this.#readItem(threadId, { method, params }, readOnly)
      case 'item/commandExecution/outputDelta':
        return this.#commands.output(params)
      case 'turn/started':
        return child && this.#turnStarted(child, asRecord(params.turn))
      case 'turn/completed':
        // A stopped turn of the root ends its commands: see `endTurn`.
        if (child || asRecord(params.turn).status !== 'interrupted')
          this.#commands.moveToBackground(threadId, idOf(params.turn))
        return child && this.#turnCompleted(child, asRecord(params.turn))
      case 'thread/closed':
        return this.#store.finish(taskId(threadId), 'interrupted')
      case 'serverRequest/resolved':
        if (typeof requestId === 'string' || typeof requestId === 'number') this.#store.withdraw(requestId)
    }
  }

  /** Resolves to `undefined` when the request ends without a decision. */
  async ask(threadId: string, rpcId: RpcId, request: ApprovalRequest): Promise<ApprovalDecision | undefined> {
    const child = this.child(threadId)
    return child && this.#store.ask(taskId(threadId), rpcId, child.title, request)
  }

  /** The task ends later, when Codex reports it. */
  cancel(id: string): Promise<void> {
    return this.#store.cancel(id, async () => {
      if (await this.#commands.terminate(id)) return
      const child = this.#children.values().find(({ threadId }) => taskId(threadId) === id)
      if (!child?.turnId) throw new AgentRefusal('This task cannot be stopped')
      await this.#control.interrupt(child.threadId, child.turnId)
    })
  }

  /** Ends the commands of a stopped turn. Never rejects. */
  endTurn(threadId: string, turnId: string): Promise<void> {
    return this.#commands.endTurn(threadId, turnId)
  }

  async stopAll(): Promise<void> {
    const interrupts = [...this.#children.values()].flatMap(({ threadId, turnId }) =>
      turnId ? this.#control.interrupt(threadId, turnId) : [],
    )
    await Promise.allSettled([this.#commands.terminateAll(), ...interrupts])
  }

  /** Call when the server has exited. The notifications of a restarted one are read again. */
  disconnect() {
    this.#commands.forget()
    for (const child of this.#children.values()) child.turnId = undefined
    this.#store.disconnect()
  }

  close() {
    this.#isClosed = true
    this.disconnect()
    this.#store.close()
  }

  #readItem(threadId: string, { method, params }: Notification, readOnly: boolean) {
    const item = asRecord(params.item)
    const isCompleted = method === 'item/completed'
    switch (item.type) {
      case 'subAgentActivity':
        return this.#readActivity(item, readOnly)
      case 'collabAgentToolCall':
        return this.#readCollaboration(item, readOnly)
      case 'commandExecution':
        if (isCompleted) return this.#commands.completed(item)
        return this.#commands.started(threadId, optionalText(params.turnId), item)
      case 'agentMessage':
        if (isCompleted && typeof item.text === 'string')
          this.#store.output(taskId(threadId), `${item.text}\n`)
    }
  }

  #readActivity({ kind, agentThreadId, agentPath }: Params, readOnly: boolean) {
    const name = optionalText(agentPath)?.split('/').findLast(Boolean)
    if (kind === 'started') this.#register(agentThreadId, name === 'root' ? undefined : name, readOnly)
    // How Codex reports a subagent that was stopped after its parent's turn.
    if (kind === 'interrupted' && typeof agentThreadId === 'string')
      this.#store.finish(taskId(agentThreadId), 'cancelled')
  }

  #readCollaboration({ tool, receiverThreadIds, prompt, agentsStates }: Params, readOnly: boolean) {
    if (tool === 'spawnAgent') {
      const [firstLine = ''] = (optionalText(prompt) ?? '').trim().split('\n', 1)
      for (const threadId of asList(receiverThreadIds))
        this.#register(threadId, textStart(firstLine.trim(), MAX_TITLE), readOnly)
    }
    for (const [threadId, state] of Object.entries(asRecord(agentsStates))) {
      const status = ownEntry(COLLAB_STATUS, optionalText(asRecord(state).status) ?? '')
      if (status && !this.child(threadId)?.turnId) this.#store.finish(taskId(threadId), status)
    }
  }

  #register(threadId: unknown, name: string | undefined, readOnly: boolean) {
    if (typeof threadId !== 'string' || !threadId || this.#children.has(threadId)) return
    const title = name || DEFAULT_SUBAGENT_TITLE
    this.#children.set(threadId, { threadId, title, readOnly })
    this.#control.bind(threadId)
    this.#store.run(taskId(threadId), 'subagent', { title, canCancel: false })
  }

  #turnStarted(child: Subagent, turn: Params) {
    const turnId = idOf(turn)
    if (!turnId) return
    child.turnId = turnId
    child.rootTurnId = optionalText(turn.rootTurnId)
    this.#store.run(taskId(child.threadId), 'subagent', { title: child.title, canCancel: true })
  }

  #turnCompleted(child: Subagent, turn: Params) {
    const turnId = idOf(turn)
    if (child.turnId && turnId && child.turnId !== turnId) return
    child.turnId = undefined
    const id = taskId(child.threadId)
    this.#store.offerCancel(id, false)
    this.#store.finish(
      id,
      turn.status === 'failed' ? 'failed' : turn.status === 'interrupted' ? 'cancelled' : 'completed',
    )
  }
}

function taskId(threadId: string): string {
  return `subagent:${threadId}`
}
