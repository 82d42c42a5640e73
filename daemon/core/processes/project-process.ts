import { spawn, type ChildProcess } from 'node:child_process'
import type { Socket } from 'node:net'
import { fileURLToPath } from 'node:url'
import { packageManagerSpawnCommand } from './package-manager.ts'
import { registerProjectProcess } from './process-lifecycle.ts'

/**
 * A shell script that execs the project's process and leaves a watcher in its group, blocked on a pipe from the
 * service. A line on the pipe means that the process ended; EOF means that the service died, and the watcher kills the
 * tree. The watcher closes its copy of descriptor 4, so that a process's channel ends with the process.
 */
const TETHERED = `(
  trap '' HUP INT TERM
  read -r line <&3 || exec "$0" "$1" $$
) >/dev/null 2>&1 4>&- &
shift
exec "$@" 3>&-`
const TREE_ENDER = fileURLToPath(new URL('end-process-tree.ts', import.meta.url))

interface Surroundings {
  cwd?: string
  env: NodeJS.ProcessEnv
}

/**
 * Starts a program of a project at the head of a process group of its own, which ends with the service at the latest.
 * Output is piped; there is no input.
 */
export function startProjectProgram(executable: string, args: string[], options: Surroundings): ChildProcess {
  if (process.platform !== 'win32') return startTethered([executable, ...args], options)
  return startInWindowsShell(
    [packageManagerSpawnCommand(executable), ...args.map(quotedForWindows)].join(' '),
    options,
  )
}

/** The same for a command line that the person wrote for the system's shell. */
export function startProjectCommand(command: string, options: Surroundings): ChildProcess {
  return process.platform === 'win32'
    ? startInWindowsShell(command, options)
    : startTethered(['/bin/sh', '-c', command], options)
}

/** The same for Node with these arguments, with a two-way pipe as its file descriptor 4. */
export function startNodeWithChannel(args: string[], options: Surroundings): ChildProcess {
  if (process.platform !== 'win32') return startTethered([process.execPath, ...args], options, 'pipe')
  const child = spawn(process.execPath, args, {
    ...options,
    windowsHide: true,
    // On a pipe that isn't overlapped, a pending read blocks every write.
    stdio: ['ignore', 'pipe', 'pipe', 'ignore', 'overlapped'],
  })
  registerProjectProcess(child)
  return child
}

function startTethered(command: string[], options: Surroundings, channel: 'pipe' | 'ignore' = 'ignore') {
  const child = spawn('/bin/sh', ['-c', TETHERED, process.execPath, TREE_ENDER, ...command], {
    ...options,
    detached: true,
    stdio: ['ignore', 'pipe', 'pipe', 'pipe', channel],
  })
  const tether = child.stdio[3] as Socket
  tether.on('error', () => {}) // the watcher was ended with the group
  child.once('exit', () => tether.end('ended\n'))
  registerProjectProcess(child)
  return child
}

function startInWindowsShell(command: string, options: Surroundings) {
  const child = spawn(command, {
    ...options,
    shell: true,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  registerProjectProcess(child)
  return child
}

function quotedForWindows(argument: string) {
  return /^[\w.:/=@-]+$/.test(argument) ? argument : `"${argument.replaceAll('"', '""')}"`
}
