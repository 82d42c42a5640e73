import { useSyncExternalStore } from 'react'
import { downloadDocument } from '../../../canvas/documents/document-markdown-view.tsx'
import type { ListedDocument } from '../../../canvas/documents/document-store.ts'
import { t } from '../../../i18n/translate.ts'
import { DockToolbarItem, DockToolbarMenu } from '../../../ui/dock/dock-toolbar.tsx'
import { ListIcon, MoreIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { SegmentedControl } from '../../../ui/kit/choices.tsx'
import { PopoverMenu } from '../../../ui/overlays/menu.tsx'
import { composerDrafts } from '../../../widgets/composer/drafts/composer-drafts.ts'
import { referenceDocument } from '../../commands/next-message.ts'
import { useProjectWindow, useWindowState } from '../../window/use-project-window.ts'
import type { DesignView } from './design-document.tsx'
import '../../../canvas/documents/texts.ts'
import './texts.ts'

interface DesignToolbarProps {
  documents: readonly ListedDocument[]
  shown: ListedDocument
  view: DesignView
  onView: (view: DesignView) => void
  onChoose: (documentId: string) => void
  onCreate: () => void
  onSetMain: () => void
}

export function DesignToolbar({
  documents,
  shown,
  view,
  onView,
  onChoose,
  onCreate,
  onSetMain,
}: DesignToolbarProps) {
  const projectWindow = useProjectWindow()
  const isReferenced = useReferencedPath() === shown.source
  const views = (['read', 'edit', 'split'] as const).map((value) => ({
    value,
    label: t(`designDoc.${value}`),
  }))
  return (
    <>
      <PopoverMenu
        placement="bottom-start"
        items={[
          { heading: t('designDoc.documents') },
          ...documents.map((document) => ({
            label: titleOf(document),
            description: document.main ? t('canvasDoc.main') : undefined,
            radio: true,
            checked: document === shown,
            onSelect: () => onChoose(document.id),
          })),
          'separator',
          { label: t('designDoc.newDocument'), onSelect: onCreate },
        ]}
        trigger={(trigger) => (
          <IconButton
            {...trigger}
            size="sm"
            className="design-doc-picker"
            label={t('designDoc.switchDocument', { title: titleOf(shown) })}
          >
            <ListIcon />
          </IconButton>
        )}
      />
      <DockToolbarItem
        id="view"
        menu={[
          { heading: t('canvasDoc.view') },
          ...views.map(({ value, label }) => ({
            label,
            radio: true,
            checked: value === view,
            onSelect: () => onView(value),
          })),
        ]}
      >
        <SegmentedControl
          size="sm"
          label={t('canvasDoc.view')}
          value={view}
          options={views}
          onChange={onView}
        />
      </DockToolbarItem>
      <DockToolbarMenu
        placement="bottom-end"
        items={[
          {
            label: t('designDoc.reference'),
            checked: isReferenced,
            onSelect: () => referenceDocument(projectWindow, isReferenced ? undefined : shown),
          },
          {
            label: t(shown.main ? 'canvasDoc.main' : 'canvasDoc.setMain'),
            disabled: shown.main,
            onSelect: onSetMain,
          },
          { label: t('canvasDoc.download'), onSelect: () => downloadDocument(shown) },
        ]}
        trigger={(trigger) => (
          <IconButton {...trigger} size="sm" label={t('canvasDoc.options')}>
            <MoreIcon />
          </IconButton>
        )}
      />
    </>
  )
}

function titleOf({ title }: ListedDocument) {
  return title || t('canvasDocs.untitled')
}

/** The path of the document that the next message references. */
function useReferencedPath() {
  const { projectId } = useProjectWindow()
  const conversationId = useWindowState(({ conversation }) => conversation.conversation?.id)
  const session = conversationId ? composerDrafts.get({ projectId, conversationId }) : undefined
  return useSyncExternalStore(
    session?.subscribe ?? noSubscription,
    () => session?.getSnapshot().designReference?.references[0]?.path,
  )
}

const noSubscription = () => () => {}
