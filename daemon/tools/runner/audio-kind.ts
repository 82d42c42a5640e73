import { trimmedText } from '#shared/core/outside-values.ts'
import { definedOnly } from '#shared/core/record.ts'
import { audioCompanionFiles, audioExtension, type AudioRequest } from '#shared/media/audio/audio.ts'
import type { ProviderAudio } from '../../media/audio/audio-generation.ts'
import { mediaName, type RunContent } from './run-store.ts'
import type { Execution, ToolRequest } from './tool-request.ts'

export type AudioGenerator = Pick<ProviderAudio, 'generate'>

/** What a request may hold depends on the model, so the generator checks it. */
export async function generateAudio(
  generator: AudioGenerator,
  prepared: ToolRequest,
  { journal, signal }: Execution,
): Promise<RunContent> {
  const request: AudioRequest = { ...prepared, prompt: prepared.prompt ?? '' }
  const { bytes, mediaType, model, metadata } = await generator.generate(request, signal, journal)

  const name = `output.${audioExtension(mediaType)}`
  const title = mediaName(trimmedText(request.prompt), name)
  const audio = definedOnly({ metadata, request })
  const companions = audioCompanionFiles(name, audio).map(({ text, ...entry }) => ({
    ...entry,
    bytes: Buffer.from(text),
  }))
  return { model, files: [{ name, role: 'audio', mediaType, title, audio, bytes }, ...companions] }
}
