import { extname } from 'node:path'

/** Formats that are compressed already: deflating them costs time and saves nothing. */
const COMPRESSED = new Set(
  (
    '.png .jpg .jpeg .webp .avif .gif .mp3 .m4a .ogg .flac .mp4 .mov .webm ' +
    '.woff .woff2 .zip .gz .br .7z .jar .apk .ktx2 .basis'
  ).split(' '),
)

/** Whether an archive deflates the file of this name; otherwise it stores the file as it is. */
export function compressArchiveFile(name: string): boolean {
  return !COMPRESSED.has(extname(name).toLowerCase())
}
