import type { AgentError } from '#shared/agent/agent-error.ts'
import { agentErrorDiagnosticRows, agentErrorReport } from '../../i18n/agent-error.ts'
import { t } from '../../i18n/translate.ts'
import { useCopied } from '../../ui/behavior/use-copied.ts'
import { CheckIcon, CopyIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import './texts.ts'

export function ConnectionDiagnostics({ error }: { error: AgentError }) {
  const { copiedId, failedId, copy } = useCopied()
  const report = agentErrorReport(error)
  const isCopied = copiedId === report
  return (
    <div className="connection-diagnostics">
      <DiagnosticRows error={error} />
      <IconButton
        size="sm"
        label={t(isCopied ? 'timeline.diagnosticsCopied' : 'timeline.copyDiagnostics')}
        title={isCopied ? t('common.copied') : t('timeline.copyDiagnostics')}
        onClick={() => copy(report)}
      >
        {isCopied ? <CheckIcon size="sm" /> : <CopyIcon size="sm" />}
      </IconButton>
      {failedId === report && <p role="status">{t('timeline.copyFailed')}</p>}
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
