import { spawn, type ChildProcess } from 'node:child_process'
import type { Readable } from 'node:stream'
import { registerProjectProcess, signalProcessTree } from './process-lifecycle.ts'

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024

export interface RunResult {
  stdout: string
  stderr: string
  /** 1 also when the program couldn't start, timed out or printed too much. */
  code: number
}

interface RunOptions {
  env: Record<string, string | undefined>
  cwd?: string
  timeoutMs: number
  /** Output after this isn't waited for: what the program leaves running may keep the pipes open. */
  until?: RegExp
}

const running = new Set<() => Promise<void>>()

/**
 * Runs a short program to its end and never rejects. The timeout kills its whole process group: an interactive shell
 * ignores SIGTERM, and a killed launcher would leave the real program behind.
 */
export async function runProgram(
  file: string,
  args: readonly string[],
  options: RunOptions,
): Promise<RunResult> {
  const child = start(file, args, options)
  if (!child) return { stdout: '', stderr: '', code: 1 }
  let isTooLong = false
  const closePipes = () => {
    child.stdout?.destroy()
    child.stderr?.destroy()
  }
  const kill = async () => {
    const { pid } = child
    if (pid) await signalProcessTree(pid, true, { leaderRunning: false }).catch(() => child.kill('SIGKILL'))
    closePipes() // which a process that left the group may still hold
  }
  const capture = (stream: Readable | null) => {
    const chunks: Buffer[] = []
    const read = () => Buffer.concat(chunks).toString()
    let size = 0
    stream?.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size <= MAX_OUTPUT_BYTES) {
        chunks.push(chunk)
        if (options.until?.test(read())) closePipes()
        return
      }
      if (!isTooLong) void kill()
      isTooLong = true
    })
    return read
  }
  const [stdout, stderr] = [capture(child.stdout), capture(child.stderr)]
  const timer = setTimeout(() => void kill(), options.timeoutMs)
  running.add(kill)
  const code = await new Promise<number | null>((resolve) => {
    child.once('close', resolve).on('error', () => resolve(null))
  })
  running.delete(kill)
  clearTimeout(timer)
  return { stdout: stdout(), stderr: stderr(), code: isTooLong ? 1 : (code ?? 1) }
}

/** For shutdown: kills every program that `runProgram` still waits for. */
export async function killRunningPrograms(): Promise<void> {
  await Promise.all([...running].map((kill) => kill()))
}

function start(file: string, args: readonly string[], { env, cwd }: RunOptions): ChildProcess | undefined {
  try {
    const detached = process.platform !== 'win32'
    const child = spawn(file, args, {
      env,
      cwd,
      detached,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    registerProjectProcess(child)
    return child
  } catch {
    return undefined // Node throws some start failures instead of emitting them
  }
}
