import { hash } from 'node:crypto'
import { once } from 'node:events'
import { accessSync, constants, statSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { ifMissing } from '../../../daemon/core/files/if-missing.ts'

/** In bytes. macOS allows a socket's path no more, Linux a few more. */
const MAX_SOCKET_PATH = 100

const ADVICE = 'Name another place for your games in the variable BRIVALTO_DATA_DIR.'

/**
 * One shell for a folder: the first listens on a local socket, and a later one knocks there. Resolves to the function
 * that releases the lock, or to `undefined` when another instance holds it.
 */
export async function takeInstanceLock(
  folder: string,
  onKnock: () => void,
): Promise<(() => void) | undefined> {
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((cause: unknown) => {
    throw new Error(`Brivalto can’t create its folder ${folder}. ${ADVICE}`, { cause })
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
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') return false
    throw new Error(refusal(dirname(path), error as NodeJS.ErrnoException), { cause: error })
  }
}

function refusal(folder: string, { code }: NodeJS.ErrnoException) {
  // The system's temporary folder is nobody's own.
  if (code === 'EACCES' && folder !== tmpdir()) {
    // A start with sudo may have left it to root. Otherwise the games in it are another person's.
    const advice =
      statSync(folder).uid === 0 ? `To change that: sudo chown -R "$(id -un)" "${folder}"` : ADVICE
    return `Your account may not write to ${folder}. ${advice}`
  }
  // With the socket elsewhere it would start, but the browser couldn't keep its profile on such a disk either.
  return `Brivalto can’t work in ${folder}, perhaps because its disk has the format FAT or exFAT. ${ADVICE}`
}

function socketPath(folder: string) {
  const name = `brivalto-${hash('sha256', folder).slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const inside = join(folder, 'instance.sock')
  if (Buffer.byteLength(inside) <= MAX_SOCKET_PATH) return inside
  // After `su` it is still the other account's.
  const runtimeFolder = process.env.XDG_RUNTIME_DIR ?? ''
  return join(isWritable(runtimeFolder) ? runtimeFolder : tmpdir(), name)
}

function isWritable(folder: string) {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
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
