/*
 * Checks which images of a conversation reach a model request, which are left out, and what stands
 * in their place. `playtested` writes a conversation into an in-memory session file and returns
 * its image ids, and `startSession` runs a built-in session on that file against a test endpoint
 * that records the request bodies. `wireImages` then reads the ids back out of those bodies, so
 * that they can be compared with the ids from the file. The later tests call `SessionImages`
 * directly, with no endpoint between.
 */
import type { ImageContent, Message, ToolResultMessage } from '@earendil-works/pi-ai'
import { SessionManager } from '@earendil-works/pi-coding-agent'
import sharp from 'sharp'
import { describe, expect, onTestFinished, test } from 'vitest'
import { startBuiltInSession } from '../../../tests/support/agent/built-in-session.ts'
import { startModelEndpoint } from '../../../tests/support/agent/model-endpoint.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { sessionRequests } from '../session-requests.ts'
import { budgetFailureExtension } from './image-budget.ts'
import { IMAGE_OFFLOAD_ENTRY, SessionImages } from './index.ts'
import { imageText, wireImages } from './wire-images.ts'

/**
 * A PNG of one pixel whose red value is the given number, so different numbers from 0 to 255 give
 * images that can be told apart.
 */
const dot = (color: number) =>
  sharp({ create: { width: 1, height: 1, channels: 3, background: { r: color, g: 0, b: 0 } } })
    .png()
    .toBuffer()

async function image(color: number): Promise<ImageContent> {
  return { type: 'image', mimeType: 'image/png', data: (await dot(color)).toString('base64') }
}

/** A conversation in which the agent looked at its game once for every image. */
async function playtested(file: SessionManager, images: ImageContent[], toolName = 'game_use') {
  file.appendMessage({ role: 'user', content: 'Play it', timestamp: 1 })
  // Every image gets a tool call and its result, in that order and with the same `toolCallId`.
  // Timestamps keep rising: image 0 takes 2 and 3, image 1 takes 4 and 5.
  const ids = images.map((picture, at) => {
    const toolCallId = `call_${at}`
    file.appendMessage({
      role: 'assistant',
      content: [{ type: 'toolCall', id: toolCallId, name: toolName, arguments: {} }],
      api: 'openai-completions',
      provider: 'test',
      model: 'scripted',
      usage: {
        input: 0,
        output: 0,
        cacheRead: 0,
        cacheWrite: 0,
        totalTokens: 0,
        cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
      },
      stopReason: 'toolUse',
      timestamp: 2 * at + 2,
    })
    const result: ToolResultMessage = {
      role: 'toolResult',
      toolCallId,
      toolName,
      content: [{ type: 'text', text: 'Read image file [image/png]' }, picture],
      isError: false,
      timestamp: 2 * at + 3,
    }
    // An image id is the id of the message's entry plus the image's place among the images of that
    // message. The text block before the picture isn't counted, so the picture at content index 1
    // is still `:0`.
    return `${file.appendMessage(result)}:0`
  })
  return ids
}

async function startSession(api: string, file: SessionManager) {
  const folder = await temporaryFolder()
  const endpoint = await startModelEndpoint()
  // Registers the cleanup with the running test, so the endpoint closes after a failure too. This
  // helper can therefore only be called from inside a test.
  onTestFinished(() => endpoint.close())
  // The path that each interface expects in its base URL. The fallback needs `??`: with `||`, the
  // empty path for `anthropic-messages` would turn into `/v1`.
  const base = { 'anthropic-messages': '', 'google-generative-ai': '/v1beta' }[api] ?? '/v1'
  const session = await startBuiltInSession({
    folder,
    baseUrl: endpoint.origin + base,
    api,
    file,
    requestFailures: budgetFailureExtension,
    requestHandling: sessionRequests({ agentDirectory: folder, transportMode: () => 'auto' }),
  })
  return { session, endpoint }
}

const APIS = ['openai-completions', 'openai-responses', 'anthropic-messages', 'google-generative-ai']

test.each(APIS)('%s: a long playtest goes without its oldest images, and stays so', async (api) => {
  const file = SessionManager.inMemory()
  const ids = await playtested(file, await Promise.all(Array.from({ length: 70 }, (_, at) => image(at))))
  const { session, endpoint } = await startSession(api, file)

  await session.prompt('Go on')
  const [first] = endpoint.prompts
  // Of 70 images the newest 32 remain, those at 38 to 69. Comparing ids rather than a count also
  // proves that each label still stands before its own image.
  expect(wireImages(first?.body).map(({ id }) => id)).toEqual(ids.slice(-32))
  expect(JSON.stringify(first?.body)).toContain(
    `[Image omitted from model context. Session image: ${ids[0]}.`,
  )
  // Reads the offload entries from the current branch of the file, as that is where a decision has
  // to be recorded to outlast a request.
  const decisions = () =>
    file
      .getBranch()
      .flatMap((entry) =>
        entry.type === 'custom' && entry.customType === IMAGE_OFFLOAD_ENTRY ? [entry.data] : [],
      )
  expect(decisions()).toEqual([{ scope: 'inline', images: ids.slice(0, 38) }])

  await session.prompt('And on')
  expect(wireImages(endpoint.prompts[1]?.body)).toHaveLength(32)
  // The second prompt reuses the recorded decision: 70 - 38 is still 32 images, so no second entry
  // is written.
  expect(decisions()).toHaveLength(1)
})

test('a provider that finds a request too large gets one image less, once', async () => {
  const file = SessionManager.inMemory()
  const ids = await playtested(file, await Promise.all([1, 2, 3].map(image)))
  const { session, endpoint } = await startSession('openai-completions', file)
  endpoint.failNext(413)
  await session.prompt('Go on')
  // The refused request counts as a prompt too: it carried 3 images, and the repeated one carries
  // 2.
  expect(endpoint.prompts.map(({ body }) => wireImages(body).length)).toEqual([3, 2])
  // A new `SessionImages` knows nothing but the file, so this shows that the oldest image was
  // recorded as omitted there. The record is kept per scope, and `openai-inline` stays untouched.
  expect(new SessionImages(file, '').omitted('inline')).toEqual(new Set([ids[0]]))
  expect(new SessionImages(file, '').omitted('openai-inline')).toEqual(new Set())
})

test('a request that text fills counts as too long a context, which can be compacted', async () => {
  const file = SessionManager.inMemory()
  // The conversation holds no image, so there is nothing to leave out after the 413, and the
  // status has to stay at the start of the stored error message.
  const { session, endpoint } = await startSession('openai-completions', file)
  endpoint.failNext(413)
  await session.prompt('Go on')
  const failure = file.getBranch().findLast(({ type }) => type === 'message')
  expect(failure).toMatchObject({ message: { errorMessage: expect.stringMatching(/^413/) } })
})

test('images of the last message alone that are too many stop the request', async () => {
  const { session, endpoint } = await startSession('openai-completions', SessionManager.inMemory())
  const images = await Promise.all(Array.from({ length: 65 }, (_, at) => image(at)))
  await session.prompt('Look', { images })
  // No prompt arrived, so the request was stopped before it was sent. The 70 images of the long
  // playtest could be thinned out because they were spread over earlier messages; these 65 all
  // belong to the newest one.
  expect(endpoint.prompts).toEqual([])
  expect(session.messages.at(-1)).toMatchObject({
    stopReason: 'error',
    errorMessage: expect.stringMatching(/^The model request exceeds the local image.history budget/),
  })
})

test('an omitted image comes back in full, but only on its own branch', async () => {
  const file = SessionManager.inMemory()
  const picture = await image(1)
  const [id] = await playtested(file, [picture])
  const { recallTool } = new SessionImages(file, '')
  const recall = (imageId: string) =>
    recallTool.execute('call', { imageId }, undefined, undefined, undefined as never)
  expect((await recall(id!)).content).toEqual([
    {
      type: 'text',
      text: `Original Session image: ${id}. Use recall_image with this imageId to inspect the original again.`,
    },
    picture,
  ])
  // The entry exists but holds a single image, so index 5 names nothing and gets the same error as
  // an image of another branch.
  await expect(recall(id!.replace(':0', ':5'))).rejects.toThrow('not available on this conversation branch')
  // Moves the conversation back to its first message. The tool result is still in the file, but no
  // longer on the path to the current entry.
  file.branch(file.getBranch()[0]!.id)
  await expect(recall(id!)).rejects.toThrow('not available on this conversation branch')
})

describe('previews', async () => {
  // Noise hardly compresses as PNG, so 500 by 500 pixels give a large file, which a plain colour
  // wouldn't.
  const noise = async (channels: 3 | 4) => {
    const { data, info } = await sharp({
      create: {
        width: 500,
        height: 500,
        channels,
        background: '#123',
        noise: { type: 'gaussian', sigma: 40, mean: 128 },
      },
    })
      .png()
      .toBuffer({ resolveWithObject: true })
    return { type: 'image' as const, mimeType: `image/${info.format}`, data: data.toString('base64') }
  }
  // Transparency keeps an image as PNG unless the `game` flag is set: with 4 channels, `false`
  // gives PNG and `true` gives JPEG.
  test.each([
    { what: 'an opaque image', channels: 3 as const, game: false, type: 'image/jpeg' },
    { what: 'an image with transparency', channels: 4 as const, game: false, type: 'image/png' },
    { what: 'a transparent playtest', channels: 4 as const, game: true, type: 'image/jpeg' },
  ])('$what is sent as $type', async ({ channels, game, type }) => {
    const folder = await temporaryFolder()
    const large = await noise(channels)
    const preview = await new SessionImages(SessionManager.inMemory(), folder).preview(large, game)
    expect(preview.mimeType).toBe(type)
    // Shares only the folder with the first instance, and has to return the same preview.
    const again = await new SessionImages(SessionManager.inMemory(), folder).preview(large, game)
    expect(again).toEqual(preview)
  })

  test('the tool that read an image names what the model gets', async () => {
    const file = SessionManager.inMemory()
    const [id] = await playtested(file, [await noise(3)], 'read')
    const { messages } = file.buildSessionContext()
    const context = { messages: messages as Message[] }
    const prepared = await new SessionImages(file, await temporaryFolder()).prepare(context, {
      api: 'openai-completions',
      baseUrl: '',
    })
    // The stored result says `image/png`, but the preview is a JPEG, so the tool's text must
    // change with it. The label has to stand directly before the image, since `wireImages` takes
    // ids from the text that precedes one.
    expect(prepared.messages.at(-1)?.content).toMatchObject([
      { text: 'Read image file [image/jpeg]' },
      { text: imageText(id!) },
      { type: 'image', mimeType: 'image/jpeg' },
    ])
  })
})
