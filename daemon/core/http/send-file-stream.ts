import type { OutgoingHttpHeaders } from 'node:http'
import { pipeline, Writable, type Readable } from 'node:stream'
import type { FastifyReply } from 'fastify'
import { freeBuffer } from '../files/free-buffer.ts'

/**
 * Answers 200 with a file's read stream, and frees each chunk once the socket has taken it: left to the garbage
 * collector, some 60 MB of them pile up. Only chunks larger than `Buffer.poolSize` can be freed.
 * Returns at once. `onSend` hooks don't run.
 */
export function sendFileStream(reply: FastifyReply, file: Readable): void {
  const response = reply.hijack().raw
  response.writeHead(200, reply.getHeaders() as OutgoingHttpHeaders)
  if (response.destroyed) return void file.destroy()
  const socket = new Writable({
    write: (chunk: Buffer, _encoding, done) =>
      response.write(chunk, (error) => {
        if (!error) freeBuffer(chunk)
        done(error)
      }),
  })
  // A write to a closed connection never calls back.
  response.once('close', () => socket.destroy())
  pipeline(file, socket, (error) => (error ? response.destroy() : response.end()))
}
