/*
 * Checks the prompt builders for older saved boards and the conversions that turn such boards into
 * current ones. The first tests look at prompt text alone; the later ones pass saved nodes through
 * `migratePresetFields`, `migrateTemplateFields` or `migrateSavedNodes` and compare the outcome.
 * Expected prompts there mostly come from the same builders, so those cases check which parts go
 * in and in what order, not the wording.
 */
import { expect, test } from 'vitest'
import { board, boardFile, deeplyNested, node, nodeRef } from '../../../tests/support/canvas/canvas-boards.ts'
import {
  allActionsPrompt,
  characterAssetPrompt,
  continuousActionsPrompt,
  normalizeLegacyCharacterModes,
  resolveContinuousActionPrompt,
} from './canvas-character-tools.ts'
import { CANVAS_IMAGE_PRESETS, canvasImagePresetPrompt } from './canvas-image-presets.ts'
import { GLOBAL_PIXEL_ART_STYLE_REQUIREMENTS } from './canvas-pixel-style.ts'
import {
  ConvertedPromptsTooLargeError,
  migratePresetFields,
  migrateSavedNodes,
  presetLinkedNodeIds,
  textNodeText,
} from './canvas-preset-fields.ts'
import { migrateTemplateFields } from './canvas-template-fields.ts'
import { effectLibraryPrompt } from './effect-library-prompt.ts'

test.each(CANVAS_IMAGE_PRESETS.slice(1))(
  '%s: the request, the density, then the global style once',
  (preset) => {
    // The spaces around the request test trimming: the pattern allows one space after the colon
    // and none before the blank line.
    const prompt = canvasImagePresetPrompt(preset, ' a fox ')
    expect(prompt).toMatch(/^[\w ]+: a fox\n\n\*\*PIXEL DENSITY: CLASSIC PIXELS\*\*\n\n/)
    // Splitting gives one piece more than there are occurrences, so two pieces mean that the style
    // text appears exactly once.
    expect(prompt.split(GLOBAL_PIXEL_ART_STYLE_REQUIREMENTS)).toHaveLength(2)
    // These are the marks of a placeholder left unfilled, an empty section that still left its
    // blank lines, and an absent value put into a template string.
    expect(prompt).not.toMatch(/\{user_prompt\}|\n\n\n|undefined/)
  },
)

// For the effect sheets, 384×128 is 64 for each of the 6 columns and 2 rows, while a request of a
// million digits names no grid and must still give a prompt, with 256×192.
test.each([
  { prompt: canvasImagePresetPrompt('character-sheet', ''), holds: '256×144' },
  { prompt: canvasImagePresetPrompt('consistent-sequence', ''), holds: '480×480' },
  { prompt: canvasImagePresetPrompt('prop', ''), holds: '256×192' },
  { prompt: canvasImagePresetPrompt('tileset', ''), holds: 'sheet separately. An explicit tile size' },
  { prompt: canvasImagePresetPrompt('terrain', ' '), holds: 'USER REQUEST: Derive the terrain biome' },
  {
    prompt: canvasImagePresetPrompt('icon', 'a key', 'general'),
    holds: 'text.\n\nSubject and details: a key\n\n',
  },
  { prompt: canvasImagePresetPrompt('quick-reskin', '', undefined, 2), holds: 'Transfer the clothing' },
  { prompt: effectLibraryPrompt('A 6-column by 2-row sprite sheet'), holds: '384×128' },
  { prompt: effectLibraryPrompt('1'.repeat(1_000_000)), holds: '256×192' },
])('a prompt holds $holds', ({ prompt, holds }) => {
  // Comparing a boolean keeps a failure message short, as one of these prompts is built from a
  // million characters.
  expect(prompt.includes(holds)).toBe(true)
})

test('saved character prompts are recognised, and an action is inserted literally', () => {
  const finished = characterAssetPrompt('a fox')
  const oldest =
    'Create a production-ready 2D game character asset from this description: a fox\n\nShow exactly one full-body character.'
  // Building from a finished prompt must not wrap it a second time, and the oldest wording must be
  // brought to the current one.
  expect([characterAssetPrompt(finished), characterAssetPrompt(oldest)]).toEqual([finished, finished])
  // In a replacement string, `$&` stands for the matched text, so a plain `replace` would garble
  // this action. The spaces around it are trimmed.
  expect(resolveContinuousActionPrompt(continuousActionsPrompt(''), ' pay $& ')).toBe(
    continuousActionsPrompt('pay $&'),
  )
  // A prompt with no place for the action gets it appended after a blank line.
  expect(resolveContinuousActionPrompt('Sheet', 'run')).toBe('Sheet\n\nRequested action: run')
  const withMode = board([node('i', 'image', { prompt: 'run', generationMode: 'all-actions' })])
  // `toStrictEqual` also tells an absent key from an undefined one, so `generationMode` has to be
  // gone altogether.
  expect(normalizeLegacyCharacterModes(withMode)).toStrictEqual(
    board([node('i', 'image', { prompt: allActionsPrompt('run') })]),
  )
})

const [toText, toPlugin] = [nodeRef('text'), nodeRef('plugin')]
const sources = [node('text', 'text', { text: 'T' }), node('plugin', 'plugin')]

// A preset that reads a text node takes that text in ahead of its own prompt, drops the reference
// and is listed in `baked`. A plugin node has no text to take, so the reference stays. Without a
// preset, as with `materialStyle`, the reference also stays. A blank prompt becomes empty instead
// of a preset prompt with no request.
test.each([
  { saved: { materialStyle: 'pixel', promptSource: toText }, data: { prompt: 'P', promptSource: toText } },
  {
    saved: { presetId: 'monster', promptSource: toText },
    data: { prompt: canvasImagePresetPrompt('monster', 'T\n\nP') },
    baked: ['i'],
  },
  {
    saved: { presetId: 'monster', promptSource: toPlugin },
    data: { prompt: canvasImagePresetPrompt('monster', 'P'), promptSource: toPlugin },
  },
  { saved: { presetId: 'monster', prompt: ' ' }, data: { prompt: '' } },
  {
    saved: {
      presetId: 'continuous-sequence',
      promptExpanded: true,
      prompt: 'Do {USER_ACTION}',
      actionDescription: ' run ',
    },
    data: { prompt: 'Do run' },
  },
  {
    saved: { effectBasePrompt: 'Fire', effectColor: 'gold' },
    data: { prompt: effectLibraryPrompt('Fire', 'gold', 'sample', 'P'), transparentBackground: true },
  },
])('preset node $saved', ({ saved, data, baked = [] }) => {
  // `saved` is spread last so that a row can replace the default prompt, whose spaces test
  // trimming.
  const file = boardFile([...sources, node('i', 'image', { prompt: ' P ', ...saved })])
  const value = boardFile([...sources, node('i', 'image', data)])
  expect(migratePresetFields(file, textNodeText(file))).toStrictEqual({ value, migrated: ['i'], baked })
})

test('many presets around one long text stop at the size limit', () => {
  const readers = Array.from({ length: 1000 }, (_, at) =>
    node(`i${at}`, 'image', { presetId: 'icon', promptSource: toText }),
  )
  // Copied into each of the 1,000 readers, this text would come to 2 billion characters, so the
  // conversion has to give up with its own error.
  const file = boardFile([node('text', 'text', { text: 'a'.repeat(2_000_000) }), ...readers])
  expect(presetLinkedNodeIds(file)).toHaveLength(1000)
  expect(() => migrateSavedNodes(file)).toThrow(ConvertedPromptsTooLargeError)
})

test('template nodes become ordinary ones', () => {
  const saved = boardFile([
    node('filled', 'image', { sourceInput: true, sourceInputLabel: ' Hero ', assetId: 'picture' }),
    node('empty', 'image', { sourceInput: true }),
    node('reader', 'image', { images: [nodeRef('empty'), nodeRef('filled')] }),
    node('group', 'group', { pixelStyle: 'detailed' }),
    node('guide', 'text', { text: 'Read me', instruction: 'effect-library:fire' }),
    node('example', 'asset', { examplePrompt: 'A fox' }),
  ])
  // A source with a picture becomes an asset titled with its trimmed label. One without becomes a
  // text node, so the reader must lose its image reference to it.
  const value = boardFile([
    node('filled', 'asset', {}, { title: 'Hero' }),
    node('empty', 'text'),
    node('reader', 'image', { images: [nodeRef('filled')] }),
    node('group', 'group', {}, { title: 'Fine Pixels' }),
    node('guide', 'text', { text: 'Read me' }),
    node('example', 'asset'),
  ])
  expect(migrateTemplateFields(saved)).toEqual({ value, migrated: saved.nodes.map(({ id }) => id) })
})

test('current and malformed nodes are left alone, and never make a conversion throw', () => {
  // `constructor` is a name that plain objects inherit, so a lookup by node type must not take it
  // for a known type.
  const malformed = [
    null,
    { type: 'constructor', data: {} },
    { type: 'image', data: 1 },
    node('i', 'image', { presetId: null }),
  ]
  // `toBe` asks for the same object, not an equal copy, so callers can tell by identity that
  // nothing changed.
  for (const value of [null, boardFile(sources), { nodes: malformed }])
    expect(migrateSavedNodes(value)).toBe(value)
  // `String` throws on this id because its `toString` is not a function, yet the node must still
  // be converted.
  const odd = { id: { toString: 1 }, type: 'speech', data: { loop: true, pixelStyle: deeplyNested() } }
  expect(migrateSavedNodes({ nodes: [odd] }).nodes[0]!.type).toBe('audio')
})
