/*
 * Checks the source files of the renderer against the texts they define. The setup wraps
 * `addTexts` to record each tree, loads the text files one after another and notes which file
 * defines which key. The tests then compare that list, the raw sources and the filled
 * dictionaries.
 */
import { expect, test, vi } from 'vitest'
import { dictionaries, type TextTree } from './dictionaries.ts'

/**
 * Vitest moves `vi.mock` above the ordinary code, so the list its factory uses has to be hoisted
 * too.
 */
const { added } = vi.hoisted(() => ({ added: [] as TextTree[] }))
// The real `addTexts` still runs, because the tests below look texts up in the filled
// dictionaries.
vi.mock(import('./dictionaries.ts'), async (load) => {
  const real = await load()
  const addTexts = (texts: TextTree) => {
    added.push(texts)
    real.addTexts(texts)
  }
  return { ...real, addTexts }
})

const textFiles = import.meta.glob('../**/*texts.ts')
const sources = import.meta.glob<string>(['../**/*.{ts,tsx}', '!../**/*.test.ts'], {
  eager: true,
  query: '?raw',
  import: 'default',
})

/** Every key with the file that defines it. Loading them all fills the dictionaries as the application would. */
const definitions: { key: string; file: string }[] = []
for (const [file, load] of Object.entries(textFiles)) {
  // A file that adds nothing is skipped, or the tree recorded last, another file's, would be
  // credited to it.
  if (!sources[file]!.includes('addTexts(')) continue
  await load()
  definitions.push(...keysOf(added.at(-1)!).map((key) => ({ key, file: resolve(file) })))
}

const { translate } = await import('./translate.ts') // not sooner: it loads the common texts

function keysOf(tree: TextTree, path = ''): string[] {
  return Object.entries(tree).flatMap(([name, node]) =>
    Array.isArray(node) ? [path + name] : keysOf(node as TextTree, `${path}${name}.`),
  )
}

/**
 * Gives glob keys and import paths one form to compare: `../ui/texts.ts` seen from
 * `/renderer/i18n/` becomes `/renderer/ui/texts.ts`.
 */
function resolve(path: string, from = '/renderer/i18n/') {
  return new URL(path, `file://${from}`).pathname
}

test('every text that the interface asks for by name exists', () => {
  // `translate` returns the key itself when it finds no text. The count of 2 lets a key that
  // exists only with `_one` and `_other` be found.
  const missing = Object.entries(sources).flatMap(([file, source]) =>
    [...source.matchAll(/\b(?:t|translate|translateWithElements)\(\s*'([\w.]+)'/g)]
      .map(([, key]) => key!)
      .filter((key) => translate(key, { count: 2 }) === key)
      .map((key) => `${file}: ${key}`),
  )
  expect(missing).toEqual([])
})

test('a file imports the texts that it uses, or their keys would show until another page loads them', () => {
  // Sources name a plural text without its ending, so `found_one` and `found_other` are both filed
  // under `found`.
  const fileOf = new Map(definitions.map(({ key, file }) => [key.replace(/_(one|other)$/, ''), file]))
  const missing = Object.entries(sources).flatMap(([path, source]) => {
    const file = resolve(path)
    const imports = [...source.matchAll(/'(\.[^']*texts\.ts)'/g)].map(([, to]) => resolve(to!, file))
    const loaded = new Set([file, resolve('./common-texts.ts'), ...imports])
    // Keys also stand in tables, so any string counts. Of a computed key only the beginning is known.
    const named = [...source.matchAll(/'(\w+\.[\w.-]+)'/g)].map(([, key]) => [fileOf.get(key!) ?? file])
    const computed = [...source.matchAll(/\b(?:t|translate)\(\s*`(\w+\.[\w.]*)\$/g)].map(([, start]) =>
      definitions.filter(({ key }) => key.startsWith(start!)).map(({ file }) => file),
    )
    // One loaded candidate is enough. A string that is no known key stands for its own file and so
    // passes, while a computed beginning that no key matches has no candidates and is reported.
    return [...named, ...computed]
      .filter((candidates) => !candidates.some((candidate) => loaded.has(candidate)))
      .map((candidates) => `${file} needs ${[...new Set(candidates)].join(' or ')}`)
  })
  expect([...new Set(missing)]).toEqual([])
})

test('a text is written in one place, or the file that loads last would decide', () => {
  const all = definitions.map(({ key }) => key)
  expect(all.length).toBeGreaterThan(1000)
  expect(all.filter((key, at) => all.indexOf(key) !== at)).toEqual([])
})

test('a translation has the placeholders of its English text, and both plural forms', () => {
  const texts = (node: object, path = ''): [string, string][] =>
    Object.entries(node).flatMap(([name, value]) =>
      typeof value === 'string' ? [[path + name, value]] : texts(value as object, `${path}${name}.`),
    )
  // Repeats and order don't matter, and a format such as `lowercase` isn't compared, since the
  // match ends after the name.
  const placeholders = (text: string) => [...new Set(text.match(/\{\{\w+/g))].sort()
  const chinese = new Map(texts(dictionaries['zh-CN']))
  const english = new Map(texts(dictionaries.en))
  for (const [key, text] of english) {
    expect([key, placeholders(chinese.get(key)!)]).toEqual([key, placeholders(text)])
    if (key.endsWith('_one')) expect(english.has(key.replace(/one$/, 'other')), key).toBe(true)
  }
})
