import { SessionManager } from '@earendil-works/pi-coding-agent'
import { afterEach, expect, test, vi } from 'vitest'
import { RuntimeEventBus, type RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { plainManager } from '../../../tests/support/agent/agent-fixture.ts'
import { CHECKPOINT_ENTRY, TURN_END_ENTRY } from '../../history/checkpoint-extension.ts'
import type { AgentSession, AgentSessionEvent, StartAgentTurn } from './agent-session.ts'
import { AgentManager } from './index.ts'
import type { AgentManagerOptions } from './options.ts'

const MINUTE = 60_000
const project = { id: 'game', workspacePath: '/game', storagePath: '/store' } as ProjectRecord
const conversation = (id: string) => ({
  summary: { id, projectId: 'game', title: '', createdAt: '', updatedAt: '', messageCount: 0 },
  sessionPath: '',
})

afterEach(() => void vi.useRealTimers())

/** Sessions that run until they are told to end, as an outside coding agent's would. */
function startManager(options: Partial<AgentManagerOptions> = {}, runtime?: string) {
  const sessions: ReturnType<typeof fakeSession>[] = []
  const events = new RuntimeEventBus()
  const published: RuntimeEvent[] = []
  events.subscribeAll((event) => published.push(event))
  const agents = new AgentManager(events, {
    ...plainManager,
    createSession: async () => {
      const session = fakeSession(runtime)
      sessions.push(session)
      return session
    },
    ...options,
  })
  const send = (id = 'talk') => agents.prompt(project, conversation(id), { prompt: 'Go' })
  return { agents, sessions, send, types: () => published.map(({ type }) => type) }
}

const USAGE = { tokens: 500, contextWindow: 1000, percent: 50 }

function fakeSession(runtime?: string) {
  let run = Promise.withResolvers<void>()
  const listeners = new Set<(event: AgentSessionEvent) => void>()
  const session = {
    runtime,
    isAgentRunning: false,
    getContextUsage: () => USAGE,
    messages: [],
    sessionManager: SessionManager.inMemory('/game'),
    prompt: vi.fn(() => (run = Promise.withResolvers<void>()).promise),
    followUp: vi.fn(async () => {}),
    clearQueue: vi.fn(),
    abort: vi.fn(async () => run.resolve()),
    compact: vi.fn(() => (run = Promise.withResolvers<void>()).promise),
    dispose: vi.fn(async () => {}),
    subscribe(listener: (event: AgentSessionEvent) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    end: () => run.resolve(),
    emit: (event: AgentSessionEvent & Record<string, unknown>) =>
      listeners.forEach((listen) => listen(event)),
    offer: undefined as ((start: StartAgentTurn) => void) | undefined,
    onAgentTurnReady(schedule: (start: StartAgentTurn) => void) {
      session.offer = schedule
    },
  }
  return session satisfies AgentSession
}

const settled = () => new Promise((resolve) => setImmediate(resolve))

test.each([undefined, 'codex-cli'])('the session of %s goes after fifteen idle minutes', async (runtime) => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  const { agents, send, sessions } = startManager({}, runtime)
  const { result } = send()
  await vi.waitFor(() => expect(sessions[0]?.prompt).toHaveBeenCalled())
  vi.advanceTimersByTime(20 * MINUTE)
  expect(sessions[0]?.dispose).not.toHaveBeenCalled()
  sessions[0]?.end()
  await result

  sessions[0]!.isAgentRunning = runtime !== undefined
  vi.advanceTimersByTime(runtime ? 20 * MINUTE : 0)
  expect(sessions[0]?.dispose).not.toHaveBeenCalled()
  sessions[0]!.isAgentRunning = false
  vi.advanceTimersByTime(16 * MINUTE)
  expect(sessions[0]?.dispose).toHaveBeenCalledOnce()
  const usage = await agents.contextUsage(project, conversation('talk'), { loadSession: false })
  expect(usage).toEqual(runtime && USAGE) // a built-in agent's is computed from the conversation
})

test('a turn whose closing snapshot takes too long gets its end later', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  const snapshot = Promise.withResolvers<string>()
  const file = SessionManager.inMemory('/game')
  const { agents, sessions, send, types } = startManager({
    checkpoints: { snapshot: () => snapshot.promise, changed: async () => ({ files: 1 }) },
    openFile: async () => file,
  })
  const { result } = send()
  await settled()
  const message = { role: 'user', content: 'Go' }
  sessions[0]?.emit({ type: 'message_start', message })
  sessions[0]?.sessionManager.appendCustomEntry(CHECKPOINT_ENTRY, { version: 1, commit: 'a'.repeat(40) })
  sessions[0]?.emit({ type: 'message_end', message })
  sessions[0]?.end()
  await settled()
  expect(agents.isProjectBusy('game')).toBe(true)
  vi.advanceTimersByTime(MINUTE / 2)
  expect(await result).toBe('completed')
  vi.advanceTimersByTime(16 * MINUTE)

  snapshot.resolve('b'.repeat(40))
  await settled()
  expect(types().at(-1)).toBe('checkpoint.completed')
  expect(file.getBranch()).toMatchObject([{ customType: TURN_END_ENTRY, data: { commit: 'b'.repeat(40) } }])
})

test("a project's sessions are made anew once its turn is over", async () => {
  const { agents, sessions, send } = startManager()
  const { result } = send()
  await settled()
  agents.invalidateProjectSessions('game')
  expect(sessions[0]?.dispose).not.toHaveBeenCalled()
  sessions[0]?.end()
  await result
  expect(sessions[0]?.dispose).toHaveBeenCalledOnce()
  send()
  await settled()
  expect(sessions).toHaveLength(2)
  await agents.close()
})

test('two questions to an unloaded conversation load one session', async () => {
  const { agents, sessions } = startManager()
  await Promise.all([
    agents.contextUsage(project, conversation('a')),
    agents.contextUsage(project, conversation('a')),
  ])
  expect(sessions).toHaveLength(1)
})

test('a message sent during a compaction follows it', async () => {
  const { agents, sessions, send, types } = startManager()
  const { result } = await agents.compact(project, conversation('talk'))
  await expect(agents.compact(project, conversation('talk'))).rejects.toThrow('Wait for the agent to finish')
  const sent = send()
  expect(sent.queued).toBe(true)
  await sent.result
  sessions[0]?.end()
  expect(await result).toBe('completed')
  expect(agents.activeTurnId('game', 'talk')).toBe(sent.turnId)
  expect(types()).toEqual(['prompt.queued', 'agent.completed', 'prompt.removed', 'agent.started'])
  await agents.close()
})

test("an agent's own turn waits for the project, and is a turn like any other", async () => {
  const checkpoints = { snapshot: async () => 'a'.repeat(40), changed: async () => ({ files: 0 }) }
  const { agents, sessions, send, types } = startManager({ checkpoints }, 'codex-cli')
  const first = send('one')
  await settled()
  sessions[0]?.end()
  await first.result

  const other = send('two')
  await settled()
  const done = Promise.withResolvers<void>()
  sessions[0]?.offer?.(() => {
    sessions[0]?.emit({ type: 'agent_turn_start', done: done.promise })
    return true
  })
  expect(agents.activeTurnId('game', 'one')).toBeUndefined()
  sessions[1]?.end()
  await other.result

  const turnId = agents.activeTurnId('game', 'one')
  expect(turnId).toBeDefined()
  const stopped = agents.cancel('game', 'one', turnId!)
  done.resolve()
  await stopped
  await agents.turnsClosed('game')
  expect(types().slice(-2)).toEqual(['item.completed', 'agent.cancelled'])
  expect(agents.isProjectBusy('game')).toBe(false)
})

test('a conversation is archived only when nothing holds it, and refuses messages meanwhile', async () => {
  const { agents, sessions, send } = startManager()
  const { result } = send()
  await settled()
  const archive = (move: () => Promise<void>) => agents.release('game', 'talk', move)
  await expect(archive(async () => {})).rejects.toThrow('Wait for the agent to finish before archiving')
  sessions[0]?.end()
  await result
  await archive(async () => {
    expect(send).toThrow('This conversation is being archived')
    expect(sessions[0]?.dispose).toHaveBeenCalledOnce()
  })
})
