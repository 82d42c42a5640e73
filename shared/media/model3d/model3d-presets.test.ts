import { expect, test } from 'vitest'
import { model3DPreset, normalizeNativeModel3D, usesModel3DPresets } from './model3d-presets.ts'

const official = model3DPreset('meshy', 'meshy-t2')!

test('an official version may get another name and default face count, nothing else', () => {
  const { settings } = official
  const renamed = {
    id: 'meshy-t2',
    name: 'Mine',
    settings: { ...settings, polycount: { ...settings.polycount, default: 500 } },
  }
  expect(normalizeNativeModel3D('meshy', renamed)).toEqual(renamed)
  const wider = { ...renamed, settings: { ...settings, polycount: { ...settings.polycount, max: 30_000 } } }
  expect(() => normalizeNativeModel3D('meshy', wider)).toThrow("Keep the official model's face-count range")
  const plain = { ...renamed, settings: { ...settings, supportsPbr: false } }
  expect(() => normalizeNativeModel3D('meshy', plain)).toThrow(
    'Official model capabilities cannot be changed',
  )
})

test('a stored definition takes over what has become official meanwhile', () => {
  const polycount = { min: 100, max: 30_000, default: 20_000, presets: [1000, 20_000] }
  const stored = { id: 'meshy-t2', name: 'Mine', settings: { ...official.settings, polycount } }
  expect(normalizeNativeModel3D('meshy', stored, 'restore')).toEqual({
    ...stored,
    settings: {
      ...official.settings,
      polycount: { min: 100, max: 15_000, default: 15_000, presets: [1000] },
    },
  })
})

test.each([
  [null, 'Invalid 3D model'],
  [{ id: 'a b', settings: official.settings }, 'Enter a model ID and name (up to 200 characters)'],
  [{ id: 'mine' }, 'Choose a 3D generation protocol and template'],
  [
    { id: 'mine', settings: { ...official.settings, baseUrl: 'https://other.test' } },
    "Use this provider's 3D protocol and connection",
  ],
])('%j is refused: %s', (value, message) => {
  expect(() => normalizeNativeModel3D('meshy', value)).toThrow(message)
})

test("only the vendor's own address has presets for a list", () => {
  expect(usesModel3DPresets('https://api.meshy.ai/openapi/v1', 'meshy')).toBe(true)
  expect(usesModel3DPresets('https://api.meshy.ai/openapi/v1', 'tripo')).toBe(false)
  expect(usesModel3DPresets('http://api.meshy.ai', 'meshy')).toBe(false)
  expect(usesModel3DPresets('nonsense', 'meshy')).toBe(false)
})
