import { createReadStream } from 'node:fs'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import type { ServiceRuntime } from '#shared/core/runtime-service.ts'
import { gameRecordingFileName, type SavedGameRecording } from '#shared/game/game-recording.ts'
import { askService } from '../service/ask-service.ts'
import type { RecordingFile } from './game-recorder.ts'

/** Where the project's game plays. Its preview is started unless it runs. */
export async function resolvePlayerTarget(service: ServiceRuntime, projectId: string) {
  const path = `/projects/${encodeURIComponent(projectId)}`
  const headers = await workspaceHeaders(service, path)
  const preview = await askService(service, `${path}/preview?reuse=1`, { method: 'POST', headers })
  const { url, title } = readAnswer(preview, ['url', 'title'], 'The game server could not start.')
  return { url, title }
}

/** Adds a recording to the project's media, streamed from disk. */
export async function saveGameRecording(
  service: ServiceRuntime,
  file: RecordingFile,
  projectId: string,
): Promise<SavedGameRecording> {
  const { title, extension, mediaType, duration, bytes } = file
  const project = `/projects/${encodeURIComponent(projectId)}`
  const query = new URLSearchParams({ name: gameRecordingFileName(title, new Date(), extension), mediaType })
  const response = await askService(service, `${project}/media?${query.toString()}`, {
    method: 'POST',
    headers: { ...(await workspaceHeaders(service, project)), 'content-type': 'application/octet-stream' },
    body: createReadStream(file.path),
  })
  const { path } = readAnswer(response, ['path'], 'The recording could not be saved to the project.')
  return { path, name: path.split('/').at(-1)!, duration, bytes }
}

/** Without the present version, a request that writes is refused after the first undo. */
async function workspaceHeaders(service: ServiceRuntime, project: string) {
  const response = await askService(service, project)
  readAnswer(response, [], 'The project could not be loaded.')
  return { 'x-workspace-version': String(response.headers['x-workspace-version'] ?? '0') }
}

/** The answer's texts of these names; without them it fails with the service's own sentence. */
function readAnswer<Field extends string>(
  response: { ok: boolean; body: string },
  fields: Field[],
  fallback: string,
) {
  const answer = asRecord(parseJson(response.body))
  const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
  if (response.ok && fields.every((field) => isText(answer[field]))) return answer as Record<Field, string>
  throw new Error([answer.message, answer.error].find(isText) ?? fallback)
}
