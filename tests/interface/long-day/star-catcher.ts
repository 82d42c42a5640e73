import type { ScriptedRequest, ScriptedStep } from '../../support/scripted-model-server.ts'

const call = (name: string, args: object): ScriptedStep => ({ calls: [{ name, args }] })

/** What the last tool answered. */
function lastAnswer({ body }: ScriptedRequest): string {
  return body.messages.findLast(({ role }: { role: string }) => role === 'tool').content
}

const CATCH_THE_STAR: ScriptedStep = (request) => ({
  calls: [
    {
      name: 'game_use',
      args: {
        operation: 'act',
        sessionId: /(?<="sessionId":")[^"]+/.exec(lastAnswer(request))![0],
        actions: [{ type: 'click', target: { selector: '#star' } }],
      },
    },
  ],
})

const TUNING = {
  schemaVersion: 1,
  values: [{ id: 'worth', label: 'Worth of a star', value: 1, min: 1, max: 10, step: 1 }],
}

/** A star's worth is missing. */
const PAGE = `<!doctype html>
<title>Star Catcher</title>
<h1 id="score">0 stars</h1>
<img id="star" alt="Star" width="96" src="star.png" hidden>
<audio id="chime" src="chime.mp3"></audio>
<script type="module">
  import tuning from './tuning.json' with { type: 'json' }
  let stars = 0
  star.onclick = () => {
    stars += worth
    score.textContent = stars + (stars === 1 ? ' star' : ' stars')
    chime.play()
  }
  window.__BRIVALTO_TUNING__ = { set: (id, value) => (star.title = 'Worth ' + (worth = value)) }
  star.hidden = false
</script>
`
const MENDED = { oldText: 'let stars = 0', newText: 'let stars = 0, worth = tuning.values[0].value' }

/** The agent plans, draws, writes the game, plays it, sees that no star counts, and mends that. */
export const MAKE_STAR_CATCHER: ScriptedStep[] = [
  call('canvas_edit', {
    edits: [
      { op: 'add', type: 'document', title: 'Star Catcher', markdown: 'Press the star before it is gone.' },
      { op: 'add', type: 'image', id: 'star', title: 'Star', data: { prompt: 'A golden star' } },
      {
        op: 'add',
        type: 'audio',
        id: 'chime',
        title: 'Chime',
        data: { prompt: 'Ding!', params: { voiceId: 'fox' } },
      },
    ],
  }),
  (request) => {
    const boardId = /^Board (.+?):/.exec(lastAnswer(request))![1]
    return { calls: [{ name: 'generate_canvas_media', args: { boardId, nodeIds: ['star', 'chime'] } }] }
  },
  (request) => {
    const [star, chime] = lastAnswer(request).match(/(?<=Saved: ).+(?=\.)/g)!
    return { calls: [{ name: 'bash', args: { command: `cp ${star} star.png && cp ${chime} chime.mp3` } }] }
  },
  call('write', { path: 'tuning.json', content: JSON.stringify(TUNING) }),
  call('write', { path: 'index.html', content: PAGE }),
  call('game_use', { operation: 'open' }),
  CATCH_THE_STAR,
  {
    text: 'The star isn’t worth anything yet.',
    calls: [{ name: 'edit', args: { path: 'index.html', edits: [MENDED] } }],
  },
  call('game_use', { operation: 'open' }),
  CATCH_THE_STAR,
  (request) => ({ text: lastAnswer(request).includes('1 star') ? 'Catch the star!' : 'It’s still broken.' }),
]

export const USE_THE_BLUE_STAR: ScriptedStep[] = [
  call('bash', { command: 'cp .brivalto/media/generated/A-blue-star.png star.png' }),
  { text: 'The star is blue now.' },
]

const ROOM = `<button id="join" hidden>Play together</button> <span id="rival"></span>
<script type="module">
  import { createMultiplayerClient, init } from './src/brivalto/client.js'
  const room = createMultiplayerClient(await init({ allowLocalhost: true }))
  join.onclick = () => room.play()
  room.onRoom(() => (join.textContent = room.room ? 'Players: ' + room.room.players.length : 'Play together'))
  room.onPlayerState((id, state) => (rival.textContent = 'The other player has ' + state.score))
  star.addEventListener('click', () => room.setPlayerState({ score: score.textContent }))
  await room.reconnect().catch(() => {}) // the room may be gone
  join.hidden = false
</script>
`

const BUILD = 'mkdir -p dist && cp -r src public/manifest.json index.html tuning.json *.png *.mp3 dist'

export const MAKE_A_ROOM_FOR_TWO: ScriptedStep[] = [
  call('multiplayer_setup', { adapterId: 'owner', maxClients: 2, dropIn: true }),
  call('bash', { command: `cat >> index.html <<'END'\n${ROOM}END` }),
  call('write', { path: 'package.json', content: JSON.stringify({ scripts: { build: BUILD } }) }),
  { text: 'Send a friend the address.' },
]
