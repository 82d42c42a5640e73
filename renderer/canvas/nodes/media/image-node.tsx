/*
 * Provides the settings of two image nodes, one that generates from a prompt and one that removes
 * a background. Both fill GeneratedMediaNode with a panel and read models, references and run
 * state from `data.imageRuntime`. ImagePanel finds the chosen model first, because that entry
 * decides which sizes, parameters and notes appear. Edits go out through the runtime's onChange as
 * changes to the node, and where a change depends on the model, a helper from the image settings
 * builds it.
 */
import {
  canvasNodeParamValue,
  type PluginParamValue,
  type PluginParamView,
} from '#shared/canvas/canvas-plugin-nodes.ts'
import { ownEntry } from '#shared/core/record.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import { t } from '../../../i18n/translate.ts'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { ChipSelect } from '../../../widgets/media/choices/chip-select.tsx'
import type { NodeViewData, NodeViewProps } from '../../model/node-views.ts'
import { findModel, providerNotes } from '../../rules/model-choices.ts'
import { ComposerAlert, ComposerControls } from '../chrome/prompt-composer.tsx'
import { ParamField } from '../chrome/setting-field.tsx'
import { ModelChip, neededModel, modelPlaceholder, ValueChip } from './chips.tsx'
import { GenerateButton, GeneratedMediaNode, NodePromptField } from './generated-media-node.tsx'
import {
  canGenerateImage,
  imageSizeChoices,
  isPromptOptional,
  lacksReferences,
  withImageModel,
  withModelParam,
  withResolution,
} from './image-settings.ts'
import { ReferenceSlots } from './reference-slots.tsx'
import '../../media-tools/texts.ts'
import './texts.ts'

export function ImageNodeSettings({ data, selected }: NodeViewProps<'image'>) {
  return (
    <GeneratedMediaNode
      kind="image"
      selected={selected}
      data={data}
      runtime={data.imageRuntime}
      aspectRatio={data.aspectRatio}
    >
      <ImagePanel data={data} />
    </GeneratedMediaNode>
  )
}

function ImagePanel({ data }: { data: NodeViewData<'image'> }) {
  const runtime = data.imageRuntime
  const { models, busy, onChange } = runtime
  // This is undefined while no listed model is chosen, hence the optional access below.
  const model = findModel(models, data.model)
  const { resolutions, aspectRatios } = imageSizeChoices(model, data)
  // One value gates both the button and submitting from the prompt field, so the two cannot
  // disagree.
  const isReady = !busy && !runtime.generating && canGenerateImage(model, data, runtime)
  // Object.groupBy creates no entry for a group without members, so both need a default. A model
  // with a select, a number and a boolean parameter gets two chips and one field; without a model
  // both lists are empty.
  const { chips = [], fields = [] } = Object.groupBy(model?.params ?? [], ({ type }) =>
    type === 'select' || type === 'boolean' ? 'chips' : 'fields',
  )
  // Builds the properties that ParamField and ParamChip share, so a parameter behaves the same in
  // either place.
  const setting = (param: PluginParamView) => ({
    param,
    value: canvasNodeParamValue(param, ownEntry(data.modelParams, param.key)),
    // The assertion holds because parameters come from the model itself: without a model there is
    // nothing to call this for.
    onChange: (value: PluginParamValue) => onChange(withModelParam(model!, data, param, value)),
  })
  // The aspect and resolution chips are hidden only by an explicit `false`. A model that says
  // nothing about them still shows both, and so does a node without a model. An undefined
  // placeholder makes the prompt field use its standard text.
  return (
    <>
      <ReferenceSlots runtime={{ ...runtime, slotLabels: model?.referenceImageLabels }} />
      <NodePromptField
        kind="image"
        value={data.prompt}
        placeholder={
          isPromptOptional(model, data)
            ? t('assetCanvas.media.image.referenceOptionalPlaceholder')
            : undefined
        }
        runtime={runtime}
        onChange={(prompt) => onChange({ prompt })}
        onSubmit={isReady ? runtime.onGenerate : undefined}
      />
      <ComposerAlert settings={runtime.errorSettings}>{runtime.error}</ComposerAlert>
      {lacksReferences(model, data) && (
        <p className="canvas-composer-note" role="status">
          {t('assetCanvas.imageReferencesRequired', { count: model?.minReferenceImages })}
        </p>
      )}
      {fields.length > 0 && (
        <Fieldset className="canvas-settings" aria-label={t('assetCanvas.modelSettings')} disabled={busy}>
          {fields.map((param) => (
            <ParamField key={param.key} {...setting(param)} />
          ))}
        </Fieldset>
      )}
      <ComposerControls
        busy={busy}
        action={<GenerateButton kind="image" assetId={data.assetId} runtime={runtime} disabled={!isReady} />}
      >
        <ModelChip
          kind="image"
          label={t('assetCanvas.imageModel')}
          models={models}
          value={data.model}
          placeholder={modelPlaceholder(data.model, models, 'assetCanvas.noImageModel')}
          notes={[...neededModel('image', models), ...providerNotes(runtime.providers)]}
          onChange={(chosen) => onChange(withImageModel(chosen, data))}
        />
        {model?.supportsAspectRatio !== false && (
          <ValueChip
            label={t('assetCanvas.imageAspect')}
            value={data.aspectRatio}
            values={aspectRatios}
            onChange={(aspectRatio) => onChange({ aspectRatio })}
          />
        )}
        {model?.supportsResolution !== false && (
          <ValueChip
            label={t('assetCanvas.imageResolution')}
            value={data.resolution}
            values={resolutions}
            onChange={(resolution) => onChange(withResolution(model!, data, resolution))}
          />
        )}
        {chips.map((param) => (
          <ParamChip key={param.key} {...setting(param)} />
        ))}
      </ComposerControls>
    </>
  )
}

/**
 * Takes the properties of ParamField, but offers them as a chip. ChipSelect deals in strings, so a
 * flag travels as "true" or "false" and is compared back into a boolean before it is reported; a
 * select option is reported as it is.
 */
function ParamChip({ param, value, onChange }: Parameters<typeof ParamField>[0]) {
  const isFlag = param.type === 'boolean'
  const flagOption = (flag: boolean) => {
    const label = t(flag ? 'assetCanvas.settingOn' : 'assetCanvas.settingOff')
    // The short label includes the title, because a bare on or off would not tell which setting it
    // belongs to.
    return { value: String(flag), label, shortLabel: `${param.title} · ${label}` }
  }
  return (
    <ChipSelect
      label={param.title}
      value={String(value)}
      options={
        isFlag
          ? [true, false].map(flagOption)
          : (param.options ?? []).map((each) => ({ value: each.value, label: each.title }))
      }
      onChange={(chosen) => onChange(isFlag ? chosen === 'true' : chosen)}
    />
  )
}

/**
 * Uses the same frame and run state as the generating node, but has no prompt and offers only the
 * models for background removal.
 */
export function BackgroundRemovalNode({ data, selected }: NodeViewProps<'image'>) {
  const runtime = data.imageRuntime
  const { backgroundRemovalModels: models, references } = runtime
  // Exactly one image must be set on the node, and exactly one reference must be present with an
  // asset. Two images fail the test, and so does a single reference that has no asset id yet. The
  // result may be the id itself, so it is meant to be read only as true or false.
  const hasImage = data.images.length === 1 && references.length === 1 && references[0]!.assetId
  // `busy` is not tested here because GenerateButton adds it.
  const isReady = !runtime.generating && findModel(models, data.model) && hasImage
  // Choosing a model stores just its reference, with no size or parameter settings to adapt. The
  // `option` override shows the bare model name in place of the display name.
  return (
    <GeneratedMediaNode
      kind="image"
      label={t('assetCanvas.mediaTools.remove-image-background')}
      emptyHint={t('assetCanvas.backgroundRemovalHint')}
      expandable={false}
      selected={selected}
      data={data}
      runtime={runtime}
    >
      <ReferenceSlots runtime={runtime} />
      <ComposerAlert settings={runtime.errorSettings}>{runtime.error}</ComposerAlert>
      <ComposerControls
        busy={runtime.busy}
        action={<GenerateButton kind="image" assetId={data.assetId} runtime={runtime} disabled={!isReady} />}
      >
        <ModelChip
          kind="image"
          label={t('assetCanvas.imageModel')}
          models={models}
          value={data.model}
          placeholder={modelPlaceholder(data.model, models, 'assetCanvas.noBackgroundRemovalModel')}
          notes={providerNotes(runtime.providers)}
          option={({ name }) => ({ label: name })}
          onChange={(model) => runtime.onChange({ model: modelRef(model) })}
        />
      </ComposerControls>
    </GeneratedMediaNode>
  )
}
