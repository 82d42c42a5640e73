import { basename, dirname, join } from 'node:path'
import { audioCompanionFiles, type AudioCompanion } from '#shared/media/audio/audio.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'

/** Writes what is known of a generated sound beside its file, where project archives carry it along. */
export async function writeAudioCompanions(audioPath: string, companion: AudioCompanion): Promise<void> {
  for (const { name, text } of audioCompanionFiles(basename(audioPath), companion))
    await writeFileAtomic(join(dirname(audioPath), name), text, { mode: 0o666 })
}
