import type {
  DraftCaptureAnswer,
  DraftIconChange,
  DraftRunBody,
  DraftRunTarget,
} from '#shared/plugins/builder/api.ts'
import { notifyPluginsChanged } from '../plugin-changes.ts'
import { request } from '../request.ts'

// Workspaces of the Plugin Builder, in which an agent makes or changes a plugin.

/** For an installed plugin, or for a new one. */
export function createPluginSetupSession(pluginId?: string) {
  return request('POST /plugins/setup-sessions', { body: { pluginId, mode: pluginId ? 'edit' : 'create' } })
}

export function listPluginSetupSessions() {
  return request('GET /plugins/setup-sessions')
}

export function getPluginSetupSession(id: string) {
  return request('GET /plugins/setup-sessions/:id', { params: { id } })
}

export function deletePluginSetupSession(id: string) {
  return request('DELETE /plugins/setup-sessions/:id', { params: { id } })
}

export function getPluginDraft(id: string) {
  return request('GET /plugins/setup-sessions/:id/draft', { params: { id } })
}

export function setPluginDraftIcon(id: string, body: DraftIconChange) {
  return request('PUT /plugins/setup-sessions/:id/icon', { params: { id }, body })
}

/** The revision is the one that the person looked at. */
export async function installPluginDraft(id: string, revision: string) {
  const summary = await request('POST /plugins/setup-sessions/:id/install', {
    params: { id },
    body: { revision },
  })
  notifyPluginsChanged()
  return summary
}

export function testPluginDraftMcpServer(id: string, server: string, revision: string) {
  return request('POST /plugins/setup-sessions/:id/test/:server', {
    params: { id, server },
    body: { revision },
  })
}

export function runDraftPageCommand(id: string, command: string, input?: unknown) {
  return request('POST /plugins/setup-sessions/:id/page-commands', {
    params: { id },
    body: { command, input },
  })
}

/** Gives the Builder's agent the picture of a panel that it asked for. */
export function sendDraftCapture(id: string, captureId: string, body: DraftCaptureAnswer) {
  return request('POST /plugins/setup-sessions/:id/captures/:request', {
    params: { id, request: captureId },
    body,
  })
}

export function allowDraftRun(id: string, key: string) {
  return request('POST /plugins/setup-sessions/:id/allow-run', { params: { id }, body: { key } })
}

/** Aborting the request ends the run, without waiting for its end. */
export function runPluginDraft(id: string, target: DraftRunTarget, input: unknown, signal: AbortSignal) {
  const body: DraftRunBody = { ...target, input }
  return request('POST /plugins/setup-sessions/:id/run', { params: { id }, body, signal })
}

/** The run then answers, once its host has ended and the project's files are free. */
export function stopPluginDraft(id: string) {
  return request('DELETE /plugins/setup-sessions/:id/run', { params: { id } })
}
