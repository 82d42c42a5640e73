/*
 * Runs sign-ins to model providers as operations held in memory, each with a growing list of
 * numbered events that a client reads by cursor or by subscription. `start` registers an operation
 * and returns its id while the runtime's login goes on in the background. That login reports
 * through `publish` and waits in `ask` until `respond` brings an answer, with at most one prompt
 * open at a time in `pending`. `finish` adds the closing event (completed, cancelled or error),
 * after which `publish` records nothing more. A successful sign-in or logout also passes through
 * `onCredentialsChanged`.
 */
import { randomUUID } from 'node:crypto'
import type { AuthEvent, AuthPrompt } from '@earendil-works/pi-ai'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { errorMessage } from '#shared/core/error-message.ts'
import { knownError, withCode } from '#shared/core/known-errors.ts'
import type {
  ModelAuthEvent,
  SignInEnd,
  SignInMethod,
  SignInNotification,
  SignInPrompt,
  SignInStep,
} from '#shared/models/sign-in.ts'
import { hasEndedSignIn } from './runtime/ended-sign-ins.ts'
import { literalConfigValue } from './runtime/literal-key.ts'

/**
 * Running and finished operations count together.
 */
const MAX_OPERATIONS = 32

type Runtime = Pick<
  ModelRuntime,
  'getProviders' | 'getProvider' | 'getProviderAuthStatus' | 'listCredentials' | 'login' | 'logout'
>

/**
 * Carries the HTTP status of the reply. `signInFailure` also looks for `statusCode` on an error,
 * and then shows the message to the person unchanged.
 */
export class ModelAuthError extends Error {
  statusCode: number

  constructor(message: string, statusCode: number) {
    super(message)
    this.statusCode = statusCode
  }
}

export interface AuthProvider {
  id: string
  name: string
  configured: boolean
  source?: string
  /**
   * Set only if the runtime lists a stored credential. `configured` comes from a separate status
   * call, and nothing here ties the two together.
   */
  credentialType?: SignInMethod
  /** The provider no longer takes the stored sign-in. */
  signInEnded?: true
  /**
   * Empty when no sign-in can be run from here; such a provider is listed only if it is already
   * configured.
   */
  methods: { type: SignInMethod; label: string }[]
}

interface Operation {
  id: string
  providerId: string
  method: SignInMethod
  /**
   * Its signal goes to the login, and its aborted state later decides whether a failure counts as
   * a cancellation.
   */
  cancel: AbortController
  /**
   * Append only: an event's id is its position plus one, so removing an entry would repeat ids and
   * break the clients' cursors.
   */
  events: ModelAuthEvent[]
  listeners: Set<(event: ModelAuthEvent) => void>
  isFinished: boolean
  pending?: PendingPrompt
}

interface PendingPrompt {
  id: string
  /**
   * Together with the `api_key` method, this decides whether `respond` checks and converts the
   * answer as a key.
   */
  isSecret: boolean
  resolve(answer: string): void
  reject(error: Error): void
}

interface Options {
  getDeviceId: () => Promise<string>
  /**
   * Awaited before `completed` is published, so a client that sees the completion finds the change
   * already handled. If it rejects, the sign-in ends as an error.
   */
  onCredentialsChanged: (runtime: ModelRuntime, providerId: string) => Promise<void>
}

/**
 * Runs the model runtime's interactive sign-in flows, by account or by key, and records their events for the interface.
 */
export class ModelAuthManager {
  #getRuntime: () => Promise<ModelRuntime>
  #options: Options
  #operations = new Map<string, Operation>()

  constructor(getRuntime: () => Promise<ModelRuntime>, options: Options) {
    this.#getRuntime = getRuntime
    this.#options = options
  }

  /** Providers that are connected or can be. */
  async providers(): Promise<AuthProvider[]> {
    const runtime: Runtime = await this.#getRuntime()
    const credentials = await runtime.listCredentials()
    const types = new Map(credentials.map(({ providerId, type }) => [providerId, type]))
    const providers = runtime.getProviders().map(({ id, name, auth }): AuthProvider => {
      const { configured, label } = runtime.getProviderAuthStatus(id)
      const credentialType = types.get(id)
      const methods: AuthProvider['methods'] = []
      if (auth.oauth) methods.push({ type: 'oauth', label: auth.oauth.loginLabel ?? auth.oauth.name })
      // An API key method without `login` cannot be run interactively, so it is left out here and
      // refused by `start`.
      if (auth.apiKey?.login) methods.push({ type: 'api_key', label: auth.apiKey.name })
      return {
        id,
        name,
        configured,
        ...(label && { source: label }),
        ...(credentialType && { credentialType }),
        ...(hasEndedSignIn(runtime, id) && { signInEnded: true as const }),
        methods,
      }
    })
    return providers
      .filter(({ configured, methods }) => configured || methods.length > 0)
      .toSorted((one, other) => one.name.localeCompare(other.name))
  }

  /** Begins a sign-in and returns the id to follow it by. It ends the provider's earlier one. */
  async start(providerId: string, method: SignInMethod): Promise<string> {
    const runtime = await this.#getRuntime()
    const provider = runtime.getProvider(providerId)
    if (!provider) throw new ModelAuthError('Model provider not found', 404)
    if (method === 'oauth' && !provider.auth.oauth)
      throw new ModelAuthError('OAuth is not available for this provider', 400)
    if (method === 'api_key' && !provider.auth.apiKey?.login)
      throw new ModelAuthError('API key setup is not available for this provider', 400)
    // Fetched before anything is cancelled or registered, so a failure here leaves an earlier
    // sign-in of the provider running.
    const deviceId = method === 'oauth' ? await this.#options.getDeviceId() : undefined

    // There is no `await` from here to the return, so concurrent starts cannot interleave.
    // Cancelling only aborts: the earlier operation is marked finished once its login settles, and
    // until then it still counts towards the limit.
    this.cancelSignIns(providerId)
    this.#dropFinished()
    const operation: Operation = {
      id: randomUUID(),
      providerId,
      method,
      cancel: new AbortController(),
      events: [],
      listeners: new Set(),
      isFinished: false,
    }
    this.#operations.set(operation.id, operation)
    // Not awaited, so the client has the id while the login still runs. Events that come before it
    // subscribes are kept in the list, and a failed login becomes the closing event.
    void this.#signIn(runtime, operation, deviceId)
    return operation.id
  }

  /**
   * The cursor is the last id already seen: with three events, cursor 1 gives events 2 and 3, and
   * cursor 0 gives all three.
   */
  eventsSince(operationId: string, cursor: number): ModelAuthEvent[] {
    return this.#find(operationId).events.filter(({ id }) => id > cursor)
  }

  /**
   * Delivers later events only, with no replay. Calling this and `eventsSince` without an `await`
   * between them leaves no gap.
   */
  subscribe(operationId: string, listener: (event: ModelAuthEvent) => void): () => void {
    const { listeners } = this.#find(operationId)
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  respond(operationId: string, promptId: string, value: string) {
    const operation = this.#find(operationId)
    const { pending, method } = operation
    // Also refuses an answer when no prompt is open, since `pending?.id` is then undefined.
    if (pending?.id !== promptId) throw new ModelAuthError('Authentication prompt is no longer active', 409)
    // White space around a pasted key is dropped. OAuth answers pass exactly as typed.
    const answer = method === 'api_key' ? value.trim() : value
    const isKey = method === 'api_key' && pending.isSecret
    // The range from `!` to `~` leaves out the space, so "ab c" and an empty answer are refused.
    // The throw comes before `pending` is cleared, so the same prompt can be answered again.
    if (isKey && !/^[!-~]+$/.test(answer))
      throw withCode(
        'api_key_invalid',
        new ModelAuthError('API key must contain only printable ASCII characters', 400),
      )
    // Cleared so that a second answer to this prompt gets the 409 above and the login's next `ask`
    // finds the place free.
    operation.pending = undefined
    pending.resolve(isKey ? literalConfigValue(answer) : answer)
  }

  cancel(operationId: string) {
    this.#cancel(this.#find(operationId))
  }

  /**
   * Must come before any change of a provider's credentials: the runtime makes it wait for a sign-in that is open, and
   * the window that began that one may be gone.
   */
  cancelSignIns(providerId: string) {
    for (const operation of this.#operations.values())
      if (operation.providerId === providerId) this.#cancel(operation)
  }

  async logout(providerId: string): Promise<void> {
    const runtime = await this.#getRuntime()
    if (!runtime.getProvider(providerId)) throw new ModelAuthError('Model provider not found', 404)
    this.cancelSignIns(providerId)
    await runtime.logout(providerId)
    await this.#options.onCredentialsChanged(runtime, providerId)
  }

  /**
   * Asks every open sign-in to stop, but does not wait for the logins to settle.
   */
  close() {
    for (const operation of this.#operations.values()) this.#cancel(operation)
  }

  async #signIn(runtime: ModelRuntime, operation: Operation, deviceId: string | undefined) {
    const { providerId, method, cancel } = operation
    try {
      const interaction = {
        signal: cancel.signal,
        notify: (event: AuthEvent) =>
          publish(operation, { type: 'notification', notification: publicNotification(event) }),
        prompt: (prompt: AuthPrompt) => ask(operation, prompt),
      }
      await runtime.login(
        providerId,
        method,
        interaction,
        deviceId ? { getDeviceId: () => deviceId } : undefined,
      )
      await this.#options.onCredentialsChanged(runtime, providerId)
      finish(operation, { type: 'completed' })
    } catch (error) {
      // The signal decides, not the error, because an aborted login may reject with an error of
      // its own.
      finish(operation, cancel.signal.aborted ? { type: 'cancelled' } : signInFailure(error))
    }
  }

  #cancel(operation: Operation) {
    if (operation.isFinished) return
    const reason = new Error('Authentication cancelled')
    operation.cancel.abort(reason)
    // Aborting alone would not wake a login that waits in `ask`, which listens to the prompt's own
    // signal and not to the operation's.
    operation.pending?.reject(reason)
    operation.pending = undefined
  }

  #find(operationId: string): Operation {
    const operation = this.#operations.get(operationId)
    if (!operation) throw new ModelAuthError('Authentication operation not found', 404)
    return operation
  }

  /** Finished operations stay readable until the limit is reached. */
  #dropFinished() {
    if (this.#operations.size < MAX_OPERATIONS) return
    for (const { id, isFinished } of this.#operations.values()) if (isFinished) this.#operations.delete(id)
    // Only running operations are left after the sweep, so 32 of them refuse a new sign-in.
    if (this.#operations.size >= MAX_OPERATIONS)
      throw new ModelAuthError('Too many authentication operations', 429)
  }
}

/** The provider's own reason follows, unless it is one for programmers: a mismatch, a request's details, a stack trace. */
function signInFailure(cause: unknown): SignInEnd {
  const reason = errorMessage(cause)
  const known = knownError(cause)
  const isOurs = cause instanceof Error && 'statusCode' in cause
  // Errors with a known code or a status keep their own message; the patterns below are for what
  // comes from elsewhere.
  if (known || isOurs) return { type: 'error', error: reason, ...known }
  // Tested before the technical patterns, so "code expired; details=..." gives the time-out text.
  if (/expired|timed out/i.test(reason))
    return { type: 'error', error: 'This sign-in took too long. Try again.', code: 'sign_in_expired' }
  // "State mismatch" gives the general text alone, while "Account suspended" is added to it on a
  // new line.
  const isTechnical = /mismatch|authorization code|; (?:details|stack)=/i.test(reason)
  const error = 'The provider did not accept this sign-in. Try again; if it asks for a code, paste all of it.'
  return { type: 'error', error: isTechnical ? error : `${error}\n${reason}`, code: 'sign_in_refused' }
}

async function ask(operation: Operation, prompt: AuthPrompt): Promise<string> {
  if (operation.isFinished || operation.cancel.signal.aborted) throw new Error('Authentication cancelled')
  if (operation.pending) throw new Error('Authentication already has an active prompt')
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const pending = { id: randomUUID(), isSecret: prompt.type === 'secret', resolve, reject }
  // Compares the prompt itself, so an abort that comes after the answer, or during a later prompt,
  // changes nothing.
  const withdraw = () => {
    if (operation.pending !== pending) return
    operation.pending = undefined
    reject(new Error('Authentication prompt cancelled'))
  }
  // Set before publishing, because listeners run synchronously and one may call `respond` at once.
  operation.pending = pending
  publish(operation, { type: 'prompt', promptId: pending.id, prompt: publicPrompt(operation, prompt) })
  // A signal that is already aborted fires no further event, so it must be checked by hand.
  if (prompt.signal?.aborted) withdraw()
  prompt.signal?.addEventListener('abort', withdraw, { once: true })
  return promise
}

function publish(operation: Operation, body: SignInStep) {
  if (operation.isFinished) return
  const event = { ...body, id: operation.events.length + 1, operationId: operation.id }
  operation.events.push(event)
  // The event is stored before listeners run, so a listener that calls `eventsSince` finds it
  // there.
  for (const listener of operation.listeners) listener(event)
}

function finish(operation: Operation, event: SignInEnd) {
  // The closing event must be published before `isFinished` is set, because `publish` ignores
  // finished operations.
  operation.pending = undefined
  publish(operation, event)
  operation.isFinished = true
}

/**
 * Runs before `publish` stores the new event, so the search for an earlier prompt finds none on
 * the operation's first one. Options are copied, so later changes to the runtime's objects do not
 * reach the recorded event.
 */
function publicPrompt(operation: Operation, prompt: AuthPrompt): SignInPrompt {
  const { type, message } = prompt
  if (type === 'select') return { type, message, options: prompt.options.map((option) => ({ ...option })) }
  // GitHub's own address is meant when its enterprise address is left empty.
  const isOptional =
    type === 'text' &&
    operation.method === 'oauth' &&
    operation.providerId === 'github-copilot' &&
    !operation.events.some((event) => event.type === 'prompt')
  return {
    type,
    message,
    ...(prompt.placeholder && { placeholder: prompt.placeholder }),
    ...(isOptional && { optional: true }),
  }
}

/**
 * For `info`, only the named fields are passed on, with each link copied.
 */
function publicNotification(event: AuthEvent): SignInNotification {
  if (event.type !== 'info') return { ...event }
  const { type, message, links } = event
  return { type, message, ...(links && { links: links.map((link) => ({ ...link })) }) }
}
