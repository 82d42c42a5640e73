/*
 * Checks which method, path and body the plugin, plugin page and skill requests send, and how some
 * of them turn an answer or a failure into a result. A stubbed `fetch` writes each call into
 * `sent` as one line of text and replies with whatever `answer` and `status` hold at that moment.
 * All three are reset before each test, so a test sets only what differs from an empty answer with
 * status 200.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ApiError } from '../api-error.ts'
import { createPluginPageFolder, reportPluginPageError, sendPanelCapture } from './plugin-pages.ts'
import { getPluginIcon, uninstallPlugin } from './plugin-store.ts'
import { ensureProjectPluginOn, getPluginProjectTypeCover } from './plugins.ts'
import { installMarketSkill, installSkillArchive } from './skills.ts'

let answer: (path: string) => unknown
let status: number
const sent: string[] = []

beforeEach(() => {
  sent.length = 0
  status = 200
  answer = () => ({})
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', body }: RequestInit = {}) => {
    // The recorded path lacks the prefix, so "/api/plugins/a%2Fb/icon" is noted as
    // "/plugins/a%2Fb/icon". The encoding stays visible.
    const path = url.replace('/api', '')
    // Only a text body is recorded. The uploaded archive below is a `File`, so its line ends with
    // the query.
    sent.push(`${method} ${path}${typeof body === 'string' ? ` ${body}` : ''}`)
    return Response.json(answer(path), { status })
  })
})
afterEach(() => vi.unstubAllGlobals())

const LIST = 'GET /projects/p/plugins?locale=en'
/**
 * `seen` isn't passed when a plugin is turned on this way, and an undefined field doesn't appear
 * in JSON.
 */
const TURN_ON = 'PUT /projects/p/plugins/brivalto/godot {"on":true}'

test.each([
  { name: 'unknown', entry: { id: 'other/plugin' }, result: 'not-offered', requests: [LIST] },
  { name: 'in use', entry: { status: 'active', used: '1.0.0' }, result: undefined, requests: [LIST] },
  {
    name: 'waiting for consent',
    entry: { status: 'needs-consent', used: '1.0.0' },
    result: 'needs-consent',
    requests: [LIST],
  },
  { name: 'damaged', entry: { status: 'invalid' }, result: 'invalid', requests: [LIST] },
  { name: 'offered', entry: {}, result: undefined, requests: [LIST, TURN_ON] },
])('a plugin that is $name → $result', async ({ entry, result, requests }) => {
  // The entry is spread last, so the "unknown" case replaces the id and the lookup finds nothing.
  // The "offered" case has neither `status` nor `used`, which is why it alone leads to a second
  // request.
  answer = () => ({ plugins: [{ id: 'brivalto/godot', ...entry }] })
  await expect(ensureProjectPluginOn('p', 'brivalto/godot')).resolves.toBe(result)
  expect(sent).toEqual(requests)
})

test.each([
  [() => getPluginProjectTypeCover('a/b:c'), 'GET /plugins/a%2Fb/project-types/c/cover'],
  [() => uninstallPlugin('a/b', '1.0.0'), 'DELETE /plugin-store/a/b/1.0.0'],
  [() => getPluginIcon('a/b', undefined, undefined, 'icon.png'), 'GET /plugins/a%2Fb/icon'],
  [
    () => getPluginIcon('a/b', 's', undefined, 'icon.png'),
    'GET /plugins/setup-sessions/s/icon?path=icon.png',
  ],
  [
    () => createPluginPageFolder('p', 'a/b', 'maps'),
    'POST /projects/p/plugin-files/a/b/folder {"path":"maps"}',
  ],
  [
    () =>
      installSkillArchive(
        new File(['zip'], 'skills.zip'),
        { scope: 'project', project: 'p' },
        { replace: true, names: ['b', 'a'] },
      ),
    'POST /skills/archive?scope=project&project=p&name=skills.zip&replace=true&names=b&names=a',
  ],
  [
    () => installMarketSkill('npc-ai', { scope: 'global' }),
    'POST /skills/market/install {"name":"npc-ai","scope":"global"}',
  ],
])('%s', async (request, expected) => {
  await request()
  expect(sent).toEqual([expected])
})

test('a long report of a plugin’s page is cut', async () => {
  await reportPluginPageError('p', 'a/b', 'x'.repeat(5000))
  // The template holds the request with an empty text, so exactly 4000 of the 5000 characters may
  // be added to its length.
  expect(sent[0]).toHaveLength('POST /projects/p/plugin-errors/a/b {"text":""}'.length + 4000)
})

test('an answer that nobody waits for is no failure', async () => {
  await expect(sendPanelCapture('p', 'r', { started: true })).resolves.toBe(true)
  // The status changes between calls within one test: 404 becomes `false`, while 409 still
  // rejects.
  status = 404
  await expect(sendPanelCapture('p', 'r', { started: true })).resolves.toBe(false)
  status = 409
  await expect(sendPanelCapture('p', 'r', { started: true })).rejects.toBeInstanceOf(ApiError)
})
