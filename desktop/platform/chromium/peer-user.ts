import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

/** The user whose program holds the other end of a connection over IPv4 on this computer. Only Linux tells. */
export async function peerUser(socket: Socket): Promise<number | undefined> {
  const connections = await readFile('/proc/net/tcp', 'utf8').catch(() => '')
  const peer = endpoint(socket.remoteAddress, socket.remotePort)
  const own = endpoint(socket.localAddress, socket.localPort)
  for (const line of connections.split('\n')) {
    const [, local, remote, , , , , user] = line.trim().split(/\s+/)
    if (local === peer && remote === own) return Number(user)
  }
  return undefined
}

/** As the kernel writes it: "0100007F:A870" is 127.0.0.1:43120. */
function endpoint(address = '', port = 0) {
  const bytes = address.split('.').reverse()
  return [bytes.map((byte) => hex(Number(byte), 2)).join(''), hex(port, 4)].join(':')
}

function hex(value: number, length: number) {
  return value.toString(16).toUpperCase().padStart(length, '0')
}
