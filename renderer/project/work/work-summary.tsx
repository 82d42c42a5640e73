/*
 * Shows the work of a turn in two states. While the turn runs, the start is derived from the
 * earliest known timestamp and a clock counts up from it each second; afterwards the stored
 * duration is shown, with the steps either open or folded behind one line. Both states pass their
 * entries to WorkItems and word the time with formatDuration.
 */
import { memo, useEffect, useMemo, useState } from 'react'
import { t } from '../../i18n/translate.ts'
import type { TurnDisplay } from '../timeline/turn-display.ts'
import { ActivityText } from './activity-text.tsx'
import { LazyDetails } from './lazy-details.tsx'
import { distinctArtifacts, ToolArtifactStrip } from './tool-artifacts.tsx'
import { isGeneration } from './tool-names.ts'
import { WorkItems } from './work-items.tsx'
import './texts.ts'

type ActiveWorkProps = Pick<TurnDisplay, 'user' | 'work' | 'working' | 'activeRetryId'>

/** The work of a running turn, with a clock. */
export const ActiveWork = memo(function ActiveWork({ user, work, working, activeRetryId }: ActiveWorkProps) {
  const start = useMemo(() => workStart(user, work), [user, work])
  return (
    <section className="work">
      {working ? (
        <WorkClock start={start} />
      ) : (
        <p className="work-line">
          <ActivityText text={t('timeline.thinking')} />
        </p>
      )}
      {work.length > 0 && (
        <WorkItems items={work} images={user?.images} running activeRetryId={activeRetryId} />
      )}
    </section>
  )
})

/**
 * The ticking state lives in this component, so a tick renders this line again and not the list of
 * work beside it.
 */
function WorkClock({ start }: { start: number }) {
  const now = useSecondClock()
  // Taking the smaller of now and start keeps the time from going below zero. A start in the
  // future, or Infinity when no timestamp is known, gives 0 seconds.
  const seconds = Math.floor((now - Math.min(now, start)) / 1000)
  return <p className="work-line">{t('timeline.workingFor', { duration: formatDuration(seconds) })}</p>
}

function useSecondClock() {
  const [now, setNow] = useState(() => Date.now())
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  return now
}

/**
 * Returns the earliest timestamp of the user's message and the work. Missing timestamps count as
 * Infinity, which is also the result when there are none, and WorkClock relies on being able to
 * take that.
 */
function workStart(user: TurnDisplay['user'], work: TurnDisplay['work']) {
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
  // Such a turn is shown without a duration line. The test on work also holds for an empty list.
  const isOnlyCompaction =
    status === 'completed' &&
    !user &&
    finalMessages.length + messages.length === 0 &&
    work.every((entry) => entry.kind === 'item' && entry.item.type === 'contextCompaction')
  if (isOnlyCompaction) return <WorkItems items={work} />

  // Rounding alone would turn 999 ms into 1 second, so anything below a full second is shown as 0;
  // 1500 ms becomes 2.
  const duration = durationMs < 1000 ? formatDuration(0) : formatDuration(Math.round(durationMs / 1000))
  const items = () => (
    <>
      <WorkItems
        items={work}
        images={user?.images}
        failed={status === 'failed'}
        stopped={status === 'cancelled'}
      />
      {status === 'cancelled' && work.length === 0 && (
        <p className="work-note">{t(hadThinking ? 'timeline.stoppedThinking' : 'timeline.stoppedBefore')}</p>
      )}
    </>
  )
  // A failed or stopped turn is never collapsed: it would look as if the answer were missing.
  if (status !== 'completed') {
    return (
      <section className={`work is-${status === 'failed' ? 'failed' : 'stopped'}`}>
        <p className="work-line">
          {t(status === 'cancelled' ? 'timeline.stoppedAfter' : 'timeline.workedFor', { duration })}
        </p>
        {items()}
      </section>
    )
  }
  return (
    <LazyDetails
      className="work"
      summary={t('timeline.workedFor', { duration })}
      whileClosed={<ToolArtifactStrip artifacts={generatedArtifacts(display)} pending={0} />}
    >
      {items}
    </LazyDetails>
  )
}

/** What a turn generated is part of its answer, so it stays in view. An undo removes the files. */
function generatedArtifacts({ user, work }: TurnDisplay) {
  if (user?.changes?.undone) return []
  const calls = work.flatMap((entry) => (entry.kind === 'tool-group' ? entry.tools : []))
  return distinctArtifacts(calls.filter(isGeneration))
}

/**
 * Expects whole seconds: 125 gives 2 minutes and 5 seconds. There is no unit above minutes, so
 * 3725 gives 62 minutes and 5 seconds.
 */
export function formatDuration(seconds: number): string {
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return t('timeline.duration.seconds', { seconds })
  return t('timeline.duration.minutes', { minutes, seconds: seconds % 60 })
}
