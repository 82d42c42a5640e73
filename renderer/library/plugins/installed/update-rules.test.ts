import { expect, test } from 'vitest'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import type { PluginOrigin, PluginUpdate } from '#shared/plugins/market/sources.ts'
import { blockedVersionsOf, updateTarget } from './update-rules.ts'

const id = 'acme/kit'
const branch: PluginOrigin = { type: 'github', repository: 'Acme/kit', commit: 'aaa' }
const release: PluginOrigin = { ...branch, release: 'v1.0.0' }
const listed = { id, version: '1.1.0', repository: 'https://github.com/acme/kit' } as ListedPlugin
const fromMarket = { type: 'market', id, version: '1.1.0' } as const
const newer: PluginUpdate = { id, version: '1.1.0', source: fromMarket }
const commit = (sha: string): PluginUpdate => ({ id, commit: sha, source: { type: 'github', url: sha } })

test.each([
  { name: 'a release follows the market', origin: release, source: fromMarket },
  { name: 'a branch ignores the market', origin: branch },
  { name: 'a file ignores the market', origin: undefined },
  { name: 'another repository under the same id', origin: { ...release, repository: 'other/kit' } },
  { name: 'a new commit', origin: branch, updates: [commit('bbb')], source: commit('bbb').source },
  { name: 'the installed commit', origin: branch, updates: [commit('aaa')] },
  { name: 'a version that needs a newer application', origin: release, needsApp: '1.1.0', updates: [newer] },
])('update: $name', ({ origin, needsApp, updates = [], source }) => {
  const market = { plugins: [{ ...listed, needsApp }], blocked: [] }
  expect(updateTarget({ id, version: '1.0.0', origin }, market, updates)?.source).toEqual(source)
})

test.each([
  { name: 'by repository', origin: release, entry: {}, count: 1 },
  { name: 'by id', origin: release, entry: { id, repository: 'moved/kit' }, count: 1 },
  { name: 'another plugin of the repository', origin: release, entry: { id: 'acme/other' }, count: 0 },
  { name: 'a folder', origin: { type: 'development', folder: '/kit' } as const, entry: { id }, count: 0 },
])('blocked: $name', ({ origin, entry, count }) => {
  const blocked = [{ repository: 'acme/kit', version: '1.0.0', reason: 'Unsafe', ...entry }]
  expect(blockedVersionsOf([{ id, version: '1.0.0', origin }], { plugins: [], blocked })).toHaveLength(count)
})
