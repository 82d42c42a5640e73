import { definedOnly } from '#shared/core/record.ts'
import { normalizeModel3DConfig, type Model3DConfig } from '#shared/media/generation-config.ts'
import type { Model3DCatalogEntry, Model3DOptions } from '#shared/media/model3d/model3d-catalog.ts'
import { MODEL3D_CONNECTION_ID, remeshPolycountFor } from '#shared/media/model3d/model3d-operations.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import { t } from '../../../i18n/translate.ts'
import { useOptionalAuth } from '../../../shell/account/auth-context.ts'
import { ChipSelect, type ChipOption } from '../../../widgets/media/choices/chip-select.tsx'
import { CloudQuotaSummary } from '../../../widgets/media/cloud-quota-view.tsx'
import { cloudConnectionForAccount, hasEnoughCloudCredits } from '../../../widgets/media/cloud-quota.ts'
import type { NodeViewData, NodeViewProps } from '../../model/node-views.ts'
import { isProcessing3D, model3DOf, model3DSettingsOf, providerNotes } from '../../rules/model-choices.ts'
import { promptWithLink } from '../../rules/reference-lists.ts'
import { ComposerAlert, ComposerControls } from '../chrome/prompt-composer.tsx'
import {
  ModelChip,
  neededModel,
  modelPlaceholder,
  ToggleChip,
  ValueChip,
  withCurrent,
} from '../media/chips.tsx'
import { GenerateButton, GeneratedMediaNode, NodePromptField } from '../media/generated-media-node.tsx'
import { ReferenceSlots } from '../media/reference-slots.tsx'
import './model3d.css'
import './texts.ts'
import '../../../widgets/media/texts.ts'

type Data = NodeViewData<'model-3d'>

const OPERATIONS = ['image', 'text', 'retexture', 'remesh'] as const
const EMPTY_HINTS = {
  text: 'assetCanvas.hint.text3d',
  retexture: 'assetCanvas.hint.retexture',
  remesh: 'assetCanvas.hint.remesh',
}
/** The first of each is the default. */
const TRIPO_TEXTURE_VERSIONS = ['v3.5-20260815', 'v3.0-20250812', 'v2.5-20250123']
const TEXTURE_VERSIONS = ['meshy-7', 'meshy-6-lite']
const TEXTURE_QUALITIES = ['fast', 'standard', 'detailed', 'extreme'] as const

export function Model3DNode({ data, selected }: NodeViewProps<'model-3d'>) {
  const { model3DOperation: operation = 'image' } = data
  return (
    <GeneratedMediaNode
      kind="model"
      selected={selected}
      data={data}
      runtime={data.model3DRuntime}
      emptyHint={operation === 'image' ? undefined : t(EMPTY_HINTS[operation])}
    >
      <Model3DPanel data={data} />
    </GeneratedMediaNode>
  )
}

function Model3DPanel({ data }: { data: Data }) {
  const { model3DRuntime: runtime, model3DOperation: operation = 'image' } = data
  const { busy, onChange } = runtime
  const auth = useOptionalAuth()
  const model = model3DOf({ type: 'model-3d', data }, runtime.models)
  const provider = (model ?? data.model3DConfig.model)?.provider
  const status = runtime.providers.find((each) => (provider ? each.provider === provider : each.cloud))
  const cloud = cloudConnectionForAccount(
    status?.cloud,
    auth?.state.status === 'signed-in' ? auth.state.user.id : undefined,
  )
  const credits = model?.estimatedCredits
  const isAffordable = !cloud || hasEnoughCloudCredits(cloud, credits)
  const isReady =
    !busy && !runtime.generating && model !== undefined && hasInputs(data, model) && isAffordable
  return (
    <>
      {operation !== 'text' || runtime.linkedPrompt !== undefined ? (
        <div className="canvas-3d-slots">
          {isProcessing3D(data) && <ReferenceSlots large runtime={runtime.sourceRuntime} />}
          {operation !== 'remesh' && <ReferenceSlots large runtime={runtime} />}
        </div>
      ) : null}
      {(operation === 'text' || operation === 'retexture') && (
        <NodePromptField
          kind="model"
          value={data.prompt}
          runtime={runtime}
          onChange={(prompt) => onChange({ prompt })}
          onSubmit={isReady ? runtime.onGenerate : undefined}
        />
      )}
      <ComposerAlert settings={runtime.errorSettings}>{runtime.error}</ComposerAlert>
      <ComposerControls
        busy={busy}
        action={<GenerateButton kind="model" assetId={data.assetId} runtime={runtime} disabled={!isReady} />}
      >
        <ValueChip
          label={t('assetCanvas.operation')}
          value={operation}
          values={OPERATIONS}
          text={(each) => t(`assetCanvas.op.${each}`)}
          onChange={(model3DOperation) =>
            onChange({
              model3DOperation,
              images: [],
              prompt: '',
              promptSource: undefined,
              model3DSource: undefined,
              model3DOptions: undefined,
            })
          }
        />
        <ConfigChips data={data} model={model} />
        {model && <ProviderOptionChips data={data} protocol={model.protocol} />}
      </ComposerControls>
      {operation === 'retexture' && model?.protocol === 'hyper3d' && (
        <p className="canvas-composer-note">{t('assetCanvas.hyper3dRetexture')}</p>
      )}
      {cloud && (
        <CloudQuotaSummary cloud={cloud} estimatedCredits={credits} onSignIn={() => auth?.openSignIn()} />
      )}
      {!cloud && operation === 'image' && credits !== undefined && (
        <p className="canvas-composer-note">{t('assetCanvas.apiKeyCredits', { credits })}</p>
      )}
    </>
  )
}

function hasInputs(data: Data, { protocol }: Model3DCatalogEntry) {
  const hasImage = data.images.length > 0
  const hasPrompt = promptWithLink(data, data.model3DRuntime.linkedPrompt) !== ''
  if (!isProcessing3D(data)) return data.model3DOperation === 'text' ? hasPrompt : hasImage
  if (!data.model3DSource) return false
  return data.model3DOperation === 'remesh' || hasImage || (hasPrompt && protocol !== 'hyper3d')
}

function ConfigChips({ data, model }: { data: Data; model: Model3DCatalogEntry | undefined }) {
  const { model3DRuntime: runtime, model3DOperation: operation = 'image' } = data
  const { models, onChange } = runtime
  const processing = isProcessing3D(data)
  const config = model3DSettingsOf({ type: 'model-3d', data }, models)
  const change = (patch: Partial<Model3DConfig>) =>
    onChange({ model3DConfig: normalizeModel3DConfig({ ...config, ...patch }, model, operation) })
  const choose = (chosen: Model3DCatalogEntry) => {
    const start = { model: modelRef(chosen), targetPolycount: chosen.polycount.default }
    onChange({ model3DConfig: normalizeModel3DConfig(start, chosen, operation), model3DOptions: undefined })
  }
  const range = operation === 'remesh' ? remeshPolycountFor(model) : model?.polycount
  return (
    <>
      <ModelChip
        kind="3d"
        label={t(processing ? 'assetCanvas.processingConnection' : 'assetCanvas.model3d')}
        models={models}
        value={model}
        placeholder={
          processing
            ? t('assetCanvas.selectConnection')
            : modelPlaceholder(undefined, models, 'assetCanvas.no3dModel')
        }
        notes={[...neededModel('3d', models), ...providerNotes(runtime.providers)]}
        option={model3DOption}
        onChange={choose}
      />
      {operation !== 'retexture' && (
        <ChipSelect
          label={t('assetCanvas.polycount')}
          value={String(config.targetPolycount)}
          options={polycountOptions(range?.presets ?? [], config.targetPolycount)}
          disabled={!model}
          onChange={(count) => change({ targetPolycount: Number(count) })}
        />
      )}
      {!processing && (
        <ToggleChip
          label={t('assetCanvas.texture')}
          pressed={config.texture}
          disabled={!model || model.supportsTexture === false}
          onChange={(texture) => change({ texture })}
        />
      )}
      {operation !== 'remesh' && (
        <ToggleChip
          label="PBR"
          pressed={config.pbr}
          disabled={!model || !config.texture || model.supportsPbr === false}
          onChange={(pbr) => change({ pbr })}
        />
      )}
    </>
  )
}

/** A processing connection is named after its provider, so it needs no heading. */
export function model3DOption({ id, name }: Model3DCatalogEntry): Partial<ChipOption> {
  return id === MODEL3D_CONNECTION_ID ? { label: name, group: undefined } : { label: name }
}

export function polycountOptions(presets: readonly number[], current: number): ChipOption[] {
  return withCurrent(presets, current).map((count) => ({
    value: String(count),
    label: t('assetCanvas.polys', { value: count >= 1000 ? `${count / 1000}K` : count }),
  }))
}

function ProviderOptionChips({ data, protocol }: { data: Data; protocol: Model3DCatalogEntry['protocol'] }) {
  const { model3DOptions: options = {} } = data
  const change = (patch: Model3DOptions) =>
    data.model3DRuntime.onChange({ model3DOptions: definedOnly({ ...options, ...patch }) })
  if (!isProcessing3D(data) && (protocol === 'meshy' || protocol === 'hyper3d')) {
    const tPose = protocol === 'meshy' ? 'assetCanvas.tPose' : 'assetCanvas.atPose'
    return (
      <ValueChip<Model3DOptions['pose']>
        label={t('assetCanvas.pose')}
        value={options.pose}
        values={protocol === 'meshy' ? [undefined, 't-pose', 'a-pose'] : [undefined, 't-pose']}
        text={(pose) =>
          t(!pose ? 'assetCanvas.defaultPose' : pose === 'a-pose' ? 'assetCanvas.aPose' : tPose)
        }
        onChange={(pose) => change({ pose })}
      />
    )
  }
  if (data.model3DOperation !== 'retexture' || protocol === 'hyper3d') return null
  const versions = protocol === 'tripo' ? TRIPO_TEXTURE_VERSIONS : TEXTURE_VERSIONS
  return (
    <>
      <ValueChip
        label={t('assetCanvas.textureVersion')}
        // An older node may name a version that its vendor has withdrawn.
        value={versions.find((version) => version === options.textureModel) ?? versions[0]!}
        values={versions}
        onChange={(textureModel) => change({ textureModel })}
      />
      {protocol === 'tripo' && (
        <ValueChip
          label={t('assetCanvas.textureQuality')}
          value={options.textureQuality ?? 'standard'}
          values={TEXTURE_QUALITIES}
          text={(quality) => t(`assetCanvas.textureQualities.${quality}`)}
          onChange={(textureQuality) => change({ textureQuality })}
        />
      )}
    </>
  )
}
