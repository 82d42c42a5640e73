import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import type { ScheduledMessage } from '#shared/agent/conversation-view.ts'
import { CONTEXT_KINDS } from '#shared/agent/turns.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import type { WaitingMessage } from '../agent-manager/options.ts'

/** The longest interval between two checks for due messages. */
const CHECK_MS = 30_000

const StoredMessage = Type.Object({
  id: Type.String(),
  projectId: Type.String(),
  conversationId: Type.String(),
  prompt: Type.String(),
  at: Type.Number(),
  mentions: Type.Optional(
    Type.Array(
      Type.Object({ name: Type.String(), displayName: Type.String(), marketplaceId: Type.String() }),
    ),
  ),
  references: Type.Optional(
    Type.Array(Type.Object({ type: Type.Literal('workspace-file'), path: Type.String() })),
  ),
  contexts: Type.Optional(
    Type.Array(Type.Object({ kind: Type.Enum([...CONTEXT_KINDS]), label: Type.String() })),
  ),
  attachments: Type.Optional(
    Type.Array(
      Type.Object({
        id: Type.String(),
        batchId: Type.String(),
        relativePath: Type.String(),
        size: Type.Number(),
      }),
    ),
  ),
})
type StoredMessage = Type.Static<typeof StoredMessage>
const checkFile = jsonCheck(Type.Object({ messages: Type.Array(StoredMessage) }))

interface KeptMessage extends StoredMessage {
  /** The message's time passed while the application was closed, so whether to send it is left to the person. */
  missed: boolean
  /** Already sent; stored here only so that its text survives a crash. */
  queued?: boolean
}

interface ScheduledMessagesOptions {
  dataDirectory: string
  /**
   * `undefined` when the conversation is gone. Otherwise a function that sends the message and resolves once it is
   * persisted, or returns false when it can't go now.
   */
  lookup(
    projectId: string,
    conversationId: string,
    prompt: string,
  ): Promise<(() => false | Promise<void>) | undefined>
  changed(projectId: string, conversationId: string, messages: ScheduledMessage[]): void
  warn(message: string, error: unknown): void
}

/** The file can't be read by this version. It is left as it is, and nothing is scheduled until it is mended. */
class ScheduledMessagesError extends Error {
  statusCode = 409
}

/** Messages that a person sends later. One is sent at most once, even when the service dies meanwhile. */
export class ScheduledMessages {
  readonly #options: ScheduledMessagesOptions
  readonly #path: string
  readonly #messages = new Map<string, KeptMessage>()
  #problem: string | undefined
  #timer: NodeJS.Timeout | undefined
  #saves: Promise<void> = Promise.resolve()
  /** Writes what changes until it begins. */
  #nextSave: Promise<void> | undefined
  #retry: NodeJS.Timeout | undefined
  #closed = false

  constructor(options: ScheduledMessagesOptions) {
    this.#options = options
    this.#path = join(options.dataDirectory, 'scheduled-messages.json')
  }

  /** Why the file can't be used, as a sentence. */
  get problem(): string | undefined {
    return this.#problem
  }

  async load(): Promise<void> {
    const now = Date.now()
    for (const message of await this.#read())
      this.#messages.set(message.id, { ...message, missed: message.at <= now })
    this.#arm()
  }

  /** The earliest first. */
  list(projectId: string, conversationId: string): ScheduledMessage[] {
    return [...this.#messages.values()]
      .filter((message) => message.projectId === projectId && message.conversationId === conversationId)
      .filter(({ queued }) => !queued)
      .sort((a, b) => a.at - b.at)
      .map(({ id, prompt, at, missed, mentions, references, contexts, attachments }) => ({
        id,
        prompt,
        at,
        ...(missed && { missed }),
        ...(mentions && { mentions }),
        ...(references && { references }),
        ...(contexts && { contexts }),
        ...(attachments && { attachments }),
      }))
  }

  /** Resolves once the message is stored. One whose time has passed is sent at the next check. */
  async add(projectId: string, conversationId: string, prompt: string, at: number): Promise<void> {
    if (this.#problem) throw new ScheduledMessagesError(this.#problem)
    const message = { id: randomUUID(), projectId, conversationId, prompt, at, missed: false }
    this.#messages.set(message.id, message)
    try {
      await this.#save()
    } catch (error) {
      this.#messages.delete(message.id)
      throw error
    }
    this.#announce(message)
  }

  /** False when the conversation has no such message. */
  async remove(projectId: string, conversationId: string, id: string): Promise<boolean> {
    const message = this.#messages.get(id)
    if (message?.projectId !== projectId || message.conversationId !== conversationId) return false
    this.#messages.delete(id)
    try {
      await this.#save()
    } catch (error) {
      this.#messages.set(id, message) // it is still in the file, and would be sent after a restart
      throw error
    }
    this.#announce(message)
    return true
  }

  /** Persists a message until its conversation has stored it. After a crash it shows as missed. */
  async keep(message: WaitingMessage) {
    const { prompt, attachments, contexts } = message
    if (this.#closed || !(prompt.trim() || attachments || contexts)) return
    this.#messages.set(message.id, { ...message, at: Date.now(), missed: false, queued: true })
    try {
      await this.#save()
    } catch (error) {
      this.#messages.delete(message.id)
      throw error
    }
  }

  /** Call when the conversation has stored the message, or the person withdrew it. */
  forget(id: string) {
    const message = this.#messages.get(id)
    if (!message) return
    this.#messages.delete(id)
    this.#saveSoon()
    if (!message.queued) this.#announce(message)
  }

  /** Marks a message that will never reach its conversation as missed. */
  giveBack(id: string) {
    const message = this.#messages.get(id)
    if (!message) return
    const missed = { ...message, missed: true, queued: false }
    this.#messages.set(id, missed)
    this.#saveSoon()
    this.#announce(missed)
  }

  /** Pending messages stay in the file. */
  async close(): Promise<void> {
    this.#closed = true
    clearTimeout(this.#timer)
    clearTimeout(this.#retry)
    await this.#saves
  }

  async #read(): Promise<StoredMessage[]> {
    try {
      const { value, problem } = checkFile(JSON.parse(await readFile(this.#path, 'utf8')))
      if (problem !== undefined) throw new Error(problem)
      return value.messages
    } catch (error) {
      if (isMissing(error)) return []
      this.#problem =
        'Scheduled messages cannot be read. Fix or remove scheduled-messages.json before scheduling a message.'
      throw new ScheduledMessagesError(this.#problem, { cause: error })
    }
  }

  #arm() {
    clearTimeout(this.#timer)
    const waiting = [...this.#messages.values()].filter(({ missed, queued }) => !missed && !queued)
    if (waiting.length === 0 || this.#closed) return
    const now = Date.now()
    const next = Math.min(...waiting.filter(({ at }) => at > now).map(({ at }) => at - now), CHECK_MS)
    this.#timer = setTimeout(() => void this.#check(), next)
    this.#timer.unref()
  }

  async #check() {
    const now = Date.now()
    const due = [...this.#messages.values()].filter(
      ({ at, missed, queued }) => !missed && !queued && at <= now,
    )
    for (const message of due.sort((a, b) => a.at - b.at)) {
      try {
        await this.#send(message)
      } catch (error) {
        this.#options.warn('Could not send a scheduled message yet', error)
      }
    }
    this.#arm()
  }

  async #send(message: KeptMessage) {
    const { id, projectId, conversationId, prompt } = message
    const send = await this.#options.lookup(projectId, conversationId, prompt)
    // The person may have removed it meanwhile. There is no `await` between this check and the send.
    if (this.#closed || this.#messages.get(id) !== message) return
    const sent = send?.()
    if (sent === false) return
    this.#messages.delete(id)
    this.#saveSoon()
    this.#announce(message)
    try {
      await sent
    } catch (error) {
      this.#messages.set(id, { ...message, missed: true })
      this.#announce(message)
      throw error
    }
  }

  #announce({ projectId, conversationId }: KeptMessage) {
    this.#options.changed(projectId, conversationId, this.list(projectId, conversationId))
    this.#arm()
  }

  /** For a change that can't be taken back. On a full disk it is written once there is room. */
  #saveSoon() {
    this.#save().catch((error: unknown) => {
      this.#options.warn('Could not save scheduled messages', error)
      clearTimeout(this.#retry)
      if (!this.#closed) this.#retry = setTimeout(() => this.#saveSoon(), CHECK_MS).unref()
    })
  }

  /**
   * Changes during a write are batched into the next one. An unreadable file is never overwritten; messages then live
   * in memory only.
   */
  #save(): Promise<void> {
    if (this.#problem) return Promise.resolve()
    if (!this.#nextSave) {
      this.#nextSave = this.#saves.then(() => {
        this.#nextSave = undefined
        // Whether a message was missed is decided anew at every start.
        const messages = [...this.#messages.values()].map((message) => ({
          ...message,
          missed: undefined,
          queued: undefined,
        }))
        return writeFileAtomic(this.#path, `${JSON.stringify({ messages }, null, 2)}\n`)
      })
      this.#saves = this.#nextSave.catch(() => {}) // whoever asked for it gets the failure
    }
    return this.#nextSave
  }
}
