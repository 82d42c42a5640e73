import type { Ref } from 'react'
import { PROJECT_TYPE_IDS } from '#shared/core/contracts.ts'
import { t } from '../../i18n/translate.ts'
import { ErrorBoundary } from '../../ui/behavior/error-boundary.tsx'
import { EmptyState } from '../../ui/kit/messages.tsx'
import { Skeleton } from '../../ui/kit/waiting.tsx'
import '../texts.ts'
import { sendingText, useSendingMessages } from '../composer/waiting/sending-messages.ts'
import type { WindowState } from '../window/project-window.ts'
import { useWindowState } from '../window/use-project-window.ts'
import { isRunning } from '../window/window-values.ts'
import { ThinkingIndicator } from '../work/activity-text.tsx'
import './chat.css'
import { ChatTimeline } from './chat-timeline.tsx'
import '../../widgets/panel-layout/texts.ts'

interface ChatPanelProps {
  bodyRef: Ref<HTMLDivElement>
  /** Overrides the empty chat's text, for a page that hosts the window. */
  placeholder?: string
  /** The text of the message that the project was made with, until the service has taken it. */
  firstMessage?: string
}

/** The chat's scrolling part. The cards and the composer stand at its end, in an element of their own. */
export function ChatPanel({ bodyRef, placeholder, firstMessage }: ChatPanelProps) {
  const isLoading = useWindowState(({ conversation }) => conversation.phase === 'loading')
  const isEmpty = useWindowState(isChatEmpty)
  const running = useWindowState(isRunning)
  const sending = useSendingMessages()
  const isSending = firstMessage && (isLoading || isEmpty)
  const conversationId = useWindowState(({ conversation }) => conversation.conversation?.id)
  return (
    <section className="agent-pane" aria-label={t('workspace.agent')}>
      <div ref={bodyRef} className="agent-body">
        <div className="timeline">
          {isSending && <SentMessage text={firstMessage} />}
          {isLoading && !isSending && <ChatSkeleton />}
          {isEmpty && !isSending && sending.length === 0 && <ChatStart placeholder={placeholder} />}
          <ErrorBoundary label={t('errorBoundary.label.conversation')} resetKey={conversationId}>
            <ChatTimeline />
          </ErrorBoundary>
          {!running &&
            sending.map((message) => <SentMessage key={message.sentAt} text={sendingText(message)} />)}
        </div>
      </div>
    </section>
  )
}

function isChatEmpty({ conversation }: WindowState) {
  const { project, phase, turns, pendingPrompts } = conversation
  return project !== undefined && phase !== 'loading' && turns.length + pendingPrompts.length === 0
}

/** Looks like the turn that will take its place. */
function SentMessage({ text }: { text: string }) {
  return (
    <article className="turn">
      <div className="user-input">
        <p className="user-message">{text}</p>
      </div>
      <ThinkingIndicator />
    </article>
  )
}

function ChatSkeleton() {
  return (
    <div className="chat-skeleton" role="status" aria-label={t('projectShell.loading')}>
      <Skeleton width="62%" height={36} radius={14} />
      <Skeleton width="88%" height={14} />
      <Skeleton width="70%" height={14} />
    </div>
  )
}

function ChatStart({ placeholder }: { placeholder?: string }) {
  const type = useWindowState(({ conversation }) => conversation.project?.type)
  const isBegun = useWindowState(
    ({ conversation: { project } }) => project && project.preview.status !== 'waiting',
  )
  const known = !isBegun && PROJECT_TYPE_IDS.some((id) => id === type) ? type : 'other'
  return (
    <EmptyState
      fill
      title={t(isBegun ? 'projectShell.start.changeTitle' : 'projectShell.start.title')}
      description={placeholder ?? t(`projectShell.start.${known}`)}
    />
  )
}
