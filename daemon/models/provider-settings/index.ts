/*
 * Keeps the person's provider choices in memory, answers lookups from there, and writes changes to
 * a preferences file and to the model runtime's models.json. Reads of the preferences are
 * synchronous, while custom provider views read the model file anew. Changes run inside
 * writes.run, build a new preferences object and put it in memory after the disk write succeeds.
 * Edits that touch both files go through #saveBoth, which also runs the caller's step and restores
 * both files if something fails. Call load first: until then the store works from empty defaults,
 * and a save would write those plus the change.
 */
import { join } from 'node:path'
import {
  MEDIA_MODEL_USAGES,
  RESPONSES_TRANSPORT_MODES,
  type MediaModelUsage,
  type ResponsesTransportMode,
} from '#shared/core/contracts.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { countText } from '#shared/core/limit-text.ts'
import { isRecord, ownEntry } from '#shared/core/record.ts'
import {
  MODEL_3D_PRESETS,
  isNative3DProvider,
  model3DPreset,
  normalizeNativeModel3D,
  type Native3DProvider,
  type NativeModel3D,
} from '#shared/media/model3d/model3d-presets.ts'
import type {
  CustomProviderInput,
  CustomProviderModel,
  CustomProviderSettings,
} from '#shared/models/custom-provider.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ThinkingLevelMap } from '#shared/models/reasoning.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { SettingsWrites } from '../../core/settings/settings-writes.ts'
import {
  customModelCatalog,
  resolveCustomModelCapabilities,
  type CatalogModel,
  type CustomModelCatalog,
} from '../custom-providers/custom-model-capabilities.ts'
import {
  customProviderEntry,
  customProviderView,
  editCustomProvider,
  modelDefinition,
} from './custom-provider.ts'
import { modifyFormattedJsonc } from './formatted-jsonc.ts'
import { legacyImageUsages, type LegacyImageModel } from './legacy-image-models.ts'
import { providerModels, readModelFile, withoutModel } from './model-file.ts'
import {
  DEFAULT_KEYS,
  MAX_3D_MODELS,
  NO_PREFERENCES,
  readPreferences,
  savedTransport,
  without,
  withTransport,
  type Preferences,
  type SavedModels3D,
} from './preferences.ts'

/** The caller's part of a change. When it fails, both files are rolled back. */
type Apply = () => Promise<void>

/**
 * What #saveBoth needs to carry out a change, and to undo it.
 */
interface FileChange {
  /** The model file before and after. */
  before: string
  /**
   * When equal to before, the model file is neither written nor rolled back.
   */
  after: string
  /**
   * The complete new preferences, not a patch; the old ones for a rollback are still in the store.
   */
  preferences: Preferences
  /**
   * Which file is written first. The process may die in between, and a custom provider that is in the preferences but
   * not in the model file is listed nowhere, so the person couldn't remove its key.
   */
  first: 'models' | 'preferences'
  /**
   * Runs after both files are written and before the store's memory changes, so the store's
   * getters still give the old state during it.
   */
  apply: Apply
}

/**
 * Stands in where the caller has no catalog to offer; it is shared, so nothing may add to it.
 */
const NO_CATALOG: CustomModelCatalog = new Map()

/**
 * What the person chose about model providers and the model runtime doesn't store: hidden models, providers turned
 * off, custom providers, and the default models of media.
 */
export class ProviderModelSettingsStore {
  /**
   * Public so that the owner of the store can reach the same queue object that it passed in or
   * that was made here.
   */
  readonly writes: SettingsWrites
  #preferencesPath: string
  #modelsPath: string
  /**
   * Replaced as a whole and never changed in place: NO_PREFERENCES is shared between stores, and
   * #change tells by identity whether there is something to write.
   */
  #preferences = NO_PREFERENCES
  /**
   * The normalized form of nativeModels3D in the preferences. Lookups use this one, so whoever
   * saves the raw lists must replace this too.
   */
  #models3D: SavedModels3D = {}
  /**
   * Set before a read and cleared after it, so a read that throws leaves it on.
   */
  #isUnreadable = false

  constructor(dataDirectory: string, agentDirectory: string, writes = new SettingsWrites()) {
    this.#preferencesPath = join(dataDirectory, 'model-visibility.json')
    this.#modelsPath = join(agentDirectory, 'models.json')
    this.writes = writes
  }

  /** Until it succeeds again, a damaged file refuses every change; what was read before stays in force. */
  load(): Promise<void> {
    // Both results are assigned after the whole file has passed validation, so a failure can't
    // leave new preferences beside old 3D models.
    return this.writes.run(this, async () => {
      this.#isUnreadable = true
      const { preferences, models3D } = await readPreferences(this.#preferencesPath)
      this.#preferences = preferences
      this.#models3D = models3D
      this.#isUnreadable = false
    })
  }

  isEnabled(provider: string): boolean {
    return !this.#preferences.disabled?.includes(provider)
  }

  /**
   * A provider counts as configured once it has a key in hidden, even with an empty list, or is
   * turned off. An untouched one gives configured false, enabled true and no hidden ids.
   */
  providerVisibility(provider: string) {
    return {
      configured: Object.hasOwn(this.#preferences.hidden, provider) || !this.isEnabled(provider),
      enabled: this.isEnabled(provider),
      hiddenModelIds: [...this.#hidden(provider)],
    }
  }

  /**
   * Looks at the hidden list alone; a model of a provider that is turned off can still be visible
   * here.
   */
  isVisible({ provider, id }: ModelRef): boolean {
    return !this.#hidden(provider).includes(id)
  }

  isCustom(provider: string): boolean {
    return this.#customEntry(provider) !== undefined
  }

  responsesTransport(provider: string): ResponsesTransportMode {
    return savedTransport(this.#preferences, provider)
  }

  /** Official versions, some with the person's changes, then the person's own. */
  models3D(provider: Native3DProvider): NativeModel3D[] {
    // With a changed meshy-t2 and an own version "mine" saved, the change takes the official one's
    // place in the preset order, and "mine" comes after all presets.
    const saved = this.#models3D[provider] ?? []
    const official = MODEL_3D_PRESETS[provider].map(
      (preset) => saved.find(({ id }) => id === preset.id) ?? preset,
    )
    return [...official, ...saved.filter(({ id }) => !model3DPreset(provider, id))]
  }

  defaultMediaModel(usage: MediaModelUsage): ModelRef | undefined {
    // Copies the two known fields, because the stored object may carry extra ones from a newer
    // version.
    const model = this.#preferences[DEFAULT_KEYS[usage]]
    return model && { provider: model.provider, id: model.id }
  }

  defaultImageModel(): ModelRef | undefined {
    return this.defaultMediaModel('image')
  }

  defaultVideoModel(): ModelRef | undefined {
    return this.defaultMediaModel('video')
  }

  defaultModel3D(): ModelRef | undefined {
    return this.defaultMediaModel('3d')
  }

  /** Media that the agent doesn't generate unless a project names a model for it. */
  mediaGenerationOff(): MediaModelUsage[] {
    // Filtering the known usages, not the stored list, gives a fixed order and drops unknown
    // entries: image and "smell" in the file read as image.
    return MEDIA_MODEL_USAGES.filter((usage) => this.#preferences.mediaGenerationOff?.includes(usage))
  }

  /** Models as the runtime lists them, completed for custom providers by what is known of them elsewhere. */
  resolveModels<Model extends CatalogModel>(
    models: readonly Model[],
    runtime: { getModels(): readonly CatalogModel[] },
  ): readonly Model[] {
    // A catalog of thousands of models takes milliseconds, and every turn asks.
    if (!models.some((model) => model.reasoning && this.isCustom(model.provider))) return models
    // Built once for the whole list; models of providers that aren't custom pass through
    // #resolveModel unchanged.
    const catalog = customModelCatalog(runtime.getModels())
    return models.map((model) => this.#resolveModel(model, catalog))
  }

  #resolveModel<Model extends CatalogModel>(model: Model, catalog: CustomModelCatalog): Model {
    const entry = this.#customEntry(model.provider)
    if (!entry) return model
    // The cast relies on readPreferences, which ran every stored level map through its normalizer
    // when the file was loaded.
    const levels = ownEntry(entry.reasoningCapabilities, model.id) as ThinkingLevelMap | undefined
    return resolveCustomModelCapabilities(
      model,
      catalog,
      levels,
      ownEntry(entry.reportedAdaptiveThinking, model.id),
    )
  }

  setVisibility(provider: string, ids: readonly string[], visible: boolean): Promise<void> {
    return this.#change((preferences) => {
      // Starts from what is hidden now, so ids that aren't named keep their state. Hiding a and b
      // and then showing a leaves b hidden.
      const hidden = new Set(this.#hidden(provider))
      for (const id of ids) {
        if (visible) hidden.delete(id)
        else hidden.add(id)
      }
      // The key is written even when the list is empty; that is what marks the provider as
      // configured.
      return { ...preferences, hidden: { ...preferences.hidden, [provider]: [...hidden] } }
    })
  }

  setEnabled(provider: string | readonly string[], enabled: boolean): Promise<void> {
    const providers = typeof provider === 'string' ? [provider] : provider
    return this.#change((preferences) => {
      // Enabling drops the named providers from the list. Disabling keeps the whole list, and the
      // set below prevents a second entry for a provider that was already off.
      const others = (preferences.disabled ?? []).filter((id) => !enabled || !providers.includes(id))
      return { ...preferences, disabled: enabled ? others : [...new Set([...others, ...providers])] }
    })
  }

  async setResponsesTransport(provider: string, mode: ResponsesTransportMode): Promise<void> {
    // The type doesn't hold at run time, and a mode that isn't known would later read back as
    // "auto" without a word.
    if (!RESPONSES_TRANSPORT_MODES.includes(mode)) throw new Error('Invalid Responses transport mode')
    // Returning the same object makes #change skip the write. A mode from a newer version reads as
    // "auto", so choosing "auto" leaves that stored mode alone.
    await this.#change((preferences) =>
      mode === this.responsesTransport(provider) ? preferences : withTransport(preferences, provider, mode),
    )
  }

  async saveModel3D(provider: Native3DProvider, value: unknown, create = false): Promise<void> {
    // Normalizing comes first, so an invalid definition is refused before the change is queued.
    const model = normalizeNativeModel3D(provider, value)
    await this.writes.run(this, async () => {
      // Checks official versions too: creating under an official id is refused, while saving
      // without create stores a changed copy of it.
      const exists = this.models3D(provider).some(({ id }) => id === model.id)
      if (create && exists) throw withCode('model_id_taken', new Error('A model with this ID already exists'))
      if (!create && !exists) throw new Error('3D model not found')
      const others = (this.#models3D[provider] ?? []).filter(({ id }) => id !== model.id)
      // Counts the others without this model, so 1999 others still leave room for it and 2000
      // don't. The file's schema has the same limit, and a longer list would fail the next load.
      if (others.length >= MAX_3D_MODELS) throw new Error(`Provide up to ${countText(MAX_3D_MODELS)} models`)
      // A new version is taken off the hidden list, where its id may remain from before; an edit
      // leaves visibility as it is.
      await this.#saveModels3D(provider, [...others, model], create ? model.id : undefined)
    })
  }

  /** Deletes a version that the person added, or with `reset` what they changed about an official one. */
  removeModel3D(provider: Native3DProvider, id: string, reset = false): Promise<void> {
    return this.writes.run(this, async () => {
      const isOfficial = model3DPreset(provider, id) !== undefined
      if (reset && !isOfficial) throw new Error('Official model not found')
      // Without reset, an official id and an id that isn't listed give the same error.
      if (!reset && (isOfficial || !this.models3D(provider).some((model) => model.id === id)))
        throw new Error('Only custom versions can be deleted')
      const others = (this.#models3D[provider] ?? []).filter((model) => model.id !== id)
      // A deleted id also leaves the hidden list. After a reset the official version is still
      // listed, so its visibility stays.
      await this.#saveModels3D(provider, others, reset ? undefined : id)
    })
  }

  /** Without a model the usage goes back to automatic choice. Either way the agent may generate it again. */
  setDefaultMediaModel(usage: MediaModelUsage, model: ModelRef | undefined): Promise<void> {
    return this.#change((preferences) => {
      const stored = preferences[DEFAULT_KEYS[usage]]
      // When the same model is chosen again the stored object is kept as it is, with fields that a
      // newer version may have added.
      const isSame = model && stored?.provider === model.provider && stored.id === model.id
      return {
        ...preferences,
        [DEFAULT_KEYS[usage]]: isSame ? stored : model && { provider: model.provider, id: model.id },
        mediaGenerationOff: this.#offList(this.mediaGenerationOff().filter((off) => off !== usage)),
      }
    })
  }

  setDefaultImageModel(model: ModelRef | undefined): Promise<void> {
    return this.setDefaultMediaModel('image', model)
  }

  /**
   * Clears the usage's default model as well; choosing a model through setDefaultMediaModel takes
   * the usage off the list again.
   */
  setMediaGenerationOff(usage: MediaModelUsage): Promise<void> {
    return this.#change((preferences) => ({
      ...preferences,
      [DEFAULT_KEYS[usage]]: undefined,
      mediaGenerationOff: this.#offList([...this.mediaGenerationOff(), usage]),
    }))
  }

  /** Also `undefined` when the person removed the provider from the model file by hand. */
  async customProvider(id: string, catalog = NO_CATALOG): Promise<CustomProviderSettings | undefined> {
    const entry = this.#customEntry(id)
    if (!entry) return undefined
    return customProviderView(id, entry, this.#hidden(id), await readModelFile(this.#modelsPath), catalog)
  }

  async customProviderCatalog(): Promise<CustomProviderSettings[]> {
    // The model file is read once for all providers, and those without a view are left out of the
    // result.
    const entries = Object.entries(this.#preferences.customProviders ?? {})
    if (entries.length === 0) return []
    const file = await readModelFile(this.#modelsPath)
    return entries.flatMap(
      ([id, entry]) => customProviderView(id, entry, this.#hidden(id), file, NO_CATALOG) ?? [],
    )
  }

  /** Models that were added by hand to a provider, built-in ones included. */
  async customModels(provider: string): Promise<Record<string, unknown>[]> {
    return providerModels(await readModelFile(this.#modelsPath), provider)
  }

  saveCustomProvider(id: string, settings: CustomProviderInput, apply: Apply): Promise<void> {
    return this.writes.run(this, () => this.#saveCustomProvider(id, settings, apply))
  }

  /** Removes every trace of a provider but its key, which is for the caller's step to clear. */
  removeProviderSettings(id: string, apply: Apply): Promise<void> {
    return this.writes.run(this, async () => {
      const { text, providers } = await readModelFile(this.#modelsPath)
      // "auto" is stored as no entry, so this removes the provider's transport.
      const preferences = withTransport(this.#preferences, id, 'auto')
      // Default models that belong to this provider would point at nothing afterwards. Their keys
      // are set to undefined below, and JSON.stringify leaves such keys out of the file.
      const cleared = Object.values(DEFAULT_KEYS).filter((key) => preferences[key]?.provider === id)
      // Works for a provider without an entry in the model file too: after then equals before and
      // that file isn't touched.
      await this.#saveBoth({
        before: text,
        after: Object.hasOwn(providers, id) ? modifyFormattedJsonc(text, ['providers', id], undefined) : text,
        preferences: {
          ...preferences,
          hidden: without(preferences.hidden, id),
          disabled: preferences.disabled?.filter((provider) => provider !== id),
          customProviders: preferences.customProviders && without(preferences.customProviders, id),
          nativeModels3D: preferences.nativeModels3D && without(preferences.nativeModels3D, id),
          ...Object.fromEntries(cleared.map((key) => [key, undefined])),
        },
        first: 'preferences',
        apply,
      })
      // #saveBoth replaces just #preferences, so the normalized 3D models are cleared here. It
      // comes after the await, so a rolled back removal keeps them.
      if (isNative3DProvider(id)) this.#models3D = { ...this.#models3D, [id]: undefined }
    })
  }

  addCustomModel(provider: string, model: CustomProviderModel): Promise<void> {
    return this.writes.run(this, async () => {
      const custom = await this.customProvider(provider)
      const file = await readModelFile(this.#modelsPath)
      // A custom provider's view also holds models that aren't in the model file, such as image
      // models, so the file alone would miss some taken ids.
      const listed = custom?.models ?? providerModels(file, provider)
      if (listed.some(({ id }) => id === model.id))
        throw withCode('model_id_taken', new Error('A model with this ID already exists'))
      if (custom) {
        // Calls the private method because this code already runs inside writes.run.
        return this.#saveCustomProvider(provider, { ...custom, models: [...custom.models, model] }, noStep)
      }
      // A provider that isn't custom has its added models in the model file alone, so the
      // preferences aren't touched.
      const models = [...providerModels(file, provider), modelDefinition(model)]
      await this.#writeModels(modifyFormattedJsonc(file.text, ['providers', provider, 'models'], models))
    })
  }

  removeCustomModel(provider: string, id: string): Promise<void> {
    return this.writes.run(this, async () => {
      const custom = await this.customProvider(provider)
      const file = await readModelFile(this.#modelsPath)
      const listed = custom?.models ?? providerModels(file, provider)
      if (!listed.some((model) => model.id === id)) throw new Error('Custom model not found')
      if (custom) {
        const models = custom.models.filter((model) => model.id !== id)
        // The id leaves the hidden list too, or a model added later under the same id would start
        // out hidden.
        const hiddenModelIds = custom.hiddenModelIds.filter((hidden) => hidden !== id)
        return this.#saveCustomProvider(provider, { ...custom, models, hiddenModelIds }, noStep)
      }
      // Edits the text in place of rebuilding the list, which leaves the other elements as the
      // person wrote them.
      await this.#writeModels(withoutModel(file, provider, id))
    })
  }

  /**
   * Gives an older custom provider the image models that were found for it until now.
   * Legacy: before beta.4.1, as are the branches for providers without version 2.
   */
  migrateLegacyImageModels(id: string, images: readonly LegacyImageModel[], apply: Apply): Promise<void> {
    return this.writes.run(this, async () => {
      const custom = await this.customProvider(id)
      // Version 2 marks a provider as done. The save below stores it, so a second call changes
      // nothing, even with other images.
      if (!custom || custom.modelConfigurationVersion === 2) return
      const models = legacyImageUsages(custom, images)
      await this.#saveCustomProvider(id, { ...custom, modelConfigurationVersion: 2, models }, apply)
    })
  }

  async #saveCustomProvider(id: string, settings: CustomProviderInput, apply: Apply) {
    const file = await readModelFile(this.#modelsPath)
    const { customProviders = {}, hidden } = this.#preferences
    const entry = ownEntry(customProviders, id)
    const stored = ownEntry(file.providers, id)
    // An id that the model file knows and the preferences don't is a built-in provider's or one
    // written by hand, and saving would take it over.
    if (stored !== undefined && !entry) throw new Error('Only custom providers can be edited')
    this.#refuseNameOfAnother(id, settings.name, file.providers)

    // Settings without models mean "leave them" for a provider that is in the model file, and
    // "none yet" for one that isn't. While models is undefined, the hidden list stays unchanged as
    // well.
    const models = settings.models ?? (stored === undefined ? [] : undefined)
    const hiddenIds = settings.hiddenModelIds ?? this.#hidden(id)
    // Hidden ids are cut down to models that exist: with a and b hidden and just b in the new
    // list, b remains.
    await this.#saveBoth({
      before: file.text,
      after: editCustomProvider(file, id, settings, models),
      preferences: {
        ...this.#preferences,
        customProviders: {
          ...customProviders,
          [id]: customProviderEntry(settings, models, entry, stored),
        },
        hidden: models
          ? { ...hidden, [id]: hiddenIds.filter((hiddenId) => models.some((model) => model.id === hiddenId)) }
          : hidden,
      },
      first: 'models',
      apply,
    })
  }

  #refuseNameOfAnother(id: string, name: string, providers: Record<string, unknown>) {
    // Display names are kept in the model file, not in the preferences. A provider missing there
    // gives undefined, which equals no name.
    const nameKey = (provider: string) => {
      const stored = ownEntry(providers, provider)
      return isRecord(stored) ? String(stored.name).trim().toLowerCase() : undefined
    }
    const key = name.trim().toLowerCase()
    // Keeping one's own name, or changing just its case or outer spaces, is allowed without
    // looking at the others.
    if (nameKey(id) === key) return
    const others = Object.keys(this.#preferences.customProviders ?? {}).filter((other) => other !== id)
    if (others.some((other) => nameKey(other) === key)) {
      throw withCode(
        'provider_name_taken',
        new Error('A custom provider with this name already exists. Choose a different display name.'),
      )
    }
  }

  #hidden(provider: string): readonly string[] {
    // An own-key lookup, so a provider called "constructor" doesn't find what objects inherit.
    return ownEntry(this.#preferences.hidden, provider) ?? []
  }

  #customEntry(provider: string) {
    return ownEntry(this.#preferences.customProviders, provider)
  }

  /** Usages in their own order, then what a newer version may have written. */
  #offList(usages: readonly MediaModelUsage[]): unknown[] | undefined {
    // Typed as unknown so that includes accepts entries this version has no type for.
    const known: readonly unknown[] = MEDIA_MODEL_USAGES
    const unknown = (this.#preferences.mediaGenerationOff ?? []).filter((entry) => !known.includes(entry))
    // With image stored beside an unknown "smell", adding video gives image, video, "smell".
    // Duplicates among the known usages disappear on the way.
    const list = [...MEDIA_MODEL_USAGES.filter((usage) => usages.includes(usage)), ...unknown]
    // An empty list becomes undefined, which removes the key from the file.
    return list.length > 0 ? list : undefined
  }

  async #saveModels3D(provider: Native3DProvider, models: NativeModel3D[], shownId: string | undefined) {
    const { nativeModels3D, hidden } = this.#preferences
    await this.#save({
      ...this.#preferences,
      nativeModels3D: { ...nativeModels3D, [provider]: models },
      hidden: shownId
        ? { ...hidden, [provider]: this.#hidden(provider).filter((id) => id !== shownId) }
        : hidden,
    })
    // Comes after the save, so a failed write leaves the old versions in force.
    this.#models3D = { ...this.#models3D, [provider]: models }
  }

  #change(change: (preferences: Preferences) => Preferences): Promise<void> {
    // The change function runs in here, not at the call, so it works from the preferences as they
    // are when its turn comes.
    return this.writes.run(this, async () => {
      this.#refuseWhileUnreadable()
      const next = change(this.#preferences)
      if (next !== this.#preferences) await this.#save(next)
    })
  }

  async #save(preferences: Preferences) {
    // Disk first: if the write throws, memory still matches the old file.
    await this.#writePreferences(preferences)
    this.#preferences = preferences
  }

  /** Writes both files and runs the caller's step, or rolls everything back. */
  async #saveBoth({ before, after, preferences, first, apply }: FileChange) {
    // Outside the try, because a refusal must not start the rollback, which would write over the
    // damaged file.
    this.#refuseWhileUnreadable()
    try {
      if (first === 'preferences') await this.#writePreferences(preferences)
      // Stands between the two conditions so that one of them writes the preferences before it or
      // after it, as first asks.
      if (after !== before) await this.#writeModels(after)
      if (first === 'models') await this.#writePreferences(preferences)
      await apply()
    } catch (error) {
      // Waits for both attempts, so a failing one neither stops the other nor hides the original
      // error. #preferences still holds the old state here, which is what makes it the text to
      // restore.
      await Promise.allSettled([
        after !== before && this.#writeModels(before),
        this.#writePreferences(this.#preferences),
      ])
      throw error
    }
    this.#preferences = preferences
  }

  #writePreferences(preferences: Preferences) {
    // Checked again at the last step because saving 3D models gets here without passing through
    // #change.
    this.#refuseWhileUnreadable()
    return writeFileAtomic(this.#preferencesPath, `${JSON.stringify(preferences, undefined, 2)}\n`)
  }

  #writeModels(text: string) {
    this.#refuseWhileUnreadable()
    return writeFileAtomic(this.#modelsPath, text)
  }

  #refuseWhileUnreadable() {
    if (this.#isUnreadable) {
      throw new Error('Model preferences are unreadable; fix or update the file before changing settings')
    }
  }
}

/**
 * For changes that have no step of the caller's to run.
 */
async function noStep() {}
