/*
 * Prepares an image request for a plugin's hook and merges the hook's answer back into it. Each
 * field of the answer is checked against the request as it was passed in, then reduced to its
 * stored form and compared with the current value. Only real differences are written to a copy and
 * reported by name, and one bad field throws away the whole answer.
 */
import { IMAGE_ASPECT_RATIOS, IMAGE_RESOLUTIONS, IMAGE_SIZES } from '#shared/core/contracts.ts'
import { asRecord, definedOnly, isRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import {
  HOOK_PROMPT_MAX_CHARS,
  IMAGE_HOOK_CHANGE_FIELDS,
  type ImageHookField,
} from '#shared/plugins/host/plugin-hooks.ts'
import type { ToolRequest } from '../../tools/runner/tool-request.ts'

const MAX_MODEL_NAME = 200

/** What "image.beforeGenerate" receives. Reference images are only counted. */
export function imageHookInput(request: ToolRequest) {
  const { prompt, imageModel, size, resolution, aspectRatio, transparentBackground, images } = request
  return definedOnly({
    prompt,
    imageModel: imageModel && modelRef(imageModel),
    size,
    resolution,
    aspectRatio,
    transparentBackground,
    references: images?.length ?? 0,
  })
}

/** Applies one plugin's answer, whole or not at all. */
export function applyImageChange(
  request: ToolRequest,
  answer: unknown,
): { request: ToolRequest; fields: ImageHookField[] } {
  if (answer === null || answer === undefined) return { request, fields: [] }
  if (!isRecord(answer)) throw new Error('image.beforeGenerate must return an object of changes, or nothing')
  // Keys count even when their value is undefined, so `{ other: undefined }` is refused too.
  const unknown = Object.keys(answer).filter(
    (key) => !IMAGE_HOOK_CHANGE_FIELDS.some((field) => field === key),
  )
  if (unknown.length > 0) throw new Error(`image.beforeGenerate can't change ${unknown.join(', ')}`)

  // Changes go into a copy, so an error at a later field leaves the caller's request untouched.
  const changed = { ...request }
  const fields: ImageHookField[] = []
  for (const field of IMAGE_HOOK_CHANGE_FIELDS) {
    if (answer[field] === undefined) continue
    const problem = problemOf(field, answer[field], request)
    if (problem) throw new Error(`image.beforeGenerate: ${problem}`)
    const wanted = field === 'imageModel' ? modelRef(answer[field]) : answer[field]
    // Repeating the current value is no change: an answer with the same model isn't reported and
    // keeps `params`.
    if (sameJson(wanted, request[field])) continue
    Object.assign(changed, { [field]: wanted })
    fields.push(field)
  }
  // Settings belong to the model that they were chosen for.
  if (fields.includes('imageModel')) delete changed.params
  return { request: changed, fields }
}

/**
 * Gives false for a valid value and otherwise the text of the error.
 */
function problemOf(field: ImageHookField, value: unknown, request: ToolRequest): string | false {
  // A request is sized one way only. With just `aspectRatio` set, `resolution` may be added but
  // `size` is refused; with neither set, only `size` is accepted.
  const isBySize = request.resolution === undefined && request.aspectRatio === undefined
  const oneOf = (values: readonly string[]) =>
    !values.some((known) => known === value) && `${field} must be one of ${values.join(', ')}`
  switch (field) {
    case 'prompt':
      return (
        !(typeof value === 'string' && value.trim() && value.length <= HOOK_PROMPT_MAX_CHARS) &&
        `prompt must be text of at most ${HOOK_PROMPT_MAX_CHARS} characters`
      )
    case 'imageModel':
      // Both parts must pass, so `{ provider: 'a' }` fails on its undefined id.
      return !Object.values(modelRef(value)).every(isModelName) && 'imageModel must be { provider, id }'
    case 'size':
      return isBySize ? oneOf(IMAGE_SIZES) : 'this request uses resolution and aspectRatio, not size'
    case 'resolution':
    case 'aspectRatio':
      if (isBySize) return `this request uses size, not ${field}`
      return oneOf(field === 'resolution' ? IMAGE_RESOLUTIONS : IMAGE_ASPECT_RATIOS)
    case 'transparentBackground':
      return typeof value !== 'boolean' && 'transparentBackground must be true or false'
  }
}

/**
 * Drops other keys, so they are neither compared nor stored.
 */
function modelRef(value: unknown) {
  const { provider, id } = asRecord(value)
  return { provider, id }
}

function isModelName(value: unknown) {
  return typeof value === 'string' && value !== '' && value.length <= MAX_MODEL_NAME
}
