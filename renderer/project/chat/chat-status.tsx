import { useState } from 'react'
import type { UserInputRequestItem } from '#shared/agent/turns.ts'
import { agentErrorText } from '../../i18n/agent-error.ts'
import { t } from '../../i18n/translate.ts'
import { markdownWords } from '../../ui/markdown/markdown-blocks.ts'
import { Announcement } from '../../ui/overlays/announcement.tsx'
import { approvalTitle, approvalWords } from '../cards/approval-texts.ts'
import { visibleRequest } from '../cards/visible-request.ts'
import type { ShownTurn } from '../conversation/conversation-state.ts'
import type { WindowState } from '../window/project-window.ts'
import { useWindowState, useWindowStates } from '../window/use-project-window.ts'
import { pendingApprovals, pendingQuestion, runningTurn } from '../window/window-values.ts'
import '../texts.ts'
import '../timeline/texts.ts'
import '../work/texts.ts'

/**
 * Tells a screen reader once, wherever the focus is, what the agent does and asks, and how the turn ended. The timeline
 * itself is no live region: it would be read word by word while it streams, and whole when it opens.
 */
export function ChatStatus() {
  const running = useWindowState((state) => runningTurn(state)?.id)
  const [followed, setFollowed] = useState(running)
  if (running && running !== followed) setFollowed(running)
  const { id, text } = useWindowStates((state) => statusOf(state, followed))
  return (
    <Announcement>
      {/* A new element is announced even when its text is that of the one before. */}
      <div key={id}>
        {text?.split('\n').map((line, at) => (
          <p key={at}>{line}</p>
        ))}
      </div>
    </Announcement>
  )
}

interface Status {
  id?: string
  text?: string
}

/** Only a turn that this window has seen running is reported, not the end of a conversation that is opened. */
function statusOf(state: WindowState, followed: string | undefined): Status {
  const approval = pendingApprovals(state)[0] ?? state.conversation.nativeActivity?.approvals[0]
  if (approval) {
    const request = visibleRequest(approval.request)
    return { id: approval.requestId, text: `${approvalTitle(request)}\n${approvalWords(request)}` }
  }

  const question = pendingQuestion(state)
  if (question) {
    const asked = t('chatStatus.question', { question: question.questions[0]?.prompt })
    const { requestId, autoAnswerAt } = question
    const text = [
      writtenBefore(question, runningTurn(state)!),
      asked,
      autoAnswerAt && t('chatStatus.answersItself'),
    ]
    return { id: requestId, text: text.filter(Boolean).join('\n') }
  }

  const turn = state.conversation.turns.findLast(({ id }) => id === followed)
  if (!turn) return {}
  return { id: `${turn.id} ${turn.status}`, text: turnText(turn) }
}

/** What the agent wrote since its last question often explains the next. */
function writtenBefore(question: UserInputRequestItem, { items }: ShownTurn): string {
  const before = items.slice(0, items.indexOf(question))
  const last = before.findLast(({ type }) => type === 'agentMessage' || type === 'userInputRequest')
  return last?.type === 'agentMessage' ? markdownWords(last.text) : ''
}

function turnText({ status, items }: ShownTurn): string {
  const messages = items.filter((item) => item.type === 'agentMessage')
  switch (status) {
    case 'inProgress':
      return t('chatStatus.working')
    case 'cancelled':
      return t('timeline.stopped')
    case 'interrupted':
      return t('timeline.interrupted')
    case 'failed': {
      const { title, message } = agentErrorText(messages.findLast(({ error }) => error)?.error ?? {})
      return `${title}. ${message}`
    }
    case 'completed': {
      const answers = messages.filter(({ phase }) => phase === 'final_answer')
      return answers.map(({ text }) => markdownWords(text)).join(' ') || t('timeline.noAnswer')
    }
  }
}
