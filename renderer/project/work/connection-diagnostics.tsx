import type { AgentError } from '#shared/agent/agent-error.ts'
import { agentErrorDiagnosticRows } from '../../i18n/agent-error.ts'
import { t } from '../../i18n/translate.ts'
import { CheckIcon, CopyIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { useCopyReport } from './use-copy-report.ts'

export function ConnectionDiagnostics({ error }: { error: AgentError }) {
  const { copied, copyFailed, copy } = useCopyReport(error)
  return (
    <div className="connection-diagnostics">
      <DiagnosticRows error={error} />
      <IconButton
        size="sm"
        label={t(copied ? 'timeline.diagnosticsCopied' : 'timeline.copyDiagnostics')}
        title={copied ? t('common.copied') : t('timeline.copyDiagnostics')}
        onClick={copy}
      >
        {copied ? <CheckIcon size="sm" /> : <CopyIcon size="sm" />}
      </IconButton>
      {copyFailed && <p role="status">{t('timeline.copyFailed')}</p>}
    </div>
  )
}

export function DiagnosticRows({ error }: { error: AgentError }) {
  return (
    <dl className="diagnostic-rows">
      {agentErrorDiagnosticRows(error).map(([label, value], at) => (
        <div key={at}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  )
}
