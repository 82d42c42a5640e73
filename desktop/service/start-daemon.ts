import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ServiceRuntime } from '#shared/core/runtime-service.ts'
import type { LauncherCommand } from '#shared/mcp/external-mcp.ts'
import { readLoginShellPath } from '../../daemon/core/processes/login-shell.ts'
import { signalProcessTree } from '../../daemon/core/processes/process-lifecycle.ts'
import { askService } from './ask-service.ts'
import { serveChildRequests, type ChildRequestHandler } from './child-requests.ts'

const HEALTH_TIMEOUT = 15_000
const HEALTH_REQUEST_TIMEOUT = 500
const HEALTH_PAUSE = 25
/** A running service that leaves this many checks in a row unanswered hangs for good. */
const MISSED_CHECKS = 3
/** How long a running service has to answer, and the pause between two checks. */
const CHECK_TIME = 10_000
const GRACEFUL_SHUTDOWN_TIMEOUT = 20_000
const KILL_TIMEOUT = 5000
const EDITOR_CHECK_TIMEOUT = 5000
const MAX_STARTUP_OUTPUT = 8000
const MAX_PROXY_QUESTION_ID = 100
/** Caps V8's young generation at 16 MB: growing it further pauses the service for up to 100 ms. */
const MEMORY_OPTIONS = ['--max-semi-space-size=16']

/** A log that takes whole lines, and streams whose unfinished lines never mix. */
export interface ServiceLog {
  line(text: string): void
  stream(): { write(chunk: Uint8Array): void; flush(): void }
}

export interface StartDaemonOptions {
  /** Defaults to this process's executable. Electron's needs `ELECTRON_RUN_AS_NODE` in `environment`. */
  executable?: string
  daemonEntry: string
  development?: boolean
  token: string
  dataDirectory: string
  allowedOrigins: string[]
  pluginFrameAncestors?: string[]
  agentDirectory?: string
  bundledPluginsDirectory?: string
  pluginUiDirectory?: string
  preinstalledPluginsDirectory?: string
  examplesDirectory?: string
  logDirectory?: string
  externalMcpLauncher?: LauncherCommand
  externalSkillDirectory?: string
  /** The folder of the script runtime that came with the application. */
  runtimeBin?: string
  environment?: Record<string, string | undefined>
  resolveSystemProxy?: () => Promise<string>
  handlePlaytestRequest?: ChildRequestHandler
  handleBrowserRequest?: ChildRequestHandler
  log?: ServiceLog
  /** Whether this program's own output shows what the service says. Default: yes. */
  echo?: boolean
  healthTimeoutMs?: number
  checkTimeMs?: number
  gracefulShutdownTimeoutMs?: number
  /** `silentMs`: how long the service had not answered when it was killed for that. */
  onUnexpectedExit?: (error: Error, silentMs: number) => void
}

export interface DaemonHandle {
  runtime: ServiceRuntime
  prepareEditorShutdown(): Promise<string | undefined>
  stop(): Promise<void>
}

/** Starts the service process and resolves once it answers. The token goes through stdin, never the environment. */
export async function startDaemon(options: StartDaemonOptions): Promise<DaemonHandle> {
  try {
    return await startOnFreePorts(options)
  } catch (error) {
    // Another program can take a port after we found it free, and before the service listens there.
    if (!errorMessage(error).includes('EADDRINUSE')) throw error
    return await startOnFreePorts(options)
  }
}

async function startOnFreePorts(options: StartDaemonOptions): Promise<DaemonHandle> {
  const port = await freePort()
  const pluginUiPort = await freePort()
  const runtime: ServiceRuntime = {
    url: `http://127.0.0.1:${port}`,
    token: options.token,
    pluginUiUrl: `http://127.0.0.1:${pluginUiPort}`,
  }
  const service = new ServiceProcess(options, await serviceEnvironment(options, port, pluginUiPort))
  try {
    await service.waitUntilHealthy(runtime)
  } catch (error) {
    await service.stop()
    throw service.withOutput(errorMessage(error))
  }
  service.isReady = true
  if (!options.development) void service.endWhenSilent(runtime) // a breakpoint also leaves it silent
  return {
    runtime,
    prepareEditorShutdown: () => service.prepareEditorShutdown(),
    stop: () => service.stop(),
  }
}

class ServiceProcess {
  isReady = false
  #options: StartDaemonOptions
  #child: ChildProcess
  #output = ''
  #processError: Error | undefined
  #stopping: Promise<void> | undefined
  #closed = Promise.withResolvers<void>()
  /** Set when it is killed because it no longer answers. */
  #silentMs = 0
  #projectProcesses = new Set<number>()
  #requests: { close(): void }[] = []
  #editorChecks = 0

  constructor(options: StartDaemonOptions, environment: NodeJS.ProcessEnv) {
    this.#options = options
    const { executable = process.execPath, daemonEntry, development, token, log } = options
    const child = spawn(
      executable,
      [...MEMORY_OPTIONS, resolve(daemonEntry), ...(development ? ['--dev'] : [])],
      {
        env: environment,
        stdio: ['pipe', 'pipe', 'pipe', 'ipc'],
        windowsHide: true,
        // Ctrl+C reaches the terminal's whole process group, but the service must stay until the page has saved.
        detached: process.platform !== 'win32',
      },
    )
    this.#child = child
    log?.line(`Brivalto service starting (pid ${child.pid ?? 'unknown'})`)
    child.on('error', (error) => {
      this.#processError = error
      console.error('Managed daemon process error', error)
      // A process that never started has no end to wait for.
      if (child.pid === undefined) this.#closed.resolve()
    })
    child.stdin!.on('error', () => {}) // an early exit shows in the health check
    child.stdin!.end(token)
    const streams = [this.#follow(child.stdout!, process.stdout), this.#follow(child.stderr!, process.stderr)]
    this.#answerMessages()
    child.once('close', (code, signal) => {
      for (const stream of streams) stream?.flush()
      const reason = this.#silentMs > 0 ? 'no answer' : (signal ?? code ?? 'unknown')
      log?.line(`Brivalto service exited (${reason})`)
      void this.#cleanUp().then(() => {
        this.#closed.resolve()
        if (!this.isReady || this.#stopping) return
        options.onUnexpectedExit?.(
          this.withOutput(`The background service exited (${reason})`),
          this.#silentMs,
        )
      })
    })
  }

  /** A failure with what the service said last. */
  withOutput(message: string): Error {
    // oxlint-disable-next-line no-control-regex -- terminal escape sequences are what is removed
    const output = this.#output.replace(/\x1B\[[0-?]*[ -/]*[@-~]|[\0-\x08\x0B\f\x0E-\x1F\x7F]/g, '').trim()
    return new Error(output ? `${message}\n\nDaemon output:\n${output}` : message)
  }

  async waitUntilHealthy(runtime: ServiceRuntime) {
    const { healthTimeoutMs = HEALTH_TIMEOUT } = this.#options
    const deadline = Date.now() + healthTimeoutMs
    while (Date.now() < deadline) {
      if (this.#processError) throw this.#processError
      if (this.#hasExited) {
        throw new Error(
          `Daemon exited before becoming ready (${this.#child.signalCode ?? this.#child.exitCode})`,
        )
      }
      const isHealthy = await askService(runtime, '/health', {
        signal: AbortSignal.timeout(HEALTH_REQUEST_TIMEOUT),
      }).then(
        (response) => response.ok,
        () => false, // not listening yet
      )
      if (isHealthy) {
        if (this.#hasExited) throw new Error('Daemon exited during startup')
        return
      }
      await delay(HEALTH_PAUSE)
    }
    throw new Error(`Daemon did not become ready within ${healthTimeoutMs}ms`)
  }

  /** Kills a service that no longer answers, which is then restarted like one that crashed. */
  async endWhenSilent(runtime: ServiceRuntime) {
    const { checkTimeMs = CHECK_TIME } = this.#options
    let missed = 0
    let lastAnswered = Date.now()
    while (missed < MISSED_CHECKS) {
      await delay(checkTimeMs, undefined, { ref: false })
      if (this.#hasExited || this.#stopping) return
      const asked = Date.now()
      try {
        await askService(runtime, '/health', { signal: AbortSignal.timeout(checkTimeMs) })
        missed = 0
        lastAnswered = asked
      } catch {
        missed++
      }
    }
    if (this.#hasExited || this.#stopping) return
    this.#silentMs = Date.now() - lastAnswered
    this.#child.kill('SIGKILL')
  }

  stop(): Promise<void> {
    return (this.#stopping ??= this.#stop())
  }

  async prepareEditorShutdown(): Promise<string | undefined> {
    const child = this.#child
    if (!child.connected) return undefined
    const id = ++this.#editorChecks
    const answer = Promise.withResolvers<string | undefined>()
    const listen = (message: unknown) => {
      const { channel, id: answered, editor } = message as { channel?: string; id?: number; editor?: string }
      if (channel === 'brivalto:editor-shutdown-result' && answered === id) answer.resolve(editor)
    }
    const leave = () => answer.resolve(undefined)
    const timer = setTimeout(() => {
      this.#send({ channel: 'brivalto:cancel-editor-shutdown' })
      answer.reject(new Error('The background service did not answer in time.'))
    }, EDITOR_CHECK_TIMEOUT)
    child.on('message', listen).once('disconnect', leave)
    this.#send({ channel: 'brivalto:prepare-editor-shutdown', id })
    try {
      return await answer.promise
    } finally {
      clearTimeout(timer)
      child.off('message', listen).off('disconnect', leave)
    }
  }

  get #hasExited() {
    return this.#child.exitCode !== null || this.#child.signalCode !== null
  }

  async #stop() {
    for (const requests of this.#requests) requests.close()
    if (this.#child.pid !== undefined && !this.#hasExited) {
      this.#send({ channel: 'brivalto:shutdown' })
      if (process.platform !== 'win32') this.#child.kill('SIGTERM')
      const { gracefulShutdownTimeoutMs = GRACEFUL_SHUTDOWN_TIMEOUT } = this.#options
      if (!(await this.#exitsWithin(gracefulShutdownTimeoutMs))) {
        if (process.platform === 'win32') await signalProcessTree(this.#child.pid, true)
        else this.#child.kill('SIGKILL')
        if (!(await this.#exitsWithin(KILL_TIMEOUT))) {
          throw new Error('The background service could not be stopped.')
        }
      }
    }
    await this.#closed.promise
  }

  async #exitsWithin(milliseconds: number) {
    if (this.#hasExited) return true
    const signal = AbortSignal.timeout(milliseconds)
    return await once(this.#child, 'exit', { signal }).then(
      () => true,
      () => this.#hasExited,
    )
  }

  #follow(source: NodeJS.ReadableStream, echo: NodeJS.WritableStream) {
    const { log, echo: isEchoed = true } = this.#options
    const lines = log?.stream()
    source.on('data', (chunk: Buffer) => {
      this.#output = (this.#output + chunk.toString()).slice(-MAX_STARTUP_OUTPUT)
      lines?.write(chunk)
      if (isEchoed) echo.write(`[daemon] ${chunk.toString()}`)
    })
    return lines
  }

  #answerMessages() {
    const { resolveSystemProxy, handlePlaytestRequest, handleBrowserRequest } = this.#options
    this.#child.on('message', (message) => {
      const { channel, action, pid, id } = message as {
        channel?: string
        action?: string
        pid?: number
        id?: unknown
      }
      if (channel === 'brivalto:project-process' && Number.isSafeInteger(pid) && pid! > 0) {
        if (action === 'started') this.#projectProcesses.add(pid!)
        else if (action === 'stopped') this.#projectProcesses.delete(pid!)
      }
      const isQuestion = typeof id === 'string' && id.length <= MAX_PROXY_QUESTION_ID
      if (channel === 'brivalto:system-proxy:resolve' && isQuestion && resolveSystemProxy) {
        const reply = (answer: object) =>
          this.#send({ channel: 'brivalto:system-proxy:result', id, ...answer })
        resolveSystemProxy().then(
          (result) => reply({ result }),
          () => reply({ error: 'Could not detect the system proxy' }),
        )
      }
    })
    if (handlePlaytestRequest) {
      this.#requests.push(serveChildRequests(this.#child, 'brivalto:playtest', handlePlaytestRequest))
    }
    if (handleBrowserRequest) {
      this.#requests.push(serveChildRequests(this.#child, 'brivalto:browser-use', handleBrowserRequest))
    }
  }

  /** Ends what a service that was killed left behind. */
  async #cleanUp() {
    for (const requests of this.#requests) requests.close()
    const processes = [...this.#projectProcesses]
    this.#projectProcesses.clear()
    await Promise.all(
      processes.map((pid) =>
        signalProcessTree(pid, true).catch((error) => console.warn('Could not stop project process', error)),
      ),
    )
  }

  #send(message: object) {
    if (this.#child.connected) this.#child.send(message, () => {})
  }
}

async function serviceEnvironment(
  options: StartDaemonOptions,
  port: number,
  pluginUiPort: number,
): Promise<NodeJS.ProcessEnv> {
  const { runtimeBin, environment = process.env } = options
  const inherited = Object.entries(environment).filter(
    ([name]) => name.toUpperCase() !== 'BRIVALTO_DAEMON_TOKEN',
  )
  const folder = (name: string, path: string | undefined) => (path ? { [name]: resolve(path) } : {})
  const result: NodeJS.ProcessEnv = {
    NODE_USE_SYSTEM_CA: '1', // trusts a company's own certificate authority, as the browser does
    ...Object.fromEntries(inherited),
    DAEMON_HOST: '127.0.0.1',
    DAEMON_PORT: String(port),
    BRIVALTO_PLUGIN_UI_PORT: String(pluginUiPort),
    BRIVALTO_DATA_DIR: resolve(options.dataDirectory),
    BRIVALTO_DAEMON_TOKEN_STDIN: '1',
    BRIVALTO_ALLOWED_ORIGINS: options.allowedOrigins.join(','),
    BRIVALTO_PROJECT_PROCESS_IPC: '1',
    ...(options.pluginFrameAncestors && {
      BRIVALTO_PLUGIN_FRAME_ANCESTORS: options.pluginFrameAncestors.join(','),
    }),
    ...folder('PI_CODING_AGENT_DIR', options.agentDirectory),
    ...folder('BRIVALTO_BUNDLED_PLUGINS_DIR', options.bundledPluginsDirectory),
    ...folder('BRIVALTO_PLUGIN_UI_DIR', options.pluginUiDirectory),
    ...folder('BRIVALTO_PREINSTALLED_PLUGINS_DIR', options.preinstalledPluginsDirectory),
    ...folder('BRIVALTO_EXAMPLES_DIR', options.examplesDirectory),
    ...folder('BRIVALTO_LOG_DIR', options.logDirectory),
    ...folder('BRIVALTO_EXTERNAL_SKILL_DIR', options.externalSkillDirectory),
    ...(options.externalMcpLauncher && {
      BRIVALTO_EXTERNAL_MCP_LAUNCHER: JSON.stringify(options.externalMcpLauncher),
    }),
    ...(options.handlePlaytestRequest && { BRIVALTO_PLAYTEST_IPC: '1' }),
    ...(options.handleBrowserRequest && { BRIVALTO_BROWSER_IPC: '1' }),
  }
  if (runtimeBin) {
    const name = Object.keys(result).find((key) => key.toLowerCase() === 'path') ?? 'PATH'
    result[name] = [resolve(runtimeBin), result[name], ...(await loginPath(environment))]
      .filter(Boolean)
      .join(delimiter)
  }
  return result
}

/** The folders of the login shell's PATH, which an application opened from the Dock lacks. */
async function loginPath(environment: NodeJS.ProcessEnv): Promise<string[]> {
  if (process.platform !== 'darwin' || environment.BRIVALTO_AGENT_PATH !== undefined) return []
  const path = await readLoginShellPath(homedir(), environment)
  return path?.split(delimiter).filter((folder) => isAbsolute(folder)) ?? []
}

async function freePort(): Promise<number> {
  const listener = createServer().listen(0, '127.0.0.1')
  await once(listener, 'listening')
  const address = listener.address() as AddressInfo | null
  listener.close()
  await once(listener, 'close')
  if (!address?.port) throw new Error('Could not allocate a daemon port')
  return address.port
}
