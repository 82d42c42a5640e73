/*
 * Checks the generated voice list for unique names, its number of languages and exact lookup by
 * id.
 */
import { expect, test } from 'vitest'
import { findVolcengineTtsVoice, VOLCENGINE_TTS_VOICES } from './doubao-voices.ts'

test('every voice has a name of its own and its language', () => {
  expect(new Set(VOLCENGINE_TTS_VOICES.map(({ name }) => name)).size).toBe(VOLCENGINE_TTS_VOICES.length)
  expect(new Set(VOLCENGINE_TTS_VOICES.map(({ language }) => language)).size).toBe(17)
  const id = 'zh_female_vv_uranus_bigtts'
  // `noInstructions` is absent here, since a voice gets only the flags that apply.
  expect(findVolcengineTtsVoice(id)).toEqual({
    id,
    name: 'Vivi',
    gender: 'female',
    language: 'zh-cn',
    dialects: true,
  })
  // Lookup is case-sensitive.
  expect(findVolcengineTtsVoice(id.toUpperCase())).toBeUndefined()
})
