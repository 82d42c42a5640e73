/*
 * Draws a text node: a card with an editable text, ports for references and for the result, and a
 * composer panel while `panelOpen` is set. The card shows `data.text`, and typing, instructions
 * and model choices leave through the one `onChange` of `textRuntime`, each as an object with just
 * the fields concerned. Selection decides between handling the node and editing its text.
 */
import { t } from '../../i18n/translate.ts'
import { SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { NodeResizeHandle } from '../flow/node-resize-handle.tsx'
import type { TextEffort } from '../model/editor-node.ts'
import type { NodeViewData, NodeViewProps } from '../model/node-views.ts'
import { effortOf } from '../rules/text-effort.ts'
import { ImeTextArea } from './chrome/ime-text.tsx'
import { FailureMark, NodeHeader, NodeSizeButtons, unsaidFailure } from './chrome/node-header.tsx'
import { NodePort } from './chrome/node-port.tsx'
import { ReferenceChipList } from './chrome/reference-chip.tsx'
import { TextComposer } from './chrome/text-composer.tsx'
import { NODE_ICONS } from './node-icons.ts'
import './nodes.css'
import './texts.ts'

/**
 * Until the node is selected, its text is read-only, out of the tab order and without `nodrag` and
 * `nowheel`, so React Flow can drag the node by it and zoom or pan over it. Selecting the node
 * hands pointer and wheel to the text area.
 */
export function TextNode({ data, selected }: NodeViewProps<'text'>) {
  const { textRuntime: runtime, resizeRuntime } = data
  const failure = unsaidFailure(data, runtime)
  return (
    <>
      {selected && <NodeResizeHandle selected runtime={resizeRuntime} />}
      <div className={classes('canvas-node-card', selected && 'is-selected')} data-alignment-frame>
        <NodeHeader
          icon={runtime.generating ? SpinnerIcon : NODE_ICONS.text}
          label={t('assetCanvas.node.text')}
          details={data.nodeDetails}
          trailing={
            <>
              <NodeSizeButtons runtime={resizeRuntime} />
              {failure && <FailureMark error={failure} />}
            </>
          }
        />
        <ImeTextArea
          className={classes('canvas-text-output', selected && 'nodrag nowheel')}
          rows={5}
          aria-label={t('assetCanvas.textOutput')}
          placeholder={t('assetCanvas.textPlaceholder')}
          value={data.text}
          disabled={runtime.busy}
          readOnly={!selected}
          tabIndex={selected ? undefined : -1}
          onChange={(text) => runtime.onChange({ text })}
        />
      </div>
      <NodePort type="target" id="references" />
      <NodePort type="source" id="out" />
      {data.panelOpen && <TextPanel data={data} />}
    </>
  )
}

function TextPanel({ data }: { data: NodeViewData<'text'> }) {
  // These three are taken out because the composer gets them in another form; the rest, such as
  // `busy`, is spread into it as it is.
  const { references, onRemoveReference, onChange, ...runtime } = data.textRuntime
  // The level that isn't given is removed. An effort also pins the model that it was chosen for.
  const choose = (textModel: typeof data.textModel, { reasoningLevel, nativeReasoningLevel }: TextEffort) =>
    onChange({ textModel, reasoningLevel, nativeReasoningLevel })
  // Named props follow the spread, so they win over runtime fields of the same name.
  return (
    <TextComposer
      {...runtime}
      model={data.textModel}
      effort={effortOf(data)}
      instruction={data.instruction}
      references={
        <ReferenceChipList
          references={references}
          onRemoveReference={onRemoveReference}
          busy={runtime.busy}
        />
      }
      onInstruction={(instruction) => onChange({ instruction })}
      onModel={choose}
      onEffort={(effort) => choose(data.textModel ?? runtime.defaultModel, effort)}
    />
  )
}
