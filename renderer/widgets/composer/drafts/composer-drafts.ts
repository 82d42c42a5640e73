import { distinctMentions } from '#shared/plugins/plugin-mentions.ts'
import { onProjectRemoved } from '../../../client/project-changes.ts'
import { withUniquePaths } from '../attachments/attachment-drafts.ts'
import {
  EMPTY_DRAFT,
  hasContent,
  SENT_FIELDS,
  type ComposerDraft,
  type SendingMessage,
} from './composer-draft.ts'
import { readComposerDraft, serializeComposerDraft, type DraftStorage } from './stored-draft.ts'

export interface DraftKey {
  projectId: string
  conversationId: string
}

const KEY_PREFIX = 'brivalto:composer-draft:v1:'

export function homeDraftKey(conversationId: string): DraftKey {
  return { projectId: 'home', conversationId }
}

type Listener = () => void

const EMPTIED: Partial<ComposerDraft> = {
  ...Object.fromEntries(SENT_FIELDS.map((name) => [name, undefined])),
  prompt: '',
  mentions: [],
  attachments: [],
  focusRequestId: undefined,
}

/** One draft for each conversation. Whoever shows a conversation shares its draft. */
export class ComposerDraftStore {
  #storage: DraftStorage | undefined
  #sessions = new Map<string, ComposerDraftSession>()
  #watchers = new Map<string, Set<Listener>>()

  /** Without a storage, drafts last as long as the page. */
  constructor(storage: DraftStorage | undefined) {
    this.#storage = storage
  }

  /**
   * The draft of a conversation, created from `initial` if there is none. Without a key the draft is private to the
   * caller.
   */
  get(
    key?: DraftKey,
    initial?: Partial<Pick<ComposerDraft, 'prompt' | 'mentions' | 'skillRequest'>>,
  ): ComposerDraftSession {
    if (!key) return new ComposerDraftSession({ ...EMPTY_DRAFT, ...initial })
    const storageKey = storageKeyOf(key)
    const live = this.#sessions.get(storageKey)
    if (live) return live

    const stored = readComposerDraft(this.#storage, storageKey)
    const first = { ...EMPTY_DRAFT, ...initial, ...stored }
    let written = stored && serializeComposerDraft(first)
    const save = (draft: ComposerDraft) => {
      const text = serializeComposerDraft(draft)
      if (text === written) return
      written = text
      this.#write(storageKey, text)
    }
    save(first) // a draft that opens with content survives a reload
    const session = new ComposerDraftSession(first, { save, tell: () => this.#tell(storageKey) })
    this.#sessions.set(storageKey, session)
    this.#tell(storageKey)
    return session
  }

  /** `undefined` while nobody has opened the draft. */
  peek(key: DraftKey): ComposerDraft | undefined {
    return this.#sessions.get(storageKeyOf(key))?.getSnapshot()
  }

  /** The ids of a project's conversations in which something is written. */
  writtenIn(projectId: string): string[] {
    const prefix = storageKeyOf({ projectId, conversationId: '' })
    const keys = new Set([...this.#sessions.keys(), ...this.#storedKeys()])
    return [...keys]
      .filter((key) => key.startsWith(prefix))
      .filter((key) => {
        const live = this.#sessions.get(key)?.getSnapshot()
        const draft = live ?? { ...EMPTY_DRAFT, ...readComposerDraft(this.#storage, key) }
        return hasContent(draft) || draft.sending.length > 0
      })
      .map((key) => decodeURIComponent(key.slice(prefix.length)))
  }

  /** Brings the draft of a conversation that is gone to another one, below what is written there. */
  move(from: DraftKey, to: DraftKey) {
    const former = this.get(from)
    former.takeBack(former.getSnapshot().sending) // they are gone with the conversation
    this.get(to).append(former.getSnapshot())
    this.discard(from)
  }

  discard(key: DraftKey) {
    this.get(key).update({ ...EMPTIED, ...EMPTY_DRAFT })
  }

  /** Calls the listener after each change of a draft, also when it is opened or forgotten. */
  watch(key: DraftKey, listener: Listener): () => void {
    const storageKey = storageKeyOf(key)
    const watchers = this.#watchers.get(storageKey) ?? new Set()
    this.#watchers.set(storageKey, watchers.add(listener))
    return () => {
      watchers.delete(listener)
      if (watchers.size === 0 && this.#watchers.get(storageKey) === watchers)
        this.#watchers.delete(storageKey)
    }
  }

  deleteProject(projectId: string) {
    const prefix = storageKeyOf({ projectId, conversationId: '' })
    for (const [storageKey, session] of this.#sessions) {
      if (!storageKey.startsWith(prefix)) continue
      this.#sessions.delete(storageKey)
      session.forget()
      this.#tell(storageKey)
    }
    for (const key of this.#storedKeys()) if (key.startsWith(prefix)) this.#write(key, undefined)
  }

  #storedKeys(): string[] {
    try {
      const storage = this.#storage
      return Array.from({ length: storage?.length ?? 0 }, (_, at) => storage!.key(at) ?? '')
    } catch {
      return [] // storage that is switched off holds nothing
    }
  }

  #write(storageKey: string, text: string | undefined) {
    try {
      if (text === undefined) this.#storage?.removeItem(storageKey)
      else this.#storage?.setItem(storageKey, text)
    } catch {
      // Full or switched off: the draft lives as long as the page.
    }
  }

  #tell(storageKey: string) {
    for (const watcher of this.#watchers.get(storageKey) ?? []) watcher()
  }
}

interface DraftKeeper {
  save: (draft: ComposerDraft) => void
  /** Notifies the draft's outside watchers. */
  tell: Listener
}

export class ComposerDraftSession {
  #draft: ComposerDraft
  #keeper: DraftKeeper | undefined
  #forgotten = false
  #listeners = new Set<Listener>()

  constructor(draft: ComposerDraft, keeper?: DraftKeeper) {
    this.#draft = draft
    this.#keeper = keeper
  }

  getSnapshot = (): ComposerDraft => this.#draft

  subscribe = (listener: Listener): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  update(change: Partial<ComposerDraft> | ((draft: ComposerDraft) => Partial<ComposerDraft>)) {
    if (this.#forgotten) return
    const fields = typeof change === 'function' ? change(this.#draft) : change
    const next = { ...this.#draft, ...fields }
    if (Object.keys(fields).every((name) => isSameField(name as keyof ComposerDraft, next, this.#draft)))
      return

    this.#draft = next
    this.#keeper?.save(next)
    this.#tell()
    this.#keeper?.tell()
  }

  /** Clears the draft after it was sent. Returns false and keeps it when the person has edited it since. */
  clearSubmitted(submitted: ComposerDraft): boolean {
    if (this.#forgotten || !SENT_FIELDS.every((name) => isSameField(name, submitted, this.#draft)))
      return false
    this.update(EMPTIED)
    return true
  }

  /** Empties the draft for the next message. This one is in `sending` until `sent` or `takeBack`. */
  send(text: string): SendingMessage {
    const { sending, ...content } = this.#draft
    const message = { ...content, text, sentAt: Date.now() }
    this.update({ ...EMPTIED, sending: [...sending, message] })
    return message
  }

  sent(message: SendingMessage) {
    this.update(({ sending }) => ({ sending: sending.filter((each) => each !== message) }))
  }

  /** The answer never came: `useInterruptedMessages` finds out whether the message has arrived. */
  interrupt(message: SendingMessage) {
    this.update(({ sending }) => ({
      sending: [...sending.filter((each) => each !== message), { ...message, interrupted: true }],
    }))
  }

  /** Puts messages that don't arrive back into the draft, above what was written since. */
  takeBack(messages: readonly SendingMessage[]) {
    this.update((draft) => ({
      sending: draft.sending.filter((each) => !messages.includes(each)),
      ...joined([...messages, draft]),
    }))
  }

  /** Adds another draft below what is written. */
  append(other: ComposerDraft) {
    this.update((draft) => ({ planning: draft.planning || other.planning, ...joined([draft, other]) }))
  }

  /** Adds a paragraph to what is written, and asks for the focus. */
  insertPrompt(text: string) {
    this.update(({ prompt }) => ({
      prompt: prompt.trim() ? `${prompt.trimEnd()}\n${text}` : text,
      focusRequestId: crypto.randomUUID(),
    }))
  }

  /** Call when the project is gone; later changes are ignored. */
  forget() {
    this.#forgotten = true
    this.#draft = EMPTY_DRAFT
    this.#tell()
  }

  #tell() {
    for (const listener of this.#listeners) listener()
  }
}

/** Several messages as one. */
function joined(
  messages: readonly Omit<ComposerDraft, 'sending'>[],
): Pick<ComposerDraft, (typeof SENT_FIELDS)[number]> {
  const latest = <Name extends (typeof SENT_FIELDS)[number]>(name: Name) =>
    messages.findLast((each) => each[name] !== undefined)?.[name]
  return {
    prompt: messages.flatMap(({ prompt }) => (prompt.trim() ? prompt : [])).join('\n'),
    mentions: distinctMentions(messages.flatMap(({ mentions }) => mentions)),
    attachments: withUniquePaths(messages.flatMap(({ attachments }) => attachments)),
    uploaded: messages.flatMap(({ uploaded = [] }) => uploaded),
    selectedPlugin: latest('selectedPlugin'),
    extraPlugins: latest('extraPlugins'),
    reference: latest('reference'),
    designReference: latest('designReference'),
    skillRequest: latest('skillRequest'),
  }
}

function isSameField(name: keyof ComposerDraft, one: ComposerDraft, other: ComposerDraft) {
  return Object.is(one[name], other[name])
}

function storageKeyOf({ projectId, conversationId }: DraftKey) {
  return `${KEY_PREFIX}${encodeURIComponent(projectId)}:${encodeURIComponent(conversationId)}`
}

function windowStorage(): DraftStorage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined // storage is switched off
  }
}

export const composerDrafts = new ComposerDraftStore(windowStorage())
onProjectRemoved((projectId) => composerDrafts.deleteProject(projectId))
