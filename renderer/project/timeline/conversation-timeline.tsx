/*
 * Renders a conversation's turns as a windowed list and decides what a turn may offer: editing,
 * retrying or a pending steering mark. Turns first pass through `mergeCompactionTurns`, and the
 * lookups for the last user message, last failure and latest answer run on that merged array, so
 * the render can match turns by object identity. Editing and retrying share one lock, `revising`,
 * so one can't start while the other is being sent. Project-wide values go down through
 * `TimelineContext`, while error offers reach just the turn they belong to.
 */
import { memo, useCallback, useMemo, useRef, useState } from 'react'
import type { UserMessageItem } from '#shared/agent/turns.ts'
import type { ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'
import { t } from '../../i18n/translate.ts'
import { useCopied } from '../../ui/behavior/use-copied.ts'
import { Button } from '../../ui/kit/button.tsx'
import { modelLabel, type CatalogModel } from '../../widgets/models/catalog-model.ts'
import { TurnChangesViews } from '../changes/turn-changes-views.tsx'
import { canRetry } from '../commands/answers.ts'
import type { ChangeControls } from '../commands/file-changes.ts'
import type { ShownTurn } from '../conversation/conversation-state.ts'
import { mergeCompactionTurns } from './merge-compaction-turns.ts'
import { shownText } from './message-source.ts'
import { SelectedTextMenu } from './selected-text-menu.tsx'
import { SteadyList } from './steady-list.tsx'
import './texts.ts'
import { ErrorOffersContext, TimelineContext, type ErrorOffers } from './timeline-context.ts'
import './timeline.css'
import { TurnView } from './turn-view.tsx'
import { useTurnWindow } from './use-turn-window.ts'

interface ConversationTimelineProps {
  turns: readonly ShownTurn[]
  projectId: string
  workspacePath?: string
  workspaceRevision: number
  plugins: readonly ComposerPlugin[]
  onOpenWorkspaceFile?: (path: string) => void
  onOpenInBrowser?: (url: string) => void
  /** Without it messages can't be edited. True when the new text was taken. */
  onRevise?: (turnId: string, text: string) => Promise<boolean>
  /** With a model, the conversation goes on with that one. */
  onRetry?: (turn: ShownTurn, model?: CatalogModel) => Promise<boolean>
  /**
   * Offered beside the plain retry; `onRetry` receives it as its second argument when the person
   * chooses it.
   */
  replacementModel?: CatalogModel
  /**
   * Blocks retrying as well as editing, because both go through `runAgain`.
   */
  revisionDisabled?: boolean
  changeControls?: ChangeControls
  /**
   * Without it the menu for selected text isn't rendered.
   */
  onAddToChat?: (text: string) => void
  onBranch?: (entryId: string) => void
  branchDisabled?: boolean
  limitResume?: ErrorOffers['limitResume']
}

/** The turns of a conversation, newest at the bottom. A new conversation begins with a new timeline. */
export const ConversationTimeline = memo(function ConversationTimeline(props: ConversationTimelineProps) {
  // The first turn's conversation is the key, so switching conversations remounts everything below
  // and drops state such as `revising`. An empty list has no key, so the arrival of the first turn
  // remounts too.
  const { workspaceRevision, turns } = props
  return (
    <TurnChangesViews key={turns[0]?.conversationId} workspaceRevision={workspaceRevision}>
      <Timeline {...props} />
    </TurnChangesViews>
  )
})

/**
 * One shared object, so turns without offers keep the same context value and their consumers
 * aren't re-rendered for it.
 */
const NO_OFFERS: ErrorOffers = {}

function Timeline({
  turns: allTurns,
  projectId,
  workspacePath,
  workspaceRevision,
  plugins,
  onOpenWorkspaceFile,
  onOpenInBrowser,
  onRevise,
  onRetry,
  replacementModel,
  revisionDisabled = false,
  changeControls,
  onAddToChat,
  onBranch,
  branchDisabled = false,
  limitResume,
}: ConversationTimelineProps) {
  const root = useRef<HTMLDivElement>(null)
  // Must come before the lookups below: a merged turn is a new object, so a turn found in
  // `allTurns` might equal none of those rendered.
  const turns = useMemo(() => mergeCompactionTurns(allTurns), [allTurns])
  // `first` is the index of the earliest rendered turn; at 0 nothing is held back and the button
  // for earlier messages disappears.
  const { first, showEarlier } = useTurnWindow(turns, root)
  const { copiedId, copy } = useCopied()
  const [revising, setRevising] = useState(false)
  const conversationId = allTurns[0]?.conversationId ?? ''
  // A new context value re-renders its consumers, so this is rebuilt just when one of the listed
  // inputs changes.
  const scope = useMemo(
    () => ({
      projectId,
      conversationId,
      links: { projectId, workspacePath, onOpenWorkspaceFile, onOpenInBrowser },
      plugins,
      workspaceRevision,
    }),
    [
      projectId,
      conversationId,
      workspacePath,
      onOpenWorkspaceFile,
      onOpenInBrowser,
      plugins,
      workspaceRevision,
    ],
  )

  const lastUser = turns.findLast(hasUserMessage)
  // Set whenever `lastUser` is, since `hasUserMessage` uses the same lookup; the `!` in the render
  // relies on that.
  const lastUserItem = lastUser && userMessageOf(lastUser)
  const disabled = revisionDisabled || revising
  // Resolves to false without sending while disabled. The `finally` releases the lock even when
  // `send` rejects, otherwise editing and retrying would stay blocked; the rejection still reaches
  // the caller.
  const runAgain = useCallback(
    async (send: () => Promise<boolean>) => {
      if (disabled) return false
      setRevising(true)
      try {
        return await send()
      } finally {
        setRevising(false)
      }
    },
    [disabled],
  )
  // Blank text or a missing handler gives false and never takes the lock. The text is trimmed just
  // for this check and sent as typed.
  const revise = useCallback(
    async (turnId: string, text: string) =>
      onRevise !== undefined && text.trim() !== '' && runAgain(() => onRevise(turnId, text)),
    [onRevise, runAgain],
  )

  // Another model is what some errors advise, so choosing one leaves the offer as it is.
  const last = turns.findLast(({ items }) => items.some(({ type }) => type !== 'modelChange'))
  // Not necessarily the last turn: an older failure is found too, and the comparison with `last`
  // below keeps it from offering a retry.
  const lastFailed = turns.findLast(({ status }) => status === 'failed')
  // After [failed, model change only], `last` is still the failed turn, so retry is offered. After
  // [failed, answered] it isn't, and `limitResume` alone remains. That one is passed on in either
  // case.
  const offers = useMemo<ErrorOffers>(() => {
    const isOffered = lastFailed && lastFailed === last && onRetry && canRetry(lastFailed)
    if (!isOffered) return { limitResume }
    const retryWith = (model?: CatalogModel) => void runAgain(() => onRetry(lastFailed, model))
    const replacement = replacementModel && {
      name: modelLabel(replacementModel).name,
      onChoose: () => retryWith(replacementModel),
    }
    return { limitResume, retry: { disabled, onRetry: () => retryWith(), replacement } }
  }, [lastFailed, last, onRetry, replacementModel, limitResume, disabled, runAgain])

  // For [done, running, steering, steering], `running` is 1 and `steering` is 3, so the turn at 3
  // is marked as pending. With no running turn, or with the steering turn before it, none is.
  const running = turns.findIndex(({ status }) => status === 'inProgress')
  const steering = turns.findLastIndex((turn) => turn.steering)
  const pendingSteer = running !== -1 && steering > running ? turns[steering] : undefined
  const latestAnswered = turns.findLast(hasAnswer)
  return (
    <TimelineContext value={scope}>
      <div ref={root}>
        {first > 0 && (
          <Button size="sm" variant="ghost" className="turns-earlier" onClick={showEarlier}>
            {t('timeline.earlierMessages')}
          </Button>
        )}
        <SteadyList first={first}>
          {turns.slice(first).map((turn) => (
            <ErrorOffersContext key={turn.id} value={turn === lastFailed ? offers : NO_OFFERS}>
              <TurnView
                turn={turn}
                steeringPending={turn === pendingSteer}
                isLatestAnswer={turn === latestAnswered}
                copiedId={isItemOf(turn, copiedId) ? copiedId : undefined}
                onCopy={copy}
                onRevise={onRevise && turn === lastUser && shownText(lastUserItem!).text ? revise : undefined}
                revisionDisabled={turn === lastUser && disabled}
                changeControls={changeControls}
                onBranch={onBranch}
                branchDisabled={branchDisabled}
              />
            </ErrorOffersContext>
          ))}
        </SteadyList>
      </div>
      {onAddToChat && <SelectedTextMenu root={root} onAddToChat={onAddToChat} />}
    </TimelineContext>
  )
}

function userMessageOf({ items }: ShownTurn): UserMessageItem | undefined {
  return items.find((item) => item.type === 'userMessage')
}

function hasUserMessage(turn: ShownTurn) {
  return userMessageOf(turn) !== undefined
}

/**
 * Commentary, blank text and answers that didn't complete don't count, so the mark for the latest
 * answer stays on an earlier turn until a real answer is finished.
 */
function hasAnswer({ status, items }: ShownTurn) {
  return (
    status !== 'inProgress' &&
    items.some(
      (item) =>
        item.type === 'agentMessage' &&
        item.phase === 'final_answer' &&
        item.status === 'completed' &&
        item.text.trim() !== '',
    )
  )
}

/**
 * Lets the copied id go just to the turn that holds the item; the others keep getting undefined
 * when it changes.
 */
function isItemOf({ items }: ShownTurn, id: string | undefined) {
  return id !== undefined && items.some((item) => item.id === id)
}
