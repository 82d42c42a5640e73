import { useState } from 'react'
import { useStore } from 'zustand'
import { ownEntry } from '#shared/core/record.ts'
import { t } from '../../i18n/translate.ts'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import type { TextModels, TextReferences } from '../model/node-views.ts'
import type { ReferenceSource } from '../model/workspace-actions.ts'
import { ReferenceChipList } from '../nodes/chrome/reference-chip.tsx'
import { DocumentMarkdownView } from './document-markdown-view.tsx'
import { isGenerationBusy } from './generation-states.ts'
import { MarkdownSource } from './markdown-source.tsx'
import { ProposalPanel, ProposalReview } from './proposal-panel.tsx'
import type { DocumentsContext } from './use-canvas-documents.ts'
import './texts.ts'

interface DocumentRewritePanelProps {
  design: DocumentsContext
  documentId: string
  textModels: TextModels
  references?: TextReferences
  referenceSource?: ReferenceSource
}

export function DocumentRewritePanel(props: DocumentRewritePanelProps) {
  const { design, documentId, textModels, references, referenceSource } = props
  const { store } = design
  const state = useStore(store.state, ({ generations }) => ownEntry(generations, documentId))
  const [view, setView] = useState<'edit' | 'preview'>('edit')
  const busy = isGenerationBusy(state)
  const proposal = state?.proposal
  const views = (['edit', 'preview'] as const).map((value) => ({
    value,
    label: t(`canvasDoc.${value}Candidate`),
  }))
  return (
    <ProposalPanel
      texts="canvasDoc"
      state={state}
      textModels={textModels}
      references={
        references && (
          <ReferenceChipList
            references={references.references}
            onRemoveReference={references.onRemoveReference}
            busy={busy}
          />
        )
      }
      onChange={(patch) => store.changeGeneration(documentId, patch)}
      onGenerate={(model, effort) => design.generate(documentId, model, effort, referenceSource)}
      onCancel={() => store.stopGeneration(documentId)}
    >
      {state && proposal !== undefined && (
        <ProposalReview
          state={state}
          texts={{
            label: t('canvasDoc.candidate'),
            status: t(
              state.proposalStatus === 'incomplete' ? 'canvasDoc.incomplete' : 'canvasDoc.candidateReview',
            ),
            copy: t('canvasDoc.copyCandidate'),
            copyFailed: t('canvasDoc.copyFailed'),
            discard: t('canvasDoc.discardCandidate'),
            replace: t('canvasDoc.replace'),
          }}
          tools={
            <SegmentedControl
              size="sm"
              label={t('canvasDoc.candidateView')}
              value={view}
              options={views}
              onChange={setView}
            />
          }
          isEmpty={!proposal.trim()}
          copiedText={() => proposal}
          onDiscard={() =>
            store.changeGeneration(documentId, {
              proposal: undefined,
              proposalStatus: undefined,
              error: undefined,
            })
          }
          onReplace={() => void store.applyGeneration(documentId)}
        >
          {view === 'edit' ? (
            <MarkdownSource
              rows={7}
              aria-label={t('canvasDoc.candidateMarkdown')}
              disabled={busy}
              value={proposal}
              onChange={(text) => store.changeGeneration(documentId, { proposal: text })}
            />
          ) : (
            <div className="canvas-document-page">
              <DocumentMarkdownView
                projectId={design.projectId}
                document={{ id: documentId, markdown: proposal }}
              />
            </div>
          )}
        </ProposalReview>
      )}
    </ProposalPanel>
  )
}
