import { useState } from 'react'
import type { PreviewDiagnostic, PreviewState } from '#shared/preview/preview-state.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { knownErrorText } from '../../../client/known-errors.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Collapsible } from '../../../ui/kit/folding.tsx'
import { logSourceReference, previewFixPrompt } from '../run/preview-prompts.ts'
import '../texts.ts'

/** The problem of the page that the person sees. */
export function shownDiagnostic(
  { diagnostic, diagnostics = [] }: Pick<PreviewState, 'diagnostic' | 'diagnostics'>,
  client: string,
  popupOpen: boolean,
): PreviewDiagnostic | undefined {
  if (diagnostics.length === 0) return diagnostic
  return diagnostics.find((each) => (popupOpen ? each.source === 'player' : each.client === client))
}

export function diagnosticPlace({ source, path }: Pick<PreviewDiagnostic, 'source' | 'path'>): string {
  const isNamed = source === 'playtest' || source === 'player'
  const name = t(isNamed ? `workspace.source.${source}` : 'workspace.previewSource')
  return path ? `${name} · ${path}` : name
}

const HEADINGS = { compile: 'compileFailed', runtime: 'runtimeError', load: 'loadFailed' }

interface PreviewDiagnosticPanelProps {
  project: ProjectRecord
  diagnostic: PreviewDiagnostic
  onLogs: () => void
  onAskAgent: (text: string) => void
  /** Absent while there is no code panel. */
  onOpenFile: (path: string) => void
}

/** What went wrong in a running page, and what can be done about it. */
export function PreviewDiagnosticPanel(props: PreviewDiagnosticPanelProps) {
  const { project, diagnostic, onLogs, onAskAgent, onOpenFile } = props
  const { kind, message, knownError } = diagnostic
  const [failedCopy, setFailedCopy] = useState<string>()
  const source = logSourceReference(project, message)
  const copy = async () => {
    setFailedCopy(undefined)
    await navigator.clipboard.writeText(message).catch(() => setFailedCopy(message))
  }
  return (
    <section className="preview-diagnostic" role="alert" data-native-preview-overlay>
      <strong>{t(`workspace.${HEADINGS[kind]}`)}</strong>
      <small>{diagnosticPlace(diagnostic)}</small>
      <Collapsible title={t('common.errorDetails')}>
        <pre>{knownErrorText(knownError, message)}</pre>
      </Collapsible>
      <div className="preview-diagnostic-actions">
        <Button size="sm" variant="primary" onClick={() => onAskAgent(previewFixPrompt(project, message))}>
          {t('workspace.askAgent')}
        </Button>
        {source !== undefined && (
          <Button size="sm" onClick={() => onOpenFile(source)}>
            {t('workspace.openSource')}
          </Button>
        )}
        <Button size="sm" variant="ghost" onClick={onLogs}>
          {t('workspace.viewLogs')}
        </Button>
        <Button size="sm" variant="ghost" onClick={copy}>
          {t('workspace.copyError')}
        </Button>
        {failedCopy === message && <small role="status">{t('common.copyFailed')}</small>}
      </div>
    </section>
  )
}
