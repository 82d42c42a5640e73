/*
 * Tests which saved selections, board nodes and failed jobs are rewritten for plugins, and which
 * come back untouched. The tests share `moved`, in which every id of `MEDIA_VENDOR_IDS` has moved
 * but only Meshy among the 3D vendors. Unchanged cases are mostly checked with `toBe`, because
 * returning the same reference is what tells callers that there is nothing to write.
 */
import { expect, test } from 'vitest'
import {
  ELEVENLABS_RETIRED_RETRY,
  MODEL3D_RETIRED_PROVIDER,
  SEEDANCE_RETIRED_PROVIDER,
} from '#shared/media/media-migration-errors.ts'
import { MEDIA_VENDOR_IDS } from './media-vendors.ts'
import type { Model3DMigration } from './model3d-references.ts'
import { createMediaMigrations, NOTHING_MOVED } from './moved-selections.ts'

/**
 * The cast covers the absent `recovery`, which the migrations never read. Meshy offers just
 * `image` and `animate` here, so that `remesh` can serve as the refused operation.
 */
const MESHY = {
  references: {
    source: 'meshy',
    target: 'plugin.brivalto.meshy.meshy',
    models: [{ id: 'meshy-7', operations: ['image'] }],
    processing: { id: 'connection', operations: ['animate'] },
  },
} as Model3DMigration
const moved = createMediaMigrations({ media: MEDIA_VENDOR_IDS, model3D: [MESHY] })
const TO = 'plugin.brivalto.'

// Rows without `to` are near misses that must stay: an unknown model id, a known model asked for
// the wrong kind, or Meshy's model id under a provider that hasn't moved.
test.each([
  { kind: 'video', model: ['minimax-video-cn', 'MiniMax-H3'], to: 'minimax.cn' },
  { kind: 'video', model: ['minimax-video-cn', 'newer'] },
  { kind: 'image', model: ['volcengine-ark', 'doubao-seedream-5-0-260128'], to: 'seedance.ark' },
  { kind: 'video', model: ['volcengine-ark', 'doubao-seedream-5-0-260128'] },
  { kind: 'audio', model: ['elevenlabs', 'music_v1'], to: 'elevenlabs.elevenlabs' },
  { kind: 'speech', model: ['elevenlabs', 'music_v1'] },
  { kind: 'audio', model: ['elevenlabs', 'scribe_v2'] },
  { kind: 'music', model: ['volcengine-seed-audio', 'seed-audio-1.0'], to: 'doubao-voice.doubao-voice' },
  { kind: '3d', model: ['meshy', 'meshy-7'], to: 'meshy.meshy' },
  { kind: '3d', model: ['tripo', 'meshy-7'] },
] as const)('$model for $kind moves to $to', ({ kind, model: [provider, id], ...row }) => {
  // `note` stands for any further member of a saved selection, which has to survive the move.
  const model = { provider, id, note: 1 }
  const result = moved.migratedMediaModel(model, kind)
  if ('to' in row) expect(result).toEqual({ ...model, provider: TO + row.to })
  else expect(result).toBe(model)
})

test('an operation on a 3D model moves to the connection of the plugin that offers it', () => {
  const model = { provider: 'meshy', id: 'meshy-7' }
  const connection = { provider: MESHY.references.target, id: 'connection' }
  expect(moved.migratedModel3DSelection(model, 'animate')).toEqual(connection)
  expect(moved.migratedModel3DSelection(undefined, 'animate')).toEqual(connection)
  // `remesh` isn't among the offered operations, so the selection stays. Without a model, only
  // `animate` has a default, so `image` gives `undefined`.
  expect(moved.migratedModel3DSelection(model, 'remesh')).toBe(model)
  expect(moved.migratedModel3DSelection(undefined, 'image')).toBeUndefined()
})

test('a board gets the new selections and keeps everything else', () => {
  const song = {
    id: 'a',
    type: 'music',
    data: { prompt: 'Rain', model: { provider: 'volcengine-seed-audio', id: 'seed-audio-1.0' } },
  }
  // Only the first of these changes, as animation without a model gets Meshy's connection. The
  // rest hold a malformed model, an unrelated type and a node that isn't an object, and must pass
  // through without an error.
  const others = [
    { id: 'b', type: 'animate-3d', data: {} },
    { id: 'c', type: 'speech', data: { model: ['elevenlabs'] } },
    { id: 'd', type: 'text', data: { text: 'x' } },
    'damaged',
  ]
  const board = { version: 2, nodes: [song, ...others] }
  expect(createMediaMigrations(NOTHING_MOVED).migratedMediaBoard(board)).toBe(board)
  const result = moved.migratedMediaBoard(board)
  expect(result).toMatchObject({
    version: 2,
    nodes: [
      {
        data: {
          prompt: expect.stringMatching(/^Create instrumental .* Rain$/),
          model: { provider: `${TO}doubao-voice.doubao-voice`, id: 'seed-audio-1.0' },
        },
      },
      { data: { model: { provider: `${TO}meshy.meshy`, id: 'connection' } } },
      ...others.slice(1),
    ],
  })
  // A second run finds no old provider left, so it returns the same board and doesn't put the
  // instruction before the prompt again.
  expect(moved.migratedMediaBoard(result)).toBe(result)
})

test('a moved vendor refuses with the way on, also for its failed jobs', () => {
  // `retired` is passed without its object, which works because it uses no `this`.
  expect(['byteplus-modelark', 'meshy', 'tripo', 'openai'].map(moved.retired)).toEqual([
    SEEDANCE_RETIRED_PROVIDER,
    MODEL3D_RETIRED_PROVIDER,
    undefined,
    undefined,
  ])
  const job = {
    toolId: 'generate-audio',
    status: 'failed',
    error: 'Timed out',
    model: { provider: 'elevenlabs', id: 'music_v1' },
  }
  expect(moved.mediaJobNotice(job)).toEqual({ ...job, error: ELEVENLABS_RETIRED_RETRY })
  // Each differs from `job` in one point: a status that isn't a failure, or a tool for which
  // ElevenLabs has no retry message.
  for (const other of [
    { ...job, status: 'succeeded' },
    { ...job, toolId: 'generate-video' },
  ])
    expect(moved.mediaJobNotice(other)).toBe(other)
})
