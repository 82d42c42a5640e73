/*
 * Shows one of the project's design documents with its toolbar, and the notices and empty state
 * around it. The documents come from the caller and edits go back through `documents.update`; this
 * panel itself keeps only which document is chosen and which view is used. Changes that should
 * leave the person writing follow a fixed order: the state change is flushed to the page first,
 * and the source is focused after that. Creating a document and setting the main one run through a
 * shared `action`, whose error appears as a notice at the top.
 */
import { useMemo, useRef, useState } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { DocumentNotices } from '../../../canvas/documents/document-notices.tsx'
import { focusSource } from '../../../canvas/documents/markdown-source.tsx'
import type { CanvasDocuments } from '../../../canvas/documents/use-canvas-documents.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { readStored, writeStored } from '../../../local-storage.ts'
import { useCloseGuardSaver } from '../../../shell/window/close-guard.ts'
import { RetryNotice } from '../../../shell/window/retry-notice.tsx'
import { hasLostFocus } from '../../../ui/behavior/lost-focus.ts'
import { useKeptState } from '../../../ui/behavior/use-kept-state.ts'
import { DockToolbarProvider } from '../../../ui/dock/dock-toolbar.tsx'
import { GameIcon } from '../../../ui/game-icons/game-icon.tsx'
import { AssetLookupProvider, projectAssetLookupMap } from '../../../ui/images/project-assets.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { EmptyState } from '../../../ui/kit/messages.tsx'
import { LoadingState } from '../../../ui/kit/waiting.tsx'
import { askAgent, quote } from '../../commands/next-message.ts'
import { useProjectWindow } from '../../window/use-project-window.ts'
import { DesignDocument, type DesignView } from './design-document.tsx'
import { DesignToolbar } from './design-toolbar.tsx'
import '../../../canvas/documents/texts.ts'
import '../../../canvas/texts.ts'
import './design-document.css'
import './texts.ts'

const WRITE_DOCUMENT_PROMPT =
  'Write a game design document for this project and make it the main design document.'

interface DesignDocumentPanelProps {
  projectId: string
  documents: CanvasDocuments
  /** An element in the panel's dock toolbar. */
  toolbarTarget: Element | null | undefined
}

export function DesignDocumentPanel({ projectId, documents, toolbarTarget }: DesignDocumentPanelProps) {
  const projectWindow = useProjectWindow()
  const action = useAction()
  // The project id is part of both storage keys, so each project remembers its own document and
  // view.
  const choiceKey = `design-document:${projectId}`
  // The initializer reads storage on mount only. From then on the state leads, and `choose` writes
  // the same value to both.
  const [chosenId, setChosenId] = useState(() => readStored(choiceKey))
  const [view, setView] = useKeptState<DesignView>(`design-view:${projectId}`, 'read')
  useCloseGuardSaver(documents.flush)

  const { workspace, loadError } = documents
  // Until the workspace has loaded, the lists fall back to empty, so the code below can search
  // them without checks. Whether it has loaded is asked of `workspace` itself, not of an empty
  // list.
  const { documents: listed = [], documentIssues = [], assets, unavailableAssets } = workspace ?? {}
  // A stored id may name a document that no longer exists. Then the main document is shown, or the
  // first one if none is main. With ids a, b (main) and c, a stored "x" shows b. Only an empty
  // list leaves `shown` undefined.
  const shown = listed.find(({ id }) => id === chosenId) ?? listed.find(({ main }) => main) ?? listed[0]
  // Through the lookup, a picture loads again when its file has changed.
  const lookup = useMemo(
    () => projectAssetLookupMap(projectId, assets ?? [], unavailableAssets),
    [projectId, assets, unavailableAssets],
  )
  const choose = (documentId: string) => {
    setChosenId(documentId)
    writeStored(choiceKey, documentId)
  }
  const panel = useRef<HTMLElement>(null)
  // flushSync puts the change into the page before focusSource looks for the source there. Going
  // from 'read' to 'edit' mounts the source in that very step, so with an ordinary state update it
  // wouldn't exist yet.
  const thenWrite = (change: () => void) => {
    flushSync(change)
    focusSource(panel.current)
  }
  const create = () =>
    action.run(async () => {
      // The choice waits for the id of the finished document. If creation fails, the lines below
      // are skipped, so the present document and view stay.
      const documentId = await documents.create()
      thenWrite(() => {
        choose(documentId)
        // 'split' and 'edit' are left as they are, since both already show the source.
        if (view === 'read') setView('edit') // there is nothing to read yet
      })
    })
  // Spread into the notices about unreadable documents and the failed load, so both offer the same
  // reload.
  const reload = { actionLabel: t('canvas.reloadWorkspace'), onAction: documents.refresh }

  // What fills the panel depends on the load: a loading state while there is neither workspace nor
  // error, a notice after a failure, and the empty state only when the workspace has no documents
  // and no issues either. With issues but no readable document, the notices stand alone, so nobody
  // is told that the project is empty. The document is keyed by its id, so choosing another starts
  // with a fresh outline and selection.
  return (
    <section ref={panel} className="design-doc-panel" aria-label={t('designDoc.label')}>
      {shown &&
        toolbarTarget &&
        createPortal(
          <DockToolbarProvider element={toolbarTarget}>
            <DesignToolbar
              documents={listed}
              shown={shown}
              view={view}
              onView={(next) => thenWrite(() => setView(next))}
              onChoose={(id) => {
                // Flushed first because the new key unmounts the old document, and with it a
                // source that may have had the focus. Only afterwards can the check below tell
                // whether the focus was lost.
                flushSync(() => choose(id))
                if (hasLostFocus()) focusSource(panel.current) // else one looks it up while writing a message
              }}
              onCreate={create}
              onSetMain={() => action.run(() => documents.setMain(shown.id))}
            />
          </DockToolbarProvider>,
          toolbarTarget,
        )}
      <div className="design-doc-notices">
        {action.error && (
          <RetryNotice
            message={t('canvas.actionFailed')}
            detail={action.error}
            onDismiss={action.clearError}
          />
        )}
        {documentIssues.map(({ id, title, source, message }) => {
          // A document can have an issue and still be listed. That decides the advice: the draft
          // was kept, or the file has to be restored.
          const isKept = listed.some((document) => document.id === id)
          const advice = t(isKept ? 'canvasDoc.unavailableDraftKept' : 'canvasDoc.unavailableRestore', {
            source,
          })
          return (
            <RetryNotice
              key={id}
              dismissible={false}
              message={`${title}: ${advice}`}
              detail={message}
              {...reload}
            />
          )
        })}
        <DocumentNotices documents={documents} />
        {!workspace && loadError && (
          <RetryNotice tone="error" message={t('canvas.loadFailed')} detail={loadError} {...reload} />
        )}
      </div>
      {!workspace && !loadError && <LoadingState label={t('designDoc.loading')} />}
      {workspace && !shown && documentIssues.length === 0 && (
        <EmptyState
          fill
          art={<GameIcon name="book" tone="neutral" size={40} />}
          title={t('designDoc.empty')}
          description={t('designDoc.emptyDetail')}
          action={
            <>
              <Button variant="primary" onClick={() => askAgent(projectWindow, WRITE_DOCUMENT_PROMPT)}>
                {t('designDoc.askAgent')}
              </Button>
              <Button disabled={action.busy} onClick={create}>
                {t('designDoc.newDocument')}
              </Button>
            </>
          }
        />
      )}
      {shown && (
        <AssetLookupProvider assets={lookup}>
          <DesignDocument
            key={shown.id}
            projectId={projectId}
            document={shown}
            view={view}
            onChange={(markdown) => documents.update(shown.id, { markdown })}
            onHistory={(direction) => documents.moveInHistory(shown.id, direction)}
            onQuote={(text) => quote(projectWindow, text)}
          />
        </AssetLookupProvider>
      )}
    </section>
  )
}
