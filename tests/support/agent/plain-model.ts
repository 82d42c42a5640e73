import type { Api, Model } from '@earendil-works/pi-ai'

/** A model of the framework at a test's own server, for requests without a session. */
export function plainModel(api: string, baseUrl: string): Model<Api> {
  return {
    id: 'x',
    name: 'X',
    api,
    provider: 'x',
    baseUrl,
    reasoning: false,
    input: ['text'],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 1000,
    maxTokens: 100,
  }
}
