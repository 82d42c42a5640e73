import { mkdir } from 'node:fs/promises'
import type { AgentLogin } from '#shared/agent/agent-runtimes-api.ts'
import { asRecord } from '#shared/core/record.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import { CodexAppServer } from '../codex/app-server.ts'
import { agentRuntimeDefinition } from '../definitions.ts'
import { AgentProcess } from '../processes/process.ts'
import type { Account, Accounts } from './accounts.ts'
import type { RuntimeChecks } from './checks.ts'
import { signInCommand } from './sign-in-command.ts'

const LOGIN_TIMEOUT_MS = 10 * 60_000
const ADDRESS_TIMEOUT_MS = 15_000

interface Launch {
  binaryPath: string
  cwd: string
  env: Record<string, string>
}

interface RunningSignIn {
  stop(): Promise<void>
  /** The page to open, if the tool names one. */
  url: Promise<string | undefined>
}

interface Needs {
  root: string
  accounts: Accounts
  checks: RuntimeChecks
}

/** Runs the tools' own sign-ins, one per account at a time. */
export class SignIns {
  readonly #needs: Needs
  readonly #running = new Map<string, () => Promise<void>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async login(runtime: string, profileId?: string): Promise<AgentLogin> {
    const { root, accounts } = this.#needs
    const { name } = agentRuntimeDefinition(runtime)
    const binary = await accounts.binary(runtime)
    if (!binary) throw new Error(`${name} is not installed`)
    const account = accounts.select(runtime, profileId)
    const env = await accounts.environment(account, binary.path)
    await mkdir(root, { recursive: true, mode: 0o700 })
    // Another caller may have started one while this one waited.
    while (this.#running.has(account.key)) await this.stop(account)
    if (accounts.isChanging(account.key)) throw new Error('Account configuration is being changed')

    const url = account.profileId && (await this.#start(account, { binaryPath: binary.path, cwd: root, env }))
    return url ? { url } : { command: signInCommand(runtime, binary.path, env) }
  }

  async stop({ key }: Account): Promise<void> {
    await this.#running.get(key)?.()
  }

  async #start(account: Account, launch: Launch) {
    const { accounts, checks } = this.#needs
    let ending: Promise<void> | undefined
    const end = async () => {
      clearTimeout(timer)
      if (!accounts.isChanging(account.key)) checks.invalidate(account)
      await signIn.stop()
      this.#running.delete(account.key)
    }
    const complete = () => (ending ??= end())
    const start = account.runtime === 'codex-cli' ? startCodexSignIn : startClaudeSignIn
    const signIn = start(launch, () => void complete())
    const timer = setTimeout(() => void complete(), LOGIN_TIMEOUT_MS).unref()
    this.#running.set(account.key, complete)
    try {
      return await signIn.url
    } catch (error) {
      await complete()
      throw error
    }
  }
}

function startCodexSignIn(launch: Launch, onEnded: () => void): RunningSignIn {
  const server = new CodexAppServer(launch, {
    notification(method) {
      if (method === 'account/login/completed') onEnded()
    },
    exit: onEnded,
  })
  const askForPage = async () => {
    await server.initialize()
    const { authUrl } = asRecord(await server.request('account/login/start', { type: 'chatgpt' }))
    return typeof authUrl === 'string' ? authUrl : undefined
  }
  return { stop: () => server.stop(), url: askForPage() }
}

function startClaudeSignIn(launch: Launch, onEnded: () => void): RunningSignIn {
  const address = Promise.withResolvers<string | undefined>()
  const tool = new AgentProcess({
    ...launch,
    args: ['auth', 'login', '--claudeai'],
    onLine(line) {
      const url = /https:\/\/\S+/.exec(line)?.[0]
      if (url) address.resolve(url)
    },
    onExit() {
      address.resolve(undefined)
      onEnded()
    },
  })
  const url = settlesWithin(address.promise, ADDRESS_TIMEOUT_MS).then((came) =>
    came ? address.promise : undefined,
  )
  return { stop: () => tool.stop(), url }
}
