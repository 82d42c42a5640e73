import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { t } from '../../../i18n/translate.ts'
import { Disclosure } from '../../../ui/kit/folding.tsx'
import { GameDrawer } from '../game-drawer.tsx'
import { diagnosticPlace } from '../game/preview-diagnostic.tsx'
import '../texts.ts'
import './preview-logs.css'
import { startText } from './start-text.ts'

interface PreviewLogsProps {
  project: Pick<ProjectRecord, 'startupDirectory' | 'preview'>
  onClose: () => void
}

/** What the game's server ran and printed. */
export function PreviewLogs({ project: { startupDirectory, preview }, onClose }: PreviewLogsProps) {
  const { directory, command, manager, managerSource, logs, error, diagnostics = [] } = preview
  const folder = directory || startupDirectory
  const output = logs || error
  return (
    <GameDrawer
      className="preview-logs"
      title={t('workspace.logs')}
      closeLabel={t('workspace.closeLogs')}
      onClose={onClose}
    >
      <p>
        {[folder !== '.' && folder, startText(command) || t('workspace.notStarted')]
          .filter(Boolean)
          .join(' · ')}
      </p>
      {manager && <p>{[manager, startText(managerSource)].filter(Boolean).join(' · ')}</p>}
      {(output || diagnostics.length === 0) && <pre>{output || t('workspace.noOutput')}</pre>}
      {diagnostics.map(({ client, source, path = '/', message }) => (
        <Disclosure key={`${client} ${path}`} summary={diagnosticPlace({ source, path })} defaultOpen>
          <pre>{message}</pre>
        </Disclosure>
      ))}
    </GameDrawer>
  )
}
