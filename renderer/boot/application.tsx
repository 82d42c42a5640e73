import { useEffect, useState } from 'react'
import { waitForService } from '../client/api-request.ts'
import { pushAutoUpdatePreference } from '../client/general-preferences.ts'
import { useReadyGeneration } from '../client/use-runtime-state.ts'
import { t } from '../i18n/translate.ts'
import { Button } from '../ui/kit/button.tsx'
import { EmptyState } from '../ui/kit/messages.tsx'
import { LoadingState } from '../ui/kit/waiting.tsx'

type Connection = { state: 'waiting' } | { state: 'failed'; message: string } | { state: 'reached' }

/** Waits for the local service; the pages come after that. */
export function Application() {
  const generation = useReadyGeneration()
  const [attempt, setAttempt] = useState(0)
  return <Connecting key={`${generation}.${attempt}`} onRetry={() => setAttempt(attempt + 1)} />
}

function Connecting({ onRetry }: { onRetry: () => void }) {
  const [connection, setConnection] = useState<Connection>({ state: 'waiting' })
  useEffect(() => {
    waitForService().then(
      () => {
        pushAutoUpdatePreference()
        setConnection({ state: 'reached' })
      },
      ({ message }: Error) => setConnection({ state: 'failed', message }),
    )
  }, [])

  if (connection.state === 'waiting') return <LoadingState />
  if (connection.state === 'reached') return null
  return (
    <EmptyState
      fill
      tone="error"
      title={t('common.somethingWrong')}
      description={connection.message}
      action={<Button onClick={onRetry}>{t('common.retry')}</Button>}
    />
  )
}
