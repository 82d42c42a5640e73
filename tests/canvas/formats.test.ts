/*
 * Checks the canvas formats by comparing independent judges on the same input. A table of valid
 * samples feeds a generator that alters one value at a time, and the altered JSON text goes both
 * to this repository's validators and to a second judge: a strict Ajv run on the published schema,
 * or the same validators bundled for the page and run in a separate context. The line merge is
 * compared in the same way with git merge-file, on generated edits. The seed is fixed, so a
 * failing case comes back on the next run.
 */
import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { runInNewContext } from 'node:vm'
import { Ajv2020 } from 'ajv/dist/2020.js'
import fc from 'fast-check'
import { build, type Rolldown } from 'vite'
import { expect, test } from 'vitest'
import { createCanvasDocument } from '#shared/canvas/canvas-document.ts'
import { createCanvasTable } from '#shared/canvas/canvas-table/index.ts'
import * as serviceValidators from '#shared/canvas/canvas-validators.ts'
import { mergeCanvasLines } from '#shared/canvas/merge/document-merge.ts'
import {
  board,
  boardFile,
  edge,
  libraryRef,
  node,
  NODE_TYPES,
  nodeRef,
} from '../support/canvas/canvas-boards.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

const SEED = 7
const validators = { ...serviceValidators }
const nodes = [
  ...NODE_TYPES.map((type) => node(type, type, {}, { title: 'Title' })),
  node('notes', 'text', { references: [nodeRef('image'), nodeRef('text')] }),
  node('clip', 'video', { references: [libraryRef('a')], referenceMentions: { Image1: nodeRef('image') } }),
  node('walk', 'animate-3d', { actionIds: [0, 'walk'] }),
]
const file = boardFile(nodes, [edge('e', 'text', 'image')])
const { id: _id, ...content } = file
const table = createCanvasTable()
table.rows[0]!.cells[table.columns[0]!.id] = 'Sword'

/**
 * The satisfies clause makes a validator without a sample a type error, yet keeps the exact key
 * names for NAMES.
 */
const SAMPLES = {
  boardContentValidator: content,
  boardFileValidator: file,
  layoutValidator: board(nodes).editorLayout,
  indexValidator: {
    version: 1,
    boards: [{ id: 'main', name: 'Untitled' }],
    documents: [{ id: 'd', title: '' }],
  },
  documentValidator: createCanvasDocument('Design'),
  tableValidator: table,
} satisfies Record<keyof typeof validators, unknown>
const NAMES = Object.keys(SAMPLES) as (keyof typeof SAMPLES)[]

/** The sample with one value replaced, removed or added, as JSON text. */
function mutationsOf(sample: unknown) {
  // JSON.stringify leaves out an object property that is undefined, which is how a value gets
  // removed; in an array the same value becomes null.
  const odd = [undefined, null, true, 0, 1, 99, 300, 2.5, '', 'a b', '../x', [], {}, nodeRef('image')]
  // These strings tell ways of counting length apart: 120 emoji are 240 UTF-16 units but 120 code
  // points, and the last string is 301 code points that display as one character.
  const long = ['😀'.repeat(120), '😀'.repeat(200), '😀'.repeat(201), `e${'\u0301'.repeat(300)}`]
  return fc
    .tuple(fc.nat(), fc.boolean(), fc.constantFrom<unknown>(...odd, ...long))
    .map(([pick, add, value]) => {
      const copy = structuredClone(sample)
      const places = placesIn(copy)
      const [owner, key] = places[pick % places.length]!
      // A pick of 4 with add set writes a new key "extra" beside the chosen place, while a pick of
      // 5 replaces the chosen value. On an array "extra" is lost in JSON, so that case stays the
      // unaltered sample.
      owner[add && pick % 4 === 0 ? 'extra' : key] = value
      return JSON.stringify(copy)
    })
}

function placesIn(value: unknown): [Record<string, unknown>, string][] {
  if (typeof value !== 'object' || value === null) return []
  const owner = value as Record<string, unknown>
  // Lists a container's own place before the places inside it, so a mutation can hit a whole array
  // as well as one of its items.
  return Object.keys(owner).flatMap((key) => [
    [owner, key] as [typeof owner, string],
    ...placesIn(owner[key]),
  ])
}

test.each(['boardFileValidator', 'indexValidator', 'tableValidator'] as const)(
  'a strict Ajv takes the published schema of %s and judges files as we do',
  (name) => {
    const published = new Ajv2020({ strict: true }).compile(
      JSON.parse(JSON.stringify(validators[name].schema)),
    )
    expect(published(SAMPLES[name])).toBe(true)
    // The text is parsed once for each judge, so neither can see a change the other made to its
    // object.
    const agrees = (text: string) => published(JSON.parse(text)) === validators[name].check(JSON.parse(text))
    fc.assert(fc.property(mutationsOf(SAMPLES[name]), agrees), { numRuns: 300, seed: SEED })
  },
)

test("the page's checkers agree with the service's, without compiling code or loading a schema library", async () => {
  const shared = (path: string) => JSON.stringify(join(import.meta.dirname, '../../shared/canvas', path))
  const modules = [
    'canvas-validators.ts',
    'canvas-core/ops.ts',
    'canvas-assets.ts',
    'canvas-document.ts',
    'canvas-plugin-nodes.ts',
    'canvas-table/delimited-text.ts',
    'legacy/canvas-preset-fields.ts',
    'merge/board-merge.ts',
    'merge/table-merge.ts',
  ]
  const input = join(await temporaryFolder(), 'entry.js')
  writeFileSync(input, modules.map((path) => `export * from ${shared(path)}`).join('\n'))
  // Nothing is written to disk: the build returns its output, and the iife format puts the entry's
  // exports into one variable named canvas.
  const { output } = (await build({
    configFile: join(import.meta.dirname, '../../vite.config.ts'),
    logLevel: 'error',
    build: {
      write: false,
      rolldownOptions: {
        input,
        preserveEntrySignatures: 'strict',
        output: { format: 'iife', name: 'canvas' },
      },
    },
  })) as Rolldown.RolldownOutput
  const [chunk] = output
  expect(chunk.moduleIds.filter((id) => id.includes('node_modules'))).toEqual([])

  // With strings set to false, eval and new Function throw inside the context, so a validator that
  // compiled code would fail here. The trailing "canvas" is the script's result.
  const page = runInNewContext(`${chunk.code};canvas`, {}, { contextCodeGeneration: { strings: false } })
  for (const name of NAMES) {
    expect(page[name].check(SAMPLES[name])).toBe(true)
    const agrees = (text: string) =>
      page[name].check(JSON.parse(text)) === validators[name].check(JSON.parse(text))
    fc.assert(fc.property(mutationsOf(SAMPLES[name]), agrees), { numRuns: 1000, seed: SEED })
  }
  const twice = boardFile([node('a', 'text', { references: [nodeRef('b'), nodeRef('b')] })])
  expect(page.canvasBoardIssue(twice)).toMatch(/^Node a \/data\/references: .*duplicate/)
})

test('on texts of distinct lines, the line merge agrees with git merge-file', async () => {
  const cwd = await temporaryFolder()
  // Five of the eight choices are "keep", so many lines stay untouched and a good share of the
  // merges has no conflict.
  const edit = fc.constantFrom('keep', 'keep', 'keep', 'keep', 'keep', 'drop', 'change', 'insert')
  const edited = (edits: string[]) =>
    edits.map(
      (kind, at) =>
        ({ keep: `line ${at}\n`, change: `new ${at}\n`, insert: `line ${at}\nmore ${at}\n` })[kind] ?? '',
    )
  const agrees = (edits: [string, string][]) => {
    const base = edited(edits.map(() => 'keep')).join('')
    const ours = edited(edits.map(([kind]) => kind)).join('')
    const theirs = edited(edits.map(([, kind]) => kind)).join('')
    for (const [name, text] of Object.entries({ base, ours, theirs })) writeFileSync(join(cwd, name), text)
    const git = spawnSync('git', ['merge-file', '-p', 'ours', 'base', 'theirs'], { cwd, encoding: 'utf8' })
    // A status other than 0 from git means a conflict or an error, and for those the merge has to
    // return undefined.
    expect(mergeCanvasLines(base, ours, theirs)).toBe(git.status === 0 ? git.stdout : undefined)
  }
  fc.assert(fc.property(fc.array(fc.tuple(edit, edit), { maxLength: 10 }), agrees), {
    numRuns: 100,
    seed: SEED,
  })
})
