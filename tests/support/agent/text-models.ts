/*
 * Wires a TextModels to a real ModelRuntime whose provider "test" has a local scripted server as
 * its address. The server, the runtime and the text models are returned together, so a test can
 * reach each layer. It must be called inside a running test, because the cleanup is registered
 * with that test.
 */
import { join } from 'node:path'
import { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { onTestFinished } from 'vitest'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { CodingAgents } from '../../../daemon/text/text-models/coding-agents.ts'
import { TextModels } from '../../../daemon/text/text-models/index.ts'
import { startScriptedModelServer, type ScriptedStep } from '../scripted-model-server.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { scriptedModel } from './agent-fixture.ts'

const NO_AGENTS: CodingAgents = {
  isEnabled: () => false,
  models: async () => ({ models: [] }),
  model: async () => undefined,
  // Rejects, so a test that reaches an agent without supplying one gets an error.
  run: () => Promise.reject(new Error('No agent to run')),
  defaultModel: () => undefined,
}

interface Options {
  steps?: ScriptedStep[]
  /** Fields of the scripted model; nothing when no provider is connected. */
  model?: Partial<typeof scriptedModel> | null
  agents?: CodingAgents
  projectDefault?: ModelRef
}

/** Text models on the real model runtime, with a scripted model behind it. */
export async function startTextModels({
  steps,
  model = {},
  agents = NO_AGENTS,
  projectDefault,
}: Options = {}) {
  const server = await startScriptedModelServer({ steps })
  // Registered before the remaining setup, so the server is closed even when a later step throws.
  onTestFinished(() => server.close())
  const folder = await temporaryFolder()
  const runtime = await ModelRuntime.create({
    authPath: join(folder, 'auth.json'),
    modelsPath: join(folder, 'models.json'),
  })
  // Only null gives an empty list, since an omitted model becomes {}. The overrides reach the
  // first model but not "blind", which takes text alone.
  const models = model
    ? [
        { ...scriptedModel, ...model },
        { ...scriptedModel, id: 'blind', input: ['text' as const] },
      ]
    : []
  if (model)
    runtime.registerProvider('test', {
      name: 'Test',
      baseUrl: server.baseUrl,
      api: 'openai-completions',
      apiKey: 'test',
      models,
    })
  const textModels = new TextModels({
    runtime: async () => runtime,
    // Read from the runtime at each call, so providers registered later under "test" count too.
    piModels: async () => runtime.getModels('test'),
    piDefault: async () => undefined,
    projectDefault: async () => projectDefault,
    agents,
  })
  return { server, runtime, textModels }
}
