import { useState } from 'react'
import { resolveModel3DConnection } from '#shared/media/generation-config.ts'
import type { Model3DOptions } from '#shared/media/model3d/model3d-catalog.ts'
import { TRIPO_RIG_V1 } from '#shared/media/model3d/model3d-operations.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import { t } from '../../../i18n/translate.ts'
import { RunningIcon } from '../../../ui/icons/icon-set.tsx'
import type { NodeViewData, NodeViewProps } from '../../model/node-views.ts'
import { ComposerAlert, ComposerControls } from '../chrome/prompt-composer.tsx'
import { ModelChip, ToggleChip, ValueChip, withCurrent } from '../media/chips.tsx'
import { GenerateButton, GeneratedMediaNode } from '../media/generated-media-node.tsx'
import { ReferenceSlots } from '../media/reference-slots.tsx'
import { model3DOption } from './model3d-node.tsx'
import { AnimationMovePicker } from './move-picker.tsx'
import './texts.ts'

const CHARACTER_HEIGHT_CHOICES = [1, 1.2, 1.5, 1.7, 1.8, 2]
const RIG_VERSIONS = new Map([
  [TRIPO_RIG_V1, 'assetCanvas.humanoid'],
  ['v2.5-20260210', 'assetCanvas.creature'],
  ['v3.0-20260909', 'assetCanvas.rigV3'],
])
const RIG_TYPES = ['biped', 'quadruped', 'hexapod', 'octopod', 'serpentine', 'aquatic']

export function AnimationNode({ data, selected }: NodeViewProps<'animate-3d'>) {
  return (
    <GeneratedMediaNode
      kind="animation"
      selected={selected}
      data={data}
      runtime={data.animateRuntime}
      emptyHint={t('assetCanvas.hint.animate')}
    >
      <AnimationPanel data={data} />
    </GeneratedMediaNode>
  )
}

function AnimationPanel({ data }: { data: NodeViewData<'animate-3d'> }) {
  const { animateRuntime: runtime, actionIds, heightMeters } = data
  const { models, onChange } = runtime
  const [picking, setPicking] = useState(false)
  const model = data.animationModel
    ? resolveModel3DConnection(data.animationModel, models)
    : models.find(({ provider }) => provider === 'meshy')
  const isTripo = model?.protocol === 'tripo'
  const isReady = model && data.images.length > 0 && actionIds.length > 0
  return (
    <>
      <ReferenceSlots large runtime={runtime} />
      <ComposerAlert settings={runtime.errorSettings}>{runtime.error}</ComposerAlert>
      <ComposerControls
        busy={runtime.busy}
        action={
          <GenerateButton kind="animation" assetId={data.assetId} runtime={runtime} disabled={!isReady} />
        }
      >
        <ModelChip
          kind="3d"
          label={t('assetCanvas.animationProvider')}
          models={models}
          value={model}
          placeholder={t('assetCanvas.selectAnimationProvider')}
          option={model3DOption}
          onChange={(chosen) =>
            onChange({ animationModel: modelRef(chosen), actionIds: [], model3DOptions: undefined })
          }
        />
        {isTripo && <RigChips data={data} />}
        <button type="button" className="canvas-chip" aria-haspopup="dialog" onClick={() => setPicking(true)}>
          <RunningIcon size="xs" />
          <span>{t('assetCanvas.moveCount', { count: actionIds.length })}</span>
        </button>
        {!isTripo && (
          <ValueChip
            label={t('assetCanvas.characterHeight')}
            value={heightMeters}
            values={withCurrent(CHARACTER_HEIGHT_CHOICES, heightMeters)}
            text={(value) => t('assetCanvas.meters', { value })}
            onChange={(height) => onChange({ heightMeters: height })}
          />
        )}
      </ComposerControls>
      {picking && (
        <AnimationMovePicker
          model={model}
          options={data.model3DOptions}
          selectedIds={actionIds}
          onChange={(ids) => onChange({ actionIds: ids })}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  )
}

function RigChips({
  data: {
    model3DOptions: options,
    animateRuntime: { onChange },
  },
}: {
  data: NodeViewData<'animate-3d'>
}) {
  const { rigModel = TRIPO_RIG_V1, rigType = 'biped', animateInPlace } = options ?? {}
  // Each rig has moves of its own.
  const changeRig = (rig: Model3DOptions) =>
    onChange({ model3DOptions: { ...options, ...rig }, actionIds: [] })
  return (
    <>
      <ValueChip
        label={t('assetCanvas.rigVersion')}
        value={rigModel}
        values={[...RIG_VERSIONS.keys()]}
        text={(version) => t(RIG_VERSIONS.get(version)!)}
        onChange={(version) => changeRig({ rigModel: version, rigType: 'biped' })}
      />
      {rigModel !== TRIPO_RIG_V1 && (
        <ValueChip
          label={t('assetCanvas.rigType')}
          value={rigType}
          values={RIG_TYPES}
          text={(type) => t(`assetCanvas.rigTypes.${type}`)}
          onChange={(type) => changeRig({ rigType: type })}
        />
      )}
      <ToggleChip
        label={t('assetCanvas.inPlace')}
        pressed={animateInPlace}
        onChange={(inPlace) => onChange({ model3DOptions: { ...options, animateInPlace: inPlace } })}
      />
    </>
  )
}
