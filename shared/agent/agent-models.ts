import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'

/** The model to start with after a provider is connected. */
const RECOMMENDED_AGENT_MODEL_IDS: Record<string, string> = {
  anthropic: 'claude-opus-4-8',
  deepseek: 'deepseek-v4-pro',
  google: 'gemini-4-argon',
  openai: 'gpt-5.5',
  'openai-codex': 'gpt-6.1-sol',
  openrouter: 'moonshotai/kimi-k2.6',
}

export function findAgentModel<Model extends ModelRef>(
  models: readonly Model[],
  reference: ModelRef | undefined,
): Model | undefined {
  return models.find((model) => isSameModel(model, reference))
}

/** The chosen model while it is offered, else the default, else the first recommended one, else the first. */
export function preferredAgentModel<Model extends ModelRef>(
  models: readonly Model[],
  selected: ModelRef | undefined,
  configuredDefault: ModelRef | undefined,
): Model | undefined {
  return (
    findAgentModel(models, selected) ??
    findAgentModel(models, configuredDefault) ??
    models.find(isRecommended) ??
    models[0]
  )
}

export function recommendedAgentModel<Model extends ModelRef>(
  models: readonly Model[],
  provider: string,
): Model | undefined {
  const offered = models.filter((model) => model.provider === provider)
  return offered.find(isRecommended) ?? offered[0]
}

function isRecommended({ provider, id }: ModelRef) {
  return id === RECOMMENDED_AGENT_MODEL_IDS[provider]
}
