import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import type { AgentPermissionMode } from '../../shared/agent/agent-runtimes.ts'
import type { ModelRef } from '../../shared/models/model-ref.ts'
import {
  joinConversation,
  startConversation,
  turnOn,
  type TestConversation,
} from '../outside-agents/conversation.ts'
import { writePlugin } from '../plugins/plugin-folders.ts'
import {
  startScriptedModelServer,
  type ScriptedReply,
  type ScriptedRequest,
  type ScriptedStep,
} from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'
import { createMachine } from './machine.ts'
import type { Peer } from './tools.ts'

export const PROJECT_NAME = 'Fox Run'
/** OpenCode refuses a summary without these headings. */
export const SUMMARY = '## Objective\nA fox game.\n\n## Work State\nThe summary marker.'

/** The id that `writePlugin` gives a plugin. */
const PLUGIN = { publisher: 'acme', name: 'kit' }

interface PeerOptions {
  allowedOrigins?: string[]
  /** A tool's sign-in asks its vendor, which the proxy refuses. */
  signsIn?: boolean
}

/**
 * The real service on a computer that has these real tools, whose model is scripted. When the test ends, it fails if a
 * tool outlives the service or tried to reach the network.
 */
export async function startPeers(peers: Peer[], { signsIn, ...options }: PeerOptions = {}) {
  const model = await startScriptedModelServer({ aside: sideReply })
  onTestFinished(() => model.close())
  const machine = await createMachine(peers, new URL(model.baseUrl).origin)
  const dataDirectory = await temporaryFolder()
  const bundled = await temporaryFolder()
  const plugin = peers.find((peer) => peer.plugin)?.plugin
  if (plugin) await writePlugin(join(bundled, PLUGIN.name), plugin)

  async function stop(running: TestService) {
    machine.runningTools() // notes their children while they can still be traced
    await running.stop()
    try {
      await vi.waitFor(() => expect(machine.runningTools(), 'Tools left running').toEqual([]), 20_000)
    } finally {
      for (const { pid } of machine.runningTools()) process.kill(pid, 'SIGKILL')
    }
  }

  async function start() {
    const started = await startTestService({
      ...options,
      dataDirectory,
      environment: { ...machine.environment, BRIVALTO_BUNDLED_PLUGINS_DIR: bundled },
    })
    onTestFinished(() => stop(started))
    return started
  }

  if (!signsIn) onTestFinished(() => expect(model.outsideHosts, 'Attempts to reach the network').toEqual([]))
  let service = await start()
  if (plugin)
    await service.call('PUT /plugin-store/:publisher/:name/every-project', {
      params: PLUGIN,
      body: { on: true },
    })

  /** Turns the agent on, and finds its model. */
  async function modelOf({ runtime, model: id }: Peer): Promise<ModelRef> {
    const status = await turnOn(service, runtime)
    const { models } = await service.call('GET /models', { query: { runtimes: '1' } })
    const listed = models.find((each) => each.provider === runtime && (!id || each.id === id))
    if (listed) return { provider: runtime, id: listed.id }
    throw new Error(`${runtime} doesn't list the model: ${JSON.stringify(status)}`)
  }

  return {
    model,
    machine,
    get service() {
      return service
    },
    modelOf,

    converse: async (peer: Peer, newProject?: { name?: string }) =>
      startConversation(service, await modelOf(peer), newProject),

    /** Replaces the script. Tools differ in whether they ask the model again after a refusal. */
    script(...steps: ScriptedStep[]) {
      model.clearScript()
      model.reply(...steps)
    },

    /** The JSON text of the last request of a turn. */
    lastRequest: () => JSON.stringify(model.requests.findLast((request) => !sideReply(request))?.body),

    setPermissionMode: ({ runtime }: Peer, permissionMode: AgentPermissionMode) =>
      service.call('PATCH /agent-runtimes/:runtimeId', {
        params: { runtimeId: runtime },
        body: { permissionMode },
      }),

    /** Restarts the service, and returns the conversation as the new one has it. */
    async restart({ project, id }: TestConversation, whileStopped?: () => Promise<void>) {
      await stop(service)
      await whileStopped?.()
      service = await start()
      return joinConversation(service, project, id)
    },

    /** Ends the service as a crash would, and returns the conversation as the next one has it. */
    async crash({ project, id }: TestConversation) {
      machine.runningTools()
      await service.kill()
      service = await start()
      return joinConversation(service, project, id)
    },
  }
}

/** Answers what is asked beside the turns: the project's name, and the tools' own titles and summaries. */
function sideReply({ path, body }: ScriptedRequest): ScriptedReply | undefined {
  if (JSON.stringify(body).includes('You name creative projects'))
    return { text: JSON.stringify({ name: PROJECT_NAME }) }
  // Codex sends its tools as an item of the input.
  return path.endsWith('/responses') || body.tools?.length > 0 ? undefined : { text: SUMMARY }
}
