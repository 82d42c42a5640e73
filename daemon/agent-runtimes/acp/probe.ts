import { asList, asRecord } from '#shared/core/record.ts'
import type { ProbeTarget } from '../probe-target.ts'
import { acpChoices } from './choices.ts'
import { AcpConnection, needsSignIn, type AcpAgent } from './connection.ts'

/** The one model of an agent that offers no choice. */
const ACP_DEFAULT_MODEL = 'default'

interface AcpModel {
  id: string
  name: string
  levels: string[]
}

/** Opens a session only to learn its models. It sends no prompt, so it costs nothing. */
export async function probeAcpModels(
  { binaryPath, env, privateDirectory: cwd }: ProbeTarget,
  { name, args }: AcpAgent,
  timeoutMs: number,
): Promise<{ models: AcpModel[]; signedOut?: boolean }> {
  const connection = new AcpConnection({ binaryPath, args, cwd, env, name })
  try {
    await connection.initialize(timeoutMs)
    return await connection.request('session/new', { cwd, mcpServers: [] }, timeoutMs).then(
      (answer) => ({ models: offeredModels(name, answer) }),
      (error: unknown) => (needsSignIn(error) ? { models: [], signedOut: true } : Promise.reject(error)),
    )
  } finally {
    await connection.stop()
  }
}

export function offeredModels(agentName: string, answer: unknown): AcpModel[] {
  const { model, thought } = acpChoices(answer)
  const levels = thought?.values.map(({ value }) => value) ?? []
  if (!model?.values.length) return [{ id: ACP_DEFAULT_MODEL, name: agentName, levels }]
  const models = model.values.map(({ value, name }) => ({ id: value, name, levels }))
  return model.configId === undefined ? models : levelsByModel(models, answer)
}

/** A config option has the levels of the current model only, but an agent may also list every "model-level" pair. */
function levelsByModel(models: AcpModel[], answer: unknown): AcpModel[] {
  const listed = asList(asRecord(asRecord(answer).models).availableModels)
  const ids = new Set(listed.map((entry) => asRecord(entry).modelId))
  const paired = ({ id, levels }: AcpModel) => levels.filter((level) => ids.has(`${id}-${level}`))
  if (models.every((model) => paired(model).length === 0)) return models
  return models.map((model) => {
    const levels = paired(model)
    return levels.length > 0 || ids.has(model.id) ? { ...model, levels } : model
  })
}
