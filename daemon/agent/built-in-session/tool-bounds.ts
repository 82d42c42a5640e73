import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'

const BOUNDS = new Set(['minLength', 'maxLength', 'minItems', 'maxItems'])
const FIRST_REFUSED = 1000

/**
 * llama.cpp, whose code is in LM Studio and Ollama too, makes a grammar of the tools, and refuses every request with a
 * larger bound in one of them. Calls are checked against the tools' own schemas, which keep their bounds.
 */
export const leaveOutLargeBounds: ExtensionFactory = (agent) => {
  agent.on('before_provider_request', ({ payload }) => {
    const request = payload as { tools?: unknown }
    return request.tools ? { ...request, tools: withoutLargeBounds(request.tools) } : undefined
  })
}

function withoutLargeBounds(tools: unknown): unknown {
  const isLarge = (key: string, value: unknown) =>
    BOUNDS.has(key) && typeof value === 'number' && value >= FIRST_REFUSED
  return JSON.parse(JSON.stringify(tools, (key, value) => (isLarge(key, value) ? undefined : value)))
}
