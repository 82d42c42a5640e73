/*
 * Validates the stored JSON record of a 3D vendor's move to its plugin, and builds the plugin,
 * provider and file names that belong to such a move. Bytes pass through `parseJson` and the
 * schema in `parseReferences`, then through `isConsistent`, which holds the rules between fields
 * that a schema can't state. `committedMigration` builds on that and also demands the recovery
 * settings. A caller gets a complete, consistent value or an exception.
 */
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { MODEL3D_CONNECTION_ID, MODEL3D_PROTOCOLS } from '#shared/media/model3d/model3d-operations.ts'
import type { Native3DProvider } from '#shared/media/model3d/model3d-presets.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import { normalizeModelUsages } from '#shared/models/custom-models/normalize.ts'

const strict = { additionalProperties: false }
const Id = Type.String({ minLength: 1, maxLength: 200 })
/**
 * For lists of operations: a listed model has to offer at least one, and none twice.
 */
const list = { minItems: 1, uniqueItems: true }

const ServedModel = Type.Object(
  { id: Id, operations: Type.Array(Type.Enum(['text', 'image']), list) },
  strict,
)
const ServedProcessing = Type.Object(
  { id: Id, operations: Type.Array(Type.Enum(['remesh', 'retexture', 'animate']), list) },
  strict,
)

/** A model as the built-in client sent it, for the tasks that were started with it. */
const OriginalModel = Type.Object(
  {
    id: Type.String({ maxLength: 200, pattern: '^[^\\s\\u0000-\\u001f\\u007f-\\u009f]+$' }),
    settings: Type.Unsafe<Model3DUsageSettings>({ type: 'object' }),
  },
  strict,
)
export type OriginalModel = Type.Static<typeof OriginalModel>

const Recovery = Type.Object({ models: Type.Array(OriginalModel), processing: OriginalModel }, strict)

const ReferenceFile = Type.Object(
  {
    version: Type.Literal(1),
    source: Type.Enum([...MODEL3D_PROTOCOLS]),
    target: Id,
    /** The release that the vendor moved to. It is history, and never compared with today's. */
    release: Type.Object({ id: Id, version: Id, digest: Type.String({ pattern: '^[0-9a-f]{64}$' }) }, strict),
    models: Type.Array(ServedModel, { minItems: 1 }),
    /** Absent in files of an earlier form. */
    recovery: Type.Optional(Recovery),
    processing: Type.Optional(ServedProcessing),
  },
  strict,
)
export type ReferenceFile = Type.Static<typeof ReferenceFile>
const checkReferences = jsonCheck(ReferenceFile)

/** The models and operations that a vendor's plugin serves in place of the built-in client. */
export type Model3DReferenceMapping = Pick<ReferenceFile, 'source' | 'target' | 'models' | 'processing'>

/** What a vendor's move leaves for good. */
export interface Model3DMigration {
  references: Model3DReferenceMapping
  recovery: Type.Static<typeof Recovery>
}

export function model3DPlugin(provider: Native3DProvider): string {
  return `brivalto/${provider}`
}

/**
 * For `meshy` this gives `plugin.brivalto.meshy.meshy`. `isConsistent` compares stored targets
 * with it, so another format here would make the mappings already on disk invalid.
 */
export function model3DTarget(provider: Native3DProvider): string {
  return `plugin.brivalto.${provider}.${provider}`
}

export function referenceFile(provider: Native3DProvider): string {
  return `.${provider}-model-references-v1.json`
}

/** Reads a mapping, which stays valid after its plugin has been removed. */
export function parseReferences(bytes: Buffer | undefined, provider: Native3DProvider): ReferenceFile {
  const { value } = checkReferences(parseJson(bytes?.toString() ?? ''))
  // A damaged file and a valid one of another provider end in the same error, which shows nothing
  // of the content.
  if (!value || !isConsistent(value, provider)) throw new Error('Invalid committed 3D reference mapping')
  return value
}

export function committedMigration(bytes: Buffer | undefined, provider: Native3DProvider): Model3DMigration {
  const { source, target, models, processing, recovery } = parseReferences(bytes, provider)
  // The schema lets `recovery` be absent, so such a file still passes `parseReferences` and is
  // refused only here.
  if (!recovery) throw new Error('The committed 3D migration has no original recovery settings')
  return { references: { source, target, models, ...(processing && { processing }) }, recovery }
}

/**
 * Recovery must name exactly the served models. With `a` and `b` served, a recovery of `a, a` has
 * the right length but only one distinct id, and `a, c` isn't a subset; both are refused.
 */
function isConsistent(
  { source, target, release, models, recovery, processing }: ReferenceFile,
  provider: Native3DProvider,
) {
  // The set drops repeated ids, so a size below `models.length` reveals a duplicate.
  const ids = new Set(models.map(({ id }) => id))
  return (
    source === provider &&
    target === model3DTarget(provider) &&
    release.id === model3DPlugin(provider) &&
    ids.size === models.length &&
    !(processing && ids.has(processing.id)) &&
    (!recovery ||
      (recovery.processing.id === MODEL3D_CONNECTION_ID &&
        recovery.models.length === ids.size &&
        new Set(recovery.models.map(({ id }) => id)).isSubsetOf(ids) &&
        new Set(recovery.models.map(({ id }) => id)).size === ids.size &&
        [...recovery.models, recovery.processing].every((model) => isOriginal(model, provider))))
  )
}

/**
 * The schema only asks that `settings` is an object, so its content is checked here: this
 * provider's protocol, no base URL of its own, and a form that normalizing leaves as it is.
 */
function isOriginal({ settings }: OriginalModel, provider: Native3DProvider) {
  if (settings.protocol !== provider || settings.baseUrl !== undefined) return false
  try {
    return sameJson(normalizeModelUsages({ '3d': settings })?.['3d'], settings)
  } catch {
    return false // refused by the check that the settings passed when they were saved
  }
}
