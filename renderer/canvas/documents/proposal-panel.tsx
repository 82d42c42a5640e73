import { useState, type ReactNode } from 'react'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { useTextModelCatalog } from '../../widgets/models/use-model-catalog.ts'
import type { TextModels } from '../model/node-views.ts'
import { TextComposer } from '../nodes/chrome/text-composer.tsx'
import { effortOf } from '../rules/text-effort.ts'
import { isGenerationBusy, type GenerationEffort, type GenerationState } from './generation-states.ts'
import './file-views.css'
import './texts.ts'

interface ProposalPanelProps {
  /** The group of keys that names the instruction field and the generate button. */
  texts: 'canvasDoc' | 'tableNode'
  state: GenerationState<unknown> | undefined
  textModels: TextModels
  references?: ReactNode
  onChange: (patch: Partial<GenerationState<never>>) => void
  onGenerate: (model: ModelRef, effort: GenerationEffort) => void
  onCancel: () => void
  /** The review of a waiting proposal. */
  children: ReactNode
}

/** Asks a language model to rewrite a document or a table. */
export function ProposalPanel(props: ProposalPanelProps) {
  const { texts, state, textModels, references, onChange, onGenerate, onCancel, children } = props
  const { models, modelStatus, defaultModel, defaultReasoningLevel, defaultNativeReasoningLevel } = textModels
  const choose = (model: ModelRef | undefined, { reasoningLevel, nativeReasoningLevel }: GenerationEffort) =>
    onChange({ model, reasoningLevel, nativeReasoningLevel, error: undefined })
  const isRetry = state?.error !== undefined || state?.proposal !== undefined
  return (
    <div className="canvas-proposal-panel nodrag nowheel">
      <TextComposer
        {...{ models, modelStatus, defaultModel, defaultReasoningLevel, defaultNativeReasoningLevel }}
        model={state?.model}
        effort={effortOf(state ?? {})}
        instruction={state?.instruction ?? ''}
        generating={state?.generating === true}
        busy={isGenerationBusy(state)}
        error={state?.error}
        references={references}
        label={t(`${texts}.instruction`)}
        placeholder={t(`${texts}.instructionPlaceholder`)}
        generateLabel={t(`${texts}.${isRetry ? 'retryGeneration' : 'generate'}`)}
        onInstruction={(instruction) => onChange({ instruction, error: undefined })}
        onModel={choose}
        onEffort={(effort) => choose(state?.model ?? defaultModel, effort)}
        onGenerate={onGenerate}
        onCancel={onCancel}
      />
      {children}
    </div>
  )
}

interface ProposalReviewProps {
  state: GenerationState<unknown>
  texts: Record<'label' | 'status' | 'copy' | 'copyFailed' | 'discard' | 'replace', string>
  tools?: ReactNode
  isEmpty?: boolean
  copiedText: () => string
  onDiscard: () => void
  onReplace: () => void
  children: ReactNode
}

export function ProposalReview(props: ProposalReviewProps) {
  const { state, texts, tools, isEmpty, copiedText, onDiscard, onReplace, children } = props
  const { proposal } = state
  const [copied, setCopied] = useState<{ proposal: unknown; message: string }>()
  const busy = isGenerationBusy(state)
  const copy = () =>
    navigator.clipboard.writeText(copiedText()).then(
      () => setCopied({ proposal, message: t('canvasDoc.copied') }),
      () => setCopied({ proposal, message: texts.copyFailed }),
    )
  return (
    <section className="canvas-proposal nokey" aria-label={texts.label}>
      <header>
        <p role="status">{texts.status}</p>
        {tools}
      </header>
      <div className="canvas-proposal-body">{children}</div>
      <footer>
        <p role="status">{copied && copied.proposal === proposal && copied.message}</p>
        <Button size="sm" variant="ghost" title={texts.copy} onClick={copy}>
          {t('common.copy')}
        </Button>
        <Button size="sm" variant="ghost" title={texts.discard} disabled={busy} onClick={onDiscard}>
          {t('common.discard')}
        </Button>
        <Button
          size="sm"
          variant="primary"
          title={texts.replace}
          disabled={busy || isEmpty}
          onClick={onReplace}
        >
          {t(state.applying ? 'common.saving' : 'canvasDoc.useDraft')}
        </Button>
      </footer>
    </section>
  )
}

/** For the expanded editors; a node gets the models from its board. */
export function useTextModels(): TextModels {
  const { status, ...catalog } = useTextModelCatalog()
  return { ...catalog, modelStatus: status }
}
