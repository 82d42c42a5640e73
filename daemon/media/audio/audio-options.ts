/*
 * Fits a request's options to the chosen model's capabilities. forModel silently removes or fixes
 * what the model doesn't take before sending, ignoredAudioOptions names options that will have no
 * effect, and the two validators throw a 400 for a value outside what is allowed. All of them
 * decide from the capabilities or limits passed in, and none changes the request it is given.
 */
import { definedOnly } from '#shared/core/record.ts'
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import type { AudioOutputFormat, AudioRequest } from '#shared/media/audio/audio.ts'
import { AudioGenerationError } from '../media-error.ts'

/**
 * Supported or ignored as one group, through supportsSpeechOptions. The order here is the order in
 * which they are reported.
 */
export const SPEECH_OPTION_KEYS = [
  'voiceKind',
  'voiceModel',
  'autoLanguage',
  'dialect',
  'pronunciation',
  'silenceMs',
  'sectionId',
] as const

type Model = Pick<AudioCatalogModel, 'capabilities'>

/** Drops what is left over from a node's earlier model. The adapter checks the rest. */
export function forModel({ capabilities: can }: Model, request: AudioRequest): AudioRequest {
  // Only the options named here are filtered. Whatever is in `rest`, such as prompt, pitch and
  // output, goes on as it came.
  const { kind, durationSeconds, loop, instrumental, voiceId, speed, ...rest } = request
  // Equal ends leave one possible speed: [0, 0] turns a requested 20 into 0, and sets 0 when no
  // speed was given. Without a range both sides are undefined, and the requested speed stays.
  const fixedSpeed = can.speedRange?.[0] === can.speedRange?.[1] ? can.speedRange?.[0] : undefined
  // Either limit shows that the model takes a length. The value isn't compared with the limits
  // here.
  const takesLength = can.minDurationSeconds !== undefined || can.maxDurationSeconds !== undefined
  // Removes the keys left undefined. `kind` is kept only when the model makes several kinds and
  // this is one of them, since a model with one kind has nothing to choose.
  return definedOnly({
    ...rest,
    speed: fixedSpeed ?? speed,
    ...(kind && can.produces.length > 1 && can.produces.includes(kind) && { kind }),
    ...(takesLength && { durationSeconds }),
    ...(can.supportsLoop && { loop }),
    ...(can.supportsInstrumental && { instrumental }),
    ...(can.supportsSpeaker && { voiceId }),
  })
}

/** The names of the request's options that this model won't use, to tell the agent. */
export function ignoredAudioOptions({ capabilities: can }: Model, request: Partial<AudioRequest>): string[] {
  // Zero and false count as given; only undefined doesn't.
  const isGiven = (key: keyof AudioRequest) => request[key] !== undefined
  // loop and instrumental go by truth instead, since false asks for nothing. Speed counts as used
  // when the model reads text or has a speed range.
  const isIgnored = {
    loop: request.loop && !can.supportsLoop,
    instrumental: request.instrumental && !can.supportsInstrumental,
    pitch: isGiven('pitch') && !can.supportsPitch,
    volume: isGiven('volume') && !can.supportsVolume,
    style: isGiven('style') && !can.supportsStyle,
    ssml: isGiven('ssml') && !can.supportsSSML,
    speed: isGiven('speed') && !can.readsText && !can.speedRange,
  }
  const ignored = Object.entries(isIgnored).flatMap(([name, ignored]) => (ignored ? [name] : []))
  // A model with speech options also takes the bit rate, so neither is reported for it.
  if (can.supportsSpeechOptions) return ignored
  const bitRate = request.output?.bitRate === undefined ? [] : ['output.bitRate']
  return [...ignored, ...SPEECH_OPTION_KEYS.filter(isGiven), ...bitRate]
}

export function validateAudioOutputFormat({ capabilities: { formats } }: Model, format: AudioOutputFormat) {
  if (formats.includes(format)) return
  throw new AudioGenerationError(
    `The selected audio model does not support ${format}. Supported formats: ${formats.join(', ') || 'none'}.`,
    400,
  )
}

export function validateControl(value: number | undefined, lowest: number, highest: number, name: string) {
  // Both ends are allowed, and no value at all passes. For -12 to 12, 12 passes while 13, 1.5 and
  // NaN are refused.
  if (value === undefined || (Number.isInteger(value) && value >= lowest && value <= highest)) return
  throw new AudioGenerationError(`${name} must be an integer between ${lowest} and ${highest}`, 400)
}
