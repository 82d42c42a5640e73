import { useState } from 'react'
import { definedOnly } from '#shared/core/record.ts'
import { pluginMediaModelProblem } from '#shared/plugins/manifest/media-models.ts'
import type { PluginModel3D } from '#shared/plugins/manifest/media-schema.ts'
import type { MediaModelList, MediaModelListRow, Model3DEdit } from '#shared/plugins/media-models-api.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { focusOnMount, FormError, optionsOf, SelectField, submitWith, TextField } from '../form-parts.tsx'
import {
  CheckboxGroupField,
  CheckboxRow,
  FoldedFields,
  NumberField,
  NumberListField,
} from '../model-settings/setting-fields.tsx'
import { ModelFormFooter } from './model-forms.tsx'
import './texts.ts'
import '../../../widgets/media/texts.ts'
import '../custom-provider/texts.ts'
import '../model-settings/texts.ts'

const MIN_FACES = 48
const MAX_FACES = 2_000_000
const MAX_VIEWS = 8

interface Plugin3DDefinitionFormProps {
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
  const [draft, setDraft] = useState<PluginModel3D>(
    () => initial?.definition ?? { ...template, id: '', title: '' },
  )
  const [name, setName] = useState(initial?.name ?? '')
  const [problem, setProblem] = useState<string>()
  const isFixed = initial !== undefined && !initial.custom
  const id = draft.id.trim()

  const submit = () => {
    const title = initial && name === initial.name ? (draft.title ?? '') : name.trim()
    const model = { ...editableFields(draft), id, title }
    const found = pluginMediaModelProblem('3d', definedOnly({ ...draft, id, title: title || undefined }))
    setProblem(found)
    if (!found) onSave({ revision, ...(!initial && { templateId: template.id }), model })
  }
  const startFrom = (templateId: string) => {
    const chosen = templates.find((each) => each.id === templateId)!
    setTemplate(chosen)
    setDraft({ ...chosen, id: draft.id })
    setProblem(undefined)
  }
  return (
    // Without the browser's check, which can't point at a field that is folded away and would refuse in silence.
    <form
      noValidate
      className="settings-fields"
      aria-label={t(initial ? 'model3dForm.edit' : 'model3dForm.add')}
      onSubmit={submitWith(submit)}
    >
      <fieldset className="provider-fields" disabled={busy}>
        <div className="provider-field-pair">
          <TextField
            ref={initial ? undefined : focusOnMount}
            label={t('models.modelId')}
            placeholder={t('model3dForm.idPlaceholder')}
            required
            maxLength={200}
            disabled={initial !== undefined}
            value={draft.id}
            onChange={(text) => setDraft({ ...draft, id: text })}
          />
          <TextField
            ref={initial && focusOnMount}
            label={t('models.displayName')}
            placeholder={draft.id || t('customProvider.sameAsId')}
            maxLength={200}
            value={name}
            onChange={setName}
          />
        </div>
        {!initial && (
          <SelectField
            label={t('model3dForm.startFrom')}
            hint={t('model3dForm.templateHint')}
            value={template.id}
            options={templates.map((each) => ({ value: each.id, label: each.title ?? each.id }))}
            onChange={startFrom}
          />
        )}
        <DefinitionFields value={draft} isFixed={isFixed} onChange={setDraft} />
        <FormError error={problem ?? saveError} />
        <ModelFormFooter
          submit={t(initial ? 'common.save' : 'common.add')}
          busy={busy}
          canSubmit={id !== ''}
          onCancel={onCancel}
        >
          {isFixed && initial.edited && initial.default && (
            <Button size="sm" className="is-apart" onClick={() => onReset(initial.id)}>
              {t('model3dForm.restore')}
            </Button>
          )}
        </ModelFormFooter>
      </fieldset>
    </form>
  )
}

interface DefinitionFieldsProps {
  value: PluginModel3D
  /** Only the defaults can be changed. */
  isFixed: boolean
  onChange: (model: PluginModel3D) => void
}

function DefinitionFields({ value, isFixed, onChange }: DefinitionFieldsProps) {
  const { polycount, texture: hasTexture = false, pbr: hasPbr = false } = value
  const { texture, pbr } = supportedDefaults(value)
  const change = (fields: Partial<PluginModel3D>) => {
    const next = { ...value, ...fields }
    onChange({ ...next, defaults: supportedDefaults(next) })
  }
  return (
    <>
      <div className="provider-field-pair">
        <NumberField
          label={t('modelUsage.defaultPolycount')}
          min={polycount.min}
          max={polycount.max}
          value={polycount.default}
          onChange={(faces) => change({ polycount: { ...polycount, default: faces } })}
        />
        <NumberListField
          label={t('modelUsage.polycountPresets')}
          value={polycount.presets ?? [polycount.default]}
          onChange={(presets) => change({ polycount: { ...polycount, presets } })}
        />
      </div>
      <CheckboxRow label={t('modelUsage.generationDefaults')}>
        <Checkbox
          label={t('modelUsage.texture')}
          checked={texture}
          disabled={!hasTexture}
          onChange={(on) => change({ defaults: { texture: on, pbr } })}
        />
        <Checkbox
          label="PBR"
          checked={pbr}
          disabled={!texture || !hasPbr}
          onChange={(on) => change({ defaults: { texture, pbr: on } })}
        />
      </CheckboxRow>
      <FoldedFields summary={t('modelUsage.capabilities')}>
        <p className="settings-muted">{t(isFixed ? 'modelUsage.officialFixed' : 'modelUsage.matchDocs')}</p>
        <fieldset className="provider-fields" disabled={isFixed}>
          <CheckboxGroupField
            label={t('modelUsage.generates')}
            options={['text', 'image'] as const}
            caption={(operation) => t(`assetCanvas.op.${operation}`)}
            value={value.operations}
            onChange={(operations) => change({ operations })}
          />
          <ModeFields value={value} change={change} />
          <div className="provider-field-pair">
            <NumberField
              label={t('modelUsage.minPolycount')}
              min={MIN_FACES}
              max={MAX_FACES}
              value={polycount.min}
              onChange={(min) => change({ polycount: { ...polycount, min } })}
            />
            <NumberField
              label={t('modelUsage.maxPolycount')}
              min={polycount.min}
              max={MAX_FACES}
              value={polycount.max}
              onChange={(max) => change({ polycount: { ...polycount, max } })}
            />
          </div>
          <div className="model-settings-checks">
            <Checkbox
              label={t('modelUsage.textureSupport')}
              checked={hasTexture}
              onChange={(on) => change({ texture: on, pbr: on && hasPbr })}
            />
            <Checkbox
              label={t('modelUsage.pbrSupport')}
              checked={hasPbr}
              disabled={!hasTexture}
              onChange={(on) => change({ pbr: on })}
            />
          </div>
        </fieldset>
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
  change: (fields: Partial<PluginModel3D>) => void
}) {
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

/** The defaults, without what the model doesn't support. PBR needs a texture. */
function supportedDefaults({ defaults, texture: hasTexture, pbr: hasPbr }: PluginModel3D) {
  const texture = Boolean(hasTexture && (defaults?.texture ?? true))
  return { texture, pbr: Boolean(texture && hasPbr && defaults?.pbr) }
}

/** What an edit may name. The service keeps the rest of the definition. */
function editableFields(model: PluginModel3D) {
  const { operations, polycount, maxReferenceImages, texture, pbr, defaults, modelSettings } = model
  return definedOnly({ operations, polycount, maxReferenceImages, texture, pbr, defaults, modelSettings })
}
