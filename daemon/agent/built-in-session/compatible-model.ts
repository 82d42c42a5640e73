import type { Model } from '@earendil-works/pi-ai'

/** Some endpoints of the Responses interface reject its explicit prompt-cache mode: it stays off. */
export function compatibleRuntimeModel(model: Model<string>): Model<string> {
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
