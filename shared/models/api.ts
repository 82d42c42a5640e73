import Type from 'typebox'
import type { LocaleQuery } from '#shared/core/api.ts'
import {
  AGENT_REASONING_LEVELS,
  PROJECT_TYPE_IDS,
  RESPONSES_TRANSPORT_MODES,
} from '#shared/core/contracts.ts'
import { OnboardingStatus, OnboardingStep, type OnboardingState } from '#shared/core/onboarding.ts'
import type { EventStream } from '#shared/core/route-content.ts'
import type { CustomProviderInput, CustomProviderSettings, ModelDiscoveryResult } from './custom-provider.ts'
import { ModelRef } from './model-ref-schema.ts'
import type { ModelList, ProviderModelsView, ProviderSummary } from './provider-views.ts'
import type { ModelAuthEvent } from './sign-in.ts'
import type { UsageStats } from './usage-stats.ts'

const closed = { additionalProperties: false }

export const DefaultModel = Type.Object(
  {
    model: ModelRef,
    reasoningLevel: Type.Optional(Type.Enum([...AGENT_REASONING_LEVELS])),
    /** For an outside coding agent's model. */
    nativeReasoningLevel: Type.Optional(Type.String({ minLength: 1, maxLength: 100 })),
  },
  closed,
)
export type DefaultModel = Type.Static<typeof DefaultModel>

export const GameIdeaRequest = Type.Object(
  {
    type: Type.Enum([...PROJECT_TYPE_IDS]),
    locale: Type.String({ minLength: 1, maxLength: 20 }),
    model: Type.Optional(ModelRef),
    /** An idea that must not come again. */
    avoid: Type.Optional(Type.String({ maxLength: 2000 })),
  },
  closed,
)
export type GameIdeaRequest = Type.Static<typeof GameIdeaRequest>

export const OnboardingUpdate = Type.Object({ status: OnboardingStatus, step: OnboardingStep }, closed)
export type OnboardingUpdate = Type.Static<typeof OnboardingUpdate>

export const ProviderSwitch = Type.Object({ enabled: Type.Boolean() }, closed)
export type ProviderSwitch = Type.Static<typeof ProviderSwitch>

export const ProviderTransport = Type.Object({ mode: Type.Enum([...RESPONSES_TRANSPORT_MODES]) }, closed)
export type ProviderTransport = Type.Static<typeof ProviderTransport>

export const ProviderEndpoint = Type.Object(
  { baseUrl: Type.String({ minLength: 1, maxLength: 2000 }) },
  closed,
)
export type ProviderEndpoint = Type.Static<typeof ProviderEndpoint>

export const ModelVisibility = Type.Object(
  {
    ids: Type.Array(Type.String({ minLength: 1, maxLength: 200 }), { minItems: 1, maxItems: 10_000 }),
    visible: Type.Boolean(),
  },
  closed,
)
export type ModelVisibility = Type.Static<typeof ModelVisibility>

export const SignInRequest = Type.Object({ method: Type.Enum(['api_key', 'oauth']) }, closed)
export type SignInRequest = Type.Static<typeof SignInRequest>

export const SignInAnswer = Type.Object(
  { promptId: Type.String({ minLength: 1, maxLength: 100 }), value: Type.String({ maxLength: 100_000 }) },
  closed,
)
export type SignInAnswer = Type.Static<typeof SignInAnswer>

/** An endpoint to ask for its models. With `providerId`, that provider's saved key is used unless one is given. */
export type ModelDiscoveryRequest = Partial<Omit<CustomProviderInput, 'models'>> & { providerId?: string }

/** A model's fields depend on its usage; the service checks them and explains what is wrong. */
export interface ModelDefinition {
  id: string
}

export interface ModelsApi {
  /** `runtimes` adds the coding agents' models; `profiles` is JSON that names an account profile for each agent. */
  'GET /models': { query: { runtimes?: '1'; background?: '1'; profiles?: string }; answer: ModelList }
  'PUT /models/default': { body: DefaultModel }
  'POST /ideas/game': { body: GameIdeaRequest; answer: { idea: string } }
  'GET /usage': { answer: UsageStats }
  'GET /settings/onboarding': { answer: OnboardingState }
  'PUT /settings/onboarding': { body: OnboardingUpdate; answer: OnboardingState }

  'GET /settings/providers': { query: LocaleQuery; answer: ProviderSummary[] }
  'PATCH /settings/models/providers/:providerId/enabled': { body: ProviderSwitch; answer: ProviderSummary }
  'DELETE /settings/models/providers/:providerId': {}
  'POST /settings/models/providers/codex-cli/images/recheck': { answer: ProviderSummary }
  'GET /settings/models/providers/:providerId/transport': { answer: ProviderTransport }
  'PUT /settings/models/providers/:providerId/transport': {
    body: ProviderTransport
    answer: ProviderTransport
  }
  'GET /settings/models/providers/openai/endpoint': { answer: ProviderEndpoint }
  'PUT /settings/models/providers/openai/endpoint': { body: ProviderEndpoint; answer: ProviderEndpoint }

  'POST /settings/models/providers/discover': { body: ModelDiscoveryRequest; answer: ModelDiscoveryResult }
  'POST /settings/models/providers/custom': { body: CustomProviderInput; answer: CustomProviderSettings }
  'GET /settings/models/providers/:providerId/custom': { answer: CustomProviderSettings }
  'PUT /settings/models/providers/:providerId/custom': {
    body: CustomProviderInput
    answer: CustomProviderSettings
  }
  'DELETE /settings/models/providers/:providerId/custom': {}

  'GET /settings/models/providers/:providerId/models': { answer: ProviderModelsView }
  'POST /settings/models/providers/:providerId/models/refresh': { answer: ProviderModelsView }
  'PUT /settings/models/providers/:providerId/models/visibility': {
    body: ModelVisibility
    answer: ProviderModelsView
  }
  'POST /settings/models/providers/:providerId/models/custom': {
    body: ModelDefinition
    answer: ProviderModelsView
  }
  'DELETE /settings/models/providers/:providerId/models/custom/:modelId': { answer: ProviderModelsView }
  'PUT /settings/models/providers/:providerId/models/:modelId': {
    body: ModelDefinition
    answer: ProviderModelsView
  }
  'DELETE /settings/models/providers/:providerId/models/:modelId/overrides': { answer: ProviderModelsView }

  'POST /settings/models/providers/:providerId/login': {
    body: SignInRequest
    answer: { operationId: string }
  }
  'DELETE /settings/models/providers/:providerId/credential': {}
  'POST /settings/model-auth/:operationId/respond': { body: SignInAnswer }
  'DELETE /settings/model-auth/:operationId': {}
  'GET /settings/model-auth/:operationId/events': {
    query: { cursor?: number }
    answer: EventStream<ModelAuthEvent>
  }
}
