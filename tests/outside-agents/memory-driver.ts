import type {
  NativeDriver,
  NativeTurnInput,
  NativeTurnOutcome,
  NativeTurnSink,
} from '../../daemon/agent-runtimes/session/driver.ts'

export interface MemoryTurn {
  input: NativeTurnInput
  sink: NativeTurnSink
  signal: AbortSignal
  /** The native session that the turn's driver was asked to resume. */
  resume?: string
}

/** What the agent does in a turn: a text to answer with, or a function. Without an outcome, the turn completes. */
export type MemoryStep =
  | string
  | ((turn: MemoryTurn) => Promise<NativeTurnOutcome | void> | NativeTurnOutcome | void)

/** A coding agent without a process, which plays a script. */
export class MemoryAgent {
  readonly turns: MemoryTurn[] = []
  readonly drivers: (NativeDriver & { isDisposed: boolean })[] = []
  readonly #script: MemoryStep[] = []
  #sessions = 0
  #agentTurnHandler?: () => boolean
  #agentTurn?: MemoryStep

  will(...steps: MemoryStep[]) {
    this.#script.push(...steps)
  }

  get lastText(): string {
    return this.turns.at(-1)!.input.text
  }

  /** Returns whether the session takes the turn. */
  beginTurn(step: MemoryStep): boolean {
    this.#agentTurn = step
    return this.#agentTurnHandler?.() ?? false
  }

  driver(resume?: string, overrides: Partial<NativeDriver> = {}): NativeDriver {
    const disposal = Promise.withResolvers<NativeTurnOutcome>()
    let sessionId = resume
    const play = (step: MemoryStep = 'Done.', turn: MemoryTurn) => {
      this.turns.push(turn)
      turn.sink.nativeSession((sessionId ??= `native-${++this.#sessions}`))
      return Promise.race([perform(step, turn), disposal.promise])
    }
    const driver: (typeof this.drivers)[number] = {
      isDisposed: false,
      runTurn: (input, sink, signal) => play(this.#script.shift(), { input, sink, signal, resume }),
      runAgentTurn: (readOnly, sink, signal) =>
        play(this.#agentTurn, { input: { text: '', images: [], readOnly }, sink, signal, resume }),
      onAgentTurn: (handler) => void (this.#agentTurnHandler = handler),
      interrupt: async () => {},
      async compact(sink) {
        sink.compaction('start')
        sink.compaction('end', { summary: 'So far.' })
      },
      async dispose() {
        driver.isDisposed = true
        disposal.resolve({ status: 'aborted' })
      },
      ...overrides,
    }
    this.drivers.push(driver)
    return driver
  }
}

async function perform(step: MemoryStep, turn: MemoryTurn): Promise<NativeTurnOutcome> {
  if (typeof step === 'string') turn.sink.textDone('answer', step)
  return (typeof step === 'function' && (await step(turn))) || { status: 'completed' }
}

/** A step that runs until the test ends it. With `onStop`, it also ends that way when it is stopped. */
export function heldStep(onStop?: NativeTurnOutcome) {
  const started = Promise.withResolvers<MemoryTurn>()
  const end = Promise.withResolvers<NativeTurnOutcome | void>()
  const step: MemoryStep = (turn) => {
    if (onStop) turn.signal.addEventListener('abort', () => end.resolve(onStop))
    started.resolve(turn)
    return end.promise
  }
  return { step, started: started.promise, end: end.resolve }
}
