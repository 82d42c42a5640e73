/*
 * Pins down three pure helpers of the builder, with no rendering and no requests: the combined
 * state of a draft's checks, the initial input of a run, and the choice of sessions to list. The
 * cases concentrate on precedence and on missing values.
 */
import { expect, test } from 'vitest'
import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import type { PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'
import { defaultRunInput } from './default-run-input.ts'
import { draftCheckState } from './draft-checks.tsx'
import { filterDraftSessions } from './workspaces.ts'

const connected: PluginMcpTestResult = { status: 'connected', toolCount: 1 }
const failed: PluginMcpTestResult = { status: 'failed', toolCount: 0 }

test.each([
  { name: 'errors', errors: ['No manifest'], servers: [], results: {}, state: 'failed' },
  { name: 'no servers', servers: [], results: {}, state: 'passed' },
  { name: 'one of two tested', servers: ['a', 'b'], results: { a: connected }, state: 'untested' },
  { name: 'one failed', servers: ['a', 'b'], results: { a: failed }, state: 'failed' },
  { name: 'all connected', servers: ['a'], results: { a: connected }, state: 'passed' },
  { name: 'changed since', servers: ['a'], results: { a: failed }, revision: 'new', state: 'untested' },
])('the checks of a draft: $name → $state', ({ errors = [], servers, results, revision = 'old', state }) => {
  // Each result is stored under revision 'old'. A case that sets revision to 'new' therefore has a
  // stale result, and its failure must count as untested rather than failed.
  const checks = Object.fromEntries(
    Object.entries(results).map(([id, result]) => [id, { revision: 'old', result }]),
  )
  const plugin = { mcpServers: servers.map((id) => ({ id, title: id })) }
  expect(draftCheckState({ errors, checks, revision, plugin } as never)).toBe(state)
})

test("a run's input begins with what the schema requires", () => {
  const properties = {
    name: { type: 'string' },
    loud: { type: 'boolean', default: true },
    count: { type: 'integer', default: null },
    shape: { type: 'null' },
    spare: { type: 'string' },
  }
  // 'constructor' isn't declared in properties but exists on every plain object's prototype, so a
  // lookup that isn't limited to own entries would find a function. 'count' has a null default and
  // falls back to 0, and 'spare' is left out because it isn't required.
  const required = ['name', 'loud', 'count', 'shape', 'constructor']
  expect(defaultRunInput({ type: 'object', properties, required })).toEqual({
    name: '',
    loud: true,
    count: 0,
    shape: null,
    constructor: '',
  })
  expect(defaultRunInput({ type: 'string' })).toEqual({})
})

test('the newest workspace of each plugin is listed, unless the plugin is installed', () => {
  const session = (id: string, title: string, pluginId?: string) =>
    ({ id, title, pluginId }) as PluginSetupSummary
  const sessions = [
    session('a', 'Dice', 'personal/dice'),
    session('b', 'New plugin'),
    session('c', 'Old dice', 'personal/dice'),
    session('d', 'Paint', 'personal/paint'),
  ]
  const listed = (installed: string[], query = '') =>
    filterDraftSessions(sessions, new Set(installed), query).map(({ id }) => id)
  // Sessions a and c share a plugin id, and the earlier one in the list wins.
  expect(listed([])).toEqual(['a', 'b', 'd'])
  expect(listed(['personal/dice'])).toEqual(['b', 'd'])
  expect(listed([], 'dice')).toEqual(['a'])
  // Only the hidden session c matches 'old'. The empty result shows that duplicates are dropped
  // before the search, so a query can't bring them back.
  expect(listed([], 'old')).toEqual([])
})
