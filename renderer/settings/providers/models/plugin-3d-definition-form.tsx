/*
 * Edits a plugin's 3D model as a draft of its whole definition, with the displayed name held
 * beside it. The setting fields report a complete new definition on each change, with its defaults
 * fitted to the materials it supports. Submitting checks the whole definition, but passes on only
 * the editable fields, the id and the title, together with the revision that the editor data came
 * with. A found problem stays in the form and nothing is sent.
 */
import { useState } from 'react'
import { definedOnly } from '#shared/core/record.ts'
import { pluginMediaModelProblem } from '#shared/plugins/manifest/media-models.ts'
import type { PluginModel3D } from '#shared/plugins/manifest/media-schema.ts'
import type { MediaModelList, MediaModelListRow, Model3DEdit } from '#shared/plugins/media-models-api.ts'
import { t } from '../../../i18n/translate.ts'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { optionsOf, SelectField } from '../form-parts.tsx'
import {
  GenerationDefaultFields,
  PolycountRangeFields,
  supportedDefaults,
  SupportedMaterials,
} from '../model-settings/model3d-fields.tsx'
import { CheckboxGroupField, FoldedFields, NumberField } from '../model-settings/setting-fields.tsx'
import { Model3DForm } from './model3d-form.tsx'
import './texts.ts'
import '../../../widgets/media/texts.ts'
import '../custom-provider/texts.ts'
import '../model-settings/texts.ts'

const MIN_FACES = 48
const MAX_FACES = 2_000_000
/**
 * Upper limit of the reference image field, unless the model works from a single image, which
 * lowers it to 1.
 */
const MAX_VIEWS = 8

interface Plugin3DDefinitionFormProps {
  /**
   * Its templates must hold at least one entry, as the first is the starting choice. Its revision
   * goes back unchanged with each save.
   */
  editor: NonNullable<MediaModelList['editor']>
  /** The model to edit; without it one is added. */
  initial?: MediaModelListRow
  busy: boolean
  /** Why the service refused the last save. */
  saveError?: string
  onSave: (edit: Model3DEdit) => unknown
  onCancel: () => void
  /** Takes back the person's changes of a model that the plugin brings. */
  onReset: (id: string) => unknown
}

/** The settings of one 3D model of a plugin: the person's own, or their changes of one that the plugin brings. */
export function Plugin3DDefinitionForm({
  editor: { revision, templates },
  initial,
  busy,
  saveError,
  onSave,
  onCancel,
  onReset,
}: Plugin3DDefinitionFormProps) {
  const [template, setTemplate] = useState(templates[0]!)
  // A new model copies the first template but blanks its id and title, so the person has to give
  // an id. The function runs only on mount; a later change of initial doesn't reach the draft.
  const [draft, setDraft] = useState<PluginModel3D>(
    () => initial?.definition ?? { ...template, id: '', title: '' },
  )
  // Kept apart from draft.title because the row's name can differ from the title in the
  // definition. Submitting compares it with initial.name to tell whether the person touched it.
  const [name, setName] = useState(initial?.name ?? '')
  // Shown in place of saveError while it is set. The next submit replaces it, and choosing a
  // template clears it.
  const [problem, setProblem] = useState<string>()
  // The plugin brings this model, so only its defaults and name can be edited. Restoring is
  // offered if it has also been edited and has a default to return to.
  const isFixed = initial !== undefined && !initial.custom
  const id = draft.id.trim()

  const submit = () => {
    // An untouched name keeps the title of the definition, so a name that was merely displayed
    // isn't saved as a title. If the row shows "Model A" and the definition has no title, saving
    // without a change sends ''. Typing "Model B " sends "Model B".
    const title = initial && name === initial.name ? (draft.title ?? '') : name.trim()
    const model = { ...editableFields(draft), id, title }
    // The check gets the full draft, not just the editable part, and sees an empty title as an
    // absent one. The model that is sent keeps the empty string.
    const found = pluginMediaModelProblem('3d', definedOnly({ ...draft, id, title: title || undefined }))
    setProblem(found)
    // Only a new model names its template. For an existing one the key is left out altogether
    // rather than sent as undefined.
    if (!found) onSave({ revision, ...(!initial && { templateId: template.id }), model })
  }
  // Takes over the template's whole definition except the id typed so far. The typed name survives
  // too, since it isn't part of the draft.
  const startFrom = (templateId: string) => {
    const chosen = templates.find((each) => each.id === templateId)!
    setTemplate(chosen)
    setDraft({ ...chosen, id: draft.id })
    setProblem(undefined)
  }
  return (
    <Model3DForm
      isNew={!initial}
      id={draft.id}
      name={name}
      onIdChange={(text) => setDraft({ ...draft, id: text })}
      onNameChange={setName}
      templates={templates.map((each) => ({ value: each.id, label: each.title ?? each.id }))}
      template={template.id}
      onTemplateChange={startFrom}
      busy={busy}
      error={problem ?? saveError}
      onSubmit={submit}
      onCancel={onCancel}
      onReset={isFixed && initial.edited && initial.default && (() => onReset(initial.id))}
    >
      <DefinitionFields value={draft} isFixed={isFixed} onChange={setDraft} />
    </Model3DForm>
  )
}

interface DefinitionFieldsProps {
  value: PluginModel3D
  /** Only the defaults can be changed. */
  isFixed: boolean
  onChange: (model: PluginModel3D) => void
}

function DefinitionFields({ value, isFixed, onChange }: DefinitionFieldsProps) {
  const { polycount } = value
  const supported = supportedMaterials(value)
  // Merges the fields into the value of this render, then fits the defaults to the materials of
  // the merged model. Using the materials from before the change would let the defaults keep a
  // choice that was just switched off.
  const change = (fields: Partial<PluginModel3D>) => {
    const next = { ...value, ...fields }
    onChange({ ...next, defaults: supportedDefaults(supportedMaterials(next), next.defaults) })
  }
  return (
    <>
      <GenerationDefaultFields
        polycount={polycount}
        supported={supported}
        defaults={supportedDefaults(supported, value.defaults)}
        onChange={change}
      />
      <FoldedFields summary={t('modelUsage.capabilities')}>
        <p className="settings-muted">{t(isFixed ? 'modelUsage.officialFixed' : 'modelUsage.matchDocs')}</p>
        <Fieldset className="provider-fields" disabled={isFixed}>
          <CheckboxGroupField
            label={t('modelUsage.generates')}
            options={['text', 'image'] as const}
            caption={(operation) => t(`assetCanvas.op.${operation}`)}
            value={value.operations}
            onChange={(operations) => change({ operations })}
          />
          <ModeFields value={value} change={change} />
          <PolycountRangeFields
            polycount={polycount}
            minFaces={MIN_FACES}
            maxFaces={MAX_FACES}
            onChange={(range) => change({ polycount: range })}
          />
          <SupportedMaterials supported={supported} onChange={change} />
        </Fieldset>
      </FoldedFields>
    </>
  )
}

/** Smart topology takes a single image, so each of these choices can change the others. */
function ModeFields({
  value: { modelSettings, maxReferenceImages = 1 },
  change,
}: {
  value: PluginModel3D
  /**
   * Fields that depend on each other must go in one call. Each call starts from the same rendered
   * value, so a second one in the same handler would undo the first.
   */
  change: (fields: Partial<PluginModel3D>) => void
}) {
  // Single image caps the reference field at 1. Picking multi-image sets the topology to standard,
  // and picking smart topology sets single image and one reference. Going back to multi-image
  // lifts the cap to 8 but leaves the count at 1 until the person raises it. A model without
  // modelSettings shows neither select and has the cap of 8.
  const isSingle = modelSettings?.imageOperation === 'image-to-3d'
  return (
    <>
      {modelSettings && (
        <div className="provider-field-pair">
          <SelectField
            label={t('modelUsage.template')}
            value={modelSettings.imageOperation}
            options={optionsOf({
              'image-to-3d': t('modelUsage.singleImage'),
              'multi-image-to-3d': t('modelUsage.multiImage'),
            })}
            onChange={(imageOperation) =>
              change(
                imageOperation === 'image-to-3d'
                  ? { modelSettings: { ...modelSettings, imageOperation }, maxReferenceImages: 1 }
                  : { modelSettings: { imageOperation, modelType: 'standard' } },
              )
            }
          />
          <SelectField
            label={t('modelUsage.topology')}
            value={modelSettings.modelType}
            options={optionsOf({
              standard: t('modelUsage.standard'),
              'smart-topology': t('modelUsage.smartTopology'),
            })}
            onChange={(modelType) =>
              change(
                modelType === 'smart-topology'
                  ? { modelSettings: { imageOperation: 'image-to-3d', modelType }, maxReferenceImages: 1 }
                  : { modelSettings: { ...modelSettings, modelType } },
              )
            }
          />
        </div>
      )}
      <NumberField
        label={t('modelUsage.max3dReferences')}
        min={1}
        max={isSingle ? 1 : MAX_VIEWS}
        value={maxReferenceImages}
        onChange={(count) => change({ maxReferenceImages: count })}
      />
    </>
  )
}

/**
 * A flag that the definition leaves out counts as not supported.
 */
function supportedMaterials({ texture = false, pbr = false }: PluginModel3D) {
  return { texture, pbr }
}

/** What an edit may name. The service keeps the rest of the definition. */
function editableFields(model: PluginModel3D) {
  // The id and title are missing here because submit adds its own trimmed values. Fields that the
  // definition doesn't set are dropped, not sent as undefined.
  const { operations, polycount, maxReferenceImages, texture, pbr, defaults, modelSettings } = model
  return definedOnly({ operations, polycount, maxReferenceImages, texture, pbr, defaults, modelSettings })
}
