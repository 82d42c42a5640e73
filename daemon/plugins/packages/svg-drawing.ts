import { fork, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { KeyedQueue } from '../../core/keyed-queue.ts'

/** An idle process holds several megabytes, so it ends after this time. */
const IDLE_TIMEOUT = 60_000

const queue = new KeyedQueue()
let drawer: ChildProcess | undefined
let idle: NodeJS.Timeout | undefined

/**
 * Makes a PNG of a stranger's SVG. A kilobyte can take minutes to draw, which would block the window, and a thread of
 * native code can't be stopped. Here it only ends a process.
 */
export function drawSvg(svg: Uint8Array): Promise<Buffer> {
  return queue.run('', async () => {
    clearTimeout(idle)
    const child = (drawer ??= startDrawer())
    child.ref()
    const answered = new AbortController()
    const next = (event: string) => once(child, event, { signal: answered.signal })
    try {
      child.send(svg)
      const [picture] = (await Promise.race([next('message'), next('exit')])) as unknown[]
      if (picture instanceof Uint8Array && picture.length > 0) return Buffer.from(picture)
      throw new Error("This SVG icon can't be drawn, or takes too long")
    } finally {
      answered.abort()
      child.unref() // an idle process doesn't keep the service alive
      idle = setTimeout(() => end(child), IDLE_TIMEOUT).unref()
    }
  })
}

function startDrawer() {
  const child = fork(fileURLToPath(new URL('drawing-process.ts', import.meta.url)), {
    env: { ELECTRON_RUN_AS_NODE: '1' },
    execArgv: [],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  child.once('exit', () => end(child)).on('error', () => end(child))
  child.channel?.unref()
  return child
}

function end(child: ChildProcess) {
  if (drawer === child) drawer = undefined
  child.kill('SIGKILL')
}
