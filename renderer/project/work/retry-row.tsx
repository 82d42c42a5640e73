import { useEffect, useState } from 'react'
import type { AgentError } from '#shared/agent/agent-error.ts'
import type { RetryItem } from '#shared/agent/turns.ts'
import { currentLanguage } from '../../i18n/language.ts'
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
  return <RunningRetry retry={retry} active={active && retry.status === 'inProgress'} />
}

function RunningRetry({ retry, active }: { retry: RetryItem; active: boolean }) {
  const isWaiting = useIsWaiting(retry)
  return (
    <LazyDetails
      summary={
        <>
          <RefreshIcon size={13} />
          <ActivityText
            className="work-label"
            text={isWaiting ? waitingText(retry.retryAt) : attemptText(retry)}
            active={active}
            role={active ? 'status' : undefined}
          />
        </>
      }
    >
      {() => <ConnectionDiagnostics error={retry.error} />}
    </LazyDetails>
  )
}

function attemptText({ attempt, maxAttempts: max }: RetryItem) {
  if (attempt === undefined) return t('timeline.reconnectingUnknown')
  if (max === undefined) return t('timeline.reconnectingAttempt', { attempt })
  return t('timeline.reconnecting', { attempt, max })
}

function waitingText(retryAt: number | undefined) {
  const time = new Date(retryAt!).toLocaleTimeString(currentLanguage)
  return t('timeline.waitingForProvider', { time })
}

/** A shorter pause is over before its time is read. */
const SHORTEST_TOLD_MS = 5000

/** Whether the next attempt is still ahead. */
function useIsWaiting({ delayMs = 0, retryAt }: RetryItem) {
  const [reached, setReached] = useState<number>()
  useEffect(() => {
    if (retryAt === undefined) return
    const timer = setTimeout(() => setReached(retryAt), retryAt - Date.now())
    return () => clearTimeout(timer)
  }, [retryAt])
  return delayMs >= SHORTEST_TOLD_MS && retryAt !== undefined && reached !== retryAt
}
