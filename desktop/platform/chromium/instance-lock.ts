import { hash } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, rename, rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ifMissing } from '../../../daemon/core/files/if-missing.ts'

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
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((cause: unknown) => {
    const advice = 'Name another place for your games in the variable BRIVALTO_DATA_DIR.'
    throw new Error(`Brivalto can’t create its folder ${folder}. ${advice}`, { cause })
  })
  const path = socketPath(folder)
  const server = createServer((visitor) => {
    visitor.destroy()
    onKnock()
  })
  while (!(await listens(server, path))) {
    if (await knock(path)) return undefined
    // Left by a crash. Another start may have put its own in this place meanwhile, which must stay.
    const aside = `${path}~`
    if (!(await rename(path, aside).then(() => true, ifMissing(false)))) continue
    if (await knock(aside)) {
      await rename(aside, path)
      return undefined
    }
    await rm(aside, { force: true })
  }
  return () => server.close()
}

/** Whether the path was free. */
async function listens(server: Server, path: string) {
  try {
    await once(server.listen(path), 'listening')
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    return false
  }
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
