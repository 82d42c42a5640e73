/*
 * Starts a single session of the built-in agent directly, without a manager or a conversation
 * store, against whatever provider address the test gives. It writes the settings, registers the
 * provider with one model, and then creates the session from the plain defaults and the test's own
 * setup. The conversation is kept in memory, and the session is disposed of when the test
 * finishes.
 */
import { join } from 'node:path'
import { ModelRuntime, SessionManager } from '@earendil-works/pi-coding-agent'
import { onTestFinished } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { AgentFolder } from '../../../daemon/agent/built-in-session/agent-folder.ts'
import { createPiSession, type BuiltInSessionSetup } from '../../../daemon/agent/built-in-session/index.ts'
import { writeFileAtomic } from '../../../daemon/core/files/atomic-file.ts'
import { plainSession, scriptedModel } from './agent-fixture.ts'

interface Options extends Partial<BuiltInSessionSetup> {
  folder: string
  provider?: string
  baseUrl: string
  api?: string
  apiKey?: string
}

/** Image resizing is off because it is slow, and retries have almost no delay. */
const SETTINGS = { images: { autoResize: false }, retry: { baseDelayMs: 1 } }

/** One session of the built-in agent on a provider of the test's own. */
export async function startBuiltInSession(options: Options) {
  // The provider's fields are taken out here, so `setup` holds only settings of the session. It is
  // spread last below and can replace even the model or the project.
  const {
    folder,
    provider = 'local',
    baseUrl,
    api = 'openai-completions',
    apiKey = 'test',
    ...setup
  } = options
  const agentFolder = new AgentFolder(join(folder, 'agent'), async () => ({}))
  // Written before the session is created from this folder, so that it can start with these
  // settings.
  await writeFileAtomic(join(agentFolder.path, 'settings.json'), JSON.stringify(SETTINGS))
  const modelRuntime = await ModelRuntime.create({
    authPath: join(agentFolder.path, 'auth.json'),
    modelsPath: join(agentFolder.path, 'models.json'),
  })
  // A window of 10,000,000 tokens instead of 100,000 leaves room for very long input.
  const models = [{ ...scriptedModel, contextWindow: 10_000_000 }]
  modelRuntime.registerProvider(provider, { baseUrl, api, apiKey, models })
  const session = await createPiSession({
    ...plainSession,
    project: { id: 'game', name: 'Game', type: 'general', workspacePath: folder } as ProjectRecord,
    file: SessionManager.inMemory(),
    agentFolder,
    modelRuntime,
    model: modelRuntime.getModel(provider, 'scripted')!,
    ...setup,
  })
  // Vitest accepts this only while a test is running, so the function has to be called from inside
  // one.
  onTestFinished(async () => session.dispose())
  return session
}
