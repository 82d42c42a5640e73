/*
 * Relays TCP connections from a local port and can cut them at once. A client's first message must
 * name the protocol version and its second the destination; the proxy then connects there, answers
 * with a code and pipes both ways. Both ends of a relay stay in one shared set until they close,
 * which is how the switch reaches them. Going off line leaves the port open, so the same proxy
 * works again afterwards.
 */
import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

const SOCKS5 = 5
const CONNECT = 1
const [IPV4, DOMAIN, IPV6] = [1, 3, 4]
const [SUCCEEDED, NETWORK_UNREACHABLE, CONNECTION_REFUSED, COMMAND_NOT_SUPPORTED] = [0, 3, 5, 7]

/**
 * A SOCKS5 proxy (RFC 1928) that takes one playtest off line. Blocking requests in the page isn't enough: the browser
 * keeps answering a WebSocket's heartbeats below it.
 */
export class SwitchableProxy {
  #server = createServer({ noDelay: true }, (client) => this.#accept(client))
  #sockets = new Set<Socket>()
  #online = true

  /** Resolves to its port on 127.0.0.1. */
  async listen(): Promise<number> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening')
    return (this.#server.address() as AddressInfo).port
  }

  get online() {
    return this.#online
  }

  setOnline(online: boolean) {
    this.#online = online
    if (!online) for (const socket of this.#sockets) socket.destroy()
  }

  close() {
    // Closing a server only stops new connections and leaves open ones alone, so those are
    // destroyed first.
    this.setOnline(false)
    this.#server.close()
  }

  #accept(client: Socket) {
    if (!this.#online) return void client.destroy()
    this.#track(client).once('data', (greeting: Buffer) => {
      if (greeting[0] !== SOCKS5) return void client.destroy()
      client.write(Uint8Array.of(SOCKS5, 0)) // no authentication
      client.once('data', (request: Buffer) => this.#connect(client, request))
    })
  }

  #connect(client: Socket, request: Buffer) {
    const destination = socksDestination(request)
    if (!destination) return void client.end(reply(COMMAND_NOT_SUPPORTED))
    if (!this.#online) return void client.end(reply(NETWORK_UNREACHABLE))

    // The one-time data listener has left the stream flowing, and bytes that arrive before the
    // pipe exists would be dropped. Pausing keeps them until `pipe` reads on.
    client.pause()
    const onward = this.#track(connect({ ...destination, noDelay: true }))
    // A paused socket never reads the client's end and so wouldn't close; hence the resume.
    const refuse = () => client.resume().end(reply(CONNECTION_REFUSED))
    client.once('close', () => onward.destroy())
    onward.once('error', refuse).once('connect', () => {
      // After a clean end the pipe ends the client, once it has been sent the rest.
      onward.off('error', refuse).once('error', () => client.destroy())
      client.write(reply(SUCCEEDED))
      client.pipe(onward).pipe(client)
    })
  }

  #track(socket: Socket) {
    this.#sockets.add(socket)
    // Without an error listener, a connection reset would be thrown as an uncaught exception.
    return socket.on('error', () => socket.destroy()).once('close', () => this.#sockets.delete(socket))
  }
}

export function socksDestination(request: Buffer): { host: string; port: number } | undefined {
  // Seven bytes fit the shortest form, an empty name: four fixed bytes, a length of 0 and two for
  // the port. The check also makes reading the length byte below valid.
  if (request.length < 7 || request[0] !== SOCKS5 || request[1] !== CONNECT) return undefined
  const read = (start: number, length: number, format: (address: Buffer) => string) => {
    // For IPv4 the address spans bytes 4 to 7, so `end` is 8 and the request needs 10 bytes with
    // its port.
    const end = start + length
    return request.length < end + 2
      ? undefined
      : { host: format(request.subarray(start, end)), port: request.readUInt16BE(end) }
  }
  switch (request[3]) {
    case IPV4:
      return read(4, 4, (address) => address.join('.'))
    case DOMAIN:
      return read(5, request[4]!, (address) => address.toString())
    case IPV6:
      return read(4, 16, (address) =>
        Array.from({ length: 8 }, (_, group) => address.readUInt16BE(group * 2).toString(16)).join(':'),
      )
    default:
      return undefined
  }
}

function reply(code: number) {
  return Uint8Array.of(SOCKS5, code, 0, IPV4, 0, 0, 0, 0, 0, 0)
}
