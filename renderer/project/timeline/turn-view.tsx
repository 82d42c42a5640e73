import { memo, useEffect, useMemo, useState } from 'react'
import { t } from '../../i18n/translate.ts'
import { TurnChangesFooter } from '../changes/turn-changes-footer.tsx'
import type { ChangeControls } from '../commands/file-changes.ts'
import type { ShownTurn } from '../conversation/conversation-state.ts'
import { useWindowState } from '../window/use-project-window.ts'
import { isWaitingForInput } from '../window/window-values.ts'
import { SteerWaitingIndicator, ThinkingIndicator } from '../work/activity-text.tsx'
import { MessageItem } from '../work/message-item.tsx'
import { ActiveWork, WorkSummary } from '../work/work-summary.tsx'
import { AssistantResponse } from './assistant-response.tsx'
import { shownText } from './message-source.ts'
import {
  createRunningDisplay,
  hasNoAnswer,
  STREAM_SETTLE_MS,
  turnDisplay,
  type TurnDisplay,
} from './turn-display.ts'
import { UserInput } from './user-input.tsx'
import './texts.ts'

interface TurnViewProps {
  turn: ShownTurn
  steeringPending: boolean
  isLatestAnswer: boolean
  copiedId?: string
  onCopy: (id: string, text: string) => void
  /** Only where the message can be edited. */
  onRevise?: (turnId: string, text: string) => Promise<boolean>
  revisionDisabled: boolean
  changeControls?: ChangeControls
  onBranch?: (entryId: string) => void
  branchDisabled: boolean
}

/** A turn is named after the beginning of its message. */
const NAME_LENGTH = 80

type TurnBodyProps = TurnViewProps & { display: TurnDisplay }

/**
 * One turn. A running turn subscribes to its own changes, so that the timeline and the other turns don't re-render. It
 * stays the same component when it ends: a new one would take away the text, and with it the reader's place.
 */
export const TurnView = memo(function TurnView(props: TurnViewProps) {
  const running = props.turn.status === 'inProgress'
  const { id } = props.turn
  const live = useWindowState(({ conversation }) =>
    running ? conversation.turns.findLast((turn) => turn.id === id) : undefined,
  )
  const turn = live ?? props.turn
  const waitingForInput = useWindowState((state) => running && isWaitingForInput(state))
  const now = useSettleClock(turn, running)
  const [displayOf] = useState(createRunningDisplay)
  const display = useMemo(
    () => (running ? displayOf(turn, now, waitingForInput) : finishedDisplay(turn)),
    [running, displayOf, turn, now, waitingForInput],
  )
  return <TurnBody {...props} turn={turn} display={display} />
})

const finishedDisplays = new WeakMap<ShownTurn, TurnDisplay>()

function finishedDisplay(turn: ShownTurn) {
  const known = finishedDisplays.get(turn)
  if (known) return known
  const display = turnDisplay(turn)
  finishedDisplays.set(turn, display)
  return display
}

function TurnBody({
  turn,
  display,
  steeringPending,
  isLatestAnswer,
  copiedId,
  onCopy,
  onRevise,
  revisionDisabled,
  changeControls,
  onBranch,
  branchDisabled,
}: TurnBodyProps) {
  const { user, work, messages, finalMessages, status, waitingAfterResponse } = display
  const running = status === 'inProgress'
  const { checkpointId, changes } = user ?? {}
  const footer = changeControls && !running && checkpointId && changes && changes.files > 0 && (
    <TurnChangesFooter checkpointId={checkpointId} changes={changes} controls={changeControls} />
  )
  return (
    <article
      className="turn"
      data-turn={turn.id}
      aria-label={user && shownText(user).text.slice(0, NAME_LENGTH)}
    >
      {user && (
        <UserInput
          item={user}
          copied={copiedId === user.id}
          onCopy={onCopy}
          onRevise={onRevise}
          disabled={revisionDisabled}
        />
      )}
      {running && (
        <ActiveWork user={user} work={work} working={display.working} activeRetryId={display.activeRetryId} />
      )}
      {!running && (work.length > 0 || status === 'cancelled') && <WorkSummary display={display} />}
      {messages.map((item) => (
        <MessageItem key={item.id} item={item} />
      ))}
      {hasNoAnswer(turn, display) && <p className="turn-without-answer">{t('timeline.noAnswer')}</p>}
      {finalMessages.length > 0 ? (
        <AssistantResponse
          items={finalMessages}
          active={running}
          isLatest={isLatestAnswer}
          copiedId={copiedId}
          onCopy={onCopy}
          onBranch={onBranch}
          branchDisabled={branchDisabled}
          changes={footer}
        />
      ) : (
        footer
      )}
      {waitingAfterResponse && <ThinkingIndicator />}
      {steeringPending && <SteerWaitingIndicator />}
    </article>
  )
}

/** Ticks once the newest item has been unchanged for a second, when a turn may start to count as waiting. */
function useSettleClock({ items }: ShownTurn, running: boolean) {
  const [now, setNow] = useState(0)
  const settled = (items.at(-1)?.timestamp ?? 0) + STREAM_SETTLE_MS
  useEffect(() => {
    if (!running || settled <= now) return
    const timer = setTimeout(() => setNow(Date.now()), Math.max(0, settled - Date.now()))
    return () => clearTimeout(timer)
  }, [running, settled, now])
  return now
}
