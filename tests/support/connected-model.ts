import { onTestFinished } from 'vitest'
import { startScriptedModelServer, type ScriptedModelOptions } from './scripted-model-server.ts'
import type { TestService } from './test-service.ts'

/** A scripted model that the service's agents use. It ends with the test. */
export async function connectModel(service: Pick<TestService, 'ask'>, options?: ScriptedModelOptions) {
  const model = await startScriptedModelServer(options)
  onTestFinished(() => model.close())
  await service.ask('/settings/models/providers/custom', model.provider)
  return model
}
