import type { Model } from '@earendil-works/pi-ai'
import { isPrivateAddress } from '../../core/network/private-address.ts'

/**
 * Some endpoints of the Responses interface reject its explicit prompt-cache mode: it stays off. Ollama knows the answer's
 * limit only by its older name, which new models of OpenAI refuse, and without one a model that repeats itself never ends.
 */
export function compatibleRuntimeModel(model: Model<string>): Model<string> {
  if (isOfOllama(model)) {
    const limited: Model<'openai-completions'> = {
      ...model,
      compat: { maxTokensField: 'max_tokens', ...model.compat },
    }
    return limited
  }
  if (!speaksResponses(model) || !model.compat?.supportsExplicitPromptCacheMode) return model
  const adjusted: Model<'openai-responses'> = {
    ...model,
    compat: { ...model.compat, supportsExplicitPromptCacheMode: false },
  }
  return adjusted
}

function speaksResponses(model: Model<string>): model is Model<'openai-responses'> {
  return model.api === 'openai-responses'
}

/** Behind local relays too, hardly any other model has a tag in its id, such as "qwen3:8b". */
function isOfOllama(model: Model<string>): model is Model<'openai-completions'> {
  return model.api === 'openai-completions' && model.id.includes(':') && isPrivateAddress(model.baseUrl)
}
