import { isRecord, ownEntry } from '#shared/core/record.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { AudioKind } from './audio-kinds.ts'
import { DOUBAO_SPEECH_PROVIDER_ID } from './audio.ts'

// Reads audio work from when each kind of audio had its own node type and tool, and Seed Audio was its own provider.
// Legacy: before beta.5.6.

type Data = Record<string, unknown>

const SEED_AUDIO_PROVIDER_ID = 'volcengine-seed-audio'
const NODE_KINDS: Record<string, AudioKind | undefined> = {
  speech: 'speech',
  'sound-effect': 'sound-effect',
  music: 'music',
  'audio-scene': undefined,
}
const TOOL_KINDS: Record<string, AudioKind> = {
  'generate-speech': 'speech',
  'generate-sound-effect': 'sound-effect',
  'generate-music': 'music',
}
const SEED_AUDIO_INSTRUCTIONS: Record<AudioKind, string> = {
  speech: 'Speak the following text exactly. ',
  'sound-effect':
    'Create a standalone game sound effect. Do not include speech, narration, singing, or background music. Description: ',
  music:
    'Create instrumental game background music. Do not include vocals, speech, narration, or lyrics. Description: ',
}
/** Legacy: before beta.5.0. */
const REFERENCE_FIELDS = ['subtitles', 'audioReferences', 'audioReferenceSerial']
const OLDER_FIELDS = ['text', 'lyrics', 'negativePrompt', 'operation', ...REFERENCE_FIELDS]
const MIN_DURATION_SECONDS = 0.1

/** A saved choice under the provider that has the model today. */
export function currentAudioModel<Model extends ModelRef | undefined>(model: Model): Model {
  return isSeedAudio(model) ? { ...model, provider: DOUBAO_SPEECH_PROVIDER_ID } : model
}

/** The text as an old Seed Audio choice was sent it: behind a fixed instruction for its kind. */
export function legacyAudioPrompt(model: unknown, kind: AudioKind | undefined, text: string): string {
  return isSeedAudio(model) && kind && text ? SEED_AUDIO_INSTRUCTIONS[kind] + text : text
}

/** Takes a board that hasn't been validated yet. Returns the same value when no node changes. */
export function migrateLegacyAudioNodes<Board>(value: Board): { value: Board; migrated: string[] } {
  if (!isRecord(value) || !Array.isArray(value.nodes)) return { value, migrated: [] }
  const migrated: string[] = []
  const nodes = value.nodes.map((node: unknown) => {
    if (!isRecord(node)) return node
    const current = currentNode(node)
    // `String` throws on an id such as `{ "toString": 1 }`; the board's schema refuses that node afterwards.
    if (current !== node) migrated.push(typeof node.id === 'object' ? '' : String(node.id as string | number))
    return current
  })
  return { value: migrated.length > 0 ? { ...value, nodes } : value, migrated }
}

/** Takes a job history record or a tool run record that hasn't been validated yet. */
export function migrateLegacyAudioJob<Job>(job: Job): Job {
  if (!isRecord(job)) return job
  const { toolId, input } = job
  const kind = ownEntry(TOOL_KINDS, String(toolId))
  if (kind) {
    const current = isRecord(input) && { input: { ...currentData(input, kind), kind } }
    return { ...job, toolId: 'generate-audio', ...current }
  }
  if (toolId === 'generate-audio' && isRecord(input) && isSeedAudio(input.model))
    return { ...job, input: withCurrentModel(input) }
  return job
}

function currentNode(node: Data): Data {
  const data = isRecord(node.data) ? node.data : {}
  if (typeof node.type === 'string' && Object.hasOwn(NODE_KINDS, node.type))
    return { ...node, type: 'audio', data: currentData(data, NODE_KINDS[node.type]) }
  if (node.type === 'audio' && (isSeedAudio(data.model) || REFERENCE_FIELDS.some((field) => field in data)))
    return { ...node, data: withCurrentModel(without(data, REFERENCE_FIELDS)) }
  return node
}

function currentData(data: Data, kind: AudioKind | undefined): Data {
  const words = kind === 'speech' ? data.text : data.prompt
  const isTooShort = typeof data.durationSeconds === 'number' && data.durationSeconds < MIN_DURATION_SECONDS
  return withCurrentModel({
    ...without(data, OLDER_FIELDS),
    prompt: legacyAudioPrompt(data.model, kind, typeof words === 'string' ? words : ''),
    ...(isTooShort && { durationSeconds: MIN_DURATION_SECONDS }),
  })
}

function withCurrentModel(data: Data): Data {
  return isSeedAudio(data.model) ? { ...data, model: currentAudioModel(data.model) } : data
}

function isSeedAudio(model: unknown): model is ModelRef {
  return isRecord(model) && model.provider === SEED_AUDIO_PROVIDER_ID
}

function without(data: Data, fields: string[]): Data {
  return Object.fromEntries(Object.entries(data).filter(([field]) => !fields.includes(field)))
}
