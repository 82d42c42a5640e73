import type { DraftUpdate } from '#shared/plugins/builder/draft.ts'
import { t } from '../../../i18n/translate.ts'
import { Disclosure } from '../../../ui/kit/folding.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { PluginCapabilityList } from '../../../widgets/plugins/capabilities.tsx'
import { PluginFact, PluginSection } from '../catalog/page-parts.tsx'
import '../catalog/texts.ts'
import './texts.ts'

const FILE_MARKS = {
  added: { sign: '+', label: 'pluginBuilder.fileAdded' },
  changed: { sign: '~', label: 'pluginBuilder.fileChanged' },
  removed: { sign: '−', label: 'pluginBuilder.fileRemoved' },
} as const

interface DraftUpdateSummaryProps {
  update: DraftUpdate
  onOpenFile: (path: string) => void
}

/** What installing the draft would change in the installed plugin. */
export function DraftUpdateSummary({ update, onOpenFile }: DraftUpdateSummaryProps) {
  const { version, asks, files } = update
  const isSameVersion = version.from === version.to
  const changes = (['added', 'changed', 'removed'] as const).flatMap((kind) =>
    (files?.[kind] ?? []).map((path) => ({ kind, path })),
  )
  return (
    <PluginSection title={t('pluginBuilder.thisUpdate')}>
      <dl className="plugin-facts">
        <PluginFact term={t('plugins.version')}>
          {isSameVersion ? `v${version.to}` : `v${version.from} → v${version.to}`}
        </PluginFact>
      </dl>
      {isSameVersion && <Alert title={t('pluginBuilder.sameVersion')} />}
      {asks.added.length > 0 && (
        <Alert tone="danger" title={t('pluginBuilder.asksMore', { count: asks.added.length })}>
          <PluginCapabilityList capabilities={asks.added} newAsks={asks.added} />
        </Alert>
      )}
      {asks.removed.length > 0 && (
        <p className="plugin-note">{t('pluginBuilder.asksLess', { count: asks.removed.length })}</p>
      )}
      {changes.length > 0 && (
        <Disclosure lazy summary={t('pluginBuilder.changedFiles', { count: changes.length })}>
          <ul className="draft-files">
            {changes.map(({ kind, path }) => (
              <li key={path}>
                <span role="img" aria-label={t(FILE_MARKS[kind].label)}>
                  {FILE_MARKS[kind].sign}
                </span>
                {kind === 'removed' ? (
                  <span>{path}</span>
                ) : (
                  <button type="button" className="draft-link" onClick={() => onOpenFile(path)}>
                    {path}
                  </button>
                )}
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
    </PluginSection>
  )
}
