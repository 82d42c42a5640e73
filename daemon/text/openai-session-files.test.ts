import { readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startOpenAIEndpoint } from '../../tests/support/agent/openai-endpoint.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { OpenAISessionFiles } from './openai-session-files.ts'

const signal = new AbortController().signal
const headers = new Headers({ authorization: 'Bearer sk-secret' })
const picture = (type = 'image/png') => ({
  type: 'input_image',
  detail: 'auto',
  image_url: `data:${type};base64,aW1hZ2U=`,
})
const body = (...images: object[]) => ({ input: [{ role: 'user', content: images }] })
const named = (id: number) => ({ type: 'input_image', detail: 'auto', file_id: `file-${id}` })

async function startFiles() {
  const openai = await startOpenAIEndpoint()
  onTestFinished(() => openai.close())
  const folder = await temporaryFolder()
  const files = new OpenAISessionFiles(folder)
  const asked: string[] = []
  const delegate: typeof fetch = (input, init) => {
    const url = input as string
    asked.push(`${init?.method ?? 'GET'} ${new URL(url).pathname}`)
    return fetch(openai.local(url), init)
  }
  return { openai, folder, files, asked, delegate }
}

/** The only record of a cache folder. */
async function onlyRecord(folder: string) {
  const [path] = (await readdir(folder, { recursive: true })).filter((name) => name.endsWith('.json'))
  return join(folder, path!)
}

test('requests at the same time share an upload, and the same bytes of another type have their own', async () => {
  const { files, openai, folder, delegate } = await startFiles()
  const [one, two] = [body(picture(), picture()), body(picture(), picture('image/webp'))]
  const [used] = await Promise.all([one, two].map((each) => files.replace(each, headers, delegate, signal)))
  expect(openai.uploads).toHaveLength(2)
  expect(used).toHaveLength(1)
  expect(one.input[0]?.content[0]).toEqual(one.input[0]?.content[1])
  for (const name of await readdir(folder, { recursive: true }))
    if (name.endsWith('.json')) expect(await readFile(join(folder, name), 'utf8')).not.toContain('sk-secret')
})

const MINUTE = 60_000

test.each([
  { record: 'a fresh file', age: 4 * MINUTE, asked: [], id: 1 },
  { record: 'an older file', age: 6 * MINUTE, asked: ['GET /v1/files/file-1'], id: 1 },
  { record: 'a file that ends soon', left: 50, asked: ['POST /v1/files'], id: 2 },
  {
    record: 'a file that OpenAI no longer has',
    age: 6 * MINUTE,
    fileId: 'file-gone',
    asked: ['GET /v1/files/file-gone', 'POST /v1/files'],
    id: 2,
  },
  { record: 'a damaged record', text: '{"id":', asked: ['POST /v1/files'], id: 2 },
])(
  '$record asks $asked',
  async ({ age = 0, left = 10_000, fileId = 'file-1', text, asked: expected, id }) => {
    const { files, folder, asked, delegate } = await startFiles()
    await files.replace(body(picture()), headers, delegate, signal)
    const path = await onlyRecord(folder)
    const expiresAt = Date.now() / 1000 + left
    const record = { id: fileId, bytes: 5, verifiedAt: Date.now() - age, expiresAt }
    await writeFile(path, text ?? JSON.stringify(record))
    asked.length = 0

    const next = body(picture())
    await files.replace(next, headers, delegate, signal)
    expect(asked).toEqual(expected)
    expect(next).toEqual(body(named(id)))
  },
)

test('a failure changes nothing, and a newer upload outlives the end of an older one', async () => {
  const { files, folder, delegate } = await startFiles()
  const request = body(picture(), picture('image/gif'))
  const failing: typeof fetch = async () => new Response('', { status: 500 })
  await expect(files.replace(request, headers, failing, signal)).rejects.toThrow(
    'OpenAI image upload failed (HTTP 500)',
  )
  expect(request).toEqual(body(picture(), picture('image/gif')))

  const [used] = await files.replace(body(picture()), headers, delegate, signal)
  await files.invalidate([{ ...used!, id: 'file-older' }])
  expect(await readdir(dirname(await onlyRecord(folder)))).toHaveLength(1)
  await files.invalidate([used!])
  expect(await readdir(dirname(used!.path))).toEqual([])
})

test('who stops waiting leaves the upload to the others', async () => {
  const { files } = await startFiles()
  const answer = Promise.withResolvers<Response>()
  const uploading = Promise.withResolvers<AbortSignal>()
  const delegate: typeof fetch = (_input, init) => {
    uploading.resolve(init!.signal!)
    return answer.promise
  }
  const leaving = new AbortController()
  const first = files.replace(body(picture()), headers, delegate, leaving.signal)
  const second = files.replace(body(picture()), headers, delegate, signal)
  const upload = await uploading.promise
  leaving.abort(new Error('Stopped'))
  await expect(first).rejects.toThrow('Stopped')
  expect(upload.aborted).toBe(false)
  answer.resolve(Response.json({ id: 'file-9', bytes: 5 }))
  expect(await second).toMatchObject([{ id: 'file-9' }])
})
