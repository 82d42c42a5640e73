import { expect, test, vi } from 'vitest'
import { dictionaries, type TextTree } from './dictionaries.ts'
import { translate } from './translate.ts'

const { added } = vi.hoisted(() => ({ added: [] as TextTree[] }))
vi.mock(import('./dictionaries.ts'), async (load) => {
  const real = await load()
  const addTexts = (texts: TextTree) => {
    added.push(texts)
    real.addTexts(texts)
  }
  return { ...real, addTexts }
})

// Loading every feature's texts fills the dictionaries as the application would.
import.meta.glob('../**/*texts.ts', { eager: true })
const sources = import.meta.glob<string>(['../**/*.{ts,tsx}', '!../**/*.test.ts'], {
  eager: true,
  query: '?raw',
  import: 'default',
})

test('every text that the interface asks for by name exists', () => {
  const missing = Object.entries(sources).flatMap(([file, source]) =>
    [...source.matchAll(/\b(?:t|translate|translateWithElements)\(\s*'([\w.]+)'/g)]
      .map(([, key]) => key!)
      .filter((key) => translate(key, { count: 2 }) === key)
      .map((key) => `${file}: ${key}`),
  )
  expect(missing).toEqual([])
})

test('a text is written in one place, or the file that loads last would decide', () => {
  const keys = (tree: TextTree, path = ''): string[] =>
    Object.entries(tree).flatMap(([name, node]) =>
      Array.isArray(node) ? [path + name] : keys(node as TextTree, `${path}${name}.`),
    )
  const all = added.flatMap((texts) => keys(texts))
  expect(all.length).toBeGreaterThan(1000)
  expect(all.filter((key, at) => all.indexOf(key) !== at)).toEqual([])
})

test('a translation has the placeholders of its English text, and both plural forms', () => {
  const texts = (node: object, path = ''): [string, string][] =>
    Object.entries(node).flatMap(([name, value]) =>
      typeof value === 'string' ? [[path + name, value]] : texts(value as object, `${path}${name}.`),
    )
  const placeholders = (text: string) => [...new Set(text.match(/\{\{\w+/g))].sort()
  const chinese = new Map(texts(dictionaries['zh-CN']))
  const english = new Map(texts(dictionaries.en))
  for (const [key, text] of english) {
    expect([key, placeholders(chinese.get(key)!)]).toEqual([key, placeholders(text)])
    if (key.endsWith('_one')) expect(english.has(key.replace(/one$/, 'other')), key).toBe(true)
  }
})
