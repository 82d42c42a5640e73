import { afterEach, expect, test, vi } from 'vitest'
import { openPluginBuilderDraft, takePendingBuilderPrompt } from './builder-drafts.ts'
import { fixPluginErrorsPrompt } from './plugin-log-dialog.tsx'

afterEach(() => vi.unstubAllGlobals())

/** A service with these workspaces, and messages in some of their projects. */
function serveWorkspaces(sessions: object[], messages: Record<string, number> = {}) {
  const created: unknown[] = []
  vi.stubGlobal('location', { hash: '', origin: 'http://app.invalid', href: 'http://app.invalid/' })
  vi.stubGlobal('brivaltoDesktop', { runtime: { daemonUrl: 'http://service.invalid', token: 'x' } })
  vi.stubGlobal('fetch', async (address: string | URL, { method, body }: RequestInit = {}) => {
    const { pathname } = new URL(address)
    const project = /^\/projects\/(.+)\/conversations$/.exec(pathname)?.[1]
    if (method === 'POST') created.push(JSON.parse(body as string))
    if (method === 'POST') return Response.json({ id: 'made' })
    if (project) return Response.json([{ messageCount: messages[project] ?? 0 }])
    return Response.json(pathname === '/plugins/setup-sessions' ? sessions : [])
  })
  return created
}

const untouched = { title: 'New plugin', status: 'idle' }

test.each([
  { sessions: [{ id: 'a', projectId: 'used', ...untouched }], opened: 'made', created: [{ mode: 'create' }] },
  {
    sessions: [
      { id: 'a', projectId: 'used', ...untouched },
      { id: 'b', projectId: 'p', ...untouched },
    ],
    opened: 'b',
    created: [],
  },
  {
    plugin: 'personal/dice',
    sessions: [{ id: 'c', pluginId: 'personal/dice', title: 'Dice', status: 'working' }],
    opened: 'c',
    created: [],
  },
])('two presses open one workspace: $opened', async ({ plugin, sessions, opened, created }) => {
  const requests = serveWorkspaces(sessions, { used: 1 })
  await Promise.all([openPluginBuilderDraft(plugin), openPluginBuilderDraft(plugin)])
  expect(location.hash).toBe(`#/plugins/builder/${opened}`)
  expect(requests).toEqual(created)
})

test('a prompt for the builder is never lost, and taken once', async () => {
  serveWorkspaces([{ id: 'b', projectId: 'p', ...untouched }])
  await Promise.all([openPluginBuilderDraft(), openPluginBuilderDraft(undefined, { prompt: 'Make dice' })])
  expect([takePendingBuilderPrompt('b'), takePendingBuilderPrompt('b')]).toEqual(['Make dice', undefined])
})

test('the agent gets the last errors of a plugin', () => {
  const errors = Array.from({ length: 45 }, (_, at) => `error ${at}`)
  const lines = fixPluginErrorsPrompt(errors).split('\n')
  expect([lines.length, lines[3], lines.at(-2)]).toEqual([34, 'error 15', 'error 44'])
})
