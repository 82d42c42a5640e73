import { spawn, type ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import type { SessionProxyConfig } from '../../service/desktop-network.ts'
import { ignoreClosedTarget } from '../devtools.ts'
import { Connection, type Session } from './connection.ts'
import { ChromiumPage } from './page.ts'

/** A slow computer takes over half a minute. */
export const START_TIMEOUT = 120_000
const CLOSE_TIMEOUT = 5000
const FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-sync',
  // Makes frames heed "focus-without-user-activation": a game can't take the keyboard from the person who types.
  '--enable-features=BlockingFocusWithoutUserActivation',
  // Every window would start two processes for the popups of an address bar that it never shows.
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup',
  // The pipe would make `navigator.webdriver` true, and sites treat the person as a robot.
  '--disable-blink-features=AutomationControlled',
  // Or every window would begin with a bar that warns of the flag above.
  '--test-type',
  // On Windows, Chrome and Edge would start themselves anew, and the pipe be lost, when the terminal has an administrator's
  // rights, and Edge when the terminal sets `__COMPAT_LAYER`.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // Chromium refuses to run as root with its sandbox.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
]
/** Without these the browser offers to save every API key as a password. */
const FIRST_PREFERENCES = { credentials_enable_service: false, autofill: { profile_enabled: false } }

/** Preferences of each start, since the person can't reach the browser's settings. */
const PREFERENCES = {
  // The interface prints nothing, and a game could cover the window with one print dialog after the other.
  printing: { enabled: false },
  // Without a toolbar the list of downloads opens as an empty box over the window's left edge.
  download_bubble: { partial_view_enabled: false },
  // The offer to translate lies over the window's buttons whenever the interface isn't in the system's language.
  translate: { enabled: false },
}

/** What all browsers of one shell share. */
export interface BrowserSetup {
  executable: string
  environment: Record<string, string | undefined>
  proxy: SessionProxyConfig
  /** Takes the links of other applications, which macOS hands to any run of a browser. */
  passLinkOn?: (url: string) => void
}

interface BrowserEvents {
  /** A new page, held before its first script. Guards set in the listener apply from its first request. */
  page: [page: ChromiumPage, opener: ChromiumPage | undefined]
}

/** One browser process with a profile of its own. It ends when the pipe does, so it never outlives the shell. */
export class Browser extends EventEmitter<BrowserEvents> {
  readonly connection: Connection
  /** Resolves once it answers on the pipe. */
  readonly started: Promise<void>
  /** Resolves when the process has ended: to a sentence, unless it ended normally. */
  readonly ended: Promise<string | undefined>
  /** A tab with this title is captured without a question. The person sees it for a second. */
  readonly captureTitle = `Getting ready to record ${randomUUID()}`
  readonly pages = new Map<string, ChromiumPage>()
  /** Those of `openPage`, which do something for the shell. */
  readonly workers = new Set<ChromiumPage>()
  #setup: BrowserSetup
  #profile: string
  #process: ChildProcess

  constructor(setup: BrowserSetup, profile: string, flags: string[]) {
    super()
    this.#setup = setup
    this.#profile = profile
    prepareProfile(profile)
    const capture = `--auto-select-tab-capture-source-by-title=${this.captureTitle}`
    this.#process = spawn(
      setup.executable,
      this.#commandLine(['--remote-debugging-pipe', capture, ...flags]),
      {
        env: setup.environment,
        stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
        detached: true, // Ctrl+C in the terminal must not end it before the page has saved
      },
    )
    const { stdio } = this.#process
    this.connection = new Connection(stdio[3] as Writable, stdio[4] as Readable)
    this.ended = this.#watchProcess()
    this.started = this.#start()
  }

  /** A new empty page, in the default context unless one is named. */
  async openPage(options: Omit<Protocol.Target.CreateTargetRequest, 'url'>): Promise<ChromiumPage> {
    const { targetId } = await this.connection.root.send('Target.createTarget', {
      url: 'about:blank',
      ...options,
    })
    const page = this.pages.get(targetId) // auto-attach announces a target before this answer
    if (!page) throw new Error('The page was closed.')
    this.workers.add(page)
    page.once('closed', () => this.workers.delete(page))
    await page.ready
    return page
  }

  /** A page without a window. It has no guards, so it must be one that the shell trusts. */
  async openHiddenPage(url: string): Promise<Session> {
    const { root } = this.connection
    const { targetId } = await root.send('Target.createTarget', { url: 'about:blank', hidden: true })
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true })
    const page = this.connection.session(sessionId)
    await page.send('Page.enable')
    const loaded = new Promise((resolve) => page.on('Page.loadEventFired', resolve))
    await page.send('Page.navigate', { url })
    await loaded
    return page
  }

  /** Runs the browser's command again. It hands these flags to the running process and ends. */
  handOver(flags: string[]) {
    const { executable, environment } = this.#setup
    spawn(executable, this.#commandLine(flags), { env: environment, stdio: 'ignore' }).on('error', () => {}) // whoever waits for its window times out
  }

  /** Lets it write its profile, and kills it when that takes too long. */
  async close(): Promise<void> {
    const timer = setTimeout(() => this.#kill(), CLOSE_TIMEOUT)
    for (const page of this.pages.values()) page.destroy() // or their unload handlers would be asked
    this.connection.root.send('Browser.close').catch(ignoreClosedTarget)
    await this.ended
    clearTimeout(timer)
  }

  #commandLine(flags: string[]) {
    const { proxy } = this.#setup
    const proxyFlags =
      proxy.mode === 'direct'
        ? []
        : [`--proxy-server=${proxy.proxyRules}`, `--proxy-bypass-list=${proxy.proxyBypassRules}`]
    return [`--user-data-dir=${this.#profile}`, ...FLAGS, ...proxyFlags, ...flags]
  }

  async #watchProcess() {
    const { promise, resolve } = Promise.withResolvers<string | undefined>()
    this.#process.once('error', (error) => resolve(`The browser could not be started (${error.message}).`))
    this.#process.once('exit', (code, signal) =>
      resolve(code === 0 ? undefined : `The browser stopped (${signal ?? `exit code ${code}`}).`),
    )
    const problem = await promise
    this.connection.close(problem ?? 'The browser was closed.')
    return problem
  }

  async #start() {
    const { root } = this.connection
    root.on('Target.attachedToTarget', (event) => this.#adopt(event))
    root.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.pages.get(targetId)?.crashed({ reason: status, exitCode: errorCode }),
    )
    const timer = setTimeout(() => {
      root.failCalls('The browser did not answer on its debugging pipe.')
      this.#kill()
    }, START_TIMEOUT)
    try {
      await Promise.all([
        root.send('Target.setDiscoverTargets', { discover: true }), // crashes are reported only with this
        root.send('Target.setAutoAttach', {
          autoAttach: true,
          waitForDebuggerOnStart: true,
          flatten: true,
          filter: [{ type: 'page' }],
        }),
      ])
    } finally {
      clearTimeout(timer)
    }
  }

  #adopt({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent) {
    if (targetInfo.type !== 'page') return // the one of `openHiddenPage`
    const { passLinkOn } = this.#setup
    // A link from outside: our own pages begin empty, and one that a page opens has no address yet.
    if (passLinkOn && /^https?:/.test(targetInfo.url)) {
      passLinkOn(targetInfo.url)
      this.connection.root
        .send('Target.closeTarget', { targetId: targetInfo.targetId })
        .catch(ignoreClosedTarget)
      return
    }
    const page = new ChromiumPage(this, sessionId, targetInfo)
    this.pages.set(page.targetId, page)
    page.once('closed', () => this.pages.delete(page.targetId))
    this.emit('page', page, targetInfo.openerId ? this.pages.get(targetInfo.openerId) : undefined)
    page.release()
  }

  #kill() {
    this.#process.kill('SIGKILL')
  }
}

function prepareProfile(profile: string) {
  const path = join(profile, 'Default', 'Preferences')
  mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 })
  const stored = existsSync(path) ? parseJson(readFileSync(path, 'utf8')) : FIRST_PREFERENCES
  const kept = { ...asRecord(stored) }
  for (const [group, chosen] of Object.entries(PREFERENCES))
    kept[group] = { ...asRecord(kept[group]), ...chosen }
  writeFileSync(path, JSON.stringify(kept))
  // The shell's own lock guards the profile. The browser's, left by a crash, would make it refuse to start.
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie'])
    rmSync(join(profile, name), { force: true })
}
