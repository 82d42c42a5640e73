/*
 * Lets a scripted agent and a second person change one project at the same time, undoes the
 * agent's turns and compares the rest with the person's own record. The model's replies are
 * functions that let the person act before they answer, so changes land between the agent's steps.
 * `SecondPerson` makes real changes and notes what must exist after them, and `check` compares
 * that record with the files, the board and the document. Paths that an undo asked about gather in
 * `asked` until the next check, which stops holding the person's version of them against the
 * project.
 */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import type { AcceptedTurn } from '#shared/agent/api.ts'
import type { ConversationSummary, ConversationTurn } from '#shared/agent/turns.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { itemsOf, joinConversation } from '../outside-agents/conversation.ts'
import { node } from '../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../support/canvas/canvas-store.ts'
import { connectModel } from '../support/connected-model.ts'
import { startMediaProviders } from '../support/media/media-providers.ts'
import { seeded, testSeeds } from '../support/seeded.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

const TURNS = Number(process.env.TEST_TURNS ?? 6)
/** Files that both the agent and the person change. */
const SHARED = ['player.js', 'level.js']
const BOARD = 'canvas/boards/main.json'
const DOCUMENT = 'canvas/documents/list.md'
const ITEMS = Array.from('abcdef', (item) => `- [ ] ${item}`)

const run = promisify(execFile)

// With the default of 6 turns the time limit is 60,000 + 60,000 ms, two minutes.
test.skipIf(process.platform === 'win32').each(testSeeds(2, 103))(
  'beside an agent whose turns are undone, all that a person makes stays, or is asked about (seed %i)',
  { timeout: 60_000 + TURNS * 10_000 },
  async (seed) => {
    const random = seeded(seed)
    /** Whether the person also stops the agent, edits messages and branches the conversation. */
    const hasSecondThoughts = seed % 2 === 0
    // Takes by position, so a change in the order or length of a list changes what a seed does.
    // The list must not be empty.
    const pick = <T>(items: readonly T[]) => items[Math.floor(random() * items.length)]!

    const service = await startTestService()
    const model = await connectModel(service, { aside: 'Fox' })
    const project = await service.call('POST /projects', { body: { name: 'Fox', type: 'web-game' } })
    const person = await SecondPerson.join(service, project)
    const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
    let conversation = await joinConversation(service, project, id)
    // Outside the project, so that the signal files are not part of what an undo or the person's
    // commits deal with.
    const signals = await temporaryFolder()

    const somethingElse = () => person.act(pick(ACTIONS), pick(SHARED), random)
    /** The agent changes or removes what the person has made, perhaps just now. */
    const spoil = () => {
      const id = pick([...person.texts.keys()])
      // Characters that mean something to `sed` become dots, which match anything: `- [ ] a` turns
      // into `......a`.
      const line = pick(person.lines).replace(/\W/g, '.')
      // Either deletes the line or appends " agent" to it. If the line is no longer there, nothing
      // matches and the document stays as it is.
      const sed = `sed -i '/^${line}$/${pick(['d', 's/$/ agent/'])}' ${DOCUMENT}`
      const edits = [
        pick([
          { op: 'update', id, data: { text: 'agent' } },
          { op: 'remove', id },
        ]),
      ]
      return pick([
        { name: 'canvas_edit', args: { edits } },
        { name: 'bash', args: { command: sed } },
      ])
    }
    // Runs one turn of the agent, as a new message or as a revision of the last one. The turn
    // pauses in its shell command, which reports through one file that it has begun and waits for
    // another before it writes `tree-<turn>.txt`. In that pause the person acts once more, and the
    // agent may be stopped.
    const work = async (turn: number, edited?: ConversationTurn) => {
      const [begun, goOn] = [join(signals, `begun ${turn}`), join(signals, `go on ${turn}`)]
      const command = `touch "${begun}"; while [ ! -e "${goOn}" ]; do sleep 0.01; done; echo tree > tree-${turn}.txt`
      model.reply(
        async () => {
          await somethingElse()
          const written = [`fox-${turn}.txt`, pick(SHARED)]
          return {
            calls: written.map((path) => ({ name: 'write', args: { path, content: `agent ${turn}` } })),
          }
        },
        async () => {
          await somethingElse()
          // The agent's nodes are named after the turn, so they can't be taken for the person's
          // `note-` and `picture-` nodes.
          const edits = [
            { op: 'add', type: 'text', id: `agent-${turn}`, data: { text: '', instruction: '' } },
          ]
          const drawing = { name: 'canvas_edit', args: { edits } }
          const picture = { name: 'generate_image', args: { prompt: `Picture ${turn}` } }
          return { calls: [pick([drawing, picture, { name: 'read', args: { path: SHARED[0] } }])] }
        },
        ...Array.from({ length: 3 }, () => async () => {
          await somethingElse()
          return { calls: [spoil()] }
        }),
        async () => {
          await somethingElse()
          return { calls: [{ name: 'bash', args: { command } }] }
        },
        async () => {
          await somethingElse()
          return { text: 'Done.' }
        },
      )
      const prompt = `Turn ${turn}`
      const { turnId } = edited
        ? await person.send<AcceptedTurn>('POST', `/conversations/${conversation.id}/revise-last`, {
            turnId: edited.id,
            prompt,
          })
        : await conversation.send(prompt)
      // Several replies, each with an action of the person, come before the command, hence the
      // longer limit.
      await expect.poll(() => existsSync(begun), { timeout: 30_000 }).toBe(true)
      await person.act(pick(['draw', 'order', 'skill']))
      if (hasSecondThoughts && random() < 0.5) {
        // The reply after the command is still unused when the turn is stopped. It would otherwise
        // answer the next turn.
        model.clearScript()
        await conversation.stop(turnId)
      } else await writeFile(goOn, '')
      // Reached on both ways, so a turn has ended before anything is undone or the next one
      // begins.
      await conversation.finished()
    }

    /** Undoes a turn, perhaps to reapply it in the end, and returns what the person was asked about. */
    const takeBack = async (turn: ConversationTurn, end = 'undo') => {
      const { checkpointId } = itemsOf(turn, 'userMessage')[0]!
      const checkpoint = `/conversations/${conversation.id}/checkpoints/${checkpointId}`
      const undo = `${checkpoint}/undo`
      // Asks with an empty body first. A 409 means that nothing was undone yet and names the files
      // in conflict.
      const refused = await person.send<{ conflicts?: string[] }>('POST', undo, {})
      const asked = refused.conflicts ?? []
      // An undo may ask about the files that both change, but not about ones that are the person's
      // alone, such as `mine-3.txt`.
      expect([...SHARED, BOARD, DOCUMENT]).toEqual(expect.arrayContaining(asked))
      if (refused.status === 409) {
        // Overwriting passes on the list that was shown to the person, while keeping needs no
        // list.
        const answer = pick([{ conflicts: 'keep' }, { conflicts: 'overwrite', expected: asked }])
        expect(await person.send('POST', undo, answer)).toMatchObject({ status: 200 })
      } else {
        // The first request has already undone the turn here. For `undo` it is reapplied and
        // undone again, for `reapply` just reapplied, so the turn ends in the state that `end`
        // names.
        for (const again of end === 'undo' ? [`${checkpoint}/reapply`, undo] : [`${checkpoint}/reapply`]) {
          await person.act(pick(['draw', 'order', 'save', 'commit']))
          // What the person did in between must not lead to a question, in either direction.
          expect(await person.send('POST', again, {})).toMatchObject({ status: 200, conflicts: [], kept: 0 })
        }
      }
      return asked
    }

    /** Goes on in a copy of the conversation. */
    const branch = async (turn: ConversationTurn) => {
      const entryId = itemsOf(turn, 'agentMessage').at(-1)?.branchEntryId
      if (!entryId) return // it was stopped
      const path = `/conversations/${conversation.id}/branch`
      const { id } = await person.send<ConversationSummary>('POST', path, { entryId })
      // Replaces the shared variable, so later turns, undos and views use the copy.
      conversation = await joinConversation(service, project, id)
    }

    // Newest first, so that the first item is the last turn, and the undos below go backwards
    // through the conversation.
    const shown = async () => (await conversation.view()).turns.toReversed()
    let asked: string[] = []
    for (let turn = 0; turn < TURNS; turn++) {
      // Undefined in the first round, which is why the conditions below test it.
      const [last] = await shown()
      const isEdited = hasSecondThoughts && last && random() < 0.5
      if (isEdited && random() < 0.3) await branch(last)
      const isUndone = last && itemsOf(last, 'userMessage')[0]!.changes?.undone
      if (isEdited && !isUndone && random() < 0.3)
        asked.push(...(await takeBack(last, pick(['undo', 'reapply']))))
      if (isEdited && random() < 0.5) await somethingElse()
      await work(turn, isEdited ? last : undefined)
      if (random() < 0.5) await somethingElse()
      // Skips the undos in some rounds, so that later ones have several turns to take back. The
      // last round doesn't skip, and `asked` keeps its paths until a check has used them.
      if (hasSecondThoughts && turn < TURNS - 1 && random() < 0.5) continue

      // Turns that were undone before, by the step above or in an earlier round, are passed over.
      for (const each of await shown()) {
        const { changes } = itemsOf(each, 'userMessage')[0]!
        if (!changes?.undone) asked.push(...(await takeBack(each)))
      }
      // After turn 1 these are `fox-0.txt`, `tree-0.txt`, `fox-1.txt` and `tree-1.txt`. None may
      // be left, whether its turn completed or was stopped.
      const left = Array.from({ length: turn + 1 }, (_, each) => [`fox-${each}.txt`, `tree-${each}.txt`])
      expect(left.flat().filter(person.has)).toEqual([])
      await person.check(asked)
      asked = []
    }
    await service.stop()
  },
)

/**
 * What the person can do at random. A seed picks by position, so a new or moved entry changes the
 * course of existing seeds.
 */
const ACTIONS = [
  'draw',
  'order',
  'rewrite',
  'line',
  'save',
  'share',
  'commit',
  'branch',
  'move',
  'skill',
] as const
type Action = (typeof ACTIONS)[number]

/** Works in the project with the application, an editor and git, and knows what must be there. */
class SecondPerson {
  readonly #service: TestService
  readonly #project: ProjectRecord
  /**
   * The expected content by path. `undefined` means that the file must not exist, as after a move,
   * while a path that isn't here isn't checked.
   */
  readonly #files = new Map<string, string | undefined>()
  /** The nodes on the board, and whether each has a picture. */
  readonly #nodes = new Map<string, boolean>()
  /** The texts on the board, and the lines in the document, that are this person's. */
  readonly texts = new Map<string, string>()
  /**
   * A copy, because lines are added and replaced here while `ITEMS` stays as it is.
   */
  readonly lines = [...ITEMS]
  /**
   * The skill added last. Adding another removes this one, so one at most is installed by this
   * person.
   */
  #skill: string | undefined
  /**
   * Shared by `act` and `#save`, so names and contents don't repeat. The two numbers differ:
   * `mine-5.txt` holds "mine 6".
   */
  #count = 0
  /**
   * The workspace version from the latest response, sent along with the next request.
   */
  #version = '0'

  /**
   * Prepares the project and gives a person whose record matches it: an image provider for orders,
   * a board with the document `list`, a repository, the shared files and one note. The note comes
   * before the first turn, so the agent has a text to spoil from the start.
   */
  static async join(service: TestService, project: ProjectRecord) {
    const providers = await startMediaProviders()
    const { customProvider } = providers
    const { id } = await service.ask<{ id: string }>('/settings/models/providers/custom', customProvider)
    await service.ask('/image-models/default', { provider: id, id: 'openai-images' }, 'PUT')
    const canvas = canvasFolder(project.workspacePath)
    await canvas.writeBoard([], { documents: [{ id: 'list', title: 'List' }] })
    await canvas.write('documents/list.md', ITEMS.join('\n'))
    const person = new SecondPerson(service, project)
    await person.#git('init', '--quiet')
    for (const name of SHARED) await person.#save(name)
    await person.act('draw')
    await person.act('commit')
    return person
  }

  constructor(service: TestService, project: ProjectRecord) {
    this.#service = service
    this.#project = project
  }

  /**
   * An arrow function, so that it can be passed to `filter` without losing `this`.
   */
  has = (path: string) => existsSync(join(this.#project.workspacePath, path))

  /**
   * Makes one change in the project and records what must follow from it. The default `random`
   * stands in for actions that don't choose anything; `rewrite` and `line` would take the first
   * text and the top of the document with it.
   */
  async act(action: Action, shared = SHARED[0]!, random = () => 0) {
    const id = ++this.#count
    switch (action) {
      case 'draw':
        return this.#draw(`note-${id}`, 'text')
      case 'order':
        return this.#order(`picture-${id}`)
      case 'rewrite': {
        // Texts that are both the person's and still on the board. The agent may have removed
        // them, and with none left the action does nothing.
        const texts = (await this.#board()).nodes.filter((each) => this.texts.has(each.id))
        const text = texts[Math.floor(random() * texts.length)]
        if (text) await this.#change(text.id, `mine ${id}`)
        return
      }
      case 'line': {
        // Reads the document as it is now, with the agent's edits, and inserts a line. With 6
        // lines and a random value of 0.5 the new one goes before the fourth.
        const lines = (await this.#read(DOCUMENT))!.split('\n')
        const text = lines.toSpliced(Math.floor(random() * lines.length), 0, `mine ${id}`).join('\n')
        // The place isn't recorded, as the check compares the lines in sorted order.
        this.lines.push(`mine ${id}`)
        return writeFile(join(this.#project.workspacePath, DOCUMENT), text)
      }
      case 'save':
        return this.#save(`mine-${id}.txt`)
      case 'share':
        return this.#save(shared)
      case 'commit':
        // Stages the agent's files too, so an undo also meets files that are already committed.
        // `--allow-empty` lets the commit succeed when nothing has changed.
        await this.#git('add', '-A')
        return this.#git('commit', '--quiet', '--allow-empty', '-m', `Commit ${id}`)
      case 'branch':
        // Commits first, so that the switch starts from a clean state. The new file then exists on
        // the branch alone, vanishes on the way back and returns with the merge.
        await this.act('commit')
        await this.#git('switch', '--quiet', '-c', `branch-${id}`)
        await this.#save(`branched-${id}.txt`)
        await this.act('commit')
        await this.#git('switch', '--quiet', '-')
        return this.#git('merge', '--quiet', `branch-${id}`)
      case 'skill': {
        const path = join(await temporaryFolder(), `skill-${id}`)
        const text = `---\nname: skill-${id}\ndescription: Draws foxes\n---\n`
        await mkdir(path)
        await writeFile(join(path, 'SKILL.md'), text)
        const target = { scope: 'project', project: this.#project.id } as const
        const body = { source: { type: 'directory', path }, ...target } as const
        await this.#service.call('POST /skills', { body })
        // From the second skill on, each action adds one and removes the one before, so an undo
        // meets both an added and a deleted file.
        if (this.#skill) {
          const params = { scope: 'project', name: this.#skill } as const
          await this.#service.call('DELETE /skills/:scope/:name', {
            params,
            query: { project: this.#project.id },
          })
          this.#files.set(`.agents/skills/${this.#skill}/SKILL.md`, undefined)
        }
        this.#skill = `skill-${id}`
        this.#files.set(`.agents/skills/${this.#skill}/SKILL.md`, text)
        return
      }
      case 'move': {
        await this.#save(`old-${id}.txt`)
        const { workspacePath } = this.#project
        await rename(join(workspacePath, `old-${id}.txt`), join(workspacePath, `new-${id}.txt`))
        // `set` returns the map. The new path takes over the content before the old one is marked
        // as gone.
        this.#files.set(`new-${id}.txt`, this.#files.get(`old-${id}.txt`)).set(`old-${id}.txt`, undefined)
      }
    }
  }

  /** Everything is as this person left it, without the agent's work, but for the files that an undo asked about. */
  async check(asked: string[]) {
    // After a conflict either side's content may be in the file, so it isn't checked until the
    // person saves it again.
    for (const path of asked) this.#files.delete(path)
    const found = await Promise.all(
      [...this.#files.keys()].map(async (path) => [path, await this.#read(path)]),
    )
    // A missing file reads as `undefined`, the same value that the record has for it.
    expect(Object.fromEntries(found)).toEqual(Object.fromEntries(this.#files))
    const { nodes } = await this.#board()
    const lines = (await this.#read(DOCUMENT))!.split('\n')
    // Takes the present lines as the person's from now on. They are replaced in place, because the
    // field is read-only.
    if (asked.includes(DOCUMENT)) this.lines.splice(0, Infinity, ...lines)
    // The same for the board: whatever an answered conflict left on it becomes the new record,
    // with its pictures and texts.
    if (asked.includes(BOARD)) {
      this.#nodes.clear()
      this.texts.clear()
      for (const { id, type, data } of nodes) {
        this.#nodes.set(id, Boolean(data.assetId))
        if (type === 'text') this.texts.set(id, data.text ?? '')
      }
    }
    // Sorted, so the order is ignored but a missing, altered or duplicated line is noticed.
    expect(lines.toSorted()).toEqual(this.lines.toSorted())
    const drawn = new Map(nodes.map((each) => [each.id, Boolean(each.data.assetId)]))
    // `true > false` holds for booleans, so a node is lost if it is gone or if it had a picture
    // and has none now. A picture that was gained is no loss.
    const lost = Array.from(this.#nodes).filter(
      ([id, hasPicture]) => !drawn.has(id) || hasPicture > drawn.get(id)!,
    )
    // Nodes that the person didn't make, such as `agent-3` when its turn was not fully undone.
    const others = [...drawn.keys()].filter((id) => !this.#nodes.has(id))
    expect({ lost, others }).toEqual({ lost: [], others: [] })
    const texts = nodes.flatMap(({ id, type, data }) => (type === 'text' ? [[id, data.text ?? '']] : []))
    expect(Object.fromEntries(texts)).toEqual(Object.fromEntries(this.texts))
  }

  /**
   * Sends a request as the application would, with the workspace version last seen, and returns
   * the status beside the members of the answer. It doesn't throw on a refusal, so that callers
   * can look at a 409. An empty answer gives just the status.
   */
  async send<Answer>(method: string, path: string, body?: object) {
    const headers = { 'x-workspace-version': this.#version }
    const url = `/projects/${this.#project.id}${path}`
    const response = await this.#service.request(url, { method, body, headers })
    this.#version = response.headers.get('x-workspace-version') ?? this.#version
    const text = await response.text()
    return { status: response.status, ...(text && JSON.parse(text)) } as Answer & { status: number }
  }

  async #draw(id: string, type: 'text' | 'image') {
    const ops = [{ op: 'add-node', node: node(id, type, type === 'image' ? { prompt: id } : {}) }]
    // Checked before the record changes, so that a refused node isn't expected later. `#change`
    // keeps to the same order.
    expect(await this.send('POST', '/canvas/boards/main/ops', { ops })).toMatchObject({ status: 200 })
    this.#nodes.set(id, false)
    if (type === 'text') this.texts.set(id, '')
  }

  async #change(id: string, text: string) {
    const ops = [{ op: 'update-node', id, patch: { data: { text } } }]
    expect(await this.send('POST', '/canvas/boards/main/ops', { ops })).toMatchObject({ status: 200 })
    this.texts.set(id, text)
  }

  async #board() {
    type Node = { id: string; type: string; data: { assetId?: string; text?: string } }
    return (await this.send<{ board: { nodes: Node[] } }>('GET', '/canvas/boards/main')).board
  }

  /**
   * Draws an image node and waits for its picture. The node is recorded without one until the job
   * has succeeded, since a picture can't be lost before it exists.
   */
  async #order(id: string) {
    await this.#draw(id, 'image')
    const job = await this.send<{ id: string }>('POST', `/canvas/boards/main/nodes/${id}/generate`)
    const params = { projectId: this.#project.id }
    const status = async () => {
      const jobs = await this.#service.call('GET /projects/:projectId/canvas/jobs', { params })
      return jobs.find((each) => each.id === job.id)?.status
    }
    await expect.poll(status, { timeout: 30_000 }).toBe('succeeded')
    this.#nodes.set(id, true)
  }

  async #save(path: string) {
    // A new number gives new content each time, so a stale version of a shared file can't pass for
    // the current one.
    const text = `mine ${++this.#count}`
    await writeFile(join(this.#project.workspacePath, path), text)
    this.#files.set(path, text)
  }

  /**
   * A failed read gives `undefined`, which the record uses for a file that must be absent.
   */
  #read(path: string) {
    return readFile(join(this.#project.workspacePath, path), 'utf8').catch(() => undefined)
  }

  async #git(...args: string[]) {
    // Given with each command, so that commits don't depend on the git settings of the machine.
    const identity = ['-c', 'user.name=Second', '-c', 'user.email=second@example.com']
    await run('git', [...identity, ...args], { cwd: this.#project.workspacePath })
  }
}
