import { definedOnly, isRecord } from '#shared/core/record.ts'
import type { AudioVoice, AudioVoicePage } from '#shared/media/audio/audio-catalog.ts'
import { isVoiceId } from '#shared/media/audio/audio.ts'
import type { VoiceQuery } from '#shared/media/providers-api.ts'
import { AudioGenerationError } from '../../media/media-error.ts'
import type { ProviderNeeds } from './needs.ts'
import { previewUrl } from './previews.ts'
import type { MediaProviderItem } from './provider-items.ts'

const VOICES_TIMEOUT_MS = 30_000
const MAX_VOICES = 500
const MAX_LABELS = 20
const MAX_TOKEN_LENGTH = 2000

/** One page of the voices of the person's account. */
export async function accountVoices(
  { adapters, log }: Pick<ProviderNeeds, 'adapters' | 'log'>,
  item: MediaProviderItem,
  { search, pageToken }: VoiceQuery,
  signal?: AbortSignal,
): Promise<AudioVoicePage> {
  if ((search?.length ?? 0) > 200 || (pageToken !== undefined && !isToken(pageToken)))
    throw new AudioGenerationError('Invalid voice search or page token', 400)
  signal?.throwIfAborted()
  const query = {
    kind: 'audio',
    step: 'voices',
    input: definedOnly({ search, pageToken }),
    names: { query: 'voice query', answer: 'voices' },
    timeoutMs: VOICES_TIMEOUT_MS,
    readOnly: 'Voice queries must be read-only',
    Failure: AudioGenerationError,
  } as const
  const answer = await adapters.ask(item, query, signal)
  if (!isRecord(answer) || !Array.isArray(answer.voices) || answer.voices.length > MAX_VOICES)
    throw new AudioGenerationError('The plugin returned an invalid voice page')
  const { voices, nextPageToken } = answer
  if (nextPageToken !== undefined && (!isToken(nextPageToken) || nextPageToken === pageToken))
    throw new AudioGenerationError('The plugin returned an invalid next voice page token')

  const taken = new Set<string>()
  const read = (voice: unknown): AudioVoice => {
    const { id, name, labels, previewUrl: address } = checkedVoice(voice)
    if (taken.has(id)) throw invalidVoice()
    taken.add(id)
    const preview = { address, protocols: ['https:'], of: `voice ${id}` }
    return definedOnly({ id, name, previewUrl: previewUrl(item, preview, log), labels })
  }
  return definedOnly({ voices: voices.map(read), nextPageToken: nextPageToken as string | undefined })
}

function checkedVoice(voice: unknown) {
  if (!isRecord(voice)) throw new AudioGenerationError('The plugin returned an invalid voice')
  const { id, name, labels, previewUrl } = voice
  if (
    typeof id !== 'string' ||
    !isVoiceId(id) ||
    typeof name !== 'string' ||
    !name.trim() ||
    name.length > 200
  )
    throw invalidVoice()
  if (labels !== undefined && !areLabels(labels))
    throw new AudioGenerationError('The plugin returned invalid voice labels')
  return { id, name, labels, previewUrl }
}

function areLabels(labels: unknown): labels is Record<string, string> {
  if (!isRecord(labels)) return false
  const entries = Object.entries(labels)
  const isLabel = ([key, value]: [string, unknown]) =>
    key.length >= 1 && key.length <= 80 && typeof value === 'string' && value.length <= 200
  return entries.length <= MAX_LABELS && entries.every(isLabel)
}

function isToken(token: unknown): token is string {
  return typeof token === 'string' && token !== '' && token.length <= MAX_TOKEN_LENGTH
}

function invalidVoice() {
  return new AudioGenerationError('The plugin returned an invalid or repeated voice')
}
