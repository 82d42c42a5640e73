/*
 * Exercises attachment uploads through the HTTP route and then the store directly, on real files
 * in temporary folders. Each store test builds its own server, so cached usage and folders aren't
 * shared between tests. Uploads go in by request, the reply is handed to the store as a message
 * would name it, and the disk is inspected or altered between the two. The last table checks type
 * detection alone, without a server.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { acceptBodyTypes } from '../../core/http/body-types.ts'
import { createHttpServer } from '../../core/http/http-server.ts'
import { detectAttachment } from './attachment-type.ts'
import { AgentAttachmentStore } from './index.ts'
import { attachmentRoutes } from './routes.ts'

/**
 * The 8-byte PNG signature and the start of its header chunk: 16 bytes, just what detection reads,
 * and the `size` expected below.
 */
const PNG = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex')

async function attachmentServer() {
  const workspacePath = await temporaryFolder()
  const project = { id: 'game', workspacePath } as ProjectRecord
  const attachments = new AgentAttachmentStore()
  const server = createHttpServer()
  acceptBodyTypes(server)
  attachmentRoutes(server, {
    projects: { get: (id) => (id === project.id ? project : undefined) },
    attachments,
  })
  // A batch id is drawn for each call unless one is passed, so two uploads share a batch only when
  // the test says so.
  const upload = async (relativePath: string, body: Buffer | string, batchId = randomUUID()) => {
    const response = await server.inject({
      method: 'POST',
      url: '/projects/game/attachments',
      query: { batchId, name: 'file', relativePath },
      headers: { 'content-type': 'application/vnd.brivalto.attachment' },
      payload: body,
    })
    return { status: response.statusCode, reply: response.json() }
  }
  const folder = join(workspacePath, '.brivalto/local/attachments')
  return { project, attachments, upload, folder }
}

test('an uploaded folder reaches the agent by its paths, and the model sees its images', async () => {
  const { project, attachments, upload, folder } = await attachmentServer()
  const batchId = randomUUID()
  // Backslashes become slashes and the leading one is dropped, so this is stored as
  // `art/hero.png`; the name comes from that path, not from the `name` in the query.
  const image = await upload('\\art\\hero.png', PNG, batchId)
  const notes = await upload('art/notes.txt', 'Make it blue', batchId)
  expect(image).toEqual({
    status: 201,
    reply: {
      id: expect.any(String),
      batchId,
      name: 'hero.png',
      relativePath: 'art/hero.png',
      size: 16,
      kind: 'image',
      mediaType: 'image/png',
    },
  })

  const resolved = await Promise.all([image, notes].map(({ reply }) => attachments.resolve(project, reply)))
  expect(await Promise.all(resolved.map((file) => attachments.promptImage(file)))).toEqual([
    { name: 'art/hero.png', mediaType: 'image/png', data: PNG.toString('base64') },
    undefined,
  ])
  const context = attachments.promptContext(resolved)
  // The file list is JSON on the fourth line of the block.
  expect(JSON.parse(context.split('\n')[3]!).files[1]).toEqual({
    name: 'notes.txt',
    relativePath: 'art/notes.txt',
    size: 12,
    kind: 'text',
    mediaType: 'text/plain',
    path: `.brivalto/local/attachments/${batchId}/files/art/notes.txt`,
  })

  await attachments.claim(project, resolved)
  expect((await readdir(join(folder, batchId))).sort()).toEqual(['.claimed', '.staging', 'files', 'metadata'])
  // The received file was moved to `files`, so nothing is left in staging.
  expect(await readdir(join(folder, batchId, '.staging'))).toEqual([])
})

test.each([
  { path: 'a/../b.txt', body: 'x', status: 400, message: 'Invalid attachment path' },
  { path: 'a/.env.local', body: 'x', status: 400, message: 'Invalid attachment path' },
  { path: 'node_modules/a.js', body: 'x', status: 400, message: 'Invalid attachment path' },
  { path: 'empty.txt', body: '', status: 400, message: 'Attachment is empty' },
])('$path is refused: $message', async ({ path, body, ...refusal }) => {
  const { upload } = await attachmentServer()
  const { status, reply } = await upload(path, body)
  expect({ status, message: reply.error }).toEqual(refusal)
})

test('the same path twice in one batch is refused, and leaves the first file', async () => {
  const { project, attachments, upload } = await attachmentServer()
  const batchId = randomUUID()
  const first = await upload('a.txt', 'one', batchId)
  const second = await upload('a.txt', 'two', batchId)
  expect(second.reply.error).toBe('The folder contains duplicate file “a.txt”')
  expect(await attachments.resolve(project, first.reply)).toMatchObject({ size: 3 })
  // Without a batch id it lands in a new batch, where the path is free.
  expect(await upload('a.txt', 'two')).toMatchObject({ status: 201 })
})

test('a stored file that was changed, replaced by a link or removed is not sent', async () => {
  const { project, attachments, upload, folder } = await attachmentServer()
  const { reply } = await upload('a.txt', 'one')
  const path = join(folder, reply.batchId, 'files/a.txt')

  // Seven bytes in place of the recorded three.
  await writeFile(path, 'changed')
  await expect(attachments.resolve(project, reply)).rejects.toThrow('Invalid stored attachment')
  await rm(path)
  await expect(attachments.resolve(project, reply)).rejects.toThrow(
    'Attachment content is no longer available',
  )
  // The link itself is examined, not its target, so it fails as not being a regular file whatever
  // it points to.
  await symlink('/etc/hostname', path)
  await expect(attachments.resolve(project, reply)).rejects.toThrow('Invalid stored attachment')
  // With the batch goes its metadata, which is read before the file; hence the other message.
  await rm(join(folder, reply.batchId), { recursive: true })
  await expect(attachments.resolve(project, reply)).rejects.toThrow('Attachment is no longer available')
})

test('a new batch removes day-old ones that no message used', async () => {
  const { project, attachments, upload, folder } = await attachmentServer()
  const [sent, forgotten] = [await upload('a.txt', 'one'), await upload('a.txt', 'one')]
  await attachments.claim(project, [await attachments.resolve(project, sent.reply)])
  const yesterday = new Date(Date.now() - 25 * 60 * 60 * 1000)
  // Set after the claim, because writing the marker renews the folder's time. At 25 hours both are
  // past the 24-hour limit, and only the marker tells them apart.
  for (const { reply } of [sent, forgotten]) await utimes(join(folder, reply.batchId), yesterday, yesterday)

  // The clean-up runs only for a batch the store hasn't counted yet, so this upload uses a new
  // one.
  const latest = await upload('b.txt', 'two')
  expect(new Set(await readdir(folder))).toEqual(new Set([sent.reply.batchId, latest.reply.batchId]))
})

test('a link in the place of the attachments folder is not followed', async () => {
  const { upload, folder } = await attachmentServer()
  const elsewhere = await temporaryFolder()
  await mkdir(join(elsewhere, 'photos'))
  // Dated 1970, the folder would be removed as a stale batch if the clean-up went through the
  // link.
  await utimes(join(elsewhere, 'photos'), 0, 0)
  await mkdir(join(folder, '..'), { recursive: true })
  await symlink(elsewhere, folder)
  expect(await upload('a.txt', 'one')).toMatchObject({ status: 409 })
  expect(await readdir(elsewhere)).toEqual(['photos'])
})

test('a batch takes at most 1,000 files', async () => {
  const { upload, folder } = await attachmentServer()
  const batchId = randomUUID()
  // The files are written straight to disk; the store doesn't know the batch yet, so it counts
  // them there, and the next file would be the 1,001st.
  await mkdir(join(folder, batchId, 'files'), { recursive: true })
  await Promise.all(
    Array.from({ length: 1000 }, (_, index) => writeFile(join(folder, batchId, 'files', `${index}`), 'x')),
  )
  expect(await upload('more.txt', 'x', batchId)).toMatchObject({
    status: 413,
    reply: { error: 'Attach at most 1,000 files at a time' },
  })
})

// A png name with JPEG bytes is a JPEG, and with plain text it is binary; docx and SVG are settled
// by extension, so their bytes aren't read.
test.each([
  { name: 'a.png', start: 'ffd8ffe0', type: { kind: 'image', mediaType: 'image/jpeg' } },
  { name: 'a.png', start: Buffer.from('text').toString('hex'), type: { kind: 'binary' } },
  {
    name: 'a.txt',
    start: Buffer.from('BM1').toString('hex'),
    type: { kind: 'image', mediaType: 'image/bmp' },
  },
  { name: 'a.docx', start: '504b0304', type: { kind: 'document' } },
  { name: 'a.SVG', start: '3c', type: { kind: 'image', mediaType: 'image/svg+xml' } },
  { name: 'a', start: '1f8b08', type: { kind: 'archive', mediaType: 'application/gzip' } },
])('$name beginning with $start is $type.kind', ({ name, start, type }) => {
  expect(detectAttachment(name, Buffer.from(start, 'hex'))).toEqual(type)
})
