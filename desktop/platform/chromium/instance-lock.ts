import { hash } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, rm } from 'node:fs/promises'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** In bytes. macOS allows a socket's path no more, Linux a few more. */
const MAX_SOCKET_PATH = 100

/**
 * One shell for a folder: the first listens on a local socket, and a later one knocks there. Resolves to the function
 * that releases the lock, or to `undefined` when another instance holds it.
 */
export async function takeInstanceLock(
  folder: string,
  onKnock: () => void,
): Promise<(() => void) | undefined> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const path = socketPath(folder)
  const server = createServer((visitor) => {
    visitor.destroy()
    onKnock()
  })
  const listen = () => once(server.listen(path), 'listening')
  try {
    await listen()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    if (await knock(path)) return undefined
    await rm(path, { force: true }) // left by a crash
    await listen()
  }
  return () => server.close()
}

function socketPath(folder: string) {
  const name = `brivalto-${hash('sha256', folder).slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const inside = join(folder, 'instance.sock')
  return Buffer.byteLength(inside) <= MAX_SOCKET_PATH
    ? inside
    : join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), name)
}

async function knock(path: string) {
  const socket = connect(path)
  const isAnswered = await once(socket, 'connect').then(
    () => true,
    () => false,
  )
  socket.destroy()
  return isAnswered
}
