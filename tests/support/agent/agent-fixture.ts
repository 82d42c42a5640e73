/*
 * Builds an agent manager on the real framework whose model is a scripted server on this computer.
 * A prompt runs through the manager to a session, from there to the scripted model, and comes back
 * as events on the bus, which the fixture also collects in a list. The plain session and manager
 * settings supply quiet defaults that a test overrides one by one. All files lie under the folder
 * that the caller passes in, and disposing the fixture ends the agents and the server.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { RuntimeEventBus, type RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { AgentManager } from '../../../daemon/agent/agent-manager/index.ts'
import type { AgentManagerOptions } from '../../../daemon/agent/agent-manager/options.ts'
import { AgentFolder } from '../../../daemon/agent/built-in-session/agent-folder.ts'
import { createPiSession, type BuiltInSessionSetup } from '../../../daemon/agent/built-in-session/index.ts'
import { ConversationImageStore } from '../../../daemon/agent/conversations/conversation-images.ts'
import { ConversationManager } from '../../../daemon/agent/conversations/index.ts'
import {
  startScriptedModelServer,
  type ScriptedModelOptions,
  type ScriptedStep,
} from '../scripted-model-server.ts'

/**
 * Whatever is given here is laid over the defaults, so a test names only what it is about.
 */
export interface FixtureOptions {
  steps?: ScriptedStep[]
  /** The server's own options. */
  server?: ScriptedModelOptions
  /**
   * Spread last into the manager's options, so it can replace anything there, even
   * `createSession`. In that case `session` has no effect.
   */
  manager?: Partial<AgentManagerOptions>
  session?: Partial<BuiltInSessionSetup>
  /**
   * Merged over `scriptedModel`: with `{ id: 'small', maxTokens: 100 }` the context window stays
   * at 100,000. The object replaces the default as a whole, which is why `id` is required.
   */
  model?: {
    id: string
    api?: string
    baseUrl?: string
    contextWindow?: number
    maxTokens?: number
    compat?: object
  }
}

/** A session that joins nothing but the agent framework. */
export const plainSession = {
  tools: [],
  resolvePluginSkills: async () => [],
  snapshotBeforeMessage: async () => 'a'.repeat(40),
  beforeCall: async () => {},
  afterCall: async () => {},
  attribution() {},
  requestFailures() {},
  // Called once for the hooks, it returns a function that does nothing in turn, so both levels are
  // needed.
  toolHooks: () => () => {},
  requestHandling: async () => ({ tools: [], install() {} }),
  fileProblem: async () => undefined,
  outsideAgentName: () => undefined,
  warn: (message, error) => console.warn(message, error),
} satisfies Partial<BuiltInSessionSetup>

/** What an agent manager needs of its neighbours, without them. */
export const plainManager: Omit<AgentManagerOptions, 'createSession'> = {
  openFile: async () => undefined,
  otherConversations: async () => [],
  loadSkills: async () => [],
  activeToolNames: () => ['read', 'write', 'edit', 'bash'],
  checkpoints: { snapshot: async () => 'a'.repeat(40), changed: async () => ({ files: 0 }) },
  designContext: async () => undefined,
  waitingMessages: { keep: async () => {}, forget() {}, giveBack() {} },
  questionTimeoutSeconds: () => 0,
  onActivityChange() {},
  onLimitChange() {},
  onMcpToolFailed() {},
  errorDiagnostics: () => ({}),
  onRunFinished: async () => {},
  onRunCompleted() {},
  onRunClosed() {},
  onCallStarted() {},
  onCallEnded() {},
  onTurnEnded() {},
  warn: (message, error) => console.warn(message, error),
}

/** Conversations of one project on the real agent framework, with a scripted model behind it. */
export async function startAgentFixture(
  folder: string,
  { steps, server, manager, session, model = { id: 'scripted' } }: FixtureOptions = {},
) {
  // The server has to run first, because the provider below is registered with its address. A
  // `steps` inside `server` would win over the separate `steps`, since it is spread later.
  const models = await startScriptedModelServer({ steps, ...server })
  // Keys and models are looked up in the test's folder, which keeps the settings of whoever runs
  // the tests out of it.
  const modelRuntime = await ModelRuntime.create({
    authPath: join(folder, 'agent/auth.json'),
    modelsPath: join(folder, 'agent/models.json'),
  })
  modelRuntime.registerProvider('test', {
    baseUrl: models.baseUrl,
    api: 'openai-completions',
    apiKey: 'test',
    models: [{ ...scriptedModel, ...model }],
  })
  const project = await testProject(folder)
  const events = new RuntimeEventBus({ capacity: 10_000 })
  const published: RuntimeEvent[] = []
  // Subscribed before the manager exists, so `published` also holds events that come before a test
  // starts to listen.
  events.subscribeAll((event) => published.push(event))
  const images = new ConversationImageStore(join(folder, 'images'))
  const conversations = new ConversationManager(images, (_, id) => id)
  const agentFolder = new AgentFolder(join(folder, 'agent'), async () => ({}))

  const agents = new AgentManager(events, {
    ...plainManager,
    // Runs when the manager wants a session, not when the fixture starts. Each session gets the
    // file of its own conversation, while the agent folder and model runtime are shared by all of
    // them.
    createSession: async (record, conversation) =>
      createPiSession({
        ...plainSession,
        project: record,
        file: await conversations.open(record, conversation),
        agentFolder,
        modelRuntime,
        model: modelRuntime.getModel('test', model.id)!,
        ...session,
      }),
    ...manager,
  })
  return {
    project,
    models,
    events,
    published,
    conversations,
    images,
    modelRuntime,
    agents,
    /** The next event of a type from now on. */
    next: (type: RuntimeEvent['type'], matches: (event: RuntimeEvent) => boolean = () => true) =>
      new Promise<RuntimeEvent>((resolve) => {
        // Events from before the call don't count, so a test has to take this promise before it
        // starts what causes the event. The promise has no time limit and stays pending if nothing
        // matches. The subscription ends with the first match. The callback may use `stop` only
        // because events arrive after `subscribeAll` has returned.
        const stop = events.subscribeAll((event) => {
          if (event.type !== type || !matches(event)) return
          stop()
          resolve(event)
        })
      }),
    async [Symbol.asyncDispose]() {
      // The agents go first, while the server they talk to still runs. The other way round, a
      // running request would lose its model.
      await agents.close()
      await models.close()
    },
  }
}

/**
 * Also the base for sessions that are started without a manager, so a change here reaches both
 * kinds of test.
 */
export const scriptedModel = {
  id: 'scripted',
  name: 'Scripted',
  reasoning: true,
  input: ['text' as const, 'image' as const],
  contextWindow: 100_000,
  maxTokens: 4096,
  cost: { input: 1, output: 2, cacheRead: 0, cacheWrite: 0 },
}

/**
 * Creates the workspace on disk, because the agent's tools work in a real folder. The cast lets
 * the record leave out fields, and the fixed date, 1970-01-01T00:00:00.000Z, keeps it the same in
 * every run.
 */
async function testProject(folder: string): Promise<ProjectRecord> {
  const storagePath = join(folder, 'project')
  const workspacePath = join(storagePath, 'workspace')
  await mkdir(workspacePath, { recursive: true })
  return {
    id: 'game',
    name: 'Game',
    type: 'web-game',
    updatedAt: new Date(0).toISOString(),
    workspacePath,
    storagePath,
    workspaceLocation: 'managed',
    workspaceAvailable: true,
    preview: { status: 'stopped' },
  } as ProjectRecord
}
