import { once } from 'node:events'
import { request as httpRequest, type IncomingMessage, type RequestOptions } from 'node:http'
import { pipeline, type Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import type { ServiceRuntime } from '#shared/core/runtime-service.ts'

type Service = Pick<ServiceRuntime, 'url' | 'token'>
type Options = Pick<RequestOptions, 'method' | 'signal'> & {
  headers?: Record<string, string>
  body?: Readable
}

/** A request to the local service, with its whole reply. */
export async function askService(service: Service, path: string, options?: Options) {
  const response = await openServiceReply(service, path, options)
  const status = response.statusCode!
  return { ok: status < 300, status, headers: response.headers, body: await text(response) }
}

/**
 * The same with the reply as a stream; destroy it to abort. Not `fetch`, which would cost the idle shell 20 MB and
 * gives up on a build that takes five minutes.
 */
export async function openServiceReply(
  { url, token }: Service,
  path: string,
  { body, ...options }: Options = {},
): Promise<IncomingMessage> {
  const headers = { ...options.headers, authorization: `Bearer ${token}` }
  const request = httpRequest(url + path, { ...options, headers, agent: false })
  if (body) pipeline(body, request, () => {}) // a failure destroys the request, which reports it
  else request.end()
  request.on('error', () => {}) // once there is a reply, its stream reports the failure
  return ((await once(request, 'response')) as [IncomingMessage])[0]
}
