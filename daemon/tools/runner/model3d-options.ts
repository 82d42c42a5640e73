import Type from 'typebox'
import { MODEL_3D_OPTION_KEYS } from '#shared/canvas/canvas-node-params.ts'
import { MODEL_3D_OPTION_PROPERTIES } from '#shared/canvas/schemas/node-data-schemas.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { definedOnly, isRecord } from '#shared/core/record.ts'
import type { Model3DOptions } from '#shared/media/model3d/model3d-catalog.ts'
import type { Model3DOperation, Model3DProtocol } from '#shared/media/model3d/model3d-operations.ts'
import { refuse } from './tool-request.ts'

const OPTIONS_TAKEN: Record<Model3DProtocol, Partial<Record<Model3DOperation, (keyof Model3DOptions)[]>>> = {
  tripo: {
    animate: ['rigModel', 'rigType', 'animateInPlace'],
    retexture: ['textureModel', 'textureQuality'],
  },
  meshy: { retexture: ['textureModel'], image: ['pose'], text: ['pose'] },
  hyper3d: { image: ['pose'], text: ['pose'] },
}

const checkValues = jsonCheck(Type.Object(MODEL_3D_OPTION_PROPERTIES))

export function validate3DOptions(options: unknown = {}) {
  if (!isRecord(options) || !Object.keys(options).every((key) => isOneOf<string>(MODEL_3D_OPTION_KEYS, key)))
    refuse('Invalid 3D options')
  if (checkValues(definedOnly(options)).problem) refuse('Unsupported 3D option')
}

/** An option that the vendor would ignore is refused: the caller would pay for something else than it asked for. */
export function validateOperationOptions(
  operation: Model3DOperation,
  protocol: Model3DProtocol | undefined,
  options: Model3DOptions = {},
) {
  const taken: string[] = (protocol && OPTIONS_TAKEN[protocol][operation]) ?? []
  const refused = Object.keys(definedOnly(options)).filter((key) => !taken.includes(key))
  if (refused.length === 0) return
  const advice = taken.length > 0 ? `it takes ${taken.join(', ')}` : 'leave its options out'
  refuse(`This model's ${operation} doesn't take ${refused.join(', ')}; ${advice}`)
}
