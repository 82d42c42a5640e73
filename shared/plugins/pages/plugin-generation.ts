/*
 * Turns an unknown value from a page into a typed request for images or audio, or into a sentence
 * that says what is wrong. The shared members (media, prompt and model) are read first, and what
 * is left goes to the reader for that medium. Each reader takes out the names it knows, refuses
 * any other, checks the values and builds a new object, so nothing unchecked is carried along. The
 * first failed check ends the whole reading.
 */
import {
  IMAGE_ASPECT_RATIOS,
  IMAGE_MAX_REFERENCE_IMAGES,
  IMAGE_OUTPUT_COUNTS,
  IMAGE_RESOLUTIONS,
} from '#shared/core/contracts.ts'
import { countText } from '#shared/core/limit-text.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { asRecord, definedOnly, isRecord } from '#shared/core/record.ts'
import { AUDIO_KINDS, type AudioKind } from '#shared/media/audio/audio-kinds.ts'
import {
  AUDIO_PROMPT_MAX_LENGTH,
  AUDIO_VOICE_ID_MAX_LENGTH,
  AUDIO_VOICE_ID_PATTERN,
} from '#shared/media/audio/audio.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { BASE64, check, reading, readModel, type Reading } from '../plugin-models.ts'

/**
 * The readers below apply only `imageChars` and `imagePrompt`. Four base64 characters carry three
 * bytes, so 7,000,000 characters hold 5,250,000 bytes.
 */
export const PLUGIN_GENERATION_LIMITS = {
  /** Requests of one plugin. */
  concurrent: 2,
  perMinute: 10,
  /** The length of one image to work from, as base64. */
  imageChars: 7_000_000,
  imagePrompt: 32_000,
} as const

/** The largest image to work from, before its encoding. */
export const PLUGIN_GENERATION_IMAGE_MAX_BYTES = Math.floor(PLUGIN_GENERATION_LIMITS.imageChars / 4) * 3

const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp'] as const
const MAX_PARAMS = 16

interface ImageOptions {
  resolution?: (typeof IMAGE_RESOLUTIONS)[number]
  aspectRatio?: (typeof IMAGE_ASPECT_RATIOS)[number]
  outputs?: number
  /**
   * There is no `false` here: the reader leaves the member out instead, so a request that says
   * false equals one that says nothing.
   */
  transparentBackground?: true
  /** To work from. `data` is base64. */
  images?: { type: (typeof IMAGE_TYPES)[number]; data: string }[]
  params?: Record<string, string | number | boolean>
}

interface AudioOptions {
  kind?: AudioKind
  durationSeconds?: number
  loop?: boolean
  instrumental?: boolean
  voiceId?: string
}

/**
 * `media` tells the two forms apart, so code that has compared it can use the options of that
 * medium.
 */
export type PluginGenerationRequest = { prompt: string; model?: ModelRef } & (
  | ({ media: 'image' } & ImageOptions)
  | ({ media: 'audio' } & AudioOptions)
)

export interface PluginGenerationResult {
  model?: ModelRef
  /** `data` is base64. */
  files: { name: string; type: string; data: string }[]
}

/** Checks a page's request before anything is spent, and says in a sentence for its author what is wrong with it. */
export function readPluginGenerationRequest(value: unknown): Reading<PluginGenerationRequest> {
  return reading(() => {
    check(isRecord(value), 'A media request is an object')
    // `options` keeps every member not named here, which lets the readers below notice a misspelt
    // or misplaced one.
    const { media, prompt, model, ...options } = value
    check(media === 'image' || media === 'audio', 'media is image or audio')
    // The limit depends on the medium, so `media` has to be checked before this line.
    const longest = media === 'image' ? PLUGIN_GENERATION_LIMITS.imagePrompt : AUDIO_PROMPT_MAX_LENGTH
    // Trimming only detects a blank prompt. Outer spaces count towards the length, and the prompt
    // is passed on as it was written.
    check(
      typeof prompt === 'string' && prompt.trim() !== '' && prompt.length <= longest,
      `prompt is text of 1 to ${longest.toLocaleString('en-US')} characters`,
    )
    const asked = {
      prompt,
      ...(model !== undefined && { model: readModel(model, `media.models("${media}")`) }),
    }
    return media === 'image'
      ? { media, ...asked, ...readImageOptions(options) }
      : { media, ...asked, ...readAudioOptions(options) }
  })
}

/**
 * All options may be absent. Both ends of the duration's range are allowed, and NaN fails because
 * no comparison with it holds.
 */
function readAudioOptions(options: Record<string, unknown>): AudioOptions {
  const { kind, durationSeconds, loop, instrumental, voiceId, ...others } = options
  refuseOthers('audio', others)
  checkOneOf('kind', kind, AUDIO_KINDS)
  check(
    durationSeconds === undefined ||
      (typeof durationSeconds === 'number' && durationSeconds >= 0.1 && durationSeconds <= 600),
    'durationSeconds is a number from 0.1 to 600',
  )
  checkFlag('loop', loop)
  checkFlag('instrumental', instrumental)
  check(
    voiceId === undefined ||
      (typeof voiceId === 'string' &&
        voiceId.length <= AUDIO_VOICE_ID_MAX_LENGTH &&
        new RegExp(AUDIO_VOICE_ID_PATTERN).test(voiceId)),
    'voiceId is letters, digits, dashes or underscores',
  )
  return definedOnly({ kind, durationSeconds, loop, instrumental, voiceId })
}

function readImageOptions(options: Record<string, unknown>): ImageOptions {
  // Defaults replace only undefined, so `images: null` reaches the list check and is refused.
  const {
    resolution,
    aspectRatio,
    outputs,
    transparentBackground,
    images = [],
    params = {},
    ...others
  } = options
  refuseOthers('image', others)
  check(areParams(params), `params is an object of at most ${MAX_PARAMS} text, number or true/false values`)
  checkOneOf('resolution', resolution, IMAGE_RESOLUTIONS)
  checkOneOf('aspectRatio', aspectRatio, IMAGE_ASPECT_RATIOS)
  checkOneOf('outputs', outputs, IMAGE_OUTPUT_COUNTS)
  checkFlag('transparentBackground', transparentBackground)
  check(
    Array.isArray(images) && images.length <= IMAGE_MAX_REFERENCE_IMAGES,
    `images is a list of at most ${IMAGE_MAX_REFERENCE_IMAGES}`,
  )
  // The first bad image refuses the whole request, as no image is skipped.
  const references = images.map(readImage)
  // Generation takes references and several outputs only at a size that the model offers.
  check(
    (references.length === 0 && outputs === undefined) ||
      resolution !== undefined ||
      aspectRatio !== undefined,
    'With images or outputs, give an aspectRatio or a resolution, one the model offers in media.models("image")',
  )
  // Empty lists and objects are left out, so `images: []` and `params: {}` read the same as their
  // absence.
  return {
    ...definedOnly({ resolution, aspectRatio, outputs }),
    ...(transparentBackground && { transparentBackground }),
    ...(references.length > 0 && { images: references }),
    ...(Object.keys(params).length > 0 && { params }),
  }
}

function readImage(value: unknown) {
  const { type, data } = asRecord(value)
  check(isOneOf(IMAGE_TYPES, type), "an image's type is image/png, image/jpeg or image/webp")
  // The length is compared before the pattern runs, so the pattern never has to scan a longer
  // text.
  check(
    typeof data === 'string' && data.length <= PLUGIN_GENERATION_LIMITS.imageChars && BASE64.test(data),
    `an image's data is base64 of at most ${countText(PLUGIN_GENERATION_LIMITS.imageChars)} characters`,
  )
  // Only these two members are kept; others on the image are dropped without a refusal.
  return { data, type }
}

/**
 * Values must be flat: null and lists have typeof 'object' and are refused.
 */
function areParams(value: unknown): value is NonNullable<ImageOptions['params']> {
  if (!isRecord(value)) return false
  const values = Object.values(value)
  return (
    values.length <= MAX_PARAMS &&
    values.every((each) => ['string', 'number', 'boolean'].includes(typeof each))
  )
}

/**
 * Names the first leftover only. An image request with `loop` gets "An image request has no loop".
 */
function refuseOthers(media: string, others: object) {
  const [other] = Object.keys(others)
  check(other === undefined, `An ${media} request has no ${other}`)
}

/**
 * Undefined passes, because every option checked this way may be absent. The assertion narrows the
 * caller's variable, which the typed results rely on.
 */
function checkOneOf<Value>(
  name: string,
  value: unknown,
  values: readonly Value[],
): asserts value is Value | undefined {
  check(value === undefined || isOneOf(values, value), `${name} is ${values.join(', ')}`)
}

/**
 * Nothing is converted: 1, 'true' and null are all refused.
 */
function checkFlag(name: string, value: unknown): asserts value is boolean | undefined {
  check(value === undefined || typeof value === 'boolean', `${name} is true or false`)
}
