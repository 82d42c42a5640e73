import { createHash } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import { untilAborted } from '../../core/until-aborted.ts'
import type { SealedAnswer, SealedTurn } from '../../text/text-models/coding-agents.ts'
import { agentRuntimeDefinition, standaloneRuntime } from '../definitions.ts'
import type { NativeDriver, NativeTurnSink, NativeUsage } from '../session/driver.ts'
import { ToolBridge } from '../session/tool-bridge.ts'
import type { Account } from './accounts.ts'
import type { AgentLauncher, ReadyTool } from './launcher.ts'
import type { LimitStore } from './limit-store.ts'
import { WARM_IDLE_MS, type SealedAgent, type WarmAgents } from './warm-agents.ts'

/** How long a stopped turn may take to accept the interrupt, and again to end. */
const RUN_STOP_MS = 1500

export interface SealedRequest extends SealedTurn {
  runtime: string
  profileId?: string
  model: string
  reasoningLevel?: string
}

export interface SealedResult extends SealedAnswer {
  usage?: NativeUsage
}

interface Needs {
  root: string
  launcher: AgentLauncher
  limits: LimitStore
  warm: WarmAgents
  warn: (message: string, details: object) => void
}

/** Single turns in an empty folder, where the agent has only the caller's instructions and tools, and nobody to ask. */
export class SealedRuns {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async run(account: Account, request: SealedRequest): Promise<SealedResult> {
    const { launcher, limits } = this.#needs
    const { runtime, prompt, images = [], keepSession, signal = new AbortController().signal } = request
    launcher.requireEnabled(runtime)
    if (!standaloneRuntime(runtime))
      throw new Error(`${agentRuntimeDefinition(runtime).name} can only be used in conversations`)
    const tool = await launcher.readyTool(account)
    signal.throwIfAborted()

    const agent =
      (await this.#takeWarm(account, tool, request, signal)) ?? (await this.#sealedAgent(tool, request))
    const { sink, heard } = sealedSink(request.onText, (reported) => limits.record(account.key, reported))
    let isAnswered = false
    try {
      signal.throwIfAborted()
      const turn = agent.driver.runTurn({ text: prompt, images, readOnly: false }, sink, signal)
      const outcome = await stoppedOnAbort(turn, agent.driver, signal)
      if (outcome.status === 'failed') throw new Error(outcome.error)
      isAnswered = outcome.status === 'completed'
      const { text, usage, nativeSession } = heard
      return {
        text,
        ...(usage && { usage }),
        stopReason: isAnswered ? 'stop' : 'aborted',
        ...(keepSession && nativeSession && { nativeSession }),
      }
    } finally {
      const disposed = agent.dispose()
      // The next turn must find a kept or broken session settled; a plain answer needn't wait.
      if (keepSession || !isAnswered) await disposed
    }
  }

  /** Takes the agent that was started ahead for a plain answer, and starts one for the next. Codex has its pool. */
  async #takeWarm(account: Account, tool: ReadyTool, request: SealedRequest, signal: AbortSignal) {
    const { runtime, model, reasoningLevel, instructions, keepSession = false } = request
    if (request.tools?.length || request.resume || runtime === 'codex-cli') return undefined
    const setup = { model, reasoningLevel, instructions, keepSession }
    const key = createHash('sha256')
      .update(
        JSON.stringify([
          agentRuntimeDefinition(runtime),
          account.profileId,
          account.configDirectory,
          tool,
          setup,
        ]),
      )
      .digest('hex')
    const taken = this.#needs.warm.take(key)
    this.#needs.warm.start(key, runtime, () => this.#sealedAgent(tool, setup))
    const agent = await taken?.made
    // After a cancel the agent is handed on all the same, for `run` to dispose of.
    const isUsable = taken && (await untilAborted(taken.ready, signal).catch(() => true))
    return isUsable ? agent : undefined
  }

  async #sealedAgent(
    tool: ReadyTool,
    setup: Omit<SealedRequest, 'runtime' | 'prompt'>,
  ): Promise<SealedAgent> {
    const { root, launcher, warn } = this.#needs
    const { instructions, model, reasoningLevel, resume, keepSession, tools = [], onToolCall } = setup
    // One folder per agent, so that a kept session resumes where it was made.
    const workspacePath = join(root, 'sealed', tool.runtime)
    await mkdir(workspacePath, { recursive: true, mode: 0o700 })
    const bridge = new ToolBridge(tools, { sealed: { onCall: onToolCall } })
    const home = await launcher.driverHome(tool, bridge, { codexIdleMs: WARM_IDLE_MS })
    const close = async (driver?: NativeDriver) => {
      home.revokeTokens()
      await driver?.dispose().catch(() => {})
      await home
        .removeFolder()
        .catch((err: unknown) => warn("Could not remove a sealed turn's folder", { err }))
    }
    try {
      const sealed = { ephemeral: !keepSession }
      const context = {
        workspacePath,
        instructions,
        permissionMode: 'default',
        model,
        reasoningLevel,
        resume,
        sealed,
      }
      const driver = home.createDriver(context)
      let closing: Promise<void> | undefined
      return { driver, dispose: () => (closing ??= close(driver)) }
    } catch (error) {
      await close()
      throw error
    }
  }
}

/** When the signal aborts, asks the agent to stop, and ends its process if the turn goes on. */
async function stoppedOnAbort<T>(turn: Promise<T>, driver: NativeDriver, signal: AbortSignal): Promise<T> {
  const escalate = async () => {
    await settlesWithin(Promise.allSettled([driver.interrupt()]), RUN_STOP_MS)
    if (!(await settlesWithin(Promise.allSettled([turn]), RUN_STOP_MS))) await driver.dispose()
  }
  const stop = () => void escalate().catch(() => {})
  signal.addEventListener('abort', stop, { once: true })
  try {
    return await turn
  } finally {
    signal.removeEventListener('abort', stop)
  }
}

/** Keeps the last text block, the spent tokens and the session id; cancels questions and denies approvals. */
function sealedSink(onText: SealedTurn['onText'], limits: (reported: UsageLimit[]) => void) {
  const heard: { text: string; usage?: NativeUsage; nativeSession?: string } = { text: '' }
  const blocks = new Map<string, string>()
  const setBlock = (key: string, text: string) => {
    if (text === blocks.get(key)) return
    blocks.set(key, text)
    if (!text) return
    heard.text = text
    onText?.(text)
  }
  const ignore = () => {}
  const sink: NativeTurnSink = {
    text: (key, delta) => setBlock(key, (blocks.get(key) ?? '') + delta),
    textDone: (key, text) => (text === undefined ? undefined : setBlock(key, text)),
    spent(usage) {
      const total = (heard.usage ??= { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 })
      for (const kind of ['input', 'output', 'cacheRead', 'cacheWrite'] as const) total[kind] += usage[kind]
    },
    nativeSession: (id) => void (heard.nativeSession = id),
    limits,
    requestUserInput: async () => ({ answers: [], cancelled: true }),
    requestApproval: async () => 'deny',
    thinking: ignore,
    thinkingDone: ignore,
    toolCall: ignore,
    toolStarted: ignore,
    toolUpdate: ignore,
    toolResult: ignore,
    proposedPlan: ignore,
    usage: ignore,
    compaction: ignore,
  }
  return { sink, heard }
}
