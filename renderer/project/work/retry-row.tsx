import type { AgentError } from '#shared/agent/agent-error.ts'
import type { RetryItem } from '#shared/agent/turns.ts'
import { t } from '../../i18n/translate.ts'
import { RefreshIcon } from '../../ui/icons/icon-set.tsx'
import { ActivityText } from './activity-text.tsx'
import { AgentErrorCard } from './agent-error-card.tsx'
import { ConnectionDiagnostics } from './connection-diagnostics.tsx'
import { LazyDetails } from './lazy-details.tsx'
import './texts.ts'

interface RetryRowProps {
  error: AgentError
  retry?: RetryItem
  /** It is the latest thing that happened. */
  active?: boolean
}

/** A connection that the agent tries again; an error that ended the turn is a card. */
export function RetryRow({ error, retry, active = false }: RetryRowProps) {
  if (!retry || retry.status === 'failed') return <AgentErrorCard error={error} />
  const { attempt, maxAttempts } = retry
  const text =
    attempt === undefined
      ? t('timeline.reconnectingUnknown')
      : maxAttempts === undefined
        ? t('timeline.reconnectingAttempt', { attempt })
        : t('timeline.reconnecting', { attempt, max: maxAttempts })
  const isTrying = active && retry.status === 'inProgress'
  return (
    <LazyDetails
      summary={
        <>
          <RefreshIcon size={13} />
          <ActivityText
            className="work-label"
            text={text}
            active={isTrying}
            role={isTrying ? 'status' : undefined}
          />
        </>
      }
    >
      {() => <ConnectionDiagnostics error={error} />}
    </LazyDetails>
  )
}
