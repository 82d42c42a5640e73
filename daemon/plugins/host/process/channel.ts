/*
 * Carries JSON messages over an inherited file descriptor, one per line in both directions.
 * `listen` must be called for incoming messages to be read; sending works without it.
 */
import { Socket } from 'node:net'
import {
  HOST_CHANNEL_FD,
  type HostMessage,
  type ServiceMessage,
} from '#shared/plugins/host/extension-host-protocol.ts'

/** The host's end of the channel to the service. */
export class Channel {
  #socket = new Socket({ fd: HOST_CHANNEL_FD, readable: true, writable: true })

  get connected(): boolean {
    return this.#socket.writable
  }

  listen(onMessage: (message: ServiceMessage) => void, onLost: () => void) {
    let unfinished = ''
    this.#socket.setEncoding('utf8')
    this.#socket.on('data', (chunk: string) => {
      const lines = chunk.split('\n')
      // A chunk may end inside a message. Chunks `{"a":` and `1}\n` give first no complete line,
      // then `{"a":1}` with an empty rest.
      lines[0] = unfinished + lines[0]
      unfinished = lines.pop()!
      for (const line of lines) onMessage(JSON.parse(line))
    })
    this.#socket.on('error', () => {}) // "close" follows
    this.#socket.on('close', onLost)
  }

  /** Throws for a message that JSON can't carry. */
  send(message: HostMessage) {
    this.sendJson(JSON.stringify(message))
  }

  sendJson(json: string) {
    // After the channel is lost, messages are dropped silently.
    if (this.connected) this.#socket.write(`${json}\n`)
  }
}
