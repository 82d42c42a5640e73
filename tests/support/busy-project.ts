import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished } from 'vitest'
import type { ConversationView } from '#shared/agent/conversation-view.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasGenerationJob } from '#shared/media/media-job.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { StartDaemonOptions } from '../../desktop/service/start-daemon.ts'
import { joinConversation } from '../outside-agents/conversation.ts'
import { panelPlugin } from '../plugins/panel-plugin.ts'
import { writePlugin } from '../plugins/plugin-folders.ts'
import { node } from './canvas/canvas-boards.ts'
import { canvasFolder } from './canvas/canvas-store.ts'
import { startMediaProviders, type MediaProviders } from './media/media-providers.ts'
import {
  startScriptedModelServer,
  type ScriptedReply,
  type ScriptedRequest,
} from './scripted-model-server.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { startTestService, type TestService } from './test-service.ts'

/** Far more than any request here takes, so a request that hangs fails by its name. */
const ANSWER_TIMEOUT = 30_000
const PATIENT = { timeout: ANSWER_TIMEOUT }
/** How long the model and the media provider take at most, so that a random moment often falls into their work. */
const THINKING_TIME = 50
const VERSION_HEADER = 'x-workspace-version'
const SERVER = `require('node:http').createServer((request, response) => response.end('Game'))
  .listen(process.argv[2], process.env.HOST)`
const RUN_SETTINGS = {
  startupDirectory: '.',
  startupScript: 'dev',
  previewPath: '',
  previewViewport: 'fit',
  previewMode: 'command',
  previewCommand: 'node server.cjs {port}',
}

interface BusyProjectOptions {
  /** Decides how long the model and the media provider think. */
  random?: () => number
  /** What every start of the service gets. */
  options?: Partial<StartDaemonOptions>
}

/** A project of the real service, with a scripted agent, media models, a plugin and a game server of its own. */
export async function prepareBusyProject({ random = Math.random, options }: BusyProjectOptions = {}) {
  const think = () => delay(random() * THINKING_TIME)
  const model = await startScriptedModelServer({
    aside: (request) => ({ until: think(), ...modelReply(request) }),
  })
  onTestFinished(() => model.close())
  const providers = await startMediaProviders()
  providers.beforeAnswer(think)

  const [dataDirectory, bundled, temporary] = await Promise.all([
    temporaryFolder(),
    temporaryFolder(),
    temporaryFolder(),
  ])
  const plugin = { capabilities: { 'project.files': 'write' }, projectFiles: ['./levels'] }
  await writePlugin(join(bundled, 'kit'), panelPlugin(plugin))
  const environment = {
    BRIVALTO_BUNDLED_PLUGINS_DIR: bundled,
    TMPDIR: temporary,
  }
  const start = (folder = dataDirectory) =>
    startTestService({ ...options, dataDirectory: folder, environment })

  const service = await start()
  const connect = (provider: object) =>
    service.ask<{ id: string }>('/settings/models/providers/custom', provider)
  await connect(model.provider)
  const { id: provider } = await connect(providers.customProvider)
  await service.ask('/image-models/default', { provider, id: 'openai-images' }, 'PUT')
  await service.ask('/plugin-store/acme/kit/every-project', { on: true }, 'PUT')

  const project = await service.call('POST /projects', { body: { name: 'Fox', type: 'web-game' } })
  await writeFile(join(project.workspacePath, 'server.cjs'), SERVER)
  await canvasFolder(project.workspacePath).writeBoard([])
  await service.ask(`/projects/${project.id}/settings/run`, RUN_SETTINGS, 'PUT')
  const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  // The conversation is stored with its first message.
  const firstTurn = await (await joinConversation(service, project, id)).turn('turn-first')

  return {
    work: new BusyProject(project, id, providers, think),
    project,
    conversationId: id,
    /** It wrote "turn-first.txt". */
    firstTurn,
    providers,
    service,
    /** Starts the service again, on the same data folder unless another is given. */
    start,
    /** The service's folder for temporary files. All its processes have it in their environment. */
    temporary,
  }
}

type Step = (service: TestService, id: number) => Promise<boolean>

/** Everything that can go on in a project at once, and a record of what the service has answered. */
class BusyProject {
  readonly #project: ProjectRecord
  readonly #conversationId: string
  readonly #providers: MediaProviders
  readonly #think: () => Promise<unknown>
  readonly #url: string
  /** What the service must still have, whatever happens to it. */
  readonly #kept = {
    nodes: new Set<string>(),
    pictures: new Set<string>(),
    levels: new Set<string>(),
    messages: new Set<string>(),
    instructions: 0,
  }
  #count = 0
  #workspaceVersion = '0'

  constructor(
    project: ProjectRecord,
    conversationId: string,
    providers: MediaProviders,
    think: () => Promise<unknown>,
  ) {
    this.#project = project
    this.#conversationId = conversationId
    this.#providers = providers
    this.#think = think
    this.#url = `/projects/${project.id}`
  }

  /**
   * Does everything again and again, at the same time, until the returned function is called. From then on failures no
   * longer count, since the service may be going; a request that hangs still does.
   */
  begin(service: TestService) {
    let isOver = false
    const repeat = async (step: Step) => {
      while (!isOver) {
        await step(service, ++this.#count).catch((error: Error) => {
          if (!isOver || error.name === 'TimeoutError') throw error
        })
        await this.#think()
      }
    }
    const ended = Promise.all(this.#steps.map(repeat))
    ended.catch(() => {}) // told by the returned function
    return async () => {
      isOver = true
      await ended
    }
  }

  /** Everything that was answered is there, nothing was paid twice, and the service still does everything. */
  async check(service: TestService) {
    const { nodes, pictures, levels, messages, instructions } = this.#kept
    const params = { projectId: this.#project.id, boardId: 'main' }
    const detail = await service.call('GET /projects/:projectId/canvas/boards/:boardId', { params })
    const onBoard = detail!.board.nodes
    const drawn = onBoard.filter(({ data }) => 'assetId' in data && data.assetId)
    const view = JSON.stringify(await service.ask(`${this.#url}/conversations/${this.#conversationId}`))
    const paid = this.#providers.paid().map(({ body }) => body.prompt)
    expect({
      nodes: missing(nodes, onBoard.map(idOf)),
      pictures: missing(pictures, drawn.map(idOf)),
      messages: [...messages].filter((text) => !view.includes(JSON.stringify(text))),
      paidTwice: paid.filter((prompt, index) => paid.indexOf(prompt) !== index),
    }).toEqual({ nodes: [], pictures: [], messages: [], paidTwice: [] })
    const { custom } = await service.call('GET /settings/agent-instructions')
    expect(Number(custom)).toBeGreaterThanOrEqual(instructions)
    // A page's save waits until the project is idle.
    const folder = join(this.#project.workspacePath, 'levels')
    const waiting = async () => missing(levels, await readdir(folder).catch(() => []))
    await expect.poll(waiting, PATIENT).toEqual([])

    for (const step of this.#steps) await expect.poll(() => step(service, ++this.#count), PATIENT).toBe(true)
  }

  /** The answer, or `undefined` for a request that other work in the project doesn't allow now. */
  async send<Answer>(service: TestService, method: string, path: string, body?: unknown) {
    const response = await service.request(this.#url + path, {
      method,
      body,
      headers: {
        [VERSION_HEADER]: this.#workspaceVersion,
        ...(typeof body === 'string' && { 'content-type': 'application/octet-stream' }),
      },
      signal: AbortSignal.timeout(ANSWER_TIMEOUT),
    })
    this.#workspaceVersion = response.headers.get(VERSION_HEADER) ?? this.#workspaceVersion
    const text = await response.text()
    if (response.status === 409) return undefined
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${text}`)
    return (text ? JSON.parse(text) : {}) as Answer
  }

  /** Two messages, of which the second waits for the first. */
  async #converse(service: TestService, id: number) {
    const conversation = await joinConversation(service, this.#project, this.#conversationId)
    const prompts = [`turn-${id}`, `turn-${id}-next`]
    for (const prompt of prompts) {
      const path = `/conversations/${this.#conversationId}/turns`
      if (!(await this.send(service, 'POST', path, { prompt }))) return false
      this.#kept.messages.add(prompt)
    }
    let view: ConversationView
    do {
      await conversation.finished()
      view = await conversation.view()
    } while (view.agent.status !== 'idle' || view.pendingPrompts.length > 0)
    for (const prompt of prompts) this.#kept.messages.add(answerTo(prompt))
    return true
  }

  async #schedule(service: TestService, id: number) {
    const message = { prompt: `later-${id}`, at: Date.now() + 86_400_000 }
    const path = `/conversations/${this.#conversationId}/scheduled-messages`
    if (!(await this.send(service, 'POST', path, message))) return false
    this.#kept.messages.add(message.prompt)
    return true
  }

  async #addNode(service: TestService, added: AssetCanvasNode) {
    const ops = [{ op: 'add-node', node: added }]
    if (!(await this.send(service, 'POST', '/canvas/boards/main/ops', { ops }))) return false
    this.#kept.nodes.add(added.id)
    return true
  }

  async #generate(service: TestService, id: number) {
    const nodeId = `picture-${id}`
    if (!(await this.#addNode(service, node(nodeId, 'image', { prompt: nodeId })))) return false
    const path = `/canvas/boards/main/nodes/${nodeId}/generate`
    let job = await this.send<CanvasGenerationJob>(service, 'POST', path)
    while (job?.status === 'running') {
      await delay(20)
      const { id: jobId } = job
      const jobs = await this.send<CanvasGenerationJob[]>(service, 'GET', '/canvas/jobs')
      job = jobs ? jobs.find((each) => each.id === jobId) : job
    }
    if (job?.status !== 'succeeded') return false
    this.#kept.pictures.add(nodeId)
    return true
  }

  async #saveFromPlugin(service: TestService, id: number) {
    const path = `/plugin-files/acme/kit/content?path=levels/${id}.txt`
    if (!(await this.send(service, 'PUT', path, 'A level'))) return false
    this.#kept.levels.add(`${id}.txt`)
    return true
  }

  async #preview(service: TestService) {
    if (!(await this.send(service, 'POST', '/preview'))) return false
    await this.send(service, 'DELETE', '/preview')
    return true
  }

  async #changeSettings(service: TestService, id: number) {
    await service.call('PUT /settings/agent-instructions', { body: { custom: String(id) } })
    this.#kept.instructions = id
    return true
  }

  /** One piece of each work. False when other work didn't allow it now. */
  readonly #steps: Step[] = [
    (...step) => this.#converse(...step),
    (...step) => this.#schedule(...step),
    (service, id) => this.#addNode(service, node(`note-${id}`, 'text')),
    (...step) => this.#generate(...step),
    (...step) => this.#saveFromPlugin(...step),
    (service) => this.#preview(service),
    (...step) => this.#changeSettings(...step),
  ]
}

const idOf = ({ id }: { id: string }) => id

function missing(expected: Set<string>, found: string[]) {
  return [...expected.difference(new Set(found))]
}

/** Each turn writes a file, calls the plugin and pays for a picture. */
function modelReply({ body }: ScriptedRequest): ScriptedReply {
  if (!body.tools?.length) return { text: 'Fox' }
  const message = body.messages.findLast(({ role }: { role: string }) => role === 'user')
  // Not the files that an undo has put back, of which the model is told with the message.
  const prompt = JSON.stringify(message)
    .match(/turn-[\w-]+(?![\w.-])/g)!
    .at(-1)!
  if (body.messages.at(-1).role === 'tool') return { text: answerTo(prompt) }
  return {
    calls: [
      { name: 'write', args: { path: `${prompt}.txt`, content: prompt } },
      { name: 'acme__kit__paint', args: { colour: prompt } },
      { name: 'generate_image', args: { prompt } },
    ],
  }
}

const answerTo = (prompt: string) => `${prompt} is done.`
