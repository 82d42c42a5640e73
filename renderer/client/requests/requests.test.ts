/*
 * Runs the request functions against a fake `fetch` that logs what they send and replies with
 * whatever `answer` builds at that moment. The tables compare a call with its single log entry, or
 * a rejected reference with an empty log. The longer tests swap `answer` between calls to see how
 * a function treats a failure, a missing resource or another content type. `beforeEach` renews the
 * log, the reply and the stubbed globals, so none of them carries over to the next test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { stubLocalStorage } from '../../../tests/support/local-storage.ts'
import { ApiError } from '../api-error.ts'
import { rememberLastProject } from '../general-preferences.ts'
import { onProjectRemoved } from '../project-changes.ts'
import { listCommunityGames } from './community.ts'
import { runConnectionAction } from './connections.ts'
import { compactConversation, getConversationImage } from './conversations.ts'
import { listAudioProviderVoices, saveProjectGenerationModels, setDefaultMediaModel } from './media-models.ts'
import { getModels, setCloudSession, setDefaultModel } from './models.ts'
import { getProjectFileBlob } from './project-files.ts'
import { getModelThumbnail, modelThumbnailQuery, putModelThumbnail } from './project-files.ts'
import { archiveProjectName, deleteProject, getProjectCover, setProjectLogo } from './projects.ts'
import { saveCustomProvider, setProviderEnabled } from './providers.ts'

/**
 * A function and not a `Response`, because a response's body can be read only once and a test may
 * send several requests.
 */
let answer: () => Response
const sent: string[] = []

beforeEach(() => {
  // Emptied in place, since the stub and the tests share this one array.
  sent.length = 0
  answer = () => Response.json({})
  // A new target for each test also drops the listeners that an earlier test added.
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', body }: RequestInit = {}) => {
    // Text is logged as it is and a blob by its size, so a `Blob(['webp'])` becomes " 4 bytes".
    // Without a body nothing is added, while a JSON `null` is sent as the text "null" and does
    // show up.
    const content = typeof body === 'string' ? ` ${body}` : body ? ` ${(body as Blob).size} bytes` : ''
    sent.push(`${method} ${url.replace('/api', '')}${content}`)
    return answer()
  })
})
afterEach(() => vi.unstubAllGlobals())

const model = { provider: 'a/b', id: 'm 1', name: 'Model' }

// The cases pin down what is left out or rewritten on the way: a model's `name` isn't sent with
// the default, a blank search or instruction disappears, a missing model or logo turns PUT into
// DELETE, and a kind listed as off is sent as "off" even when a model is given for it.
test.each([
  [() => getModels({ background: true }), 'GET /models'],
  [
    () => getModels({ agentRuntimes: true, accountProfiles: { 'codex-cli': 'work' } }),
    'GET /models?runtimes=1&profiles=%7B%22codex-cli%22%3A%22work%22%7D',
  ],
  [
    () => setDefaultModel({ model, reasoningLevel: 'low' }),
    'PUT /models/default {"model":{"provider":"a/b","id":"m 1"},"reasoningLevel":"low"}',
  ],
  [() => setDefaultMediaModel('sound-effect'), 'DELETE /audio-models/sound-effect/default'],
  [
    () => setDefaultMediaModel('sound-effect', { provider: 'a', id: 'b' }),
    'PUT /audio-models/sound-effect/default {"provider":"a","id":"b"}',
  ],
  [
    () => saveProjectGenerationModels('p', { video: { provider: 'a', id: 'b' } }, ['video']),
    'PUT /projects/p/settings/generation-models {"video":"off"}',
  ],
  [() => listAudioProviderVoices('eleven', { search: '  ' }), 'GET /audio-providers/eleven/voices'],
  [() => runConnectionAction('c'), 'POST /connections/c/test {}'],
  [() => compactConversation('p', 'c', '  \n'), 'POST /projects/p/conversations/c/compact {}'],
  [() => setCloudSession(null), 'PUT /cloud/session null'],
  [() => listCommunityGames(undefined, { limit: 3 }), 'GET /community/games?metrics=true&limit=3'],
  [() => setProjectLogo('p'), 'DELETE /projects/p/logo'],
  [() => setProjectLogo('p', new Blob(['webp'])), 'PUT /projects/p/logo 4 bytes'],
])('%s', async (request, expected) => {
  await request()
  // Comparing the whole log also fails when a call sends a second request.
  expect(sent).toEqual([expected])
})

test('a custom provider is created without an id, and replaced with one', async () => {
  const settings = { name: 'Mine' } as Parameters<typeof saveCustomProvider>[0]
  await saveCustomProvider(settings)
  await saveCustomProvider(settings, 'mine')
  expect(sent).toEqual([
    'POST /settings/models/providers/custom {"name":"Mine"}',
    'PUT /settings/models/providers/mine/custom {"name":"Mine"}',
  ])
})

test('pickers hear of changed models only when the change worked', async () => {
  const heard = vi.fn()
  window.addEventListener('brivalto-models-changed', heard)
  await setProviderEnabled('openai', true)
  expect(heard).toHaveBeenCalledTimes(1)

  // The `error` text of the reply has to become the message of the thrown error, and the count
  // must stay at 1.
  answer = () => Response.json({ error: 'Provider not found' }, { status: 404 })
  await expect(setProviderEnabled('openai', true)).rejects.toThrow('Provider not found')
  expect(heard).toHaveBeenCalledTimes(1)
})

test('a cover that doesn’t exist is nothing, and a failure is a failure', async () => {
  answer = () => new Response(null, { status: 404 })
  await expect(getProjectCover('p')).resolves.toBeUndefined()
  // Only the 404 may turn into `undefined`; a 500 must reach the caller with its status.
  answer = () => new Response(null, { status: 500 })
  await expect(getProjectCover('p')).rejects.toMatchObject({ status: 500 } satisfies Partial<ApiError>)
})

test('the tile of a video is not worth its whole download', async () => {
  const cancelled = vi.fn()
  // This stream never delivers or closes, so code that tried to read it to the end would hang
  // until the test times out.
  const video = new ReadableStream({ cancel: cancelled })
  answer = () => new Response(video, { headers: { 'content-type': 'video/mp4' } })
  expect((await getProjectFileBlob('p', 'intro.mp4', undefined, true)).size).toBe(0)
  expect(cancelled).toHaveBeenCalled()
})

// Each reference breaks one rule: 63 digits where 64 are needed, capital letters, another
// extension, or a path that climbs out of the project.
test.each([
  `/projects/p/conversation-images/${'a'.repeat(63)}.png`,
  `/projects/p/conversation-images/${'A'.repeat(64)}.png`,
  `/projects/p/conversation-images/${'a'.repeat(64)}.jpeg`,
  `/projects/p/../settings/conversation-images/${'a'.repeat(64)}.png`,
])('%s is no image of a conversation', async (reference) => {
  await expect(getConversationImage(reference)).rejects.toThrow('Invalid conversation image reference')
  // The check has to come before the request, so nothing may be in the log.
  expect(sent).toEqual([])
})

// One suffix is taken off, in either language, and only at the end: "Orbit (project) (项目).zip"
// keeps its "(project)". The extension matches in capitals too.
test.each([
  ['My Game.ZIP', 'My Game'],
  ['Orbit (project).zip', 'Orbit'],
  ['Orbit (项目) (project).zip', 'Orbit (项目)'],
  ['Orbit (project) (项目).zip', 'Orbit (project)'],
])('the archive %s holds the project %s', (fileName, name) => {
  expect(archiveProjectName(fileName)).toBe(name)
})

test('a frame of a 3D model belongs to one version of its file', async () => {
  const thumbnail = modelThumbnailQuery('p', 'models/a b.glb', false)
  // A JSON reply means that no frame is stored yet; its version is what the upload below must
  // name.
  answer = () => Response.json({ version: '7' })
  await expect(getModelThumbnail(thumbnail)).resolves.toEqual({ version: '7' })
  await putModelThumbnail(thumbnail, '7', new Blob(['png']))

  // With an image, the version comes from the `etag` header instead, without its quotes: `"7"` is
  // read as `7`.
  answer = () => new Response('png', { headers: { 'content-type': 'image/png', etag: '"7"' } })
  const stored = await getModelThumbnail(thumbnail)
  expect(stored).toEqual({ version: '7', image: expect.any(Blob) })
  // The slash and the space of the path are encoded, and `false` asks for the small size. The
  // third request repeats the first, so it is left out here.
  expect(sent.slice(0, 2)).toEqual([
    'GET /model-thumbnails?project=p&path=models%2Fa%20b.glb&size=small',
    'PUT /model-thumbnails?project=p&path=models%2Fa%20b.glb&size=small&version=7 3 bytes',
  ])
})

test('what the interface keeps of a project goes only when the project is gone', async () => {
  const removed = vi.fn()
  const stop = onProjectRemoved(removed)

  // Must be stubbed before `rememberLastProject`, whose entry is the first of the four counted
  // below.
  const stored = stubLocalStorage()
  rememberLastProject('p')
  // Project `pp` begins with the same letter, so a plain prefix match on `p` would wrongly delete
  // this key.
  const ofAnother = 'canvas-text-replaced:pp:board:node'
  for (const key of ['canvas-text-replaced:p:board:node', 'canvas-table-generations:p', ofAnother])
    stored.set(key, '{}')
  const removeProject = vi
    .fn()
    .mockRejectedValueOnce(
      new Error("Error invoking remote method 'project:remove': Error: Close the editor first"),
    )
  vi.stubGlobal('brivaltoDesktop', { runtime: { daemonUrl: '', token: '' }, removeProject })
  // The pattern is anchored at both ends, so the wrapper that Electron puts around an error of a
  // remote method must be gone.
  await expect(deleteProject('p')).rejects.toThrow(/^Close the editor first$/)
  // After the failed removal no listener was called, and all four entries are still stored.
  expect([removed.mock.calls, stored.size]).toEqual([[], 4])

  removeProject.mockResolvedValueOnce(undefined)
  await deleteProject('p')
  expect(removed).toHaveBeenCalledWith('p')
  expect([...stored.keys()]).toEqual([ofAnother])

  removeProject.mockRejectedValueOnce(new Error('Removed, but its files are in /removed/p'))
  // With a 404 from the service the project counts as gone, so the rejection becomes a returned
  // message and the listeners are called a second time.
  answer = () => Response.json({}, { status: 404 })
  expect(await deleteProject('p')).toBe('Removed, but its files are in /removed/p')
  expect(removed).toHaveBeenCalledTimes(2)
  stop()
})
