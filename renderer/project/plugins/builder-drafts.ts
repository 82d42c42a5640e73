import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import { NEW_PLUGIN_TITLE } from '#shared/plugins/builder/plugin-setup.ts'
import { waitForService } from '../../client/api-request.ts'
import { listArchivedConversations, listConversations } from '../../client/requests/conversations.ts'
import { createPluginSetupSession, listPluginSetupSessions } from '../../client/requests/plugin-builder.ts'
import { pluginBuilderRoute } from '../../navigation/hash-routes.ts'

/** What the Plugin Builder's agent is asked first, by workspace. */
const pendingPrompts = new Map<string, string>()
let opening: Promise<void> | undefined

/** Opens the workspace of a plugin, or one for a new plugin. A second call while it opens only adds its prompt. */
export async function openPluginBuilderDraft(pluginId?: string, { prompt }: { prompt?: string } = {}) {
  while (opening) {
    await opening
    if (prompt === undefined) return
  }
  opening = open(pluginId, prompt)
  try {
    await opening
  } finally {
    opening = undefined
  }
}

/** For a workspace that was made just now. */
export function openBuilderSession(sessionId: string, prompt?: string) {
  if (prompt !== undefined) pendingPrompts.set(sessionId, prompt)
  location.hash = pluginBuilderRoute(sessionId)
}

/** For a workspace's project that was opened on its own, as a notification does. */
export async function moveToBuilder(projectId: string, conversationId: string | undefined) {
  const session = (await listPluginSetupSessions()).find((each) => each.projectId === projectId)
  if (session) location.replace(pluginBuilderRoute(session.id, conversationId))
}

export function takePendingBuilderPrompt(sessionId: string): string | undefined {
  const prompt = pendingPrompts.get(sessionId)
  pendingPrompts.delete(sessionId)
  return prompt
}

async function open(pluginId: string | undefined, prompt: string | undefined) {
  await waitForService()
  const sessions = await listPluginSetupSessions()
  const found = pluginId
    ? sessions.find((session) => session.pluginId === pluginId)
    : await findUntouched(sessions)
  openBuilderSession((found ?? (await createPluginSetupSession(pluginId))).id, prompt)
}

/** A workspace that nobody has used yet, so that empty ones don't pile up. */
async function findUntouched(sessions: readonly PluginSetupSummary[]) {
  for (const session of sessions) {
    const { pluginId, title, status, projectId } = session
    if (pluginId || title !== NEW_PLUGIN_TITLE || status !== 'idle') continue
    const conversations = await Promise.all([
      listConversations(projectId),
      listArchivedConversations(projectId),
    ])
    if (conversations.flat().every(({ messageCount }) => messageCount === 0)) return session
  }
  return undefined
}
