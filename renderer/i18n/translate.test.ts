/*
 * Runs `translate` and its companions on a small group of sample texts, added to the same
 * dictionaries that the application fills. It also checks how the system's languages decide the
 * interface's.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { addTexts } from './dictionaries.ts'
import { resolveLanguage, setLanguageLive } from './language.ts'
import { translate, translateGroup, translateWithElements } from './translate.ts'

addTexts({
  sample: {
    found_one: ['Found {{count}} new model.', '发现 {{count}} 个新模型。'],
    found_other: ['Found {{count}} new models.', '发现 {{count}} 个新模型。'],
    lower: ['Delete {{name, lowercase}}', '删除 {{name}}'],
    keys: ['Or press {{zoomIn}} and {{zoomOut}}', '或按 {{zoomIn}} 和 {{zoomOut}}'],
  },
})
// `setLanguageLive` stores the choice, hence the stub. Starting in English keeps the tests
// independent of the machine's language.
beforeEach(() => {
  vi.stubGlobal('localStorage', { setItem() {}, removeItem() {} })
  setLanguageLive('en')
})

test('plural forms, placeholders and missing keys', () => {
  expect([0, 1, 2].map((count) => translate('sample.found', { count }))).toEqual([
    'Found 0 new models.',
    'Found 1 new model.',
    'Found 2 new models.',
  ])
  expect(translate('sample.found', { count: 1, lng: 'zh-CN' })).toBe('发现 1 个新模型。')
  expect(translate('sample.lower', { name: 'Node' })).toBe('Delete node')
  expect(translate('sample.missing.key')).toBe('sample.missing.key')
  // `constructor` exists on any plain object by inheritance; the lookup accepts own names only, so
  // the key comes back.
  expect(translate('constructor.name')).toBe('constructor.name')
})

test('a text around elements keeps their places', () => {
  const pieces = translateWithElements('sample.keys', { zoomIn: 'A' })
  // Texts and placeholders alternate. `zoomOut` was given no element and leaves `undefined`; the
  // text ends with a placeholder, so an empty piece follows it.
  expect(pieces.map((piece) => (piece as { props: { children?: unknown } }).props.children)).toEqual([
    'Or press ',
    'A',
    ' and ',
    undefined,
    '',
  ])
  expect(translateGroup('capability')).toMatchObject({ image: 'Image', '3d': '3D' })
})

// Only the first system language counts, and an explicit choice overrides it.
test.each([
  ['system', ['zh-TW', 'en'], 'zh-CN'],
  ['system', ['en-US', 'zh-CN'], 'en'],
  ['system', [], 'en'],
  ['en', ['zh'], 'en'],
] as const)('the choice %s with %j gives %s', (choice, languages, language) => {
  expect(resolveLanguage(choice, languages)).toBe(language)
})
