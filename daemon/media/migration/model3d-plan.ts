/*
 * Plans the move of one 3D vendor's key, visibility, default and own models to its plugin. The
 * snapshot's files are first laid out in a temporary folder, where the stores can read and update
 * them; the vendor's key is read from the real data folder. Each check adds its reasons to a list
 * of blockers, and a plan without any has the new model choices written by the store in the copy
 * and read back as bytes. Those bytes, the edited configuration and preferences, and a file of
 * model references make up the changes.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { MODEL3D_CONNECTION_ID } from '#shared/media/model3d/model3d-operations.ts'
import {
  MODEL_3D_PRESETS,
  model3DPreset,
  type Native3DProvider,
  type NativeModel3D,
} from '#shared/media/model3d/model3d-presets.ts'
import { pluginMediaModelProblem } from '#shared/plugins/manifest/media-models.ts'
import type { ManifestProviderMedia, PluginModel3D } from '#shared/plugins/manifest/media-schema.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import type { ProviderModelSettingsStore } from '../../models/provider-settings/index.ts'
import type { Preferences } from '../../models/provider-settings/preferences.ts'
import { readVendorKeys } from '../../models/vendors/keys/index.ts'
import { withMovedDefault } from './media-plan.ts'
import {
  model3DPlugin,
  model3DTarget,
  parseReferences,
  referenceFile,
  type ReferenceFile,
} from './model3d-references.ts'
import {
  changesOf,
  formatted,
  hasLockedKey,
  isKeyPresent,
  keyAction,
  openStores,
  withDisabled,
  withPluginValues,
  withPreferences,
  type Model3DChoice,
  type MoveNeeds,
  type PluginValue,
  type SettingsPlan,
  blocked,
} from './settings-plan.ts'
import { MODEL_PREFERENCES, PLUGIN_CONFIGURATION, type Snapshot, sameBytes } from './settings-transaction.ts'

export const MODEL_CHOICES = 'plugin-media-models.json'
/** Free requests on the account, which share their switch with the person's own key until the vendor has moved. */
const CLOUD_HYPER3D = 'cloud-hyper3d'

/**
 * Fields that may appear in a stored definition. Not all of them reach the plugin: `pluginModel`
 * leaves out `protocol`, `baseUrl` and `operations`, while `recovery` in the references keeps each
 * model's settings.
 */
const DEFINITION_FIELDS = ['id', 'name', 'settings']
const SETTINGS_FIELDS = [
  'protocol',
  'baseUrl',
  'operation',
  'operations',
  'modelType',
  'maxReferenceImages',
  'polycount',
  'supportsTexture',
  'supportsPbr',
  'defaults',
]

/** The reviewed plugin's side. */
export interface Moved3DPlugin {
  media: NonNullable<ManifestProviderMedia['3d']>
  release: ReferenceFile['release']
}

/** Moves a 3D vendor's key, visibility, default and the person's own models, and seals what its plugin serves. */
export async function planModel3DMove(
  provider: Native3DProvider,
  before: Snapshot,
  plugin: Moved3DPlugin,
  needs: MoveNeeds,
): Promise<SettingsPlan> {
  // Reading the model choices can write them in a newer form, and a plan must not touch the data folder.
  const copy = await mkdtemp(join(tmpdir(), 'brivalto-3d-settings-plan-'))
  try {
    for (const file of [PLUGIN_CONFIGURATION, MODEL_PREFERENCES, MODEL_CHOICES]) {
      const bytes = before.get(file)
      // The configuration lies in a subfolder, which must exist before the write. A file missing
      // from the snapshot stays missing in the copy, and the modes keep both folder and file to
      // the current user.
      await mkdir(dirname(join(copy, file)), { recursive: true, mode: 0o700 })
      if (bytes) await writeFile(join(copy, file), bytes, { mode: 0o600 })
    }
    // The `await` matters: without it, `finally` would delete the copy while the plan is still
    // using it.
    return await planOnCopy(copy, { provider, before, plugin, needs })
  } finally {
    await rm(copy, { recursive: true, force: true })
  }
}

interface Move {
  provider: Native3DProvider
  before: Snapshot
  plugin: Moved3DPlugin
  needs: MoveNeeds
}

async function planOnCopy(copy: string, move: Move): Promise<SettingsPlan> {
  const { provider, before, needs } = move
  const target = model3DTarget(provider)
  const key = await readKey(move)
  const { values, preferences, unreadable } = await openStores(copy, needs.plugins)
  const choices = needs.plugins.modelChoices(copy)
  const choice = await choices.get(target, '3d').catch(() => undefined)
  const blockers = [
    ...(key === undefined ? ['legacy-settings-unreadable'] : []),
    ...unreadable,
    ...(choice ? [] : ['plugin-models-unreadable']),
  ]
  // An empty key means that none is saved and may go on; just `undefined` stops the plan.
  if (key === undefined || !choice || unreadable.length > 0) return blocked(blockers)

  const action = keyAction(key, values.storedSecret(model3DPlugin(provider), 'apiKey'))
  if (action === 'invalid' || action === 'conflict') blockers.push(`key-${action}`)
  const shown = visibility(move, preferences, choice)
  if (shown.isConflict) blockers.push('visibility-conflict')
  const models = movedModels(move, preferences, choice)
  blockers.push(...models.blockers)
  const defaultModel = preferences.defaultMediaModel('3d')
  // `served` holds the plugin's official models and the person's own ones, so a default such as
  // `my-model` passes once that model can move.
  if (defaultModel?.provider === provider && !models.served.has(defaultModel.id))
    blockers.push('default-model-unsupported')
  if (blockers.length > 0) return blocked([...new Set(blockers)])

  // A target that has settings of its own keeps them; past the blockers above they already agree
  // with the source.
  const isCopied = shown.source.configured && !shown.target.configured
  if (models.added.length > 0 || isCopied) {
    // The store can refuse the addition while updating the copy, so a refusal shows up here,
    // before anything in the data folder changes.
    const updated = choices.update(target, '3d', (old) => ({
      ...old,
      hidden: isCopied ? shown.source.hidden : old.hidden,
      definitions: [...(old.definitions ?? []), ...models.added],
    }))
    const isAccepted = await updated.then(
      () => true,
      () => false, // such as too many models
    )
    if (!isAccepted) return blocked(['proposal-validation-failed'])
  }
  const references = referencesOf(move, preferences, [...models.served.values()])
  const stored = before.get(referenceFile(provider))
  const problem = referenceProblem(provider, references, stored)
  if (problem) return blocked([problem])

  // Read back instead of built here, as the store decides the file's form; even loading the
  // choices may have rewritten it.
  const changedChoices = await readFile(join(copy, MODEL_CHOICES)).catch(ifMissing(undefined))
  const added: Record<string, PluginValue> = {}
  // Runs during planning but after the last blocker, so `changes` below returns one result built
  // in advance.
  if (action === 'copy') added.apiKey = { type: 'secret', value: await needs.keyProtection.protect(key) }
  // Choices with the same bytes and references that are already stored are passed as `undefined`
  // rather than written again.
  const changes = changesOf({
    [PLUGIN_CONFIGURATION]: withPluginValues(before, model3DPlugin(provider), added),
    [MODEL_PREFERENCES]: withPreferences(before, (old) => {
      const switched = withMovedSwitches(old, { provider, target, isOff: !shown.source.enabled, isCopied })
      return old.defaultModel3D?.provider === provider
        ? withMovedDefault(switched, { usage: '3d', target })
        : switched
    }),
    [MODEL_CHOICES]: sameBytes(changedChoices, before.get(MODEL_CHOICES)) ? undefined : changedChoices,
    [referenceFile(provider)]: stored ? undefined : references,
  })
  return { blockers, hasKey: isKeyPresent(action), changes: async () => changes }
}

/** '' without a key; `undefined` when the file can't be read. */
async function readKey({ provider, before, needs }: Move) {
  const { directory: dataDirectory, keyProtection } = needs
  const bytes = before.get(`${provider}.json`)
  // The store of vendor keys takes a file of another version for an empty one.
  if (bytes && asRecord(parseJson(bytes.toString())).version !== 1) return undefined
  if (await hasLockedKey(bytes, keyProtection)) return undefined
  const keys = await readVendorKeys({ dataDirectory, keyProtection }, provider).catch(() => undefined)
  return keys && (keys.key() ?? '')
}

function visibility(
  { provider, before }: Move,
  preferences: ProviderModelSettingsStore,
  choice: Model3DChoice,
) {
  const own = preferences.providerVisibility(provider)
  // Hyper3D counts as off when its free cloud requests are. With `cloud-hyper3d` alone disabled,
  // `own` may have nothing saved, yet the source becomes configured and disabled, and a plugin
  // without settings is switched off too.
  const isCloudOff = provider === 'hyper3d' && !preferences.isEnabled(CLOUD_HYPER3D)
  const source = {
    configured: own.configured || isCloudOff,
    enabled: own.enabled && !isCloudOff,
    hidden: own.hiddenModelIds,
  }
  const saved = preferences.providerVisibility(model3DTarget(provider))
  const stored = asRecord(parseJson(before.get(MODEL_CHOICES)?.toString() ?? ''))
  // An entry for 3D counts as a choice already made, even if it hides nothing.
  const hasChoice = '3d' in asRecord(asRecord(stored.providers)[model3DTarget(provider)])
  const target = {
    configured: saved.configured || hasChoice,
    enabled: saved.enabled,
    hidden: [...saved.hiddenModelIds, ...choice.hidden],
  }
  // Sets make order and duplicates irrelevant: `['a', 'b', 'b']` and `['b', 'a']` differ by 0
  // members.
  const isSame =
    source.enabled === target.enabled &&
    new Set(source.hidden).symmetricDifference(new Set(target.hidden)).size === 0
  return { source, target, isConflict: target.configured && !isSame }
}

/** What the plugin serves once it has the models that the person edited or added. */
function movedModels(
  { provider, before, plugin }: Move,
  preferences: ProviderModelSettingsStore,
  choice: Model3DChoice,
) {
  const official = plugin.media.models
  const served = new Map(official.map(({ id, operations }) => [id, { id, operations }]))
  const added: { custom: boolean; model: PluginModel3D }[] = []
  const blockers: string[] = []
  // The raw file is read beside the store because `isFullyKnown` has to see every member as saved;
  // the store's version of the model is what gets translated.
  const file: Partial<Preferences> = asRecord(parseJson(before.get(MODEL_PREFERENCES)?.toString() ?? ''))
  for (const stored of file.nativeModels3D?.[provider] ?? []) {
    const id = String(asRecord(stored).id).trim()
    const native = preferences.models3D(provider).find((model) => model.id === id)
    const model = native && isFullyKnown(stored) ? pluginModel(provider, native) : undefined
    const offered = official.find((each) => each.id === id)
    // Refuses a model that can't be translated, and an edited preset of the vendor that the plugin
    // doesn't offer.
    if (!model || (model3DPreset(provider, id) && !offered)) {
      blockers.push('unsupported-model-definition')
      continue
    }
    // A plugin's processing entry has an id of its own, which a person's model mustn't take.
    if (id === (plugin.media.processing?.id ?? MODEL3D_CONNECTION_ID)) {
      blockers.push('processing-model-conflict')
      continue
    }
    const existing =
      choice.definitions?.find((definition) => definition.model.id === id)?.model ??
      choice.added.find((each) => each.id === id)
    if (existing && !isSameModel(existing, model)) blockers.push('model-definition-conflict')
    // A model equal to the official one needs no definition. An edited official model is added
    // with `custom: false` and keeps the official fields that the translation doesn't set;
    // `my-model` has no official counterpart and is added with `custom: true`.
    if (!existing && !(offered && isSameModel(offered, model)))
      added.push({ custom: !offered, model: { ...offered, ...model } })
    served.set(id, { id, operations: ['text', 'image'] })
  }
  return { served, added, blockers }
}

/** A member from a newer version must not be lost in the translation. */
function isFullyKnown(definition: unknown) {
  const { settings } = asRecord(definition)
  const { polycount, defaults } = asRecord(settings)
  return (
    hasOnly(definition, DEFINITION_FIELDS) &&
    hasOnly(settings, SETTINGS_FIELDS) &&
    hasOnly(polycount, ['min', 'max', 'default', 'presets']) &&
    hasOnly(defaults, ['texture', 'pbr'])
  )
}

function hasOnly(value: unknown, fields: string[]) {
  return Object.keys(asRecord(value)).every((field) => fields.includes(field))
}

/** `undefined` for one that a plugin can't have. */
function pluginModel(
  provider: Native3DProvider,
  { id, name, settings }: NativeModel3D,
): PluginModel3D | undefined {
  const { polycount, maxReferenceImages, supportsTexture, supportsPbr, operation, modelType } = settings
  // Both operations are declared for each translated model. Without saved defaults, a model with
  // texture support gets `{ texture: true, pbr: false }`; `modelSettings` exists for Meshy alone.
  const model: PluginModel3D = {
    id,
    title: name,
    operations: ['text', 'image'],
    optionProfile: provider,
    polycount,
    maxReferenceImages,
    texture: supportsTexture,
    pbr: supportsPbr,
    defaults: settings.defaults ?? { texture: supportsTexture, pbr: false },
    ...(provider === 'meshy' && { modelSettings: { imageOperation: operation, modelType } }),
  }
  return pluginMediaModelProblem('3d', model) ? undefined : model
}

/** What the plugin says beyond these fields is its own, and never replaced. */
function isSameModel(one: PluginModel3D, other: PluginModel3D) {
  // A missing title counts as the id, so a model without one equals one whose title repeats the
  // id.
  const compared = (model: PluginModel3D) => {
    const { id, title = id, operations, optionProfile, polycount, maxReferenceImages } = model
    const { texture, pbr, defaults, modelSettings } = model
    const looks = { texture, pbr, defaults, modelSettings }
    return { id, title, operations, optionProfile, polycount, maxReferenceImages, ...looks }
  }
  return sameJson(compared(one), compared(other))
}

function referencesOf(
  { provider, plugin }: Move,
  preferences: ProviderModelSettingsStore,
  models: ReferenceFile['models'],
) {
  const { processing } = plugin.media
  // The first preset's settings serve the recovery of processing, so each provider needs at least
  // one preset.
  const { settings } = MODEL_3D_PRESETS[provider][0]!
  const file: ReferenceFile = {
    version: 1,
    source: provider,
    target: model3DTarget(provider),
    release: plugin.release,
    models,
    recovery: {
      models: preferences.models3D(provider).map((model) => ({ id: model.id, settings: model.settings })),
      processing: { id: MODEL3D_CONNECTION_ID, settings },
    },
    ...(processing && { processing: { id: processing.id, operations: processing.operations } }),
  }
  return formatted(file)
}

function referenceProblem(provider: Native3DProvider, next: Buffer, stored: Buffer | undefined) {
  try {
    // The new file goes through the same parser as a stored one, so a mapping that couldn't be
    // read later is caught before it is written. Comparing the parsed forms ignores differences in
    // layout.
    const references = parseReferences(next, provider)
    if (!stored || sameJson(parseReferences(stored, provider), references)) return undefined
    return 'reference-mapping-conflict'
  } catch {
    return 'reference-mapping-unreadable' // also when the plugin lacks one of the vendor's models
  }
}

interface Switches {
  provider: Native3DProvider
  target: string
  isOff: boolean
  isCopied: boolean
}

function withMovedSwitches(preferences: Preferences, { provider, target, isOff, isCopied }: Switches) {
  // A source that is on needs no edit. When it is off, the free requests get an entry of their
  // own, as the vendor's switch stops covering them; the target is disabled just for a copy, since
  // otherwise it is off already.
  if (!isOff) return preferences
  const free = provider === 'hyper3d' ? withDisabled(preferences, CLOUD_HYPER3D) : preferences
  return isCopied ? withDisabled(free, target) : free
}
