/*
 * Binds the HTTP routes for the model list, the default model and the first set-up to the services
 * that do the work. Shapes of queries and bodies are given to `route`, but the account profiles
 * arrive as JSON text inside the query and are parsed here. The first read of the set-up state
 * also creates it, judging from projects and providers whether the installation is already in use.
 */
import Type from 'typebox'
import { isAccountProfileIds, type AccountProfileIds } from '#shared/agent/agent-runtimes.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { DefaultModel, OnboardingUpdate } from '#shared/models/api.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { route } from '../core/http/route.ts'
import type { OnboardingStore } from '../core/settings/onboarding-store.ts'
import type { ModelChoices } from './model-choices.ts'

/**
 * Left open on purpose of leniency: the handler compares the flags with '1', so another value
 * counts as off and is no error.
 */
const ListQuery = Type.Object({
  runtimes: Type.Optional(Type.Unknown()),
  background: Type.Optional(Type.Unknown()),
  profiles: Type.Optional(Type.Unknown()),
})

interface Services {
  choices: ModelChoices
  onboarding: OnboardingStore
  providerSummaries: () => Promise<ProviderSummary[]>
  projects: { list(): readonly unknown[] }
}

/** The models that can be chosen, the default one, and the first set-up. */
export function modelRoutes(server: HttpServer, services: Services) {
  const { choices, onboarding } = services
  route(server, 'GET /models', { query: ListQuery }, ({ query }) =>
    choices.list({
      withAgents: query.runtimes === '1',
      background: query.background === '1',
      profiles: accountProfiles(query.profiles),
    }),
  )
  route(server, 'PUT /models/default', { body: DefaultModel }, ({ body }) => choices.setDefault(body))

  // The first call writes the starting state; later calls only read it.
  route(server, 'GET /settings/onboarding', () =>
    onboarding.initialized ? onboarding.get() : beginOnboarding(services),
  )
  route(server, 'PUT /settings/onboarding', { body: OnboardingUpdate }, async ({ body }) => {
    // Only completion needs a model. Other updates skip the lookup, which may have to wait for the
    // coding agents.
    if (body.status === 'completed' && !(await choices.hasLanguageModel()))
      throw new RequestError(409, 'Connect a language model before completing setup.')
    return onboarding.update(body.status, body.step)
  })
}

function accountProfiles(text: unknown): AccountProfileIds | undefined {
  if (text === undefined) return undefined
  // A value that is not a string becomes `false` and goes through the same check as parsed JSON.
  // Only a missing parameter means no selection.
  const value = typeof text === 'string' && parseJson(text)
  if (!isAccountProfileIds(value)) throw new RequestError(400, 'Invalid account profile selections')
  return value
}

/** An installation from before the first set-up existed counts as set up. */
async function beginOnboarding({ onboarding, projects, providerSummaries }: Services) {
  // Provider summaries are loaded only when there are no projects, since one project is proof
  // enough.
  const isSetUp = projects.list().length > 0 || (await providerSummaries()).some(answers)
  return isSetUp ? onboarding.initialize('completed', 'connect') : onboarding.initialize('pending', 'welcome')
}

/**
 * `languageConfigured` falls back to `configured` only when it is absent: with `configured` true
 * and `languageConfigured` false, the provider does not count.
 */
function answers({ configured, languageConfigured = configured, capabilities }: ProviderSummary) {
  return languageConfigured && capabilities.includes('language')
}
