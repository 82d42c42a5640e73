/*
 * Checks how stored 3D model references are resolved and how settings are made valid for a model,
 * along with the action lists for Tripo rigs. The cases use the built-in catalog, so a change to
 * its default model or ranges can show up here.
 */
import { expect, test } from 'vitest'
import { DEFAULT_MODEL_3D, normalizeModel3DConfig, resolveModel3D } from './generation-config.ts'
import { tripoActions } from './model3d/model3d-operations.ts'

// A missing reference means the default model, while `null` is an invalid reference and finds
// nothing.
test.each([
  [undefined, 'meshy-t2'],
  [null, undefined],
  [{ provider: 'cloud-hyper3d', id: 'rodin' }, 'Gen-2.5-Medium'],
  [{ provider: 'hyper3d', id: 'rodin' }, undefined],
])('the reference %j names %s', (reference, id) => {
  expect(resolveModel3D(reference)?.id).toBe(id)
})

test.each([
  { model: undefined, operation: 'image', asked: 20_000, valid: 4000 },
  { model: { provider: 'meshy', id: 'connection' }, operation: 'remesh', asked: 400_000, valid: 30_000 },
  { model: { provider: 'tripo', id: 'v3.1-20260211' }, operation: 'remesh', asked: 30_000, valid: 4000 },
  { model: { provider: 'gateway', id: 'mine' }, operation: 'image', asked: 48, valid: 48 },
  { model: { provider: 'gateway', id: 'mine' }, operation: 'image', asked: 100.5, valid: 4000 },
] as const)('$asked faces for $operation with $model become $valid', ({ model, operation, asked, valid }) => {
  expect(normalizeModel3DConfig({ model, targetPolycount: asked }, undefined, operation)).toEqual({
    model,
    targetPolycount: valid,
    texture: true,
    pbr: false,
  })
})

// PBR needs texture, so the first case loses both. The last one shows the entry's defaults filling
// in for an empty config.
test.each([
  { config: { texture: true, pbr: true }, entry: { supportsTexture: false }, texture: false, pbr: false },
  { config: { pbr: true }, entry: { supportsPbr: false }, texture: true, pbr: false },
  { config: {}, entry: { defaults: { texture: true, pbr: true } }, texture: true, pbr: true },
])('$config on a model with $entry', ({ config, entry, ...valid }) => {
  expect(normalizeModel3DConfig(config, { ...DEFAULT_MODEL_3D, ...entry })).toMatchObject(valid)
})

test("Tripo's actions depend on the rig", () => {
  expect(tripoActions()).toHaveLength(101)
  expect(tripoActions()).toContainEqual({
    id: 'preset:biped:press-up',
    name: 'Press-Up',
    category: 'biped',
    subCategory: 'v1.0-20240301',
  })
  expect(tripoActions('v2.5-20260210')[0]).toMatchObject({ id: 'preset:idle' })
  expect(tripoActions('v2.5-20260210', 'aquatic')).toMatchObject([
    { id: 'preset:aquatic:march', name: 'March' },
  ])
})
