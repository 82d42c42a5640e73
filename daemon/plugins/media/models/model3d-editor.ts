/*
 * Saves, removes or resets one 3D model definition in the choice stored for a provider. Both
 * exported operations pass a change function to a shared step, which finds the provider, compares
 * the caller's revision with the current one inside the store's update, and only then runs the
 * change. The change returns the new choice or throws. An edit overlays the model that already has
 * the ID or, when a template is named, makes a custom copy under a new ID.
 */
import { hasControlCharacter } from '#shared/core/control-characters.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { definedOnly } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { pluginMediaModelProblem } from '#shared/plugins/manifest/media-models.ts'
import type { PluginModel3D } from '#shared/plugins/manifest/media-schema.ts'
import type { MediaModelList, Model3DEdit, Model3DRemoval } from '#shared/plugins/media-models-api.ts'
import type { MediaProviderItem } from '../provider-items.ts'
import { PluginMediaModelChoiceError, type PluginMediaModelChoice } from './choices.ts'
import { editorRevision, type PluginMediaModels } from './index.ts'

/**
 * An edit that holds one field outside this list is refused as a whole, not trimmed.
 */
const EDITABLE = [
  'id',
  'title',
  'operations',
  'polycount',
  'maxReferenceImages',
  'texture',
  'pbr',
  'defaults',
  'modelSettings',
]
/** What an edited preset keeps. */
const CAPABILITIES = ['operations', 'maxReferenceImages', 'texture', 'pbr', 'modelSettings'] as const

type Choice = PluginMediaModelChoice<'3d'>

/** Saves the person's edit of a 3D model, or a model of their own. */
export function saveModel3D(
  models: PluginMediaModels,
  providerId: string,
  { revision, templateId, model: fields }: Model3DEdit,
): Promise<MediaModelList> {
  return editModel3D(models, providerId, revision, (choice, item) => {
    const { definitions = [], added, hidden } = choice
    const { id } = fields
    const section = item.media['3d']!
    if (!Object.keys(fields).every((field) => EDITABLE.includes(field)))
      throw new PluginMediaModelChoiceError('Invalid model edit fields')
    if (typeof id !== 'string' || id === '' || /\s/.test(id) || hasControlCharacter(id))
      throw new PluginMediaModelChoiceError('Enter a model ID without spaces')
    // The processing model is declared apart from the generation models, so the search for an
    // existing ID below would not find it.
    if (id === section.processing?.id)
      throw conflict('The processing connection cannot be a generation model')

    const saved = definitions.find(({ model }) => model.id === id)
    // Models the person added count only while the plugin still declares discovery.
    const discovered = section.discoverModels ? added : []
    // A saved definition wins over the plugin's own, so a second edit builds on the first one.
    const existing = saved?.model ?? [...section.models, ...discovered].find((model) => model.id === id)
    if (templateId !== undefined && existing)
      throw withCode('model_id_taken', conflict('A model with this ID already exists'))
    // Templates come from the plugin's models alone; a custom or discovered model cannot be
    // copied.
    const base = templateId === undefined ? existing : section.models.find((model) => model.id === templateId)
    if (!base) throw conflict('The model or its template is no longer available')

    // A custom model stays custom when it is edited later without a template.
    const custom = templateId !== undefined || saved?.custom === true
    // The overlay is shallow: a polycount or defaults object in the edit replaces the whole
    // earlier one.
    const edited = { ...base, ...fields }
    const model = definedOnly({ ...edited, title: edited.title || undefined })
    if (model.modelSettings && !base.modelSettings)
      throw new PluginMediaModelChoiceError('This template does not declare editable generation modes')
    if (!custom) refuseOtherCapabilities(base, model)
    const problem = pluginMediaModelProblem('3d', model)
    if (problem) throw new PluginMediaModelChoiceError(`Invalid 3D model: ${problem}`)
    // The old definition is dropped by identity and the new one appended, which keeps one
    // definition for each ID. A new copy also leaves the hidden list, or an ID hidden earlier
    // would stay out of sight.
    return {
      added,
      definitions: [...definitions.filter((each) => each !== saved), { custom, model }],
      hidden: templateId === undefined ? hidden : hidden.filter((each) => each !== id),
    }
  })
}

/** Removes a model of the person's own, or with `reset` takes back their edit of one that the plugin brings. */
export function removeModel3D(
  models: PluginMediaModels,
  providerId: string,
  id: string,
  { revision, reset = false }: Model3DRemoval,
): Promise<MediaModelList> {
  return editModel3D(models, providerId, revision, (choice, item) => {
    const isPreset = item.media['3d']!.models.some((model) => model.id === id)
    const saved = choice.definitions?.find(({ model }) => model.id === id)
    // With a preset "sculptor" that has a saved edit, reset passes and plain removal is refused;
    // with a custom "mine" it is the other way round. A saved edit whose preset the plugin no
    // longer brings can be removed.
    const isAllowed = reset ? isPreset && !saved?.custom : saved && (saved.custom || !isPreset)
    if (!isAllowed) throw conflict('This model cannot be removed or reset that way')
    const definitions = choice.definitions?.filter((each) => each !== saved)
    if (reset) return { ...choice, definitions }
    // If the plugin brings a model with the same ID as the custom one, that ID is hidden too, so
    // the plugin's model doesn't appear in its place.
    return {
      definitions,
      added: choice.added.filter((model) => model.id !== id),
      hidden: isPreset ? [...new Set([...choice.hidden, id])] : choice.hidden,
    }
  })
}

async function editModel3D(
  models: PluginMediaModels,
  providerId: string,
  revision: string,
  change: (choice: Choice, item: MediaProviderItem) => Choice,
): Promise<MediaModelList> {
  const item = await models.provider(providerId, '3d')
  if (!item.media['3d']!.editableModels) throw conflict('This plugin does not support model editing')
  // The revision is compared inside the update, against the very choice that is about to be
  // changed. A check made earlier could pass on a choice that another save has since replaced.
  await models.choices.update(providerId, '3d', (choice) => {
    if (editorRevision(item, choice) !== revision)
      throw conflict('The models changed. Reload them before saving your edit.')
    return change(choice, item)
  })
  return models.listModels(providerId, '3d')
}

/**
 * Compares the merged model with its base, so sending an unchanged capability is fine. In the
 * face-count range only min and max are fixed; the default may move.
 */
function refuseOtherCapabilities(base: PluginModel3D, model: PluginModel3D) {
  if (!CAPABILITIES.every((field) => sameJson(base[field], model[field])))
    throw new PluginMediaModelChoiceError(
      'Preset capabilities cannot be changed. Add a custom version instead.',
    )
  if (base.polycount.min !== model.polycount.min || base.polycount.max !== model.polycount.max)
    throw new PluginMediaModelChoiceError("Keep the preset model's face-count range")
}

function conflict(message: string) {
  return new PluginMediaModelChoiceError(message, 409)
}
