import type { ChildProcess } from 'node:child_process'
import { terminateProjectProcess } from '../../core/processes/process-lifecycle.ts'
import type { PreviewProxy } from '../preview-proxy/index.ts'

/** The processes and servers that one start of a game opened. `end` closes them all. */
export class GameRun {
  #open = new Map<object, () => Promise<void>>()
  #closing = new Set<Promise<void>>()
  /** Where the game's server listens, once it answers. */
  address: string | undefined
  /** That server was running before. It isn't ours to end, and may end at any time. */
  isEarlier = false
  /** An agent started that server to try the game: it has run only while one worked. */
  isFromAgent = false
  proxy: PreviewProxy | undefined

  addProcess(child: ChildProcess) {
    this.#open.set(child, () => terminateProjectProcess(child))
    // Kill a program's leftovers as soon as it exits, before its process group id can be reused.
    child.once('exit', () => void this.close(child)?.catch(() => {}))
  }

  addServer(server: { close(): Promise<void> }) {
    this.#open.set(server, () => server.close())
  }

  close(resource: object): Promise<void> | undefined {
    const close = this.#open.get(resource)
    if (!close) return undefined
    this.#open.delete(resource)
    const closing = close().finally(() => this.#closing.delete(closing))
    this.#closing.add(closing)
    return closing
  }

  /** Resolves once everything is closed, also what another call began to close. */
  async end(): Promise<void> {
    this.proxy = undefined
    for (const resource of this.#open.keys()) void this.close(resource)?.catch(() => {})
    await Promise.all(this.#closing)
  }
}
