import { errorMessage } from '#shared/core/error-message.ts'
import type {
  AssistantEntry,
  AssistantEvent,
  AssistantSession,
  AssistantSessionOptions,
  AssistantState,
  AssistantTurn,
  Host,
  Model,
  ModelRef,
} from '../../index.js'

/** A panel's conversation as one state to draw. Its functions are bound, so they can be passed as listeners. */
export class Session implements AssistantSession {
  state: AssistantState = { status: 'loading', turns: [], models: [], using: { images: false } }
  #host: Host
  #system: AssistantSessionOptions['system']
  #choiceKey: string
  #changes = new EventTarget()
  /** Reads and clears run in order, and the status is "loading" until the last has ended. */
  #loading?: Promise<void>
  #run?: { stop: AbortController; ended: Promise<void> }

  constructor(host: Host, { system }: AssistantSessionOptions = {}) {
    this.#host = host
    this.#system = system
    this.#choiceKey = `assistant-model.${host.plugin.panel}`
    void this.load()
  }

  subscribe = (listener: (state: AssistantState) => void) => {
    const tell = () => listener(this.state)
    this.#changes.addEventListener('change', tell)
    tell()
    return () => this.#changes.removeEventListener('change', tell)
  }

  load = async () => {
    if (!this.#run) await (this.#loading ?? this.#reload())
  }

  send = async (text: string, { images = [] }: { images?: Blob[] } = {}) => {
    if (this.#run || this.#loading || this.state.models.length === 0) return
    const sent = this.state.using.images ? images : []
    if (text.trim() === '' && sent.length === 0) return
    const stop = new AbortController()
    const { promise: ended, resolve } = Promise.withResolvers<void>()
    this.#run = { stop, ended }
    await this.#attempt(() => this.#answer(text, sent, stop.signal))
    resolve()
  }

  stop = () => this.#run?.stop.abort()

  choose = (model?: ModelRef) =>
    this.#attempt(async () => {
      if (this.#loading) await this.#loading // it brings the models
      this.#set(choice(this.state.models, model))
      await this.#host.storage.set(this.#choiceKey, reference(this.state.chosen))
    })

  clear = async () => {
    this.stop()
    await this.#reload(async () => {
      await this.#run?.ended
      await this.#host.assistant.clear()
    })
  }

  #reload(first?: () => Promise<void>) {
    const loading: Promise<void> = Promise.resolve(this.#loading)
      .then(first)
      .then(() => this.#read())
      .catch(failed)
      .then((changes) => {
        if (this.#loading !== loading) return
        this.#loading = undefined // before the listeners hear "ready": they may send at once
        this.#set(changes)
      })
    this.#loading = loading
    this.#set({ status: 'loading', error: undefined })
    return loading
  }

  async #read(): Promise<Partial<AssistantState>> {
    const [models, entries, stored] = await Promise.all([
      this.#host.models.list(),
      this.#host.assistant.history(),
      this.#host.storage.get<ModelRef>(this.#choiceKey),
    ])
    return { ...idle(models), ...choice(models, stored), models, turns: entries.reduce(withEntry, []) }
  }

  async #answer(text: string, images: Blob[], signal: AbortSignal) {
    const before = [...this.state.turns, turn('user', text, images.length)]
    let answer = turn('assistant')
    const show = (changes: Partial<AssistantState>) => {
      const silent = !answer.text && answer.steps.length === 0 && !answer.stopped
      this.#set({ ...changes, turns: silent ? before : [...before, answer] })
    }
    const onEvent = (event: AssistantEvent) => {
      answer = withEvent(answer, event)
      show({})
    }
    show({ status: 'running', error: undefined })
    let outcome = idle(this.state.models)
    try {
      const system = typeof this.#system === 'function' ? await this.#system() : this.#system
      const asked = {
        text,
        images: images.map((data) => ({ data })),
        system,
        model: reference(this.state.chosen),
      }
      const { stopped } = await this.#host.assistant.run(asked, { signal, onEvent })
      answer = ended(answer, stopped)
    } catch (error) {
      answer = ended(answer, signal.aborted ? 'person' : undefined)
      if (!signal.aborted) outcome = failed(error)
    }
    this.#run = undefined
    show(this.#loading ? {} : outcome)
  }

  async #attempt(work: () => Promise<void>) {
    try {
      await work()
    } catch (error) {
      if (this.#run) reportError(error) // "running" must stay until the run has ended
      else this.#set(failed(error))
    }
  }

  #set(changes: Partial<AssistantState>) {
    this.state = { ...this.state, ...changes }
    this.#changes.dispatchEvent(new Event('change'))
  }
}

type Outcome = Pick<AssistantState, 'status' | 'error'>

function idle(models: Model[]): Outcome {
  return { status: models.length > 0 ? 'ready' : 'no-model', error: undefined }
}

function failed(error: unknown): Outcome {
  return { status: 'error', error: errorMessage(error) }
}

/** A model that is no longer set up gives way to the default. */
function choice(models: Model[], wanted?: ModelRef | null) {
  const chosen = models.find(({ provider, id }) => provider === wanted?.provider && id === wanted.id)
  return { chosen, using: chosen ?? models.find((model) => model.default) ?? models[0] ?? { images: false } }
}

function reference(model?: Model): ModelRef | undefined {
  return model && { provider: model.provider, id: model.id }
}

function turn(role: AssistantTurn['role'], text = '', images = 0): AssistantTurn {
  return { role, text, images, steps: [] }
}

/** The steps of one run are kept as one entry each, and shown as one turn. */
function withEntry(turns: AssistantTurn[], entry: AssistantEntry): AssistantTurn[] {
  if (entry.role === 'user') return [...turns, turn('user', entry.text, entry.images)]
  const events: AssistantEvent[] = [{ type: 'text', text: entry.text }]
  for (const tool of entry.tools ?? [])
    events.push({ ...tool, type: 'tool' }, { ...tool, type: 'tool.result' })
  const last = turns.at(-1)
  return last?.role === 'assistant'
    ? turns.with(-1, events.reduce(withEvent, last))
    : [...turns, events.reduce(withEvent, turn('assistant'))]
}

function withEvent(answer: AssistantTurn, event: AssistantEvent): AssistantTurn {
  const { text, steps } = answer
  if (event.type === 'text') return { ...answer, text: [text, event.text].filter(Boolean).join('\n\n') }
  const { id, name } = event
  if (event.type === 'tool')
    return { ...answer, steps: [...steps, { id, name, input: event.input, status: 'running' }] }
  const status = event.error ? 'failed' : 'done'
  return {
    ...answer,
    steps: steps.map((step) =>
      step.id === id && step.status === 'running' ? { ...step, status, result: event.result } : step,
    ),
  }
}

function ended(answer: AssistantTurn, stopped: AssistantTurn['stopped']): AssistantTurn {
  const steps = answer.steps.map((step) =>
    step.status === 'running' ? { ...step, status: 'failed' as const } : step,
  )
  return { ...answer, steps, ...(stopped && { stopped }) }
}
