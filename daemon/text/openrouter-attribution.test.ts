import { expect, onTestFinished, test } from 'vitest'
import { startBuiltInSession } from '../../tests/support/agent/built-in-session.ts'
import { startModelEndpoint } from '../../tests/support/agent/model-endpoint.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import {
  isOpenRouterModel,
  openRouterAttributionExtension,
  withOpenRouterAttribution,
} from './openrouter-attribution.ts'

const OURS = {
  'HTTP-Referer': 'https://brivalto.example/',
  'X-OpenRouter-Title': 'Brivalto',
  'X-OpenRouter-Categories': 'game,native-app-builder',
}

test.each<{ given: Record<string, string | null>; sent: object }>([
  { given: {}, sent: OURS },
  { given: { 'x-openrouter-title': 'pi', 'http-referer': 'https://pi.dev' }, sent: OURS },
  { given: { 'X-OpenRouter-Title': 'My shop' }, sent: { ...OURS, 'X-OpenRouter-Title': 'My shop' } },
  { given: { 'X-OpenRouter-Title': null }, sent: OURS },
])('$given is sent as $sent', ({ given, sent }) => {
  const before = { ...given }
  expect(withOpenRouterAttribution(given)).toEqual(sent)
  expect(given).toEqual(before)
})

test.each([
  { provider: 'openrouter', is: true },
  { provider: 'mine', baseUrl: 'https://OpenRouter.ai/api/v1', is: true },
  { provider: 'mine', baseUrl: 'https://eu.openrouter.ai/api/v1', is: false },
  { provider: 'mine', baseUrl: 'nowhere', is: false },
])('$provider at $baseUrl is OpenRouter: $is', ({ is, ...model }) => {
  expect(isOpenRouterModel(model)).toBe(is)
})

test('the agent names the application to the provider, not its framework', async () => {
  const endpoint = await startModelEndpoint()
  onTestFinished(() => endpoint.close())
  const session = await startBuiltInSession({
    folder: await temporaryFolder(),
    provider: 'openrouter',
    baseUrl: `${endpoint.origin}/v1`,
    attribution: openRouterAttributionExtension,
  })
  await session.prompt('Hi')
  const { headers } = endpoint.prompts[0]!
  expect(Object.keys(OURS).map((name) => headers[name.toLowerCase()])).toEqual(Object.values(OURS))
})
