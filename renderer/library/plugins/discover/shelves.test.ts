/*
 * Checks how plugins are spread over shelves, found, ordered and described, using a handful of
 * made-up plugins. Most cases go through the same two steps as the page: fill the shelves for a
 * query, then pick what is visible for the current choice.
 */
import { expect, test } from 'vitest'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { capabilityRows } from '../../../widgets/plugins/capabilities.tsx'
import { appliesToLabels } from '../catalog/plugin-facts.ts'
import { discoverOrder, installedShelf, pluginFactLine, shelvesFor, visibleSections } from './shelves.ts'

/**
 * By default a plugin adds one panel and has no category, which lands it under "other".
 */
const plugin = (name: string, fields: Partial<ListedPlugin>): ListedPlugin => ({
  id: `acme/${name}`,
  version: '1.0.0',
  displayName: name,
  description: '',
  asks: [],
  adds: { panels: 1 },
  size: 1,
  repository: '',
  sourceVerified: true,
  featured: false,
  ...fields,
})
/**
 * Belongs to three sections of the models shelf at once, to show where it is repeated and where
 * not.
 */
const gateway = plugin('hub', {
  adds: { providers: 1 },
  categories: ['gateway'],
  providerKinds: ['image', 'language'],
})
/**
 * Deliberately not in order of name: zoom stands before hub here, but after it on the shelf.
 */
const PLUGINS = [
  plugin('zoom', { adds: { providers: 1 }, providerKinds: ['image'] }),
  gateway,
  plugin('brush', { categories: ['art', 'testing'] }),
  plugin('plain', {}),
  plugin('quest', { adds: { projectTypes: 1, panels: 1 }, categories: ['art'] }),
]

// The image section lists zoom before hub because gateways come last there, while the whole shelf
// is sorted by name alone. "pix" finds a section as the start of "pixel"; "z" is too short for
// that and finds zoom by its own text. Without a query brush is previewed on two shelves, with one
// it is shown once.
test.each([
  {
    current: 'all',
    query: '',
    shown: 'engine: quest | models: hub zoom | create: brush | ship: brush | more: plain',
  },
  { current: 'all', query: '模型', shown: 'models: hub zoom' },
  { current: 'all', query: 'pix', shown: 'create: brush' },
  { current: 'all', query: 'z', shown: 'models: zoom' },
  { current: 'all', query: 'brush', shown: 'create: brush' },
  { current: 'models', query: '', shown: 'models-gateway: hub | models-image: zoom' },
  { current: 'models-image', query: '', shown: 'models-image: zoom hub' },
  { current: 'create', query: '', shown: 'create: brush' },
  { current: 'other', query: '', shown: 'other: plain' },
  { current: 'nowhere', query: '', shown: '' },
])('$current with "$query"', ({ current, query, shown }) => {
  // The query is needed twice: first to find plugins, then to rank them.
  const sections = visibleSections(shelvesFor(PLUGINS, query), current, query)
  const lines = sections.map(
    ({ id, plugins }) => `${id}: ${plugins.map(({ displayName }) => displayName).join(' ')}`,
  )
  expect(lines.join(' | ')).toBe(shown)
})

test('a plugin of the name that is searched stands before a section that has a word of it', () => {
  const plugins = [
    plugin('atlas', { categories: ['art'] }),
    plugin('Sprite Kit', { categories: ['art'] }),
    plugin('Sprite Kit Tests', { categories: ['testing'] }),
  ]
  // "sprite" is a word of the art section, so atlas is found too, but ranks behind the name that
  // matches. The longer query below is only in the name on the second shelf, which moves that
  // shelf to the front.
  const order = discoverOrder(plugins, 'sprite kit', 'all')
  expect(order).toEqual(['acme/Sprite Kit', 'acme/atlas', 'acme/Sprite Kit Tests'])
  expect(discoverOrder(plugins, 'sprite kit tests', 'all').at(0)).toBe('acme/Sprite Kit Tests')
})

test('a preview prefers plugins that no earlier shelf showed; stepping goes through all, each once', () => {
  // The second shelf starts with the unseen i and j, fills up with a to f, and shows these eight
  // in shelf order.
  const plugins = 'abcdefghij'.split('').map((name) => plugin(name, { categories: ['art', 'testing'] }))
  const previews = visibleSections(shelvesFor(plugins, ''), 'all', '')
  expect(previews.map((shelf) => shelf.plugins.map(({ displayName }) => displayName).join(''))).toEqual([
    'abcdefgh',
    'abcdefij',
  ])
  expect(discoverOrder(plugins, '', 'all')).toEqual(plugins.map(({ id }) => id))
})

test('what is said of a plugin', () => {
  expect(PLUGINS.map(installedShelf)).toEqual(['models', 'models', 'create', 'more', 'engine'])
  expect(pluginFactLine(gateway)).toBe('Community · @acme · Gateway · Language · Image')
  // The two spellings of the same project type give one label.
  expect(appliesToLabels(['brivalto/godot:godot-game', 'godot-game', 'acme/kit:maze'])).toEqual([
    expect.stringContaining('Godot'),
    'maze',
  ])
  // Entries of one kind share a row, and an unknown capability keeps its raw name.
  expect(capabilityRows(['network:a', 'teleport', 'network:b', 'native'])).toMatchObject([
    { key: 'native' },
    { key: 'network:', items: ['a', 'b'] },
    { label: 'teleport' },
  ])
})
