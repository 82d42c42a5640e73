import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'

/**
 * The model to start with after a provider is connected: the agent framework's `defaultModelPerProvider`, which it
 * doesn't export, with exceptions where that is wrong.
 */
export const RECOMMENDED_AGENT_MODEL_IDS: Record<string, string> = {
  'amazon-bedrock': 'us.anthropic.claude-opus-5-5',
  'ant-ling': 'Ling-3.1-flash',
  anthropic: 'claude-opus-5-5',
  openai: 'gpt-6.2-sol',
  azure: 'gpt-6.2-sol',
  'openai-codex': 'gpt-6.2-sol',
  radius: 'deepseek-v4.1-flash',
  nvidia: 'nvidia/nemotron-3.5-super-vl-120b-a12b',
  deepseek: 'deepseek-v4-pro',
  google: 'gemini-3.8-flash', // the framework's `gemini-4-argon` has no free use
  'google-vertex': 'gemini-4-argon',
  'google-ai-ultra': 'gemini-helium',
  'github-copilot': 'gpt-6.1-sol',
  openrouter: 'moonshotai/kimi-k2.7-code',
  'vercel-ai-gateway': 'zai/glm-5.3',
  xai: 'grok-4.7',
  groq: 'openai/gpt-oss-120b',
  cerebras: 'gpt-oss-120b',
  zai: 'glm-5.3',
  'zai-coding-cn': 'glm-5.3',
  mistral: 'mistral-medium-latest',
  minimax: 'MiniMax-M3',
  'minimax-cn': 'MiniMax-M3',
  moonshotai: 'kimi-k2.7-code',
  'moonshotai-cn': 'kimi-k2.7-code',
  huggingface: 'moonshotai/Kimi-K2.7-Code',
  fireworks: 'accounts/fireworks/models/kimi-k3',
  together: 'moonshotai/Kimi-K3',
  baseten: 'zai-org/GLM-5.3',
  opencode: 'kimi-k3.1-pro',
  'opencode-go': 'kimi-k3.1-pro',
  'kimi-coding': 'kimi-for-coding',
  meta: 'muse-spark-1.3',
  'cloudflare-workers-ai': '@cf/zai-org/glm-5.3',
  'cloudflare-ai-gateway': 'workers-ai/@cf/zai-org/glm-5.3',
  'qwen-token-plan': 'qwen3.8-max',
  'qwen-token-plan-cn': 'qwen3.8-max',
  'qwen-token-plan-individual': 'qwen3.8-max',
  'qwen-token-plan-individual-cn': 'qwen3.8-max',
  xiaomi: 'mimo-v2.6-pro',
  'xiaomi-token-plan-cn': 'mimo-v2.6-pro',
  'xiaomi-token-plan-ams': 'mimo-v2.6-pro',
  'xiaomi-token-plan-sgp': 'mimo-v2.6-pro',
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
