import { routePath } from '#shared/api.ts'
import { t } from '../i18n/translate.ts'
import { withRenewedToken } from './account-token.ts'
import { ApiError, ServiceUnavailableError, readApiError } from './api-error.ts'
import { authHeaders, serviceUrl } from './service-connection.ts'
import { getWorkspaceVersion, setWorkspaceVersion } from './workspace-versions.ts'
import './texts.ts'

/** Sends one request to the local service. Returns its JSON, or `undefined` for a 204. */
export async function apiRequest<Answer = void>(path: string, options: RequestInit = {}): Promise<Answer> {
  const projectId = projectOfPath(path)
  const knownVersion = projectId === undefined ? undefined : getWorkspaceVersion(projectId)
  const headers = new Headers(authHeaders())
  if (options.body != null) headers.set('content-type', 'application/json')
  if (knownVersion !== undefined) headers.set('x-workspace-version', knownVersion)
  for (const [name, value] of new Headers(options.headers)) headers.set(name, value)
  const response = await sendRequest(path, { ...options, headers })

  if (projectId !== undefined && (options.method ?? 'GET') === 'GET') {
    const version = response.headers.get('x-workspace-version')
    // A slow read must not hide a restore that happened in the meantime.
    if (version && getWorkspaceVersion(projectId) === knownVersion) setWorkspaceVersion(projectId, version)
  }
  if (!response.ok) throw await readApiError(response)
  return (response.status === 204 ? undefined : await response.json()) as Answer
}

/** A `fetch` from the service that says in a sentence when no answer came. */
export async function sendRequest(path: string, options: RequestInit): Promise<Response> {
  try {
    const response = await fetch(serviceUrl(path), options)
    const renewed = response.status === 401 ? await withRenewedToken(options) : undefined
    return renewed ? await fetch(serviceUrl(path), renewed) : response
  } catch (error) {
    // `fetch` throws a `TypeError` when no response came. An abort is passed on unchanged.
    if (error instanceof TypeError) throw new ServiceUnavailableError({ cause: error })
    throw error
  }
}

function projectOfPath(path: string): string | undefined {
  return /^\/projects\/([^/?]+)/.exec(path)?.[1]
}

const HEALTH_RETRY = 200

export async function waitForService(timeoutMs = 10_000): Promise<void> {
  const deadline = Date.now() + timeoutMs
  while (Date.now() < deadline) {
    try {
      await apiRequest(routePath('GET /health'))
      return
    } catch (error) {
      if (error instanceof ApiError && error.status === 403) throw error // a tab of an earlier start
      await new Promise((resolve) => setTimeout(resolve, HEALTH_RETRY))
    }
  }
  throw new Error(t('api.runtimeUnreachable'))
}
