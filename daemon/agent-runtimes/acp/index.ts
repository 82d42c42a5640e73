import { errorMessage } from '#shared/core/error-message.ts'
import {
  NativeSessionExpiredError,
  STOPPED_UNSENT,
  type DriverContext,
  type NativeDriver,
  type NativeTurnInput,
  type NativeTurnOutcome,
  type NativeTurnSink,
} from '../session/driver.ts'
import { vendorFailure } from '../session/vendor-failure.ts'
import type { AcpAgent } from './connection.ts'
import { promptBlocks, stageAcpSkills, type StagedSkills } from './prompt.ts'
import { AcpSession } from './session.ts'
import { AcpTurn } from './turn.ts'

/** One process serves all turns. When it has ended, the next turn starts another that continues the session. */
export class AcpDriver implements NativeDriver {
  readonly #context: DriverContext
  readonly #agent: AcpAgent
  #session: AcpSession | undefined
  #starting: Promise<AcpSession> | undefined
  #sessionId: string | undefined
  #turn: AcpTurn | undefined
  #skills: Promise<StagedSkills> | undefined
  #disposed = false

  constructor(context: DriverContext, agent: AcpAgent) {
    this.#context = context
    this.#agent = agent
    this.#sessionId = context.resume
  }

  async warm() {
    await this.#ready()
  }

  async runTurn(
    input: NativeTurnInput,
    sink: NativeTurnSink,
    signal: AbortSignal,
  ): Promise<NativeTurnOutcome> {
    const turn = new AcpTurn({ sink, signal, readOnly: input.readOnly, ourTools: this.#context.bridge.names })
    this.#turn = turn
    try {
      const { stopReason, usage, failure } = await this.#prompt(turn, input)
      turn.reportSpent(usage)
      if (failure !== undefined && !signal.aborted) return vendorFailure(failure)
      if (stopReason === 'refusal')
        return { status: 'failed', error: `${this.#agent.name} refused to continue this request` }
      // When the agent met a limit of its own, what it wrote stands.
      return stopReason === 'cancelled' || signal.aborted
        ? { status: 'aborted', resumable: true }
        : { status: 'completed' }
    } catch (error) {
      if (error instanceof NativeSessionExpiredError) throw error
      // A prompt that was sent fails only with its process.
      if (signal.aborted && this.#session?.running) return STOPPED_UNSENT
      return signal.aborted || this.#disposed
        ? { status: 'aborted' }
        : { status: 'failed', error: errorMessage(error) }
    } finally {
      this.#turn = undefined
      turn.end()
    }
  }

  async interrupt() {
    if (this.#turn && !this.#starting) this.#session?.cancel()
  }

  async dispose() {
    this.#disposed = true
    await this.#session?.stop()
  }

  async #prompt({ sink, signal }: AcpTurn, input: NativeTurnInput) {
    const session = await this.#ready()
    if (session.instruct) sink.nativeSession(session.id!)
    signal.throwIfAborted()
    await session.setMode(input.readOnly)
    const skills = await (this.#skills ??= stageAcpSkills(this.#context))
    signal.throwIfAborted()
    const { instructions, sealed } = this.#context
    const isNew = session.instruct === 'new'
    const answer = await session.prompt(
      promptBlocks(input, { agentName: this.#agent.name, instructions, skills, session }),
    )
    if (isNew && !sealed && !signal.aborted && session.toolsUse !== 'connected')
      sink.text('no-tools', this.#noToolsNote(session.toolsUse))
    return answer
  }

  /** The agent works on without our tools, so nothing else would tell the person. */
  #noToolsNote(toolsUse: 'unsupported' | 'ignored'): string {
    const { name } = this.#agent
    const what = `**${name} has none of Brivalto’s tools:** boards, pictures, sound, questions and the plan.`
    if (toolsUse === 'unsupported') return `${what} It doesn’t connect to MCP servers over HTTP.`
    return `${what} Some agents load them only in folders that they trust. Start ${name} in a terminal in \`${this.#context.workspacePath}\`, trust the folder there, and begin a new conversation here. Trust also lets settings that came with the project run commands.`
  }

  async #ready(): Promise<AcpSession> {
    if (!this.#starting && this.#session?.running) return this.#session
    return (this.#starting ??= this.#start().finally(() => (this.#starting = undefined)))
  }

  async #start(): Promise<AcpSession> {
    await this.#session?.stop() // its last messages must not reach the next turn
    if (this.#disposed) throw new Error('The agent session was closed')
    const runningTurn = () => (this.#turn?.over.aborted ? undefined : this.#turn)
    const session = (this.#session = new AcpSession(this.#context, this.#agent, runningTurn))
    this.#sessionId = await session.open(this.#sessionId)
    return session
  }
}
