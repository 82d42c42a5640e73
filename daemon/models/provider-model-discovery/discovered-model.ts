/*
 * Turns one raw entry of a provider's model list into a proposed model, reading the differing
 * field names that endpoints use. `discoveredModel` first drops entries that aren't for chat or
 * have no usable id, then gathers limits, reasoning, image input and usages through the helpers
 * below it. What the entry reports comes first, then the model catalog, then a default.
 * `reportedFields` keeps apart what was reported and what was filled in. Nothing is stored between
 * calls.
 */
import { IMAGE_MAX_REFERENCE_IMAGES, type CustomModelApi } from '#shared/core/contracts.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ImageProtocol } from '#shared/media/image-models.ts'
import { imageModelDefinition, type ImageGenerationOption } from '#shared/media/image-models.ts'
import type { Model3DProtocol } from '#shared/media/model3d/model3d-operations.ts'
import { isNative3DProvider, model3DPreset } from '#shared/media/model3d/model3d-presets.ts'
import {
  defaultImageSettings,
  defaultModel3DSettings,
  defaultVideoSettings,
  type ImageUsageSettings,
  type ModelUsages,
} from '#shared/models/custom-models/index.ts'
import type {
  DiscoveredLanguageField,
  DiscoveredModel,
  ProviderPreset,
} from '#shared/models/custom-provider.ts'
import { isModelId } from '#shared/models/model-id.ts'
import {
  automaticCustomReasoning,
  knownCustomModel,
  vendorsOwnModel,
  type CatalogModel,
  type CustomModelCatalog,
} from '../custom-providers/custom-model-capabilities.ts'
import { DEFAULT_CONTEXT_WINDOW, DEFAULT_MAX_TOKENS } from '../custom-providers/custom-provider-validation.ts'
import { reportedThinkingLevels, supportFlag } from './reported-levels.ts'

interface Context {
  api: CustomModelApi
  preset?: ProviderPreset
  catalog: CustomModelCatalog
}

type Entry = Record<string, unknown>

/**
 * A larger number counts as not reported, so the catalog or the default takes its place.
 */
const MAX_TOKEN_LIMIT = 100_000_000
const MAX_NAME_LENGTH = 200
/**
 * An API without an entry here, such as `google-generative-ai`, is never filtered by its
 * endpoints.
 */
const CHAT_ENDPOINTS: Partial<Record<CustomModelApi, string>> = {
  'openai-completions': '/chat/completions',
  'openai-responses': '/responses',
  'anthropic-messages': '/messages',
}
/**
 * Compared with whole, lower-cased kinds, not with parts of them: `embedding` matches,
 * `text-embedding` doesn't.
 */
const NOT_CHAT_KINDS = [
  'embed',
  'embedding',
  'embeddings',
  'rerank',
  'reranker',
  'tts',
  'stt',
  'asr',
  'speech',
  'transcription',
  'moderation',
]
const CHAT_KINDS = ['chat', 'llm', 'text', 'text-generation', 'completion', 'vlm', 'reasoning']

/** One entry of an endpoint's model list as a proposed model, or `undefined` when we can't use it. */
export function discoveredModel(entry: unknown, context: Context): DiscoveredModel | undefined {
  if (!isRecord(entry)) return undefined
  const { api, catalog } = context
  const kinds = declaredKinds(entry)
  // A chat kind outweighs the others, so an entry tagged both `chat` and `speech` stays.
  const isOtherKind = kinds.some((kind) => NOT_CHAT_KINDS.includes(kind)) && !isChat(kinds)
  if (isOtherKind || chatsElsewhere(entry, api)) return undefined
  // Google's list puts the id in `name` behind a prefix: `models/abc` becomes `abc`.
  const id =
    api === 'google-generative-ai' ? trimmedText(entry.name).replace(/^models\//, '') : trimmedText(entry.id)
  if (!isModelId(id)) return undefined

  const known = knownCustomModel(id, api, catalog)
  // The two lookups serve different fallbacks: `known` for reasoning and usages, `original` for
  // token limits and image input.
  const original = vendorsOwnModel(id, api, catalog)
  const limits = tokenLimits(entry, api, original)
  // Other APIs get an empty record, so the helpers can read from it without checking the API
  // again.
  const capabilities = api === 'anthropic-messages' && isRecord(entry.capabilities) ? entry.capabilities : {}
  const levels = reportedThinkingLevels(entry, capabilities)
  const reasoning = reportedReasoning(entry, api, capabilities, levels !== undefined)
  const supportsImages = reportedImageInput(entry, capabilities)
  const reasoningCapabilities = automaticCustomReasoning(known, api, levels)
  const adaptive = supportFlag(thinkingTypes(capabilities).adaptive)
  // A reported `false` counts as reported too; only undefined means that the entry was silent.
  const reported = {
    contextWindow: limits.reportsContext,
    maxTokens: limits.reportsOutput,
    reasoning: reasoning !== undefined,
    supportsImages: supportsImages !== undefined,
  }
  return {
    id,
    name: displayName(entry) || id,
    api,
    contextWindow: limits.contextWindow,
    maxTokens: limits.maxTokens,
    usages: detectedUsages(id, entry, kinds, known, context),
    reportedFields: (Object.keys(reported) as DiscoveredLanguageField[]).filter((field) => reported[field]),
    reasoning: reasoning ?? known?.reasoning ?? false,
    supportsImages: supportsImages ?? original?.input.includes('image') ?? false,
    ...(reasoningCapabilities && { reasoningCapabilities }),
    ...(adaptive !== undefined && { reportedAdaptiveThinking: adaptive }),
  }
}

export function imageUsage(
  protocol: ImageProtocol,
  model: { generationOptions: ImageGenerationOption[]; maxReferenceImages?: number; maxOutputs: number },
): ImageUsageSettings {
  // Each resolution and ratio is listed once, in order of first appearance. Options of 1K at 1:1,
  // 1K at 16:9 and 2K at 1:1 give the resolutions 1K and 2K and the ratios 1:1 and 16:9. A model
  // without a reference limit gets 0.
  return {
    protocol,
    resolutions: [...new Set(model.generationOptions.map(({ resolution }) => resolution))],
    aspectRatios: [...new Set(model.generationOptions.map(({ aspectRatio }) => aspectRatio))],
    maxReferenceImages: Math.min(IMAGE_MAX_REFERENCE_IMAGES, model.maxReferenceImages ?? 0),
    maxOutputs: model.maxOutputs,
  }
}

/** The kinds that an entry declares, without the meaningless "model". */
function declaredKinds(entry: Entry): string[] {
  const { metadata } = entry
  // Tags inside `metadata` win over those on the entry itself; the two aren't merged.
  const tags = isRecord(metadata) && Array.isArray(metadata.tags) ? metadata.tags : entry.tags
  return [entry.model_type, entry.type, ...(Array.isArray(tags) ? tags : [])]
    .filter((kind): kind is string => typeof kind === 'string' && kind !== 'model')
    .map((kind) => kind.toLowerCase())
}

function isChat(kinds: readonly string[]) {
  return kinds.some((kind) => CHAT_KINDS.includes(kind))
}

/** Some gateways list every model at once, also those that chat only through another interface. */
function chatsElsewhere({ supported_endpoints: endpoints }: Entry, api: CustomModelApi) {
  const own = CHAT_ENDPOINTS[api]
  // Without a usable endpoint list nothing is known against the entry, so it is kept.
  if (!own || !Array.isArray(endpoints) || endpoints.includes(own)) return false
  // Only another chat interface counts as elsewhere. For `openai-completions`, a list with just
  // `/responses` drops the entry, while a list with none of the known chat paths doesn't.
  return Object.values(CHAT_ENDPOINTS).some((endpoint) => endpoints.includes(endpoint))
}

function displayName(entry: Entry): string {
  const name = trimmedText(entry.displayName) || trimmedText(entry.display_name) || trimmedText(entry.name)
  return name.slice(0, MAX_NAME_LENGTH)
}

function detectedUsages(
  id: string,
  entry: Entry,
  kinds: string[],
  known: CatalogModel | undefined,
  { api, preset }: Context,
): ModelUsages {
  // Usages aren't exclusive, and the result can be empty. Declared outputs decide about language;
  // `chatsByDefault` matters only when none are declared. An entry that declares just `image`
  // therefore gets no language usage, even if the catalog knows it.
  const outputs = declaredOutputs(entry, kinds)
  const methods = entry.supportedGenerationMethods
  const chatsByDefault =
    known !== undefined ||
    preset === 'ollama' ||
    preset === 'lmstudio' ||
    api === 'anthropic-messages' ||
    (api === 'google-generative-ai' && Array.isArray(methods) && methods.includes('generateContent'))
  // A recognized image model gets the image usage by its id alone, whatever the entry declares.
  const family = imageModelDefinition(id)
  const makes3D = outputs.includes('3d') || outputs.includes('model') || isNative3DProvider(preset)
  return {
    ...((outputs.includes('text') || (outputs.length === 0 && chatsByDefault)) && { language: true }),
    ...((family || outputs.includes('image')) && { image: imageSettings(id, api, preset, family) }),
    ...(outputs.includes('video') && {
      video: defaultVideoSettings(preset === 'seedance' ? 'seedance' : 'openrouter-videos'),
    }),
    ...(makes3D && { '3d': model3DSettings(id, isNative3DProvider(preset) ? preset : 'meshy') }),
  }
}

function declaredOutputs({ architecture }: Entry, kinds: string[]): unknown[] {
  // An explicit list of modalities is final, even an empty one; the kinds are then not consulted.
  if (isRecord(architecture) && Array.isArray(architecture.output_modalities))
    return architecture.output_modalities
  const media = [
    ...(kinds.includes('image-gen') ? ['image'] : []),
    ...(kinds.includes('video-gen') ? ['video'] : []),
  ]
  // Text is added only beside media: `chat` with `image-gen` gives text and image, `chat` alone
  // gives an empty list and leaves the choice to `chatsByDefault`.
  return media.length > 0 && isChat(kinds) ? ['text', ...media] : media
}

function imageSettings(
  id: string,
  api: CustomModelApi,
  preset: ProviderPreset | undefined,
  family: ReturnType<typeof imageModelDefinition>,
): ImageUsageSettings {
  // The preset decides before the API, and the API before the model family. A known family still
  // supplies the resolutions, ratios and counts when its own protocol is overruled.
  const protocol =
    preset === 'openrouter'
      ? 'openrouter-images'
      : preset === 'seedance'
        ? 'volcengine-images'
        : api === 'google-generative-ai'
          ? 'gemini-generate-content'
          : (family?.protocol ?? 'openai-images')
  return family ? imageUsage(protocol, family) : defaultImageSettings(protocol, id)
}

function model3DSettings(id: string, vendor: Model3DProtocol) {
  // A model without a preset of its own gets the vendor's standard settings.
  return model3DPreset(vendor, id)?.settings ?? defaultModel3DSettings('standard', vendor)
}

/**
 * `known` is the vendor's own model here, passed in as `original`.
 */
function tokenLimits(entry: Entry, api: CustomModelApi, known: CatalogModel | undefined) {
  const route = isRecord(entry.top_provider) ? entry.top_provider : {}
  const ownLimit = tokenLimit(
    entry.contextWindow ??
      entry.context_length ??
      entry.inputTokenLimit ??
      (api === 'anthropic-messages' ? entry.max_input_tokens : undefined),
  )
  // The smaller limit wins, since a route may allow less than the model: 32000 from `top_provider`
  // and 128000 from the entry give 32000.
  const limits = [tokenLimit(route.context_length), ownLimit].filter((limit) => limit !== undefined)
  const contextWindow =
    limits.length > 0 ? Math.min(...limits) : (known?.contextWindow ?? DEFAULT_CONTEXT_WINDOW)
  const output = tokenLimit(
    entry.maxTokens ?? entry.max_tokens ?? entry.outputTokenLimit ?? route.max_completion_tokens,
  )
  // Output never exceeds the context window: 64000 reported against a window of 32000 becomes
  // 32000, and still counts as reported.
  return {
    contextWindow,
    maxTokens: Math.min(contextWindow, output ?? known?.maxTokens ?? DEFAULT_MAX_TOKENS),
    reportsContext: limits.length > 0,
    reportsOutput: output !== undefined,
  }
}

function tokenLimit(value: unknown): number | undefined {
  // Numeric strings, fractions, zero and negative numbers are all treated as missing.
  const isLimit =
    typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= MAX_TOKEN_LIMIT
  return isLimit ? value : undefined
}

function reportedReasoning(
  entry: Entry,
  api: CustomModelApi,
  capabilities: Entry,
  hasLevels: boolean,
): boolean | undefined {
  // The most direct statement wins: a plain flag, then the API's own field, then the presence of
  // thinking levels, and last the parameter list.
  if (typeof entry.reasoning === 'boolean') return entry.reasoning
  const native = api === 'google-generative-ai' ? entry.thinking : supportFlag(capabilities.thinking)
  if (typeof native === 'boolean') return native
  if (hasLevels) return true
  const parameters = entry.supported_parameters
  if (!Array.isArray(parameters)) return undefined
  // A parameter list that names neither is a reported `false`, which overrides the catalog;
  // without a list the answer is undefined and the catalog decides.
  return parameters.includes('reasoning') || parameters.includes('reasoning_effort')
}

function reportedImageInput({ architecture, input }: Entry, capabilities: Entry): boolean | undefined {
  const flag = supportFlag(capabilities.image_input)
  if (flag !== undefined) return flag
  const declared = isRecord(architecture) ? architecture.input_modalities : undefined
  // `input` is consulted only if `architecture` has no list of modalities. With neither list the
  // result is undefined, and the caller falls back to the vendor's own model.
  const modalities = Array.isArray(declared) ? declared : input
  return Array.isArray(modalities) ? modalities.includes('image') : undefined
}

function thinkingTypes({ thinking }: Entry): Entry {
  // An empty record stands in for missing types, so the caller can read `adaptive` directly.
  return isRecord(thinking) && isRecord(thinking.types) ? thinking.types : {}
}
