import { useEffect, useState } from 'react'
import { t } from '../../i18n/translate.ts'
import type { TurnDisplay } from '../timeline/turn-display.ts'
import { ActivityText } from './activity-text.tsx'
import { LazyDetails } from './lazy-details.tsx'
import { WorkItems } from './work-items.tsx'

/** The work of a running turn, with a clock. */
export function ActiveWork({ display }: { display: TurnDisplay }) {
  return (
    <section className="work">
      <ActiveWorkSummary display={display} />
      {display.work.length > 0 && (
        <WorkItems
          items={display.work}
          images={display.user?.images}
          running
          activeRetryId={display.activeRetryId}
        />
      )}
    </section>
  )
}

function ActiveWorkSummary({ display }: { display: TurnDisplay }) {
  const now = useSecondClock(display.working)
  if (!display.working) {
    return (
      <p className="work-line is-thinking">
        <ActivityText text={t('timeline.thinking')} />
      </p>
    )
  }
  const seconds = Math.floor((now - Math.min(now, workStart(display))) / 1000)
  return (
    <p className="work-line work-head">{t('timeline.workingFor', { duration: formatDuration(seconds) })}</p>
  )
}

function useSecondClock(running: boolean) {
  const [now, setNow] = useState(() => Date.now())
  useEffect(() => {
    if (!running) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [running])
  return now
}

function workStart({ user, work }: TurnDisplay) {
  let start = user?.timestamp ?? Infinity
  for (const entry of work) {
    const items = entry.kind === 'tool-group' ? entry.tools : entry.kind === 'item' ? [entry.item] : []
    for (const { timestamp } of items) start = Math.min(start, timestamp ?? Infinity)
  }
  return start
}

/** The work of a finished turn: one line that opens, or all of it where something went wrong. */
export function WorkSummary({ display }: { display: TurnDisplay }) {
  const { user, work, messages, finalMessages, status, durationMs, hadThinking } = display
  const isOnlyCompaction =
    status === 'completed' &&
    !user &&
    finalMessages.length + messages.length === 0 &&
    work.every((entry) => entry.kind === 'item' && entry.item.type === 'contextCompaction')
  if (isOnlyCompaction) return <WorkItems items={work} />

  const duration = durationMs < 1000 ? formatDuration(0) : formatDuration(Math.round(durationMs / 1000))
  const items = () => (
    <>
      <WorkItems items={work} images={user?.images} failed={status === 'failed'} />
      {status === 'cancelled' && work.length === 0 && (
        <p className="work-note">{t(hadThinking ? 'timeline.stoppedThinking' : 'timeline.stoppedBefore')}</p>
      )}
    </>
  )
  if (status === 'cancelled' || status === 'failed') {
    return (
      <section className={`work is-${status === 'failed' ? 'failed' : 'stopped'}`}>
        <p className="work-line work-head">
          {t(status === 'cancelled' ? 'timeline.stoppedAfter' : 'timeline.workedFor', { duration })}
        </p>
        {items()}
      </section>
    )
  }
  return (
    <LazyDetails className="work" summary={t('timeline.workedFor', { duration })}>
      {items}
    </LazyDetails>
  )
}

export function formatDuration(seconds: number): string {
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return t('timeline.duration.seconds', { seconds })
  return t('timeline.duration.minutes', { minutes, seconds: seconds % 60 })
}
