import { execFile } from 'node:child_process'
import { KeyedQueue } from '../../core/keyed-queue.ts'

const LOOKUP_TIMEOUT = 10_000
/** PowerShell's first start is slow. */
const WINDOWS_LOOKUP_TIMEOUT = 30_000

// One query at a time in the whole service: parallel PowerShell starts delay each other.
const queries = new KeyedQueue()
const lookups = new Map<number, Promise<string | undefined>>()
let ownIdentity: string | undefined

/**
 * A process's start time and executable, which tell it from a later process with the same id. Never its arguments: they
 * may hold credentials. Only compared for equality.
 */
export async function processIdentity(pid: number): Promise<string | undefined> {
  if (!isProcessId(pid)) return undefined
  let lookup = lookups.get(pid)
  if (!lookup) {
    lookup = queries
      .run('', () => lookUpIdentity(pid))
      .catch(() => undefined)
      .finally(() => lookups.delete(pid))
    lookups.set(pid, lookup)
  }
  return lookup
}

export async function daemonIdentity(): Promise<string | undefined> {
  return (ownIdentity ??= await processIdentity(process.pid))
}

export function isProcessId(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0
}

/** For one recovery pass: tells whether a recorded owner still runs, and queries each id once. */
export function ownerLookups() {
  const identities = new Map<number, string | undefined>()
  return async function originalProcessLives(pid: number, recorded: string): Promise<boolean> {
    if (!identities.has(pid)) identities.set(pid, await processIdentity(pid))
    const current = identities.get(pid)
    return current === undefined ? mayExist(pid) : current === recorded
  }
}

/** Only ESRCH proves that a process is gone. */
function mayExist(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}

function lookUpIdentity(pid: number): Promise<string | undefined> {
  const script = `$p = Get-Process -Id ${pid} -ErrorAction SilentlyContinue; if ($p) { $p.StartTime.ToUniversalTime().Ticks; $p.Path }`
  const [file, args, timeout] =
    process.platform === 'win32'
      ? ['powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script], WINDOWS_LOOKUP_TIMEOUT]
      : ['/bin/ps', ['-p', String(pid), '-o', 'lstart=', '-o', 'comm='], LOOKUP_TIMEOUT]
  return new Promise((resolve) => {
    const query = execFile(
      file,
      args,
      { timeout, killSignal: 'SIGKILL', windowsHide: true },
      (error, output) => resolve(error ? undefined : output.trim() || undefined),
    )
    query.stdin?.end()
  })
}
