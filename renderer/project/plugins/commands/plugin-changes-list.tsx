import { draftSetupId } from '#shared/plugins/builder/plugin-setup.ts'
import type { ListedPluginChange } from '#shared/plugins/pages/files-api.ts'
import { listPluginChanges, undoPluginChange } from '../../../client/requests/plugin-pages.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { HistoryIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import { Skeleton } from '../../../ui/kit/waiting.tsx'
import '../project-plugins-sheet.css'
import './texts.ts'

interface PluginChangesListProps {
  projectId: string
  /** The agent works in the project. */
  busy: boolean
  onUndone: () => void
}

/** What plugins changed in the project's files outside a turn. */
export function PluginChangesList({ projectId, busy, onUndone }: PluginChangesListProps) {
  const listing = useRead(['plugin-changes', projectId], () => listPluginChanges(projectId))
  const undoing = useAction()
  const changes = listing.data
  const error = undoing.error ?? listing.error
  const undo = (id: string) =>
    undoing.run(async () => {
      await undoPluginChange(projectId, id)
      onUndone()
      await listing.reload()
    })
  return (
    <section className="project-plugins" aria-label={t('pluginChanges.history')}>
      <h3>{t('pluginChanges.history')}</h3>
      <p>{t('pluginChanges.hint')}</p>
      {error && <Alert tone="danger" title={error} />}
      {busy && <Alert title={t('pluginChanges.busy')} />}
      {!changes && !error && <Skeleton height={120} />}
      {changes?.length === 0 && (
        <EmptyState icon={<HistoryIcon size="lg" />} title={t('pluginChanges.empty')} />
      )}
      {changes?.map((change) => (
        <ChangeRow
          key={change.id}
          change={change}
          disabled={busy || undoing.busy}
          onUndo={() => void undo(change.id)}
        />
      ))}
    </section>
  )
}

interface ChangeRowProps {
  change: ListedPluginChange
  disabled: boolean
  onUndo: () => void
}

function ChangeRow({ change, disabled, onUndo }: ChangeRowProps) {
  const { title, plugin, at, changed, failed, unrecorded, late, cleared, undone } = change
  const time = new Date(at).toLocaleString(currentLanguage, { dateStyle: 'medium', timeStyle: 'short' })
  const author = draftSetupId(plugin) === undefined ? [plugin] : [] // a workspace has one draft, without a name yet
  const files = unrecorded ? [] : [t('pluginChanges.files', { count: changed.length })]
  return (
    <div className="project-plugin">
      <div className="project-plugin-text">
        <strong>{title}</strong>
        <small>{[...author, time, ...files].join(' · ')}</small>
        {failed && <small>{t('pluginChanges.failed', { error: failed })}</small>}
        {unrecorded && <small>{t('pluginChanges.unrecorded')}</small>}
        {late && <small>{t('pluginChanges.late')}</small>}
        {cleared && <small>{t('pluginChanges.cleared')}</small>}
      </div>
      {undone && <span className="project-plugin-state">{t('pluginChanges.undone')}</span>}
      {!undone && !cleared && changed.length > 0 && (
        <Button size="sm" disabled={disabled} onClick={onUndo}>
          {t('pluginChanges.undo')}
        </Button>
      )}
    </div>
  )
}
