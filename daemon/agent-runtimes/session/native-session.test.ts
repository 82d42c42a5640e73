/*
 * Runs the session against an agent kept in memory and a conversation file kept in memory, so no
 * process or disk is involved. A test scripts the agent's steps with `will`, sends messages, and
 * then compares what the agent received with the entries left in the file. To imitate a restart,
 * it opens a second session with a new agent on the same file, which is then the sole carrier of
 * state between the two. Much of the checking concerns one choice: whether the next message
 * resumes the native session, repeats what the agent missed, or starts anew with a handoff.
 */
import { SessionManager } from '@earendil-works/pi-coding-agent'
import { expect, onTestFinished, test, vi } from 'vitest'
import { asRecord } from '#shared/core/record.ts'
import { heldStep, MemoryAgent } from '../../../tests/outside-agents/memory-driver.ts'
import {
  NativeSessionExpiredError,
  STOPPED_UNSENT,
  type NativeDriver,
  type NativeTurnOutcome,
} from './driver.ts'
import { NativeCodingSession, type NativeSessionOptions } from './native-session.ts'

/**
 * Starts the agent's text when a summary of the conversation is put before the message, because
 * the native session can't be relied on to hold it.
 */
const HANDOFF = /^<conversation-handoff>/
const STOPPED = /^The user stopped the previous turn on purpose\./
const PICTURE = { type: 'image', data: 'AAAA', mimeType: 'image/png' } as const
/**
 * `resumable` keeps the native session, while `inputAccepted: false` says that the message never
 * became part of it. The session must then remember the message and bring it again with the next
 * one.
 */
const REFUSED: NativeTurnOutcome = { status: 'failed', error: 'Busy', resumable: true, inputAccepted: false }

/**
 * `options` replace the session's defaults and `overrides` replace methods of the driver. Each
 * call makes a new agent, so passing an earlier `sessionManager` gives the restarted case: old
 * file, no memory of the turns.
 */
function open(options: Partial<NativeSessionOptions> = {}, overrides?: Partial<NativeDriver>) {
  const agent = new MemoryAgent()
  const session = new NativeCodingSession({
    runtime: 'codex-cli',
    model: 'small',
    sessionManager: SessionManager.inMemory(),
    createDriver: (resume) => agent.driver(resume, overrides),
    requestUserInput: async () => ({ cancelled: true, answers: [] }),
    requestApproval: async () => 'deny',
    toolNames: ['update_plan'],
    snapshotBeforeMessage: async () => 'a'.repeat(40),
    turnNotice: async () => undefined,
    setActiveTools() {},
    onLimits() {},
    accountLimits: () => undefined,
    skills: () => [],
    projectSkills: [],
    dispose() {},
    ...options,
  })
  // Ends held turns and idle timers that a test leaves behind. A test may also dispose the session
  // itself, since a second call returns the first one's promise.
  onTestFinished(() => session.dispose())
  return { agent, session, file: session.sessionManager }
}

/** Each entry in a word. */
function outline(file: SessionManager): unknown[] {
  // Entries that record the native context show their state ('active', 'ready' or 'invalid'), and
  // custom entries without a state show their type. Only the current branch is listed, so turns
  // that were taken back don't appear.
  return file.getBranch().map((entry) => {
    if (entry.type === 'message') return entry.message.role
    return entry.type === 'custom' ? (asRecord(entry.data).state ?? entry.customType) : entry.type
  })
}

test('a turn is stored after its checkpoint, and the agent gets the notice and the Skills that it names', async () => {
  const projectSkill = { name: 'art', description: '', file: '/game/art/SKILL.md' }
  const { agent, session, file } = open({
    snapshotBeforeMessage: async () => 'a'.repeat(40),
    turnNotice: async () => 'Files were restored.',
    skills: () => [{ name: 'ui', description: '' }, projectSkill],
    projectSkills: [projectSkill],
  })
  // Neither name is a writing tool, which is what makes the turn `readOnly`.
  session.setActiveToolsByName(['read', 'questionnaire'])
  // `$ui` is passed on by name and `$art` as the whole project Skill, though `skills` lists both.
  // `$5` matches no Skill and stays plain text.
  await session.prompt('Use $art and $ui for $5', { images: [PICTURE] })

  // The second 'active' comes from the agent reporting its session id during the turn. Later turns
  // on a known session have just one.
  expect(outline(file)).toEqual(['brivalto-checkpoint', 'user', 'active', 'active', 'assistant', 'ready'])
  expect(agent.turns[0]!.input).toEqual({
    text: 'Use $art and $ui for $5\n\nWorkspace restore notice (inspect current files before continuing):\nFiles were restored.',
    images: [PICTURE],
    readOnly: true,
    skills: ['ui'],
    projectSkills: [projectSkill],
  })
})

// Resuming is right only while the native session holds the whole conversation under the same
// agent and account. Custom entries and model changes add nothing that the agent would miss, but a
// message does.
test.each<{ when: string; change?: (file: SessionManager) => unknown; options?: object; resumes: boolean }>([
  { when: 'only custom entries follow', change: (file) => file.appendCustomEntry('other'), resumes: true },
  { when: 'the account is the system one by name', options: { profileId: 'system' }, resumes: true },
  {
    when: 'another model of the agent was chosen',
    change: (file) => file.appendModelChange('codex-cli', 'large'),
    resumes: true,
  },
  {
    when: 'another agent was chosen in between, and not used',
    change: (file) => file.appendModelChange('openai', 'large'),
    resumes: true,
  },
  {
    when: 'a message follows',
    change: (file) => file.appendMessage({ role: 'user', content: 'Hi', timestamp: 1 }),
    resumes: false,
  },
  { when: 'the account differs', options: { profileId: 'work' }, resumes: false },
  { when: 'the agent differs', options: { runtime: 'opencode-cli' }, resumes: false },
])('a new session resumes: $resumes, when $when', async ({ change, options, resumes }) => {
  const { session: first, file } = open()
  await first.prompt('Make a fox')
  change?.(file)

  const { agent, session } = open({ sessionManager: file, ...options })
  await session.prompt('Go on')
  await session.prompt('And on')
  // `resume` is fixed when the driver is made, so both turns show the same value. The handoff goes
  // with the first message alone, as 'And on' arrives bare.
  expect(agent.turns.map(({ resume, input }) => [resume, input.text])).toEqual(
    resumes
      ? [
          ['native-1', 'Go on'],
          ['native-1', 'And on'],
        ]
      : [
          [undefined, expect.stringMatching(/^<conv[^]*User: Make a fox[^]*\n\nGo on$/)],
          [undefined, 'And on'],
        ],
  )
})

// Going back to `before` makes the branch end in a 'ready' state again, yet the native session has
// also seen the hare. Resuming it would let the agent act on a turn that the user removed.
test('a turn that was taken back while another agent was chosen is not remembered', async () => {
  const { session: first, file } = open()
  await first.prompt('Make a fox')
  const before = file.getLeafId()!
  await first.prompt('Make a hare')
  file.branch(before)
  file.appendModelChange('openai', 'large')

  const { agent, session } = open({ sessionManager: file })
  await session.prompt('Go on')
  expect(agent.turns).toMatchObject([{ resume: undefined, input: { text: expect.stringMatching(HANDOFF) } }])
  expect(agent.lastText).not.toContain('hare')
})

// What the file shows of the cut-off turn decides the next text. After a tool call the agent is
// told of the interruption, without the request being repeated. With no sign of work, the request
// is given again: as an earlier request to a known session, or inside the handoff to a new one.
test.each<{ when: string; earlier?: string; worked?: true; resumes?: string; next: RegExp }>([
  {
    when: 'the agent had begun to work',
    worked: true,
    resumes: 'native-1',
    next: /^Brivalto ended during the previous turn[^]*\n\nGo on$/,
  },
  {
    when: 'a known session had not answered',
    earlier: 'Hello',
    resumes: 'native-1',
    next: /^These earlier user requests.*\n\nMake a fox\n\nCurrent message:\nBrivalto ended[^]*Go on$/,
  },
  { when: 'a new session had not answered', next: /^<conv[^]*User: Make a fox[^]*\n\nGo on$/ },
])('after a crash in mid-turn, when $when', async ({ earlier, worked, resumes, next }) => {
  const { agent, session, file } = open()
  if (earlier) await session.prompt(earlier)
  const crashed = heldStep()
  agent.will((turn) => {
    if (worked) turn.sink.toolCall('1', 'write', { path: 'fox.txt' })
    if (worked) turn.sink.toolStarted('1')
    return crashed.step(turn)
  })
  // Not awaited, because the held step never ends by itself. The file therefore stays as a crash
  // would leave it, with the context 'active'.
  void session.prompt('Make a fox')
  await crashed.started

  const restarted = open({ sessionManager: file })
  await restarted.session.prompt('Go on')
  expect(restarted.agent.turns.map(({ resume, input }) => [resume, input.text])).toEqual([
    [resumes, expect.stringMatching(next)],
  ])
})

test('a conversation that was branched off at an answer has no part in the session', async () => {
  const { session, file } = open()
  await session.prompt('Make a fox')
  // The 'ready' entry is stored after the answer, so a branch that ends here lacks it.
  const answer = file.getBranch().findLast(({ type }) => type === 'message')!
  file.createBranchedSession(answer.id)

  const { agent, session: branched } = open({ sessionManager: file })
  await branched.prompt('Go on')
  expect(agent.turns[0]).toMatchObject({ resume: undefined, input: { text: expect.stringMatching(HANDOFF) } })
})

// Without `resumable` the context is reset, and the next message needs a handoff. With it, the
// session goes on, and the next text depends on whether the turn was stopped and whether the
// message was accepted. A refused 'First' can stay pending here because the conversation was empty
// and no handoff was lost with it.
test.each<{ outcome: NativeTurnOutcome; state: string; next: RegExp }>([
  { outcome: { status: 'aborted', resumable: true }, state: 'ready', next: STOPPED },
  { outcome: { status: 'aborted' }, state: 'invalid', next: HANDOFF },
  { outcome: { status: 'failed', error: 'No', resumable: true }, state: 'ready', next: /^Third$/ },
  { outcome: { status: 'failed', error: 'No' }, state: 'invalid', next: HANDOFF },
  {
    outcome: REFUSED,
    state: 'ready',
    next: /^These earlier user requests.*\n\nFirst\n\nCurrent message:\nThird$/,
  },
  {
    outcome: STOPPED_UNSENT,
    state: 'ready',
    next: /^These earlier user requests.*\n\nFirst\n\nCurrent message:\nThe user stopped[^]*Third$/,
  },
])('after $outcome the queue is dropped and the context is $state', async ({ outcome, state, next }) => {
  const { agent, session, file } = open()
  // 'Second' is queued while 'First' runs. As the outcome isn't 'completed', the queue is cleared,
  // which the count of one turn below confirms.
  agent.will(() => session.followUp('Second').then(() => outcome))
  await session.prompt('First', { images: [PICTURE] })
  expect([outline(file).at(-1), agent.turns.length]).toEqual([state, 1])

  const restarted = open({ sessionManager: file })
  await restarted.session.prompt('Third')
  expect(restarted.agent.lastText).toMatch(next)
  // The picture is sent again only if the agent never took the first message. A handoff or a stop
  // notice brings no images.
  expect(restarted.agent.turns[0]!.input.images).toEqual(outcome.inputAccepted === false ? [PICTURE] : [])
  // The notice, the pending request or the handoff is given once, so 'Fourth' arrives bare.
  await restarted.session.prompt('Fourth')
  expect(restarted.agent.lastText).toBe('Fourth')
})

test('a handoff that the agent refused is given again', async () => {
  const { agent, session, file } = open()
  await session.prompt('Make a fox')
  // Navigating to the current leaf removes nothing from the conversation but still resets the
  // context, so the next message must carry a handoff.
  await session.navigateTree(file.getLeafId()!)
  // The summary is refused along with the message, so the session resets again instead of keeping
  // the message as pending. The third text must then summarise both earlier requests.
  agent.will(() => REFUSED)
  await session.prompt('Paint it')
  await session.prompt('Try again')
  expect(agent.lastText).toMatch(/User: Make a fox[^]*User: Paint it[^]*Try again$/)
})

test('an expired native session is rebuilt once', async () => {
  const { agent, session } = open()
  const expire = () => Promise.reject(new NativeSessionExpiredError('No such thread'))
  // 'Choose' takes 'Red.'. 'Which?' takes one expiry and is sent again, getting 'Still red.'.
  // 'Again?' takes the last two, and the second expiry ends the turn as failed.
  agent.will('Red.', expire, 'Still red.', expire, expire)
  await session.prompt('Choose')
  await session.prompt('Which?')
  expect(agent.lastText).toMatch(/^<conv[^]*Assistant: Red\.\n\n<\/conversation-handoff>\n\nWhich\?$/)
  expect(agent.drivers.map(({ isDisposed }) => isDisposed)).toEqual([true, false])

  await session.prompt('Again?')
  // `prompt` resolves even so: an error from the driver becomes a failed outcome, recorded in the
  // conversation.
  expect(session.messages.at(-1)).toMatchObject({ stopReason: 'error', errorMessage: 'No such thread' })
})

test('queued messages run as turns of their own, steering first', async () => {
  const { agent, session } = open()
  // 'Later' is queued first, yet 'Sooner' runs before it, since the steering queue is emptied
  // before the follow-ups. A direct `prompt` is refused, not queued.
  agent.will(async () => {
    await session.followUp('Later')
    await session.steer('Sooner')
    await expect(session.prompt('Now')).rejects.toThrow('The agent is already running')
  })
  await session.prompt('First')
  expect(agent.turns.map(({ input }) => input.text)).toEqual(['First', 'Sooner', 'Later'])
})

test('a failed checkpoint keeps the message from the agent', async () => {
  const { agent, session, file } = open({
    snapshotBeforeMessage: () => Promise.reject(new Error('Disk full')),
  })
  await expect(session.prompt('Make a fox')).rejects.toThrow('Disk full')
  // The checkpoint entry is written even when the snapshot fails. The message is neither stored
  // nor sent, and the error reaches the caller of `prompt`.
  expect([outline(file), agent.turns]).toEqual([['brivalto-checkpoint'], []])
})

// The interrupt never settles, so `abort` gives up on it after 1 ms, waits 1 ms more for the turn,
// and then disposes the driver. A turn ended by force can't be continued, hence 'invalid'.
test('an agent that ignores a stop is disposed', async () => {
  const { agent, session, file } = open(
    { cancellationTimeoutMs: 1 },
    { interrupt: () => new Promise(() => {}) },
  )
  const held = heldStep()
  agent.will(held.step)
  void session.prompt('Make a fox')
  await held.started
  await session.abort()
  expect([session.messages.at(-1), outline(file).at(-1)]).toMatchObject([
    { stopReason: 'aborted' },
    'invalid',
  ])
})

test('a stop that comes as the turn completes keeps the native session', async () => {
  const { agent, session, file } = open()
  agent.will(async () => {
    // Awaiting the stop here would make the turn wait for its own end.
    void session.abort()
    return { status: 'completed' }
  })
  await session.prompt('Make a fox')
  expect([session.messages.at(-1), outline(file).at(-1)]).toMatchObject([{ stopReason: 'aborted' }, 'ready'])
})

test('after a stop during a slow checkpoint, the next message brings the one that the agent missed', async () => {
  const snapshot = Promise.withResolvers<string>()
  const { agent, session } = open({ cancellationTimeoutMs: 1, snapshotBeforeMessage: () => snapshot.promise })
  void session.prompt('Make a fox')
  // `prompt` registers its run before it first waits, so a stop in the same tick already finds
  // something to stop.
  const stopped = session.abort()
  // The snapshot is held back until the time limit has passed and the driver is gone. The message
  // is then stored after the stop, without ever being sent.
  await expect.poll(() => agent.drivers[0]!.isDisposed).toBe(true)
  snapshot.resolve('a'.repeat(40))
  await stopped
  await session.prompt('Make a hare')
  expect(session.messages.at(-1)).toMatchObject({ stopReason: 'stop' })
  expect(agent.lastText).toMatch(
    /^These earlier user requests.*\n\nMake a fox\n\nCurrent message:\nMake a hare$/,
  )
})

test('a turn that the agent begins waits for the scheduler, and a message waits for that turn', async () => {
  const { agent, session, file } = open()
  const starts: (() => boolean)[] = []
  session.onAgentTurnReady((start) => starts.push(start))
  const own = heldStep()
  agent.will(() => void agent.beginTurn(own.step))
  await session.prompt('First')
  expect(agent.turns).toHaveLength(1)

  // The first call starts the turn and uses up the offer. The second finds nothing to start and
  // returns false.
  expect([starts[0]!(), starts[0]!()]).toEqual([true, false])
  // Unlike a message sent during another message's turn, this one isn't refused: it waits until
  // the agent's own turn is done.
  const second = session.prompt('Second')
  own.end()
  await second
  // The first six entries belong to 'First'. The agent's own turn has a marker in place of a
  // checkpoint and a user message.
  expect(outline(file).slice(6)).toEqual(
    ['brivalto-agent-turn', 'active', 'assistant', 'ready'].concat([
      'brivalto-checkpoint',
      'user',
      'active',
      'assistant',
      'ready',
    ]),
  )
})

test('an idle agent is stopped unless it has background work, and resumes its session', async () => {
  // Must come before `open`, as the constructor already starts the idle timer.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let isWorking = true
  const { agent, session } = open({}, { hasBackgroundWork: () => isWorking })
  await session.prompt('First')
  // Exactly the default idle limit of ten minutes. The timer fires, finds background work and
  // starts over, so the process can end after another 600,000 ms at the earliest.
  await vi.advanceTimersByTimeAsync(600_000)
  expect(agent.drivers[0]!.isDisposed).toBe(false)
  isWorking = false
  await vi.advanceTimersByTimeAsync(600_000)
  expect(agent.drivers[0]!.isDisposed).toBe(true)

  await session.prompt('Second')
  expect(agent.turns[1]).toMatchObject({ resume: 'native-1', input: { text: 'Second' } })

  // A session that never got a message also lets its process go.
  const { session: unused } = open()
  await vi.advanceTimersByTimeAsync(600_000)
  expect(unused.isAgentRunning).toBe(false)
})

test('a compaction keeps the context when it finishes, and resets it when it is stopped', async () => {
  const { session, file } = open()
  await session.prompt('First')
  await session.compact()
  expect(outline(file).slice(6)).toEqual(['active', 'brivalto-native-compaction', 'ready'])

  // The stop reaches a compaction that has just begun. Its result is marked as aborted, and the
  // context is reset because the agent may be left with only part of it.
  await Promise.all([session.compact(), session.abort()])
  expect(file.getBranch().slice(-2)).toMatchObject([
    { data: { aborted: true } },
    { data: { state: 'invalid' } },
  ])
  // After the reset the agent needs a handoff, which only a message can bring.
  await expect(session.compact()).rejects.toThrow('Send a message first so this agent has the conversation')
})

test('editing the first message leaves an empty conversation', async () => {
  const { agent, session, file } = open()
  await session.prompt('Make a fox')
  // Index 0 is the checkpoint and index 1 the message. Editing moves the leaf to the message's
  // parent, so the checkpoint stays on the branch.
  expect(await session.navigateTree(file.getBranch()[1]!.id)).toEqual({
    cancelled: false,
    editorText: 'Make a fox',
  })
  expect([outline(file), session.messages]).toEqual([['brivalto-checkpoint', 'invalid'], []])
  await session.prompt('Make a hare')
  // With no messages left there is nothing to summarise, so the new session gets the bare text.
  expect(agent.turns[1]).toMatchObject({ resume: undefined, input: { text: 'Make a hare' } })
  await expect(session.navigateTree('gone')).rejects.toThrow('Entry gone not found')
})

test('disposing ends the turn and the process before the clean-up', async () => {
  let atCleanUp: unknown
  const { agent, session, file } = open({
    // Records the state at the moment of the clean-up, since checking after `dispose` couldn't
    // show the order. The process must have stopped and the turn's last entry must be written by
    // then.
    dispose: () =>
      void (atCleanUp = [agent.drivers.map(({ isDisposed }) => isDisposed), outline(file).at(-1)]),
  })
  const held = heldStep()
  agent.will(held.step)
  void session.prompt('Make a fox')
  await held.started
  await session.dispose()
  expect(atCleanUp).toEqual([[true], 'invalid'])
  await expect(session.prompt('Again')).rejects.toThrow('The agent session was closed')
})
