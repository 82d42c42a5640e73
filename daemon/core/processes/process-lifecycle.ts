import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { settlesWithin } from '../settles-within.ts'

const SHUTDOWN_DEADLINE = 20_000
const LISTING_TIMEOUT = 2000
const LISTING_MAX_BYTES = 16 * 1024 * 1024
const GRACEFUL_WAIT = 3000
const FORCED_WAIT = 500
const TASKKILL_REFUSED = 128

interface ProcessRow {
  pid: number
  ppid: number
  pgid: number
  /** The start time as `ps` prints it. Tells a process from a later one that reuses its id. */
  start: string
}

/** Process groups below a leader, with the descendants found in each. */
export type GroupMap = Map<number, { pid: number; start: string }[]>

/** Tells the desktop shell of a project's process, so that it can end what a killed service leaves behind. */
export function registerProjectProcess(child: ChildProcess) {
  if (process.env.BRIVALTO_PROJECT_PROCESS_IPC !== '1' || !process.connected) return
  const report = (action: 'started' | 'stopped') => {
    if (child.pid === undefined || !process.connected) return
    process.send?.(
      { channel: 'brivalto:project-process', action, pid: child.pid },
      undefined,
      undefined,
      () => {},
    )
  }
  child.once('spawn', () => report('started'))
  child.once('close', () => report('stopped'))
}

/** Shuts the service down when the channel to the program that started it closes. */
export function stopWhenParentLeaves(
  shutdown: () => unknown,
  { expected = false, deadlineMs = SHUTDOWN_DEADLINE }: { expected?: boolean; deadlineMs?: number } = {},
) {
  const leave = () => {
    // On exit the logger writes its last lines, and never stops trying, since the parent was their reader. Only its
    // listener isn't added with `once`: those that end MCP servers and give back locks stay.
    for (const listener of process.rawListeners('exit'))
      if (!('listener' in listener)) process.off('exit', listener as () => void)
    setTimeout(() => process.exit(1), deadlineMs).unref()
    shutdown()
  }
  if (process.connected) process.once('disconnect', leave)
  else if (expected) leave()
}

/** Ends a project's process with everything it started, gracefully first. */
export async function terminateProjectProcess(child: ChildProcess): Promise<void> {
  if (child.pid === undefined) return
  if (hasExited(child)) {
    await signalProcessTree(child.pid, true, { leaderRunning: false })
    return
  }
  const closed = Promise.withResolvers<void>()
  child.once('close', closed.resolve)
  // Listed before the kill: once the leader exits, its descendants are re-parented.
  const earlier = await descendantGroups(child.pid)
  const accepted = await signalProcessTree(child.pid, false)
  const ended = accepted && (await settlesWithin(closed.promise, GRACEFUL_WAIT))
  await signalProcessTree(child.pid, true, { earlier, leaderRunning: !hasExited(child) })
  if (!ended) await settlesWithin(closed.promise, FORCED_WAIT)
}

/** Groups of a leader's descendants that left its own group, as a terminal's shell does. */
export async function descendantGroups(pid: number): Promise<GroupMap> {
  if (process.platform === 'win32') return new Map()
  return groupsBelow(pid, await listProcesses())
}

/**
 * Signals a process with its tree; the process leads its own group, except on Windows.
 * False only when Windows refused.
 */
export async function signalProcessTree(
  pid: number,
  force: boolean,
  { earlier = new Map(), leaderRunning = true }: { earlier?: GroupMap; leaderRunning?: boolean } = {},
): Promise<boolean> {
  if (process.platform === 'win32') return taskkill(pid, force)

  const groups = new Set<number>()
  if (force && (leaderRunning || earlier.size > 0)) {
    const rows = await listProcesses()
    if (leaderRunning) for (const group of groupsBelow(pid, rows).keys()) groups.add(group)
    for (const [group, members] of earlier) if (isAlive(group, members, rows)) groups.add(group)
  }
  groups.add(pid) // last, since the sender may be one of this group
  for (const group of groups) signalGroup(group, force ? 'SIGKILL' : 'SIGTERM', group === pid)
  return true
}

function signalGroup(group: number, signal: NodeJS.Signals, isLeader: boolean) {
  try {
    process.kill(-group, signal)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    // A descendant's group may hold processes of another user.
    if (code !== 'ESRCH' && (code !== 'EPERM' || isLeader)) throw error
  }
}

function isAlive(group: number, members: { pid: number; start: string }[], rows: ProcessRow[]) {
  return rows.some(
    (row) => row.pgid === group && members.some(({ pid, start }) => pid === row.pid && start === row.start),
  )
}

function groupsBelow(pid: number, rows: ProcessRow[]): GroupMap {
  const groups: GroupMap = new Map()
  // If it no longer leads its group, the id has been reused by another process.
  if (rows.find((row) => row.pid === pid)?.pgid !== pid) return groups

  const children = Map.groupBy(rows, (row) => row.ppid)
  const seen = new Set([pid])
  const stack = [...(children.get(pid) ?? [])]
  for (let row = stack.pop(); row; row = stack.pop()) {
    if (seen.has(row.pid)) continue
    seen.add(row.pid)
    stack.push(...(children.get(row.pid) ?? []))
    if (row.pgid === pid || row.pgid === process.pid) continue
    const members = groups.get(row.pgid) ?? []
    groups.set(row.pgid, [...members, { pid: row.pid, start: row.start }])
  }
  return groups
}

function listProcesses(): Promise<ProcessRow[]> {
  return new Promise((resolve) => {
    const options = { timeout: LISTING_TIMEOUT, maxBuffer: LISTING_MAX_BYTES }
    const lister = execFile('/bin/ps', ['-A', '-o', 'pid=,ppid=,pgid=,lstart='], options, (error, output) => {
      resolve(error ? [] : output.split('\n').flatMap(processRow))
    })
    lister.stdin?.end()
  })
}

function processRow(line: string): ProcessRow[] {
  const [, pid, ppid, pgid, start] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.*\S)/.exec(line) ?? []
  return start === undefined ? [] : [{ pid: Number(pid), ppid: Number(ppid), pgid: Number(pgid), start }]
}

function taskkill(pid: number, force: boolean): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const killer = spawn('taskkill', ['/pid', String(pid), '/t', ...(force ? ['/f'] : [])], {
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    let reported = false
    killer.stdout.on('data', () => (reported = true))
    killer.once('error', reject)
    killer.once('close', (code) => resolve(reported || code !== TASKKILL_REFUSED))
  })
}

function hasExited(child: ChildProcess) {
  return child.exitCode !== null || child.signalCode !== null
}
