import { expect, test } from 'vitest'
import {
  communityGameRoute,
  conversationRoute,
  parseHashRoute,
  pluginBuilderRoute,
  pluginRoute,
  pluginsSectionRoute,
  projectRoute,
  projectsRoute,
  providerSettingsRoute,
  settingsRoute,
  skillRoute,
} from './hash-routes.ts'
import { initialNavigation, resolveNavigation, type HistoryState } from './navigation-state.ts'

const builder = 'a1b2c3d4-0000-0000-0000-00000000000f'

test.each([
  [projectRoute('a b', 'design'), { page: 'project', projectId: 'a b', view: 'design' }],
  [
    conversationRoute('a b', 'c/d', 'design'),
    { page: 'project', projectId: 'a b', conversationId: 'c/d', view: 'design' },
  ],
  [
    projectsRoute({ projectType: 'web-game', query: 'a&b c', sort: 'name' }),
    { page: 'projects', projectType: 'web-game', query: 'a&b c', sort: 'name' },
  ],
  [settingsRoute('agents', 'codex-cli'), { page: 'settings', section: 'agents', agent: 'codex-cli' }],
  [providerSettingsRoute('3d'), { page: 'settings', section: 'providers', kind: '3d' }],
  [pluginRoute('maker/tool', 'mine'), { page: 'plugins', pluginId: 'maker/tool', tab: 'mine' }],
  [pluginsSectionRoute('image'), { page: 'plugins', section: 'models-image' }],
  [pluginBuilderRoute(builder, 'c 1'), { page: 'plugin-builder', sessionId: builder, conversationId: 'c 1' }],
  [
    skillRoute({ scope: 'project', name: 'pixel-art', project: 'p 1' }),
    { page: 'skills', skill: { scope: 'project', name: 'pixel-art', project: 'p 1' } },
  ],
  [communityGameRoute('g/1'), { page: 'game', gameId: 'g/1' }],

  ['', { page: 'home' }],
  ['#/home', { page: 'home' }],
  ['#/elsewhere', { page: 'home' }],
  ['#/projects?type=board&sort=date&q=', { page: 'projects' }],
  ['#/projects/%', { page: 'home' }],
  ['#/projects/p/conversations/%/design', { page: 'home' }],
  ['#/plugins?section=toString', { page: 'home' }],
  ['#/plugins?adds=projectType', { page: 'plugins', section: 'engine' }],
  ['#/settings/plugins/x?tab=installed', { page: 'plugins', pluginId: 'x', tab: 'installed' }],
  ['#/plugins/x?tab=discover', { page: 'home' }],
  ['#/plugins/%', { page: 'plugins' }],
  ['#/skills/project/pixel-art', { page: 'skills' }],
  ['#/settings', { page: 'settings', section: 'general' }],
  ['#/settings/secrets', { page: 'home' }],
  ['#/community/creators/%', { page: 'home' }],
])('%s', (hash, route) => {
  expect(parseHashRoute(hash)).toEqual(route)
})

/** Goes through addresses as a person does; each entry begins with the given state. */
function visit(...hashes: (string | [hash: string, state: HistoryState])[]) {
  const entry = { hash: '', state: {} as HistoryState }
  let navigation = initialNavigation(entry)
  for (const step of hashes) {
    const [hash, state] = typeof step === 'string' ? [step, {}] : step
    Object.assign(entry, { hash, state })
    const replace = (next: HistoryState, address: string) =>
      Object.assign(entry, { hash: address, state: next })
    navigation = resolveNavigation({ ...navigation, read: false }, { ...entry, replace })
  }
  return { ...navigation, entry }
}

test.each([
  { from: ['#/'], back: '#/' },
  { from: ['#/plugins?section=image'], back: '#/plugins' },
  { from: ['#/projects?q=cat'], back: '#/projects?q=cat' },
  { from: ['#/nonsense'], back: '#/projects' },
  { from: ['#/skills', '#/projects/first'], back: '#/skills' },
  { from: ['#/community/games', '#/settings/about'], back: '#/community/games' },
])('a project opened after $from leads back to $back', ({ from, back }) => {
  expect(visit(...from, '#/projects/p').entry.state).toEqual({ projectReturnTo: back })
})

test('settings lead back to the page they were opened from, with its own way back', () => {
  const settings = visit('#/skills', '#/projects/p', '#/settings/providers?kind=image')
  const settingsReturnTo = { hash: '#/projects/p', state: { projectReturnTo: '#/skills' } }
  expect(settings.entry).toEqual({ hash: '#/settings/providers', state: { settingsReturnTo } })
  expect(settings.route).toEqual({ page: 'settings', section: 'providers', kind: 'image' })

  const other = visit('#/skills', ['#/settings/about', { settingsReturnTo }], ['#/settings/usage', {}])
  expect(other.state).toEqual({ settingsReturnTo })
  expect(visit(['#/projects/q', { projectReturnTo: '#/projects/other' }]).state).toEqual({
    projectReturnTo: '#/',
  })
})

test('a section stays open though the address no longer names it', () => {
  const first = visit('#/plugins?section=audio')
  expect(first.entry.hash).toBe('#/plugins')
  const again = resolveNavigation(first, { ...first.entry, state: { at: 1 }, replace() {} })
  expect(again).toMatchObject({ route: { page: 'plugins', section: 'models-audio' }, state: { at: 1 } })
})
