import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import {
  BUILTIN_CLOUD_CATALOG,
  HYPER3D_CONNECTION_ID,
  type CloudQuota,
} from '#shared/media/model3d/cloud-models.ts'
import { makeGlb } from './glb.ts'

/** The body of `PUT /cloud/session` for the account that the server knows. */
export const CLOUD_SESSION = { accessToken: 'made-up-cloud-token', userId: 'user-1' }

type Step = 'catalog' | 'quotas' | 'jobs' | 'submit' | 'status' | 'result'
/** Replaces one answer: a status, a closed connection, or a function that answers itself or calls `answer` later. */
type Fault = number | 'hang up' | ((response: ServerResponse, answer: () => void) => unknown)

/**
 * Speaks the account cloud's 3D protocol; give a service its `url` as `CLOUD_API_URL`. A job succeeds at once unless
 * `states` says otherwise. A submission is paid for when it arrives, also when a fault loses its answer.
 */
export async function startCloudServer() {
  const cloud = await serveCloud()
  onTestFinished(() => cloud[Symbol.dispose]())
  return cloud
}

/** The same server outside a test. Close it with `using`. */
export async function serveCloud() {
  const cloud = {
    url: '',
    model: await makeGlb(),
    /** Who the quotas belong to. */
    userId: CLOUD_SESSION.userId,
    quota: {
      provider: HYPER3D_CONNECTION_ID,
      availability: 'ready',
      unit: 'credits',
      personal: { remaining: 5, limit: 5, reserved: 0, resetsAt: '2030-01-01T00:00:00.000Z' },
    } as CloudQuota,
    /** What the next submission and status requests say of the job, one each. */
    states: [] as { status: string; pollAfterMs?: unknown; message?: string }[],
    /** For the next requests of a step, one each. */
    faults: {} as Partial<Record<Step, Fault[]>>,
    requests: [] as { step: Step; token: string | undefined }[],
    /** One for each idempotency key. */
    paidJobs: [] as { id: string; key: unknown; body: unknown }[],
    count: (step: Step) => cloud.requests.filter((request) => request.step === step).length,
  }

  function submit(key: unknown, body: string) {
    const id = `job-${cloud.paidJobs.length + 1}`
    const earlier = cloud.paidJobs.find((job) => job.key === key)
    if (!earlier) cloud.paidJobs.push({ id, key, body: JSON.parse(body) })
    return earlier?.id ?? id
  }

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const step = stepOf(request)
    const token = request.headers.authorization?.replace('Bearer ', '')
    const json = (status: number, value: unknown) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    if (!step) return json(404, { message: 'No such route' })
    if (!token) return json(401, { message: 'Sign in again' })

    const body = await text(request)
    cloud.requests.push({ step, token })
    const id =
      step === 'submit' ? submit(request.headers['idempotency-key'], body) : request.url!.split('/')[4]
    const quotas = structuredClone({ userId: cloud.userId, quotas: [cloud.quota] })
    const answer = () => {
      if (step === 'catalog') json(200, BUILTIN_CLOUD_CATALOG)
      else if (step === 'quotas') json(200, quotas)
      else if (step === 'jobs')
        json(
          200,
          cloud.paidJobs.map(({ id }) => ({ id, status: 'succeeded' })),
        )
      else if (!cloud.paidJobs.some((job) => job.id === id)) json(404, { message: 'No such job' })
      else if (step === 'result')
        response.writeHead(200, { 'content-type': 'model/gltf-binary' }).end(cloud.model)
      else json(200, { id, status: 'succeeded', ...cloud.states.shift() })
    }

    const fault = cloud.faults[step]?.shift()
    if (fault === undefined) return answer()
    if (fault === 'hang up') return response.destroy()
    return typeof fault === 'number'
      ? json(fault, { message: `Refused with ${fault}` })
      : fault(response, answer)
  }

  const server = createServer((request, response) => void handle(request, response)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  cloud.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return Object.assign(cloud, { [Symbol.dispose]: () => server.close().closeAllConnections() })
}

function stepOf({ method, url = '' }: IncomingMessage): Step | undefined {
  if (method === 'POST') return url === '/v1/cloud/3d/jobs' ? 'submit' : undefined
  if (url.startsWith('/v1/cloud/jobs/')) return url.endsWith('/result') ? 'result' : 'status'
  const steps: Record<string, Step> = {
    '/v1/cloud/catalog': 'catalog',
    '/v1/me/quotas': 'quotas',
    '/v1/cloud/jobs': 'jobs',
  }
  return steps[url]
}
