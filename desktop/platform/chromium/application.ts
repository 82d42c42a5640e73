import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import packageInfo from '../../../package.json' with { type: 'json' }
import { checkoutFolders, ROOT } from '../checkout-folders.ts'
import type { Application, ApplicationEvents } from '../index.ts'
import { takeInstanceLock } from './instance-lock.ts'

/** A terminal and npm may both pass on one press of Ctrl+C. */
const REPEATED_SIGNAL_DELAY = 500

/** The life of a plain Node process, which a terminal started. */
export class NodeApplication extends EventEmitter<ApplicationEvents> implements Application {
  readonly version = packageInfo.version
  readonly versions = { node: process.versions.node }
  readonly args = process.argv.slice(2)
  readonly scriptEnvironment = {}
  readonly startScript = join(ROOT, 'scripts', 'start.mjs')
  readonly environment: Application['environment']
  readonly folders: Application['folders']
  allowsQuit = () => true
  #closePlatform: () => Promise<void>
  #releaseLock: (() => void) | undefined
  #relaunches = false
  #isExiting = false

  constructor(environment: Application['environment'], closePlatform: () => Promise<void>) {
    super()
    this.environment = environment
    this.folders = checkoutFolders(environment)
    this.#closePlatform = closePlatform
    this.#followSignals()
  }

  async takeInstanceLock() {
    this.#releaseLock = await takeInstanceLock(this.folders.userData, () => this.emit('activated'))
    if (!this.#releaseLock) console.log('Brivalto is open already.')
    return this.#releaseLock !== undefined
  }

  async ready() {}

  quit() {
    if (this.#isExiting || !this.allowsQuit()) return
    this.emit('will-quit')
    this.exit(0)
  }

  relaunch() {
    this.#relaunches = true
  }

  exit(code: number) {
    if (this.#isExiting) return
    this.#isExiting = true
    void this.#closePlatform().finally(() => {
      this.#releaseLock?.()
      if (this.#relaunches) startAgain()
      process.exit(code)
    })
  }

  /** The first signal quits in order, the second doesn't wait for the page, the third for nothing. */
  #followSignals() {
    let count = 0
    let last = -Infinity
    const listen = () => {
      if (performance.now() - last < REPEATED_SIGNAL_DELAY) return
      last = performance.now()
      if (++count === 1) this.quit()
      else if (count === 2) this.emit('quit-forced')
      else process.exit(1) // the browser and the service end with their pipes
    }
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, listen)
    // A quit that the page refused is over: the next Ctrl+C must ask it again, not discard its edits.
    this.on('quit-cancelled', () => (count = 0))
  }
}

function startAgain() {
  const args = [...process.execArgv, ...process.argv.slice(1)]
  // In place of this process where the system can, so that the terminal keeps its hold on it.
  if (process.platform !== 'win32')
    process.execve?.(process.execPath, [process.execPath, ...args], process.env)
  spawn(process.execPath, args, { detached: true, stdio: 'ignore' }).unref()
}
