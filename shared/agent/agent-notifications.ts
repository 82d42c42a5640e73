import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'

const MAX_TEXT_LENGTH = 200

const NotificationText = Type.String({ maxLength: MAX_TEXT_LENGTH, pattern: '\\S' })
const Id = Type.String({ minLength: 1, maxLength: MAX_TEXT_LENGTH })

const AgentNotificationPreferences = Type.Object({
  enabled: Type.Boolean(),
  text: Type.Object({
    fallbackTitle: NotificationText,
    approval: NotificationText,
    question: NotificationText,
    plan: NotificationText,
    completed: NotificationText,
    failed: NotificationText,
    /** For the badge of conversations that wait. */
    waiting: NotificationText,
    /** For the badge of unread results. */
    unread: NotificationText,
  }),
})
export type AgentNotificationPreferences = Type.Static<typeof AgentNotificationPreferences>

/** The conversation on screen. */
const AgentNotificationTarget = Type.Object({ projectId: Id, conversationId: Id })
export type AgentNotificationTarget = Type.Static<typeof AgentNotificationTarget>

/** A result that the person has seen. */
const AgentResultRead = Type.Object({
  projectId: Id,
  conversationId: Id,
  epoch: Id,
  eventId: Type.Integer({ minimum: 1, maximum: Number.MAX_SAFE_INTEGER }),
})
export type AgentResultRead = Type.Static<typeof AgentResultRead>

export const DEFAULT_AGENT_NOTIFICATION_PREFERENCES: AgentNotificationPreferences = {
  enabled: true,
  text: {
    fallbackTitle: 'Brivalto',
    approval: 'Waiting for your approval',
    question: 'Has a question for you',
    plan: 'A plan is ready for your review',
    completed: 'Finished',
    failed: 'Stopped with an error',
    waiting: 'Waiting for you',
    unread: 'Unread results',
  },
}

const checkPreferences = jsonCheck(AgentNotificationPreferences)
const checkTarget = jsonCheck(AgentNotificationTarget)
const checkRead = jsonCheck(AgentResultRead)

/** `undefined` for an invalid value. Unknown keys are dropped. */
export function parseAgentNotificationPreferences(value: unknown): AgentNotificationPreferences | undefined {
  const accepted = checkPreferences(value).value
  if (!accepted) return undefined
  const { fallbackTitle, approval, question, plan, completed, failed, waiting, unread } = accepted.text
  return {
    enabled: accepted.enabled,
    text: { fallbackTitle, approval, question, plan, completed, failed, waiting, unread },
  }
}

/** Null stands for no conversation on screen. */
export function parseAgentNotificationTarget(value: unknown): AgentNotificationTarget | null | undefined {
  if (value === null) return null
  const accepted = checkTarget(value).value
  return accepted && { projectId: accepted.projectId, conversationId: accepted.conversationId }
}

export function parseAgentResultRead(value: unknown): AgentResultRead | undefined {
  const accepted = checkRead(value).value
  if (!accepted) return undefined
  const { projectId, conversationId, epoch, eventId } = accepted
  return { projectId, conversationId, epoch, eventId }
}
