import type { RuntimeEventType } from './contracts.ts'
import type { RuntimeEventData } from './event-data.ts'

/** An event of the given types; checking its `type` narrows its `data`. */
export type RuntimeEvent<Type extends RuntimeEventType = RuntimeEventType> = {
  [Each in Type]: EventOfType<Each>
}[Type]

interface EventOfType<Type extends RuntimeEventType> {
  /** One increasing counter for all projects. */
  id: number
  projectId: string
  conversationId?: string
  turnId?: string
  type: Type
  timestamp: string
  data: RuntimeEventData[Type]
}

export interface EventScope {
  conversationId?: string
  turnId?: string
}

export type RuntimeEventListener = (event: RuntimeEvent) => void

interface RuntimeEventBusOptions {
  /** The most events kept for replay. */
  capacity?: number
  /** Shrinks a large event, such as one with images, before it is stored and delivered. */
  project?: (event: RuntimeEvent) => RuntimeEvent
}

/** Each of these events supersedes the previous one of its conversation or project, so replay keeps only the newest. */
const SNAPSHOT_EVENTS: ReadonlySet<RuntimeEventType> = new Set([
  'agent.nativeActivity.changed',
  'plugin.commands.running',
])

/** The service's log of project events in memory: clients replay what they missed, or learn that they must reload. */
export class RuntimeEventBus {
  #capacity: number
  #project: (event: RuntimeEvent) => RuntimeEvent
  #events: RuntimeEvent[] = []
  #lastId = 0
  /** Per project, the highest event id that can't be replayed any more. */
  #droppedThrough = new Map<string, number>()
  #listeners = new Map<string, Set<RuntimeEventListener>>()
  #allListeners = new Set<RuntimeEventListener>()

  constructor({ capacity = 1000, project = (event) => event }: RuntimeEventBusOptions = {}) {
    if (!Number.isInteger(capacity) || capacity < 1)
      throw new Error('Event capacity must be a positive integer')
    this.#capacity = capacity
    this.#project = project
  }

  /** The id of the last event, 0 before the first. */
  get cursor(): number {
    return this.#lastId
  }

  /** Listeners get `data`; what is kept for replay is `replayData` where that is given. */
  publish<Type extends RuntimeEventType>(
    projectId: string,
    type: Type,
    data: RuntimeEventData[Type],
    scope: EventScope = {},
    replayData?: RuntimeEventData[Type],
  ): RuntimeEvent {
    // TypeScript can't tell that an event of a generic type is a member of the union.
    const raw = {
      id: ++this.#lastId,
      projectId,
      ...(scope.conversationId !== undefined && { conversationId: scope.conversationId }),
      ...(scope.turnId !== undefined && { turnId: scope.turnId }),
      type,
      timestamp: new Date().toISOString(),
      data,
    } as RuntimeEvent
    const event = this.#project(raw)
    if (SNAPSHOT_EVENTS.has(type)) this.#removeSnapshot(event)
    this.#events.push(event === raw && replayData ? ({ ...event, data: replayData } as RuntimeEvent) : event)
    this.#dropOldest()

    for (const listener of this.#listeners.get(projectId) ?? []) listener(event)
    for (const listener of this.#allListeners) listener(event)
    return event
  }

  /** The kept events of a project after a cursor. */
  since(projectId: string, cursor = 0): RuntimeEvent[] {
    return this.#events.filter((event) => event.id > cursor && event.projectId === projectId)
  }

  /** Whether `since` gives everything that happened after the cursor. */
  canReplay(projectId: string, cursor: number): boolean {
    return cursor >= (this.#droppedThrough.get(projectId) ?? 0)
  }

  /** Makes clients that haven't seen this event reload instead of replaying it. */
  expireThrough(projectId: string, eventId: number) {
    if (this.canReplay(projectId, eventId)) this.#droppedThrough.set(projectId, eventId)
  }

  subscribe(projectId: string, listener: RuntimeEventListener): () => void {
    let listeners = this.#listeners.get(projectId)
    if (!listeners) this.#listeners.set(projectId, (listeners = new Set()))
    listeners.add(listener)
    return () => {
      listeners.delete(listener)
      if (listeners.size === 0 && this.#listeners.get(projectId) === listeners)
        this.#listeners.delete(projectId)
    }
  }

  subscribeAll(listener: RuntimeEventListener): () => void {
    this.#allListeners.add(listener)
    return () => this.#allListeners.delete(listener)
  }

  #removeSnapshot({ type, projectId, conversationId }: RuntimeEvent) {
    const index = this.#events.findLastIndex(
      (event) =>
        event.type === type && event.projectId === projectId && event.conversationId === conversationId,
    )
    if (index !== -1) this.#events.splice(index, 1)
  }

  #dropOldest() {
    while (this.#events.length > this.#capacity) {
      const { projectId, id } = this.#events.shift()!
      this.expireThrough(projectId, id)
    }
  }
}
