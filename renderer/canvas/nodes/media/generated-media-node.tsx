/*
 * Provides the common frame of nodes that generate media: a header, a stage for the result, two
 * ports and a settings panel that exists only while open. GeneratedMediaNode takes the preview and
 * the run state and decides what the stage shows, from finished media down to an empty message.
 * GenerateButton and NodePromptField are building blocks for the panel that a view passes as
 * children. They take the same `kind`, which selects their texts, and the same run state, which
 * locks them.
 */
import type { ReactNode } from 'react'
import { t } from '../../../i18n/translate.ts'
import { classes } from '../../../ui/kit/classes.ts'
import '../../../widgets/media/texts.ts'
import type { CommonViewData, RunState } from '../../model/node-views.ts'
import { ImeTextArea } from '../chrome/ime-text.tsx'
import { FailureMark, NodeHeader, unsaidFailure } from '../chrome/node-header.tsx'
import { NodePort } from '../chrome/node-port.tsx'
import { PromptComposer, RunButton } from '../chrome/prompt-composer.tsx'
import { MEDIA_ICONS } from '../node-icons.ts'
import { aspectRatioValue, useMediaAspect } from './media-box.ts'
import {
  AssetPlaceholder,
  LargeModelPlaceholder,
  StageMedia,
  StageMessage,
  StageProgress,
  useNodeMediaPreview,
} from './media-preview.tsx'
import '../chrome/texts.ts'
import '../texts.ts'
import './texts.ts'

export type GeneratedKind = 'image' | 'video' | 'audio' | 'model' | 'animation'

/**
 * Kinds left out here, such as video and audio, use their node name as the media label.
 */
const MEDIA_LABELS: Partial<Record<GeneratedKind, string>> = {
  image: 'timeline.generatedImage',
  model: 'timeline.generated3d',
  animation: 'assetCanvas.animated3d',
}

interface GeneratedMediaNodeProps {
  kind: GeneratedKind
  label?: string
  selected: boolean
  data: CommonViewData & { assetId?: string }
  /** The chosen shape, such as "16:9", for the box before there is any media. */
  aspectRatio?: string
  runtime: RunState
  emptyHint?: string
  expandable?: boolean
  /** The settings panel. Give an element of its own, so that it costs nothing while the panel is closed. */
  children: ReactNode
}

export function GeneratedMediaNode(props: GeneratedMediaNodeProps) {
  const { kind, selected, data, runtime, label = t(`assetCanvas.node.${kind}`) } = props
  const { assetId, panelOpen } = data
  // An animation is displayed as a model, so the stage and the preview treat both alike. The icon
  // and the texts still go by `kind`.
  const type = kind === 'animation' ? 'model' : kind
  const icon = MEDIA_ICONS[kind]
  const { preview, stageRef, largeModel } = useNodeMediaPreview(assetId, type === 'model')
  // Audio has no shape of its own and gets a fixed 16:9 box. For the rest the asset's ratio beats
  // the chosen one, so picking "1:1" does not reshape a node whose asset ratio is known.
  const ratio = kind === 'audio' ? 16 / 9 : (data.assetAspectRatio ?? aspectRatioValue(props.aspectRatio))
  const aspect = useMediaAspect(preview.url, ratio)

  const failure = unsaidFailure(data, runtime)
  // The order of these checks matters. An existing preview comes first, so the old result stays
  // visible while a new one is generated.
  const stage = () => {
    if (preview.url) {
      const mediaLabel = t(MEDIA_LABELS[kind] ?? `assetCanvas.node.${kind}`)
      return (
        <StageMedia
          type={type}
          url={preview.url}
          label={mediaLabel}
          aspect={aspect}
          onError={preview.onError}
        />
      )
    }
    // GeneratingStatus is rendered next to this result, so a placeholder here would show up
    // together with the progress.
    if (runtime.generating) return null
    // This has to precede the asset check, or a large model that has an asset id would get the
    // ordinary placeholder.
    if (largeModel) return <LargeModelPlaceholder {...largeModel} />
    if (assetId) return <AssetPlaceholder icon={icon} preview={preview} />
    // Reached only when there is no asset, no preview and no run. A failure takes the place of the
    // hint, and audio shows no hint, not even a given `emptyHint`.
    return (
      <StageMessage icon={icon} title={t(`assetCanvas.media.${kind}.none`)}>
        {failure ? (
          <span className="canvas-stage-failure">{failure}</span>
        ) : (
          kind !== 'audio' && <span>{props.emptyHint ?? defaultHint(kind)}</span>
        )}
      </StageMessage>
    )
  }
  return (
    <div
      className={classes('canvas-media-node', `is-${type}`, selected && 'is-selected')}
      style={aspect.style}
    >
      <NodeHeader
        icon={icon}
        label={label}
        details={data.nodeDetails}
        trailing={failure && <FailureMark error={failure} />}
      />
      <div className="canvas-node-body">
        <div
          ref={stageRef}
          className={classes('canvas-media-stage', runtime.generating && 'is-generating')}
          data-alignment-frame
        >
          {stage()}
          {runtime.generating && <GeneratingStatus kind={kind} />}
        </div>
        <NodePort type="target" />
        <NodePort type="source" id="out" />
      </div>
      {panelOpen && <PromptComposer expandable={props.expandable}>{props.children}</PromptComposer>}
    </div>
  )
}

/**
 * Animation asks for a humanoid where the other kinds ask for a description, so its text has a key
 * of its own.
 */
function defaultHint(kind: GeneratedKind) {
  return t(kind === 'animation' ? 'assetCanvas.hint.humanoid' : `assetCanvas.media.${kind}.describe`)
}

function GeneratingStatus({ kind }: { kind: GeneratedKind }) {
  // Animation has separate texts because its progress speaks of rigging and of minutes. Audio is
  // the one kind without a hint about the time.
  if (kind === 'animation')
    return <StageProgress title={t('assetCanvas.rigging')} hint={t('assetCanvas.takesMinutes')} />
  const hint = kind === 'audio' ? undefined : t('assetCanvas.takesMoment')
  return <StageProgress title={t(`assetCanvas.media.${kind}.generating`)} hint={hint} />
}

interface GenerateButtonProps {
  kind: GeneratedKind
  assetId: string | undefined
  runtime: RunState & { onGenerate: () => void }
  /** By the view's own rule of readiness. */
  disabled: boolean
}

/**
 * Views leave `busy` out of `disabled` if they like, since it is added here. An existing asset
 * changes the label from generating to generating again.
 */
export function GenerateButton({ kind, assetId, runtime, disabled }: GenerateButtonProps) {
  const { busy, generating, onGenerate, onCancel } = runtime
  return (
    <RunButton
      label={t(`assetCanvas.media.${kind}.${assetId ? 'again' : 'generate'}`)}
      disabled={disabled || busy}
      running={generating}
      cancel={onCancel && { label: t('assetCanvas.cancelGeneration'), onCancel }}
      onRun={onGenerate}
    />
  )
}

interface NodePromptFieldProps {
  kind: GeneratedKind
  label?: string
  placeholder?: string
  value: string
  maxLength?: number
  runtime: RunState
  onChange: (text: string) => void
  /** Only while the node may be generated. */
  onSubmit: (() => void) | undefined
}

/**
 * `field` carries the value, the length limit and both callbacks. It is spread first, so the fixed
 * properties after it win. Only `busy` locks the field, so the prompt can still be edited during a
 * run that is not busy.
 */
export function NodePromptField({ kind, label, placeholder, runtime, ...field }: NodePromptFieldProps) {
  return (
    <ImeTextArea
      {...field}
      className="canvas-prompt nowheel"
      rows={3}
      aria-label={label ?? t(`assetCanvas.media.${kind}.prompt`)}
      placeholder={placeholder ?? t(`assetCanvas.media.${kind}.placeholder`)}
      disabled={runtime.busy}
    />
  )
}
