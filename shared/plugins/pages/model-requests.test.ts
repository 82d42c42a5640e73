/*
 * Runs tables of requests through the assistant reader and the media reader and compares the
 * complete outcome of each call. A string in the second column stands for a refusal with exactly
 * that sentence, an object for the accepted request as the reader hands it on. So the tables fix
 * the wording of the errors as well as which fields survive.
 */
import { expect, test } from 'vitest'
import { readPluginAssistantRequest } from './plugin-assistant.ts'
import { readPluginGenerationRequest } from './plugin-generation.ts'

/**
 * The assistant reader accepts this type, while the media reader refuses it by its list of three
 * image types.
 */
const GIF = { data: 'AAAA', type: 'image/gif' }
const PNG = { data: 'AAAA', type: 'image/png' }
const MODEL = { provider: 'plugin.pub.name.provider', id: 'a/b:c@1' }
/**
 * `fields` is spread last, so a case can replace the default prompt, as the blank one does.
 */
const image = (fields: object) => ({ media: 'image', prompt: 'A fox', ...fields })
const audio = (fields: object) => ({ media: 'audio', prompt: 'Rain', ...fields })
/**
 * `toEqual` ignores keys that are undefined, so a dropped field may be absent or undefined in the
 * result.
 */
const outcome = (expected: string | object) =>
  typeof expected === 'string' ? { ok: false, error: expected } : { ok: true, request: expected }

// Empty text passes only beside an image. An empty `system` or `images` is accepted but dropped
// from the result.
test.each([
  [[], 'An assistant request is an object'],
  [{ text: 'Hi', json: true }, 'An assistant request has no json'],
  [{}, 'text is what the person said'],
  [{ text: '', images: [] }, 'messages[0] has no text or images'],
  [
    { text: '', images: [GIF], system: '' },
    { text: '', images: [GIF] },
  ],
  [
    { text: 'Hi', images: [], model: MODEL, maxTokens: 9 },
    { text: 'Hi', model: MODEL, maxTokens: 9 },
  ],
])('assistant request %j', (request, expected) => {
  expect(readPluginAssistantRequest(request)).toEqual(outcome(expected))
})

// Titles use the case's index, which keeps the prompt of 40,001 characters out of them. Empty
// `images`, empty `params` and a false `transparentBackground` vanish from an accepted image
// request, whereas a false `loop` stays in an audio one.
test.each([
  [null, 'A media request is an object'],
  [{ media: 'video' }, 'media is image or audio'],
  [image({ prompt: ' ' }), 'prompt is text of 1 to 32,000 characters'],
  [audio({ prompt: 'x'.repeat(40_001) }), 'prompt is text of 1 to 40,000 characters'],
  [audio({ model: { provider: 'a', id: 'b c' } }), 'model is { provider, id }, one of media.models("audio")'],
  [image({ kind: 'music' }), 'An image request has no kind'],
  [audio({ resolution: '1K' }), 'An audio request has no resolution'],
  [audio({ kind: 'noise' }), 'kind is speech, sound-effect, music'],
  [audio({ durationSeconds: NaN }), 'durationSeconds is a number from 0.1 to 600'],
  [audio({ loop: 1 }), 'loop is true or false'],
  [audio({ voiceId: '' }), 'voiceId is letters, digits, dashes or underscores'],
  [
    audio({ durationSeconds: 600, loop: false, model: MODEL }),
    audio({ durationSeconds: 600, loop: false, model: MODEL }),
  ],
  [image({ params: { seed: null } }), 'params is an object of at most 16 text, number or true/false values'],
  [image({ resolution: '3K' }), 'resolution is 512, 1K, 2K, 4K'],
  [image({ outputs: '2' }), 'outputs is 1, 2, 3, 4'],
  [image({ images: [GIF] }), "an image's type is image/png, image/jpeg or image/webp"],
  [
    image({ images: [{ ...PNG, data: 'data:AAAA' }] }),
    "an image's data is base64 of at most 7,000,000 characters",
  ],
  [
    image({ outputs: 2 }),
    'With images or outputs, give an aspectRatio or a resolution, one the model offers in media.models("image")',
  ],
  [image({ images: [], params: {}, transparentBackground: false }), image({})],
  [
    image({ images: [{ ...PNG, name: 'a' }], aspectRatio: '16:9' }),
    image({ images: [PNG], aspectRatio: '16:9' }),
  ],
])('media request %#', (request, expected) => {
  expect(readPluginGenerationRequest(request)).toEqual(outcome(expected))
})
