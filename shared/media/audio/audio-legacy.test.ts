/*
 * Pins how older audio nodes and jobs are rewritten to the single `audio` node type and the
 * `generate-audio` tool. Both tables feed saved data through the two migration functions and
 * compare the whole result, so a leftover old field fails a case.
 */
import { expect, test } from 'vitest'
import { migrateLegacyAudioJob, migrateLegacyAudioNodes } from './audio-legacy.ts'

const seed = { provider: 'volcengine-seed-audio', id: 'seed-audio-1.0' }
/**
 * Only the provider changes; the model id stays the same.
 */
const doubao = { ...seed, provider: 'volcengine-tts' }

test.each([
  { type: 'speech', before: { text: 'Hi' }, after: { prompt: 'Hi' } },
  {
    type: 'speech',
    before: { text: 'Hi', model: seed },
    after: { prompt: 'Speak the following text exactly. Hi', model: doubao },
  },
  {
    type: 'music',
    before: { prompt: 'Jazz', lyrics: 'La', negativePrompt: 'Drums' },
    after: { prompt: 'Jazz' },
  },
  {
    type: 'audio-scene',
    before: { prompt: 'Rain', model: seed, durationSeconds: 0.05 },
    after: { prompt: 'Rain', model: doubao, durationSeconds: 0.1 },
  },
  {
    type: 'audio',
    before: { prompt: 'Hi', model: seed, subtitles: true },
    after: { prompt: 'Hi', model: doubao },
  },
])('an older $type node becomes $after, once', ({ type, before, after }) => {
  // The `null` entry checks that a node that isn't an object passes through and keeps its place.
  const { value, migrated } = migrateLegacyAudioNodes({ nodes: [null, { id: 7, type, data: before }] })
  expect({ value, migrated }).toEqual({
    value: { nodes: [null, { id: 7, type: 'audio', data: after }] },
    migrated: ['7'],
  })
  // `toBe` compares references: a second run must find nothing to change, or the fixed instruction
  // would be put before the prompt again.
  expect(migrateLegacyAudioNodes(value).value).toBe(value)
})

test.each([
  [
    'generate-sound-effect',
    { prompt: 'Zap', operation: 'x' },
    'generate-audio',
    { prompt: 'Zap', kind: 'sound-effect' },
  ],
  ['generate-audio', { prompt: 'Hi', model: seed }, 'generate-audio', { prompt: 'Hi', model: doubao }],
  ['generate-image', { model: seed }, 'generate-image', { model: seed }],
])('a job of %s', (toolId, input, currentTool, currentInput) => {
  // The image job keeps its Seed Audio model because only audio tools are migrated.
  expect(migrateLegacyAudioJob({ toolId, input })).toEqual({ toolId: currentTool, input: currentInput })
})
