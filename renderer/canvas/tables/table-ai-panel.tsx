import { useSyncExternalStore } from 'react'
import { t } from '../../i18n/translate.ts'
import { ProposalPanel, ProposalReview } from '../documents/proposal-panel.tsx'
import type { TextModels } from '../model/node-views.ts'
import { copiedTable } from './cell-text.ts'
import { TablePreview } from './table-preview.tsx'
import type { CanvasTableStore } from './table-store.ts'
import './texts.ts'

interface TableAiPanelProps {
  tableId: string
  store: CanvasTableStore
  textModels: TextModels
}

export function TableAiPanel({ tableId, store, textModels }: TableAiPanelProps) {
  const state = useSyncExternalStore(store.subscribe, () => store.generation(tableId))
  const proposal = state?.proposal
  return (
    <ProposalPanel
      texts="tableNode"
      state={state}
      textModels={textModels}
      onChange={(patch) => store.changeGeneration(tableId, patch)}
      onGenerate={(model, effort) => void store.generate(tableId, model, effort)}
      onCancel={() => store.stopGeneration(tableId)}
    >
      {proposal && (
        <ProposalReview
          state={state}
          texts={{
            label: t('tableNode.draft'),
            status: t('tableNode.candidateReview'),
            copy: t('tableNode.copyDraft'),
            copyFailed: t('tableNode.copyDraftFailed'),
            discard: t('tableNode.discardDraft'),
            replace: t('tableNode.replace'),
          }}
          copiedText={() => copiedTable(proposal)}
          onDiscard={() => store.changeGeneration(tableId, { proposal: undefined, error: undefined })}
          onReplace={() => void store.applyGeneration(tableId)}
        >
          <TablePreview table={proposal} />
        </ProposalReview>
      )}
    </ProposalPanel>
  )
}
