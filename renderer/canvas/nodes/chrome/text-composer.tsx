/*
 * Lets the user write an instruction, choose a model with its reasoning effort, and start or stop
 * a text generation. TextComposer keeps no state: the instruction, model and effort come in as
 * props, and each change goes out through a callback. The model entry and the effort are worked
 * out on each render, and the same results feed the selector, the readiness check and the call to
 * onGenerate.
 */
import type { ReactNode } from 'react'
import { modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import { t } from '../../../i18n/translate.ts'
import { ModelSelector } from '../../../widgets/models/model-selector.tsx'
import type { TextEffort } from '../../model/editor-node.ts'
import type { TextModels } from '../../model/node-views.ts'
import { findModel } from '../../rules/model-choices.ts'
import { composerEffort } from '../../rules/text-effort.ts'
import { ImeTextArea } from './ime-text.tsx'
import { ComposerAlert, ComposerControls, PromptComposer, RunButton } from './prompt-composer.tsx'
import './texts.ts'

interface TextComposerProps extends TextModels {
  /** Without one, the default model. */
  model?: ModelRef
  effort?: TextEffort
  instruction: string
  generating: boolean
  busy: boolean
  error?: string
  references?: ReactNode
  label?: string
  placeholder?: string
  generateLabel?: string
  onInstruction: (instruction: string) => void
  /**
   * Both arrive in one call, with the effort already worked out for the new model.
   */
  onModel: (model: ModelRef, effort: TextEffort) => void
  /** Is given only the level that was chosen. */
  onEffort: (effort: TextEffort) => void
  onGenerate: (model: ModelRef, effort: TextEffort) => void
  onCancel?: () => void
}

/** Asks a language model to write a text, a document or a table. */
export function TextComposer(props: TextComposerProps) {
  const { models, instruction, generating, busy, onModel, onEffort, onCancel, effort: current = {} } = props
  const chosen = props.model ?? props.defaultModel
  // There is no entry when the chosen model is not among `models`, and then nothing can be
  // generated.
  const entry = findModel(models, chosen)
  const effort = composerEffort(entry, current, props)
  // An instruction of nothing but spaces or line breaks counts as empty.
  const isReady = entry && !busy && !generating && instruction.trim() !== ''
  // The prompt field submits through this too, where the run button's disabled state does not
  // help, so readiness is checked again here.
  const generate = () => isReady && props.onGenerate(modelRef(entry), effort)
  // Choosing another model recomputes the effort from `current`, the stored value, and not from
  // `effort`, which was already fitted to the previous model. The field and the selector are
  // locked by `busy` alone; `generating` only holds back a new run.
  return (
    <PromptComposer className="canvas-text-composer nodrag nowheel">
      {props.references}
      <ImeTextArea
        className="canvas-prompt nowheel"
        rows={3}
        aria-label={props.label ?? t('textComposer.label')}
        placeholder={props.placeholder ?? t('textComposer.placeholder')}
        value={instruction}
        disabled={busy}
        onChange={props.onInstruction}
        onSubmit={generate}
      />
      <ComposerAlert>{props.error}</ComposerAlert>
      <ComposerControls
        busy={busy}
        action={
          <RunButton
            label={props.generateLabel ?? t('textComposer.generate')}
            disabled={!isReady}
            running={generating}
            cancel={onCancel && { label: t('assetCanvas.cancelGeneration'), onCancel }}
            onRun={generate}
          />
        }
      >
        <ModelSelector
          variant="canvas"
          models={models}
          status={props.modelStatus}
          value={chosen}
          reasoningLevel={effort.reasoningLevel ?? props.defaultReasoningLevel}
          nativeReasoningLevel={effort.nativeReasoningLevel}
          disabled={busy}
          onChange={(model) => onModel(modelRef(model), composerEffort(model, current, props))}
          onReasoningChange={(reasoningLevel) => onEffort({ reasoningLevel })}
          onNativeReasoningChange={(nativeReasoningLevel) => onEffort({ nativeReasoningLevel })}
        />
      </ComposerControls>
    </PromptComposer>
  )
}
