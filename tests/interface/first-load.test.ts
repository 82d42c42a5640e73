import { gzipSync } from 'node:zlib'
import { build, type Rolldown } from 'vite'
import { expect, test } from 'vitest'

const MOST_BYTES = 350_000

test('the first load stays small', async () => {
  const { output } = (await build({ logLevel: 'error', build: { write: false } })) as Rolldown.RolldownOutput
  const files = new Map(output.map((file) => [file.fileName, file]))
  const html = String((files.get('index.html') as Rolldown.OutputAsset).source)
  const first = new Set([...html.matchAll(/(?:src|href)="\.\/([^"]+)"/g)].map(([, name]) => name!))
  for (const name of first) {
    const file = files.get(name)
    if (file?.type === 'chunk') for (const imported of file.imports) first.add(imported)
  }

  const bytes = [...first].map((name) => {
    const file = files.get(name)!
    return gzipSync(file.type === 'chunk' ? file.code : file.source).length
  })
  expect(bytes.length).toBeGreaterThan(1)
  expect(bytes.reduce((sum, size) => sum + size)).toBeLessThan(MOST_BYTES)
})
