/*
 * Renders the form for one custom provider model: its display name, a checkbox for each use, and a
 * block of fields for the uses that are switched on. Nothing is kept in state here. An edit builds
 * a new model from the props and hands it to onChange, so it shows once the parent passes that
 * model back. The image, video and 3D blocks send back a complete settings object for their use,
 * which is merged into the model's usages. Language settings lie on the model itself, so that
 * block gets the whole model and the same onChange.
 */
import {
  IMAGE_ASPECT_RATIOS,
  IMAGE_MAX_REFERENCE_IMAGES,
  IMAGE_OUTPUT_COUNTS,
  IMAGE_RESOLUTIONS,
  VIDEO_ASPECT_RATIOS,
  VIDEO_REFERENCE_MODES,
  VIDEO_RESOLUTIONS,
} from '#shared/core/contracts.ts'
import type { ImageProtocol } from '#shared/media/image-models.ts'
import { knownImageReferenceLimit } from '#shared/media/image-reference-limits.ts'
import { isNative3DProvider } from '#shared/media/model3d/model3d-presets.ts'
import {
  defaultImageSettings,
  defaultModel3DSettings,
  defaultVideoSettings,
  IMAGE_PROTOCOL_LABELS,
  MODEL_USAGES,
  modelUsageList,
  modelUsages,
  VIDEO_PROTOCOL_LABELS,
  type ImageUsageSettings,
  type ModelUsage,
  type ModelUsages,
  type VideoUsageSettings,
} from '#shared/models/custom-models/index.ts'
import type { CustomProviderModel, DiscoveredModel, ProviderPreset } from '#shared/models/custom-provider.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { optionsOf, SelectField, TextField } from '../form-parts.tsx'
import { LanguageSettingsFields } from './language-settings-fields.tsx'
import { Model3DSettingsFields } from './model3d-settings-fields.tsx'
import {
  BaseUrlOverrideField,
  CheckboxGroupField,
  CheckboxRow,
  FoldedFields,
  ImageFormatField,
  NumberField,
  NumberListField,
  type Controlled,
} from './setting-fields.tsx'
import './texts.ts'

interface CustomModelSettingsProps {
  model: CustomProviderModel
  /** The same model as the endpoint last listed it. */
  discovered: DiscoveredModel | undefined
  /**
   * When undefined, a use that is switched on starts from the fallback protocols in
   * startingUsages.
   */
  preset: ProviderPreset | undefined
  /**
   * Receives the complete model, not just the changed fields.
   */
  onChange: (model: CustomProviderModel) => void
}

/** One model of a custom provider: its name, its uses and their settings. The host checks and saves. */
export function CustomModelSettings({ model, discovered, preset, onChange }: CustomModelSettingsProps) {
  // Both handlers below spread this result and write it to model.usages, so an edit to one use
  // stores the others as modelUsages returned them.
  const usages = modelUsages(model)
  // The merge is one level deep: the settings given for a use replace its old settings entirely,
  // so callers must pass a full object. Uses that are not named stay as they are.
  const setUses = (changed: ModelUsages) => onChange({ ...model, usages: { ...usages, ...changed } })
  // Switching a use off discards its settings. Switching it on again begins from startingUsages
  // and not from what was there before.
  const switchUse = (use: ModelUsage, on: boolean) => {
    // Taking the key out with a rest pattern removes it from the object, where an assignment of
    // undefined would leave it present. With language and image on, switching image off leaves an
    // object that holds just language.
    const { [use]: _, ...others } = usages
    onChange({ ...model, usages: on ? { ...others, [use]: startingUsages(preset, model.id)[use] } : others })
  }
  return (
    <>
      <TextField
        label={t('customProvider.modelDisplayName')}
        placeholder={model.id || t('customProvider.sameAsId')}
        maxLength={200}
        value={model.name}
        onChange={(name) => onChange({ ...model, name })}
      />
      <CheckboxRow label={t('modelUsage.useFor')}>
        {MODEL_USAGES.map((use) => (
          <Checkbox
            key={use}
            label={t(`capability.${use}`)}
            checked={Boolean(usages[use])}
            onChange={(on) => switchUse(use, on)}
          />
        ))}
      </CheckboxRow>
      {modelUsageList(model).length === 0 && <p className="settings-muted">{t('modelUsage.unassigned')}</p>}
      {usages.image && (
        <ImageSettingsFields
          modelId={model.id}
          value={usages.image}
          onChange={(image) => setUses({ image })}
        />
      )}
      {usages.video && <VideoSettingsFields value={usages.video} onChange={(video) => setUses({ video })} />}
      {usages['3d'] && (
        <Model3DSettingsFields value={usages['3d']} onChange={(settings) => setUses({ '3d': settings })} />
      )}
      {usages.language && (
        <FoldedFields summary={t('customProvider.languageSettings')}>
          <LanguageSettingsFields model={model} discovered={discovered} onChange={onChange} />
        </FoldedFields>
      )}
    </>
  )
}

/**
 * A preset without an entry passes undefined as the protocol to defaultImageSettings.
 */
const PRESET_IMAGE_PROTOCOLS: Partial<Record<ProviderPreset, ImageProtocol>> = {
  google: 'gemini-generate-content',
  openrouter: 'openrouter-images',
  seedance: 'volcengine-images',
}

/** What each use starts with when it is switched on. */
function startingUsages(preset: ProviderPreset | undefined, modelId: string): Required<ModelUsages> {
  // Starting values are built for all four uses although switchUse picks one of them. The Required
  // type makes a use that is added to ModelUsages a compile error here until it has a starting
  // value. For the seedance preset, images start on volcengine-images and videos on seedance,
  // while other presets, or none, start videos on openrouter-videos. A native 3D preset is its own
  // 3D protocol, and anything else starts as meshy.
  return {
    language: true,
    image: defaultImageSettings(preset && PRESET_IMAGE_PROTOCOLS[preset], modelId),
    video: defaultVideoSettings(preset === 'seedance' ? 'seedance' : 'openrouter-videos'),
    '3d': defaultModel3DSettings('standard', isNative3DProvider(preset) ? preset : 'meshy'),
  }
}

/**
 * The model id serves just to look up a known reference image limit; the edited settings come from
 * value.
 */
function ImageSettingsFields({
  modelId,
  value,
  onChange,
}: Controlled<ImageUsageSettings> & { modelId: string }) {
  // Patches are spread over the value of the current render. Fields that change together must go
  // in one call, since a second call would start from the same old value and undo the first.
  const change = (fields: Partial<ImageUsageSettings>) => onChange({ ...value, ...fields })
  const chooseProtocol = (protocol: ImageProtocol) => {
    // Resolutions the new protocol does not offer are dropped, because their checkboxes disappear
    // and could no longer be unticked. Going from gemini-generate-content to openai-images turns
    // 512 and 1K into 1K alone.
    const kept = value.resolutions.filter((resolution) => imageResolutions(protocol).includes(resolution))
    // If 512 was the sole choice, nothing is kept and 1K takes its place, so a protocol change
    // does not leave the list empty.
    change({ protocol, resolutions: kept.length > 0 ? kept : ['1K'] })
  }
  // Undefined when no limit is known for this id. The button at the end of the fields appears just
  // when a limit is known and differs from the current number, and it disappears once pressed
  // because the two then agree.
  const knownLimit = knownImageReferenceLimit(modelId)
  // The output format is shown for openai-images alone. The default webp is stored as an undefined
  // outputFormat and read back as webp, so only another format is written out. The number of
  // outputs goes through strings because the select works with string values.
  return (
    <>
      <SelectField
        label={t('modelUsage.imageProtocol')}
        value={value.protocol}
        options={optionsOf(IMAGE_PROTOCOL_LABELS)}
        onChange={chooseProtocol}
      />
      <FoldedFields summary={t('modelUsage.imageSettings')}>
        <BaseUrlOverrideField value={value.baseUrl} onChange={(baseUrl) => change({ baseUrl })} />
        <CheckboxGroupField
          label={t('modelUsage.imageResolutions')}
          options={imageResolutions(value.protocol)}
          value={value.resolutions}
          onChange={(resolutions) => change({ resolutions })}
        />
        <CheckboxGroupField
          label={t('modelUsage.imageAspectRatios')}
          options={IMAGE_ASPECT_RATIOS}
          value={value.aspectRatios}
          onChange={(aspectRatios) => change({ aspectRatios })}
        />
        <div className="provider-field-pair">
          <NumberField
            label={t('modelUsage.maxReferenceImages')}
            min={0}
            max={IMAGE_MAX_REFERENCE_IMAGES}
            value={value.maxReferenceImages}
            onChange={(maxReferenceImages) => change({ maxReferenceImages })}
          />
          <SelectField
            label={t('modelUsage.maxOutputs')}
            value={String(value.maxOutputs)}
            options={IMAGE_OUTPUT_COUNTS.map((count) => ({ value: String(count), label: String(count) }))}
            onChange={(count) => change({ maxOutputs: Number(count) })}
          />
        </div>
        {value.protocol === 'openai-images' && (
          <ImageFormatField
            value={value.outputFormat ?? 'webp'}
            onChange={(format) => change({ outputFormat: format === 'webp' ? undefined : format })}
          />
        )}
        {knownLimit !== undefined && knownLimit !== value.maxReferenceImages && (
          <div>
            <Button size="sm" onClick={() => change({ maxReferenceImages: knownLimit })}>
              {t('modelUsage.useReferenceDefault', { count: knownLimit })}
            </Button>
          </div>
        )}
      </FoldedFields>
    </>
  )
}

/**
 * Gives the checkbox options and also the filter in chooseProtocol, so what is offered and what
 * survives a protocol change agree. The order of IMAGE_RESOLUTIONS is kept.
 */
function imageResolutions(protocol: ImageProtocol): readonly string[] {
  // These two protocols are the ones that offer 512; for the others it is filtered out.
  const has512 = protocol === 'gemini-generate-content' || protocol === 'openrouter-images'
  return IMAGE_RESOLUTIONS.filter((resolution) => has512 || resolution !== '512')
}

/**
 * Unlike the image fields, choosing another protocol changes the protocol alone. Resolutions,
 * aspect ratios, durations and reference modes are the same lists for each video protocol and stay
 * as they were.
 */
function VideoSettingsFields({ value, onChange }: Controlled<VideoUsageSettings>) {
  const change = (fields: Partial<VideoUsageSettings>) => onChange({ ...value, ...fields })
  // A duration that does not parse as a number arrives as NaN inside the list and is passed on
  // like the others, so the typed text can be completed.
  return (
    <>
      <SelectField
        label={t('modelUsage.videoProtocol')}
        value={value.protocol}
        options={optionsOf(VIDEO_PROTOCOL_LABELS)}
        onChange={(protocol) => change({ protocol })}
      />
      <FoldedFields summary={t('modelUsage.videoSettings')}>
        <BaseUrlOverrideField value={value.baseUrl} onChange={(baseUrl) => change({ baseUrl })} />
        <CheckboxGroupField
          label={t('modelUsage.videoResolutions')}
          options={VIDEO_RESOLUTIONS}
          value={value.resolutions}
          onChange={(resolutions) => change({ resolutions })}
        />
        <CheckboxGroupField
          label={t('modelUsage.videoAspectRatios')}
          options={VIDEO_ASPECT_RATIOS}
          value={value.aspectRatios}
          onChange={(aspectRatios) => change({ aspectRatios })}
        />
        <div className="provider-field-pair">
          <NumberListField
            label={t('modelUsage.durations')}
            value={value.durations}
            onChange={(durations) => change({ durations })}
          />
          <NumberField
            label={t('modelUsage.maxVideoReferences')}
            min={0}
            max={30}
            value={value.maxReferenceImages}
            onChange={(maxReferenceImages) => change({ maxReferenceImages })}
          />
        </div>
        <CheckboxGroupField
          label={t('modelUsage.videoReferenceModes')}
          options={VIDEO_REFERENCE_MODES}
          caption={(mode) => t(`modelUsage.referenceMode.${mode}`)}
          value={value.referenceModes}
          onChange={(referenceModes) => change({ referenceModes })}
        />
      </FoldedFields>
    </>
  )
}
