import { expect, test } from 'vitest'
import { buildFileTree, filterFiles, followPathMove, type FileNode } from './file-tree.ts'

const PATHS = ['B.js', '__proto__/constructor', 'a.js', 'empty/', 'src/hero/jump.js', 'src/Hero.js']
const FILES = [...PATHS, 'cafe\u0301.png'].map((path) =>
  path.endsWith('/') ? { path: path.slice(0, -1), size: 0, directory: true as const } : { path, size: 1 },
)

const outline = (nodes: FileNode[]): string =>
  nodes.map(({ name, children }) => (children ? `${name}(${outline(children)})` : name)).join(' ')

test.each([
  ['', '__proto__(constructor) empty() src(hero(jump.js) Hero.js) a.js B.js cafe\u0301.png'],
  ['HERO', 'src(hero() Hero.js)'],
  ['jump', 'src(hero(jump.js))'],
  ['src/hero', ''],
  ['CAF\u00c9', 'cafe\u0301.png'],
])('the tree for the filter "%s"', (text, expected) => {
  expect(outline(buildFileTree(filterFiles(FILES, text)))).toBe(expected)
})

test.each([
  { from: 'src', to: 'lib', selected: 'lib/a.js' },
  { from: 'src/a.js', to: 'src/b.js', selected: 'src/b.js' },
  { from: 'sr', to: 'lib', selected: 'src/a.js' },
  { from: 'src', selected: undefined },
  { to: 'new.js', selected: 'new.js' },
  { selected: 'src/a.js' },
])('src/a.js after $from → $to', ({ selected, ...move }) => {
  expect(followPathMove('src/a.js', move)).toBe(selected)
})
