import { expect, test } from 'vitest'
import { presetVoiceOptions } from './voice-options.ts'

test('the voices of a language stand together, wherever they are in the table', () => {
  const options = presetVoiceOptions()
  const headings = options.map(({ group }) => group).filter((group, index, all) => group !== all[index - 1])
  expect([headings.length, headings[1], headings.at(-1)]).toEqual([17, 'English', 'Filipino'])
  expect(options[90]).toEqual({ value: 'en_male_tim_uranus_bigtts', label: 'Tim', group: 'English' })
})
