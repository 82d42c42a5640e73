import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { AcceptedTurn } from '#shared/agent/api.ts'
import type { ApprovalDecision } from '#shared/agent/requests.ts'
import type { TurnRequest } from '#shared/agent/turn-request.ts'
import type { ConversationTurn, ThreadItem } from '#shared/agent/turns.ts'
import type { RuntimeEventType } from '#shared/core/contracts.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { UndoRequest } from '#shared/history/api.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { follow } from '../support/follow-stream.ts'
import type { TestService } from '../support/test-service.ts'

export type TestConversation = Awaited<ReturnType<typeof joinConversation>>

const VERSION_HEADER = 'x-workspace-version'
const RUN_ENDS: RuntimeEventType[] = ['agent.completed', 'agent.cancelled', 'agent.error']

/** Every outside agent is off until the person turns it on. Returns its status. */
export function turnOn(service: TestService, runtimeId: string) {
  return service.call('PATCH /agent-runtimes/:runtimeId', { params: { runtimeId }, body: { enabled: true } })
}

/** A conversation in this project, or in a new one. A project without a name is named after its first message. */
export async function startConversation(
  service: TestService,
  model: ModelRef,
  given: ProjectRecord | { name?: string } = { name: 'Fox' },
) {
  const project = 'id' in given ? given : await service.call('POST /projects', { body: given })
  const { id } = await service.call('POST /projects/:projectId/conversations', {
    params: { projectId: project.id },
    body: { model },
  })
  return joinConversation(service, project, id)
}

/** A conversation as a window has it: through the routes and the project's event stream. */
export async function joinConversation(service: TestService, project: ProjectRecord, conversationId: string) {
  const params = { projectId: project.id, conversationId }
  const path = `/projects/${project.id}/conversations/${conversationId}`
  const view = () => service.call('GET /projects/:projectId/conversations/:conversationId', { params })
  const { cursor, eventEpoch } = await view()
  const stream = await follow(service, `/projects/${project.id}/events?cursor=${cursor}&epoch=${eventEpoch}`)
  /** The events read so far. */
  const events: RuntimeEvent[] = []
  const unclosedCheckpoints = new Set<string>()

  async function readEvent(): Promise<RuntimeEvent> {
    const { data: event } = await stream.next<RuntimeEvent | undefined>()
    if (!event) return readEvent()
    events.push(event)
    if (event.type === 'checkpoint.created') unclosedCheckpoints.add(event.data.checkpointId)
    if (event.type === 'checkpoint.completed') unclosedCheckpoints.delete(event.data.checkpointId)
    return event
  }

  /** Reads on to the next event of this type. Fails at once when the run ends first. */
  async function next<Type extends RuntimeEventType>(type: Type): Promise<RuntimeEvent<Type>> {
    const event = await readEvent()
    if (event.type === type) return event as RuntimeEvent<Type>
    if (RUN_ENDS.includes(event.type)) throw new Error(`Waited for ${type}, but got ${JSON.stringify(event)}`)
    return next(type)
  }

  async function nextItem<Type extends ThreadItem['type']>(type: Type) {
    for (;;) {
      const { item } = (await next('item.started')).data
      if (item.type === type) return item as Extract<ThreadItem, { type: Type }>
    }
  }

  /** Waits until the run has ended and its turns can be undone; returns the last turn as it was stored. */
  async function finished(): Promise<ConversationTurn> {
    let end = await readEvent()
    while (!RUN_ENDS.includes(end.type)) end = await readEvent()
    while (unclosedCheckpoints.size > 0) await readEvent()
    const turn = (await view()).turns.at(-1)
    if (!turn) throw new Error(`The run stored no turn: ${JSON.stringify(end)}`)
    return turn
  }

  async function send(prompt: string, rest: Partial<TurnRequest> = {}): Promise<AcceptedTurn> {
    // After an undo, the service accepts only requests that know the workspace's new version.
    const { headers } = await service.request(path)
    const response = await service.request(`${path}/turns`, {
      body: { prompt, ...rest },
      headers: { [VERSION_HEADER]: headers.get(VERSION_HEADER)! },
    })
    if (!response.ok) throw new Error(`The message was refused: ${await response.text()}`)
    return (await response.json()) as AcceptedTurn
  }

  return {
    project,
    id: conversationId,
    params,
    events,
    view,
    send,
    next,
    nextItem,
    finished,
    hasFile: (name: string) => existsSync(join(project.workspacePath, name)),

    async turn(prompt: string, rest?: Partial<TurnRequest>): Promise<ConversationTurn> {
      await send(prompt, rest)
      return finished()
    },

    /** Waits for the next request for approval, answers it after what the person does `before`, and returns it. */
    async decide(decision: ApprovalDecision, before?: () => Promise<void>) {
      const { requestId, request } = await nextItem('approvalRequest')
      await before?.()
      await service.call('POST /projects/:projectId/conversations/:conversationId/approvals/:requestId', {
        params: { ...params, requestId },
        body: { decision },
      })
      return request
    },

    stop: (turnId: string) =>
      service.call('POST /projects/:projectId/conversations/:conversationId/turns/:turnId/cancel', {
        params: { ...params, turnId },
      }),

    undo: (turn: ConversationTurn, body: UndoRequest = {}) =>
      service.call('POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/undo', {
        params: { ...params, checkpointId: itemsOf(turn, 'userMessage')[0]!.checkpointId! },
        body,
      }),

    compact: () =>
      service.call('POST /projects/:projectId/conversations/:conversationId/compact', { params, body: {} }),

    setModel: (model: ModelRef) =>
      service.call('PUT /projects/:projectId/conversations/:conversationId/model', { params, body: model }),
  }
}

export function itemsOf<Type extends ThreadItem['type']>({ items }: ConversationTurn, type: Type) {
  return items.filter((item): item is Extract<ThreadItem, { type: Type }> => item.type === type)
}

/** How a turn ended, in a form whose mismatch shows the reason. */
export function endOf(turn: ConversationTurn) {
  const last = itemsOf(turn, 'agentMessage').at(-1)
  return { status: turn.status, text: last?.error?.message ?? last?.text }
}
