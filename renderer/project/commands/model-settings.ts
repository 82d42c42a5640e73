/*
 * Changes the account profile, model, reasoning level and fast mode of the open conversation. Each
 * exported function hands `change` a request that resolves to the complete new settings, not to a
 * difference. `change` lets one request run at a time, dispatches its settings and answers true or
 * false instead of throwing.
 */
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

export function changeAccountProfile(
  projectWindow: ProjectWindow,
  runtime: AccountRuntimeId,
  profileId: string,
) {
  return change(projectWindow, async (conversationId) => {
    const reply = await setConversationAccountProfile(
      projectWindow.projectId,
      conversationId,
      runtime,
      profileId,
    )
    // Read after the reply, so settings that arrived during the request aren't overwritten with
    // older ones.
    const { settings } = projectWindow.conversation
    const { model, nativeReasoningLevel, fastMode } = reply
    const accountProfiles = { ...settings.accountProfiles, [runtime]: profileId }
    // A model in the reply brings its level and fast mode along, even when they are undefined, so
    // no value of the former model stays behind.
    return { ...settings, accountProfiles, ...(model && { model, nativeReasoningLevel, fastMode }) }
  })
}

export function changeModel(
  projectWindow: ProjectWindow,
  model: ModelRef,
  { reasoningLevel, fastMode }: { reasoningLevel?: string; fastMode?: boolean } = {},
) {
  projectWindow.notice()
  return change(projectWindow, async (conversationId) => {
    const { projectId } = projectWindow
    // The model goes first because the level and fast mode are compared with what its reply says.
    // Values that already match cost no request.
    let settings = await setConversationModel(projectId, conversationId, model)
    const isNative = isAgentRuntimeId(settings.model?.provider)
    const current = isNative ? settings.nativeReasoningLevel : settings.reasoningLevel
    if (reasoningLevel !== undefined && reasoningLevel !== current) {
      const level = await setConversationReasoning(projectId, conversationId, reasoningLevel)
      settings = { ...settings, ...(isNative ? { nativeReasoningLevel: level } : ownLevel(level)) }
    }
    // A missing fast mode counts as off: asking for `false` when nothing is stored sends nothing.
    if (fastMode !== undefined && fastMode !== (settings.fastMode ?? false)) {
      settings = await setConversationFastMode(projectId, conversationId, fastMode)
    }
    return settings
  })
}

/** `model` is the one in force, also where the conversation has none of its own yet. */
export function changeReasoningLevel(
  projectWindow: ProjectWindow,
  level: string,
  model: ModelRef | undefined,
) {
  projectWindow.notice()
  return change(projectWindow, async (conversationId) => {
    const answered = await setConversationReasoning(projectWindow.projectId, conversationId, level)
    // Without a model the result is undefined; `change` then dispatches nothing but still returns
    // true, since the level was stored.
    return model && { ...projectWindow.conversation.settings, model, ...ownLevel(answered) }
  })
}

export function changeNativeReasoningLevel(projectWindow: ProjectWindow, level: string, model: ModelRef) {
  return change(projectWindow, async (conversationId) => {
    const answered = await setConversationReasoning(projectWindow.projectId, conversationId, level)
    // The answered level is taken as it is, while `changeReasoningLevel` passes it through
    // `ownLevel`.
    return { ...projectWindow.conversation.settings, model, nativeReasoningLevel: answered }
  })
}

export function changeFastMode(projectWindow: ProjectWindow, enabled: boolean) {
  projectWindow.notice()
  return change(projectWindow, (conversationId) =>
    setConversationFastMode(projectWindow.projectId, conversationId, enabled),
  )
}

/** The window shows the new settings at once; the service's event confirms them. Returns whether they were stored. */
async function change(
  projectWindow: ProjectWindow,
  request: (conversationId: string) => Promise<ConversationSettings | undefined>,
) {
  const conversationId = projectWindow.conversation.conversation?.id
  if (!conversationId || projectWindow.state.changingSettings || isBusy(projectWindow.state)) return false
  // Both handlers return a value, so a refused request becomes `false` and the line that clears
  // `changingSettings` is still reached.
  const changingSettings = request(conversationId).then(
    (settings) => {
      // The id is the one from the start of the request, as another conversation may be open by
      // now.
      if (settings) projectWindow.dispatch({ type: 'conversation-settings', settings, conversationId })
      return true
    },
    (error) => {
      projectWindow.report(error)
      return false
    },
  )
  // No `await` lies between the check above and this line, so a second call already finds the
  // promise and returns false.
  projectWindow.set({ changingSettings })
  const isStored = await changingSettings
  projectWindow.set({ changingSettings: undefined })
  return isStored
}

/**
 * A level outside the known list gives an empty object, and spreading that keeps the earlier
 * level.
 */
function ownLevel(level: string): Pick<ConversationSettings, 'reasoningLevel'> {
  const known = AGENT_REASONING_LEVELS.find((each) => each === level)
  return known ? { reasoningLevel: known } : {}
}
