/*
 * Draws a canvas node that a plugin provides: a card with its inputs, its output and any error,
 * plus a panel with settings and the run button. The definition in `pluginRuntime` decides titles,
 * ports, output medium and settings; without it the card falls back to what the node has stored,
 * the buttons that disconnect sources are disabled and the panel stays away. Disconnecting a
 * source, editing a setting, running and cancelling go out through callbacks of the runtime, while
 * the shown values are read from `data`.
 */
import { useNodeId, useUpdateNodeInternals } from '@xyflow/react'
import { useEffect } from 'react'
import {
  canvasNodeParamValue,
  type CanvasNodeInput,
  type PluginParamValue,
  type PluginCanvasNode,
} from '#shared/canvas/canvas-plugin-nodes.ts'
import { ownEntry } from '#shared/core/record.ts'
import { t } from '../../i18n/translate.ts'
import { CloseIcon, PlugIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { Fieldset } from '../../ui/kit/fieldset.tsx'
import { ModelPreview } from '../../widgets/media/models3d/model-preview.tsx'
import type { NodeViewData, NodeViewProps, PluginRuntime } from '../model/node-views.ts'
import { NodeHeader } from './chrome/node-header.tsx'
import { NodePort } from './chrome/node-port.tsx'
import { ComposerAlert, ComposerControls, PromptComposer, RunButton } from './chrome/prompt-composer.tsx'
import { ParamField } from './chrome/setting-field.tsx'
import {
  AssetPlaceholder,
  LargeModelPlaceholder,
  StageMessage,
  StageProgress,
  useNodeMediaPreview,
} from './media/media-preview.tsx'
import './nodes.css'
import './texts.ts'

type Data = NodeViewData<'plugin'>
/** Without its definition, a node still lists the inputs that it has stored. */
type Input = Pick<CanvasNodeInput, 'id' | 'title'> & Partial<CanvasNodeInput>

export function PluginNode({ data, selected }: NodeViewProps<'plugin'>) {
  const runtime = data.pluginRuntime
  const { definition } = runtime
  // Without a definition, the part after the last colon serves as the title: `tools:upscale` gives
  // `upscale`. With no colon, `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole
  // string.
  const title = definition?.title ?? data.node.slice(data.node.lastIndexOf(':') + 1)
  const inputs: Input[] = definition?.inputs ?? Object.keys(data.inputs).map((id) => ({ id, title: id }))
  // Joined into one string because the mapped array is new on each render: inputs `image` and
  // `mask` give `image,mask`, which compares equal until an id or the order changes.
  useMeasuredPorts(inputs.map(({ id }) => id).join())
  return (
    <>
      <div className={classes('canvas-node-card canvas-plugin-node', selected && 'is-selected')}>
        <NodeHeader
          icon={PlugIcon}
          label={title}
          details={data.nodeDetails}
          trailing={definition && <span className="canvas-node-title">{definition.pluginName}</span>}
        />
        {inputs.map((input) => (
          <PluginInput key={input.id} input={input} runtime={runtime} />
        ))}
        <div className="canvas-node-body">
          <PluginOutput data={data} title={title} />
          <NodePort type="source" id="out" />
        </div>
        {!definition && <p className="canvas-composer-note">{t('assetCanvas.plugin.off')}</p>}
        <ComposerAlert settings={runtime.errorSettings}>{runtime.error}</ComposerAlert>
      </div>
      {data.panelOpen && definition && <PluginPanel data={data} definition={definition} />}
    </>
  )
}

/** The library finds ports when a node is resized, but a definition may bring others at the same size. */
function useMeasuredPorts(portIds: string) {
  const nodeId = useNodeId()!
  const measure = useUpdateNodeInternals()
  // `portIds` isn't read in the effect; it is listed so that a changed set of ports triggers a new
  // measurement. Without it, edges could stay attached to old port positions.
  useEffect(() => measure(nodeId), [measure, nodeId, portIds])
}

/**
 * A source is removed by its position in the list, not by its name, so two sources of the same
 * name stay distinct. The hint on what to connect needs `accepts`, which a stored input without a
 * definition lacks.
 */
function PluginInput({
  input: { id, title, optional, accepts },
  runtime,
}: {
  input: Input
  runtime: PluginRuntime
}) {
  const sources = ownEntry(runtime.sources, id) ?? []
  return (
    <div className="canvas-plugin-input">
      <NodePort type="target" id={id} />
      <span className="canvas-node-title">
        {title} {optional && <small>{t('assetCanvas.plugin.optional')}</small>}
      </span>
      <span className="canvas-plugin-sources">
        {sources.map(({ name }, index) => (
          <span key={index} className="canvas-chip">
            <span title={name}>{name}</span>
            <button
              type="button"
              className="nodrag"
              aria-label={t('assetCanvas.plugin.removeInput', { name })}
              disabled={!runtime.definition || runtime.busy}
              onClick={() => runtime.onRemoveInput(id, index)}
            >
              <CloseIcon size="xs" />
            </button>
          </span>
        ))}
        {sources.length === 0 &&
          accepts &&
          t('assetCanvas.plugin.connect', { media: t(`assetCanvas.plugin.media.${accepts}`) })}
      </span>
    </div>
  )
}

function PluginOutput({ data: { assetId, text, pluginRuntime }, title }: { data: Data; title: string }) {
  const { definition, generating } = pluginRuntime
  // The definition's medium wins; the one in the runtime still lets an earlier output show when
  // the definition is gone.
  const medium = definition?.output ?? pluginRuntime.output
  const { preview, stageRef, largeModel } = useNodeMediaPreview(assetId, medium === 'model')
  // The order matters: a run hides the earlier output, and the large-model notice comes before the
  // checks for a URL, so it replaces the 3D preview.
  const content = () => {
    const { url, onError } = preview
    if (generating) return <StageProgress title={t('assetCanvas.plugin.running')} />
    // An empty string is an output too, so the test is for `undefined`. The panel's `hasOutput`
    // follows the same rule.
    if (text !== undefined) return <pre className="nowheel nodrag">{text}</pre>
    if (largeModel) return <LargeModelPlaceholder {...largeModel} />
    if (url && medium === 'image')
      return <img src={url} alt={title} decoding="async" draggable={false} onError={onError} />
    if (url && medium === 'video')
      return <video className="nodrag" src={url} controls muted preload="metadata" onError={onError} />
    if (url && medium === 'audio')
      // oxlint-disable-next-line jsx-a11y/media-has-caption -- a plugin's output has no captions
      return <audio className="nodrag" src={url} controls preload="metadata" onError={onError} />
    if (url && medium === 'model')
      return <ModelPreview source={url} label={title} minHeight={200} interactive={false} />
    // Reached when there is an asset but no URL to show, or when its medium is none of the four
    // above.
    if (assetId) return <AssetPlaceholder icon={PlugIcon} preview={preview} />
    return definition && <StageMessage icon={PlugIcon} title={t('assetCanvas.plugin.noOutput')} />
  }
  return (
    <div
      ref={stageRef}
      className={classes('canvas-plugin-output', generating && 'is-running')}
      data-alignment-frame
    >
      {content()}
    </div>
  )
}

function PluginPanel({
  data,
  definition: { title, description, inputs, params },
}: {
  data: Data
  definition: PluginCanvasNode
}) {
  const { sources, busy, generating, onCancel, onChange, onGenerate } = data.pluginRuntime
  // A required input counts as missing both with no entry and with an empty list: `undefined` and
  // 0 are falsy alike.
  const lacksInput = inputs.some(({ id, optional }) => !optional && !ownEntry(sources, id)?.length)
  const change = (key: string, value: PluginParamValue) => {
    // Stored values whose parameter the definition no longer declares are left out. With `scale`
    // and `seed` declared and `{ scale: 2, old: 1 }` stored, setting `seed` to 7 passes on `{
    // scale: 2, seed: 7 }`.
    const declared = Object.entries(data.params).filter(([stored]) =>
      params.some((param) => param.key === stored),
    )
    onChange({ ...Object.fromEntries(declared), [key]: value })
  }
  const hasOutput = data.assetId !== undefined || data.text !== undefined
  return (
    <PromptComposer className="canvas-plugin-composer" expandable={params.length > 0}>
      <p className="canvas-composer-note">{description || title}</p>
      {params.length > 0 && (
        <Fieldset className="canvas-settings" aria-label={t('assetCanvas.plugin.settings')} disabled={busy}>
          {params.map((param) => (
            <ParamField
              key={param.key}
              param={param}
              value={canvasNodeParamValue(param, ownEntry(data.params, param.key))}
              onChange={(value) => change(param.key, value)}
            />
          ))}
        </Fieldset>
      )}
      <ComposerControls
        busy={busy}
        action={
          <RunButton
            label={t(hasOutput ? 'assetCanvas.plugin.runAgain' : 'assetCanvas.plugin.run')}
            disabled={busy || generating || lacksInput}
            running={generating}
            cancel={onCancel && { label: t('assetCanvas.plugin.cancel'), onCancel }}
            onRun={onGenerate}
          />
        }
      />
    </PromptComposer>
  )
}
