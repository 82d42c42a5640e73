import { readdir, readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { isDeepSeekFileModel } from './file-models.ts'
import { DeepSeekImageFiles } from './index.ts'

const OFFICIAL = 'https://api.deepseek.com'
const PICTURE = 'data:image/jpg;base64,aW1hZ2Ux'
const OTHER = 'data:image/png;base64,aW1hZ2Uy'

/** A local server for DeepSeek's chat and files APIs. `fail` answers a path once with a status. */
async function startDeepSeek() {
  const bodies: string[] = []
  const uploads: FormData[] = []
  const failures: { path: string; status: number; error?: object }[] = []
  const server = createServer((request, response) => {
    void (async () => {
      const body = await buffer(request)
      const path = request.url!
      const send = (status: number, value: object) =>
        response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
      if (path === '/chat/completions') bodies.push(body.toString())
      const failure = failures.findIndex((each) => each.path === path)
      if (failure !== -1) {
        const [{ status, error = {} } = { status: 500 }] = failures.splice(failure, 1)
        return send(status, { error })
      }
      if (path !== '/files') return send(200, {})
      const headers = { 'content-type': request.headers['content-type']! }
      const form = await new Response(new Uint8Array(body), { headers }).formData()
      uploads.push(form)
      const expiry = Date.now() / 1000 + 604_800
      return send(200, {
        id: `file-api-${uploads.length}`,
        bytes: (form.get('file') as File).size,
        expires_at: expiry,
      })
    })()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const local = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const folder = await temporaryFolder()
  const send = new DeepSeekImageFiles(folder).wrapFetch((input, init) =>
    input instanceof Request
      ? fetch(new Request(input.url.replace(OFFICIAL, local), input), init)
      : fetch(String(input).replace(OFFICIAL, local), init),
  )
  return {
    folder,
    bodies,
    uploads,
    fail: (path: string, status: number, error?: object) =>
      void failures.push({ path, status, ...(error && { error }) }),
    ask: (images: string[], authorization: string | undefined = 'Bearer key') =>
      send(`${OFFICIAL}/chat/completions`, {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...(authorization && { authorization }) },
        body: request(images.map((url) => ({ type: 'image_url', image_url: { url } }))),
      }),
  }
}

const request = (content: object[]) => JSON.stringify({ messages: [{ role: 'user', content }] })
const file = (id: number) => ({ type: 'file', file_id: `file-api-${id}` })

test('each image is uploaded once for an account, and named where it occurs', async () => {
  const { ask, bodies, uploads, folder } = await startDeepSeek()
  await ask([PICTURE, OTHER, PICTURE])
  expect(uploads).toHaveLength(2)
  const types = uploads.map((form) => (form.get('file') as File).type)
  expect(types.toSorted()).toEqual(['image/jpeg', 'image/png'])
  const [first, second, third] = JSON.parse(bodies[0]!).messages[0].content
  expect(first).toEqual(third)
  expect([first, second]).toEqual(expect.arrayContaining([file(1), file(2)]))

  await ask([PICTURE])
  expect(uploads).toHaveLength(2)
  await ask([PICTURE], 'Bearer another key')
  expect(uploads).toHaveLength(3)

  const accounts = await readdir(folder)
  expect(accounts).toHaveLength(2)
  const [record] = await readdir(join(folder, accounts[0]!))
  expect(await readFile(join(folder, accounts[0]!, record!), 'utf8')).not.toContain('key')
})

test.each([
  { error: { message: 'file-api-1 was not found' }, status: 400 },
  { error: { message: 'file_id is invalid' }, status: 422 },
])('a file that DeepSeek refuses with "$error.message" is uploaded again', async ({ error, status }) => {
  const { ask, bodies, fail } = await startDeepSeek()
  fail('/chat/completions', status, error)
  expect((await ask([PICTURE])).status).toBe(200)
  expect(bodies).toEqual([request([file(1)]), request([file(2)])])
})

test('another refusal is the answer', async () => {
  const { ask, bodies, fail } = await startDeepSeek()
  fail('/chat/completions', 400, { message: 'Too many files for this model: file-api-9 not found' })
  expect((await ask([PICTURE])).status).toBe(400)
  expect(bodies).toHaveLength(1)
})

test('images travel inline while the files interface is away', async () => {
  const { ask, bodies, fail } = await startDeepSeek()
  fail('/files', 503)
  expect((await ask([PICTURE])).status).toBe(200)
  expect(bodies).toEqual([request([{ type: 'image_url', image_url: { url: PICTURE } }])])
})

test.each([
  {
    images: Array.from({ length: 601 }, () => PICTURE),
    message:
      'DeepSeek accepts at most 600 images / 200 MiB of image files per request. No images were removed.',
  },
  {
    images: ['data:image/svg+xml;base64,aW1hZ2Ux'],
    message: 'Invalid inline image; the original image was retained locally.',
  },
  { authorization: '', message: "DeepSeek image upload requires the request's Authorization header." },
  {
    status: 401,
    message: 'DeepSeek image upload failed (HTTP 401); the original content was retained locally.',
  },
])('nothing is sent: $message', async ({ images = [PICTURE], authorization, status, message }) => {
  const { ask, bodies, fail } = await startDeepSeek()
  if (status) fail('/files', status)
  const answer = await ask(images, authorization)
  expect(answer.status).toBe(400)
  expect(await answer.json()).toMatchObject({ error: { message: `Brivalto: ${message}` } })
  expect(bodies).toEqual([])
})

test.each([
  { baseUrl: `${OFFICIAL}/v1/`, takes: true },
  { baseUrl: `${OFFICIAL}/beta`, takes: true },
  { baseUrl: OFFICIAL, api: 'anthropic-messages', takes: false },
  { baseUrl: `${OFFICIAL}/v2`, takes: false },
  { baseUrl: `${OFFICIAL}/v1?key=1`, takes: false },
  { baseUrl: `${OFFICIAL}:8443/v1`, takes: false },
  { baseUrl: 'https://name@api.deepseek.com', takes: false },
  { baseUrl: undefined, takes: false },
])('$baseUrl $api takes files: $takes', ({ baseUrl, api = 'openai-completions', takes }) => {
  expect(isDeepSeekFileModel({ api, ...(baseUrl && { baseUrl }) })).toBe(takes)
})
