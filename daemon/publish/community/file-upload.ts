import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import type { GameArchive } from '../artifact/archive.ts'

/**
 * A form with a game in it, read from disk as the connection takes it. `fetch` reads a whole `FormData` into memory at
 * once, so it could tell no progress.
 */
export class FileUpload {
  #file: string
  #before: Buffer
  #after: Buffer
  readonly headers: Record<string, string>

  constructor({ file, byteLength }: Pick<GameArchive, 'file' | 'byteLength'>, metadata: object) {
    const boundary = `brivalto-${randomUUID()}`
    const part = (name: string) => `--${boundary}\r\nContent-Disposition: form-data; name="${name}"`
    this.#file = file
    this.#before = Buffer.from(
      `${part('metadata')}\r\n\r\n${JSON.stringify(metadata)}\r\n` +
        `${part('artifact')}; filename="game.zip"\r\nContent-Type: application/zip\r\n\r\n`,
    )
    this.#after = Buffer.from(`\r\n--${boundary}--\r\n`)
    this.headers = {
      'content-type': `multipart/form-data; boundary=${boundary}`,
      'content-length': String(this.#before.length + byteLength + this.#after.length),
    }
  }

  /** `onSent` is told how many bytes of the file have left. */
  async *body(onSent: (bytes: number) => void = () => {}): AsyncGenerator<Uint8Array> {
    yield this.#before
    let sent = 0
    for await (const chunk of createReadStream(this.#file) as AsyncIterable<Buffer>) {
      yield chunk
      onSent((sent += chunk.length))
    }
    yield this.#after
  }
}
