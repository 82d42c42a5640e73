import { isAgentRuntimeId, type AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ConversationSettings } from '#shared/agent/conversation-view.ts'
import { AGENT_REASONING_LEVELS } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import {
  setConversationAccountProfile,
  setConversationFastMode,
  setConversationModel,
  setConversationReasoning,
} from '../../client/requests/conversations.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { isBusy } from '../window/window-values.ts'

export function changeAccountProfile(window: ProjectWindow, runtime: AccountRuntimeId, profileId: string) {
  return change(window, async (conversationId) => {
    const reply = await setConversationAccountProfile(window.projectId, conversationId, runtime, profileId)
    const { settings } = window.conversation
    const { model, nativeReasoningLevel, fastMode } = reply
    const accountProfiles = { ...settings.accountProfiles, [runtime]: profileId }
    return { ...settings, accountProfiles, ...(model && { model, nativeReasoningLevel, fastMode }) }
  })
}

export function changeModel(
  window: ProjectWindow,
  model: ModelRef,
  { reasoningLevel, fastMode }: { reasoningLevel?: string; fastMode?: boolean } = {},
) {
  window.notice()
  return change(window, async (conversationId) => {
    const { projectId } = window
    let settings = await setConversationModel(projectId, conversationId, model)
    const isNative = isAgentRuntimeId(settings.model?.provider)
    const current = isNative ? settings.nativeReasoningLevel : settings.reasoningLevel
    if (reasoningLevel !== undefined && reasoningLevel !== current) {
      const level = await setConversationReasoning(projectId, conversationId, reasoningLevel)
      settings = { ...settings, ...(isNative ? { nativeReasoningLevel: level } : ownLevel(level)) }
    }
    if (fastMode !== undefined && fastMode !== (settings.fastMode ?? false)) {
      settings = await setConversationFastMode(projectId, conversationId, fastMode)
    }
    return settings
  })
}

/** `model` is the one in force, also where the conversation has none of its own yet. */
export function changeReasoningLevel(window: ProjectWindow, level: string, model: ModelRef | undefined) {
  window.notice()
  return change(window, async (conversationId) => {
    const answered = await setConversationReasoning(window.projectId, conversationId, level)
    return model && { model, ...ownLevel(answered) }
  })
}

export function changeNativeReasoningLevel(window: ProjectWindow, level: string, model: ModelRef) {
  return change(window, async (conversationId) => {
    const { fastMode } = window.conversation.settings
    const answered = await setConversationReasoning(window.projectId, conversationId, level)
    return { model, nativeReasoningLevel: answered, ...(fastMode && { fastMode }) }
  })
}

export function changeFastMode(window: ProjectWindow, enabled: boolean) {
  window.notice()
  return change(window, (conversationId) =>
    setConversationFastMode(window.projectId, conversationId, enabled),
  )
}

/** The window shows the new settings at once; the service's event confirms them. */
async function change(
  window: ProjectWindow,
  request: (conversationId: string) => Promise<ConversationSettings | undefined>,
) {
  const conversationId = window.conversation.conversation?.id
  if (!conversationId || window.state.changingSettings || isBusy(window.state)) return
  window.set({ changingSettings: true })
  try {
    const settings = await request(conversationId)
    if (settings) window.dispatch({ type: 'conversation-settings', settings, conversationId })
  } catch (error) {
    window.report(error)
  } finally {
    window.set({ changingSettings: false })
  }
}

function ownLevel(level: string): Pick<ConversationSettings, 'reasoningLevel'> {
  const known = AGENT_REASONING_LEVELS.find((each) => each === level)
  return known ? { reasoningLevel: known } : {}
}
