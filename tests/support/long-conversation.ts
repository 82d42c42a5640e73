// A service with one conversation of 5,000 items, whose last turn is being written.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { setTimeout as delay } from 'node:timers/promises'
import type { ThreadItem } from '#shared/agent/turns.ts'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'

/**
 * A turn has ten items: a message, a thought, six tool calls, a note and an answer. 500 turns thus
 * make the 5,000.
 */
const TURNS = 500
const CONVERSATION = {
  id: 'long',
  projectId: 'game',
  title: 'Long',
  createdAt: '',
  updatedAt: '',
  messageCount: 1,
}
const PROJECT = {
  id: 'game',
  name: 'Game',
  type: 'asset-canvas',
  updatedAt: '2026-01-01T00:00:00.000Z',
  workspacePath: '/game',
  storagePath: '/game',
  workspaceLocation: 'managed',
  workspaceAvailable: true,
  preview: { status: 'stopped' },
}
const ANSWER = `The fog drifts in from the west and thins where the beam passes.

- Ships that stay in the **light** head for the harbour.
- \`fog.ts\` holds how thick it gets, night by night.

\`\`\`ts
export const fog = { night: 3, density: 0.4 }
\`\`\`
`

/** The last turn's answer grows by \`pieces\` pieces once \`write\` is called. */
export async function startLongConversation() {
  // Unset until a client opens the event stream. A later client replaces an earlier one, so pieces
  // go only to the latest.
  let events: ServerResponse | undefined
  // `detail()` runs once, here, so a client that loads the conversation again gets its initial
  // state, without the pieces written since.
  const answers: Record<string, unknown> = {
    '/health': { status: 'ok' },
    '/projects': [PROJECT],
    '/projects/game': PROJECT,
    '/projects/game/conversations': [CONVERSATION],
    '/projects/game/conversations/long': detail(),
    '/projects/game/checkpoints/unfinished': { unfinished: false },
    '/settings/onboarding': { version: 1, status: 'completed', step: 'connect' },
    '/models': { models: [] },
  }
  const answer = ({ url, method }: IncomingMessage, response: ServerResponse) => {
    const { pathname } = new URL(url!, 'http://service')
    if (pathname === '/projects/game/events') {
      events = response
      // The response stays open for `write`. A line that starts with a colon is a comment in an
      // event stream: it gets the headers sent without giving the client an event.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write(':\n\n')
      return
    }
    // Only GET finds an answer; other methods and unknown paths get the 404. Query strings don't
    // matter, since the lookup uses the path alone.
    const body = method === 'GET' ? answers[pathname] : undefined
    response.writeHead(body ? 200 : 404, { 'content-type': 'application/json' })
    response.end(JSON.stringify(body ?? { error: 'Not here' }))
  }
  const server = createServer(answer)
  const url = await listen(server, 0)
  // Equals the `cursor` in `detail()` and rises before each use, so the first event has id 2.
  // Further calls of `write` go on counting.
  let id = 1
  return {
    url,
    token: '',
    // Call it only after a client has opened the event stream, because there is no response to
    // write to before that. It resolves one interval after the last piece.
    async write(pieces: number, interval: number) {
      for (let piece = 0; piece < pieces; piece++) {
        // The ids must match the unfinished turn and its answer, `turn-499` and `answer-499`.
        // Pieces 29, 59, 89 and so on end with a blank line, so the growing text splits into
        // paragraphs of 30 words.
        const event = {
          id: ++id,
          projectId: 'game',
          conversationId: 'long',
          turnId: `turn-${TURNS - 1}`,
          type: 'item.agentMessage.delta',
          timestamp: new Date().toISOString(),
          data: { itemId: `answer-${TURNS - 1}`, delta: `word${piece} ${piece % 30 === 29 ? '\n\n' : ''}` },
        }
        // `JSON.stringify` escapes the line breaks inside a piece. Raw ones would end the event
        // too early.
        events!.write(`id: ${id}\nevent: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
        await delay(interval)
      }
    },
    [Symbol.asyncDispose]: () => closeServer(server),
  }
}

/**
 * Only the turn at index 499 is in progress, in line with the agent's `running` status.
 */
function detail() {
  const turns = Array.from({ length: TURNS }, (_, at) => ({
    id: `turn-${at}`,
    conversationId: 'long',
    status: at === TURNS - 1 ? 'inProgress' : 'completed',
    items: turnItems(at, at === TURNS - 1),
  }))
  return {
    conversation: CONVERSATION,
    agent: { status: 'running' },
    settings: {},
    turns,
    cursor: 1,
    eventEpoch: 'bench',
    pendingPrompts: [],
    scheduledMessages: [],
  }
}

function turnItems(turn: number, running: boolean): ThreadItem[] {
  // Turns lie one minute apart, and the items of a turn share its time: turn 2 has 120,000.
  const base = { turnId: `turn-${turn}`, timestamp: turn * 60_000 }
  // Calls 0, 2 and 4 are edits, and 1, 3 and 5 are reads. The ids contain both turn and call, so
  // they stay unique across the conversation.
  const reads = Array.from({ length: 6 }, (_, call) => ({
    ...base,
    id: `read-${turn}-${call}`,
    type: 'dynamicToolCall' as const,
    status: 'completed' as const,
    toolCallId: `${turn}-${call}`,
    tool: call % 2 ? 'read' : 'edit',
    arguments: { path: `src/weather/fog-${call}.ts` },
    output: 'export const fog = 1\n'.repeat(20),
  }))
  // The order here is the order in the conversation. The running answer starts as `The fog `, to
  // which the streamed pieces add, while finished turns carry the full Markdown text.
  return [
    { ...base, id: `user-${turn}`, type: 'userMessage', text: `Let fog roll in on night ${turn}.` },
    { ...base, id: `thought-${turn}`, type: 'reasoning', status: 'completed', text: 'Fog needs a shader.' },
    ...reads,
    {
      ...base,
      id: `note-${turn}`,
      type: 'agentMessage',
      status: 'completed',
      phase: 'commentary',
      text: 'First the sky.',
    },
    running
      ? { ...base, id: `answer-${turn}`, type: 'agentMessage', status: 'inProgress', text: 'The fog ' }
      : {
          ...base,
          id: `answer-${turn}`,
          type: 'agentMessage',
          status: 'completed',
          phase: 'final_answer',
          text: ANSWER,
        },
  ]
}
