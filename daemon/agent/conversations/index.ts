/*
 * Keeps a project's conversations as JSONL session files and answers with summaries built from
 * them. A new conversation lives in a pending map until its file turns up on disk; from then on
 * list and get drop the copy in memory and go by the file. Reads for display go through a cache
 * that gives a reduced view, while changes go to the full session, either the pending one or one
 * opened from the file. Settings and titles are entries appended to that session. Archiving moves
 * the file to a subfolder, queued per conversation with renames and deletes.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { SessionEntry, SessionHeader, SessionManager } from '@earendil-works/pi-coding-agent'
import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { BranchPoint } from '#shared/agent/api.ts'
import type { ConversationSummary } from '#shared/agent/turns.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import { withCode } from '#shared/core/known-errors.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { moveEntry } from '../../core/files/held-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { mapConcurrent } from '../../core/map-concurrent.ts'
import { copyTurnEnds } from '../branch-carry.ts'
import { conversationKey, isKeyOfProject } from '../conversation-key.ts'
import { ConversationCache } from './conversation-cache.ts'
import type { ConversationImageStore } from './conversation-images.ts'
import { lastResponse, type LastResponse } from './last-response.ts'
import { openSession } from './open-session.ts'
import { NO_MESSAGES, type SessionInfo } from './session-info.ts'
import {
  accountProfiles,
  ACCOUNT_PROFILE_ENTRY,
  NATIVE_FAST_MODE_ENTRY,
  NATIVE_REASONING_ENTRY,
  nativeSetting,
} from './session-settings.ts'
import { branchModel, savedConversationReasoningLevel, type ReadableSession } from './session-view.ts'
import { forgetRefusedWrites, withWholeWrites } from './whole-writes.ts'

/**
 * Counted in code points, with the closing "..." or the branch suffix included.
 */
const TITLE_MAX_LENGTH = 80
const UNTITLED_CONVERSATION = 'New conversation'
const BRANCH_SUFFIX = ' (branch)'
/**
 * Applies to one mapConcurrent call. It is no overall cap, since others() lists two folders side
 * by side.
 */
const READS_AT_ONCE = 4
const SESSION_FILE = '.jsonl'

/** A conversation as it was when it was asked for; later changes of its file don't reach it. */
export interface StoredConversation {
  summary: ConversationSummary
  /** Where the session file is, or will be once the conversation has a message. */
  sessionPath: string
}

/** A conversation without a message yet. The framework writes no file for it, so this is its only copy. */
interface PendingConversation {
  /**
   * Replaced as a whole when the title changes, so an object handed out earlier keeps its old
   * title.
   */
  stored: StoredConversation
  session: SessionManager
  /**
   * Set by the first title, given by hand or taken from a prompt. It stops a later prompt from
   * retitling, and makes archive() write a file instead of dropping the conversation.
   */
  titled: boolean
}

/** What a conversation begins with. Without an id the agent framework makes one. */
interface FirstSettings {
  id?: string
  model?: ModelRef
  reasoningLevel?: AgentReasoningLevel
}

/**
 * Marks a request that can't be met as asked, such as an empty title or an id already in use, with
 * HTTP status 400.
 */
class ConversationError extends Error {
  statusCode = 400
}

/** The conversations of every project: one session file each, in the project's session folder. */
export class ConversationManager {
  #cache: ConversationCache
  #resolveProfileId: (runtime: AccountRuntimeId, profileId: string) => string
  #onListChange: (projectId: string) => void
  /**
   * Keyed by conversationKey. An entry goes when list() or get() finds the conversation's file,
   * when an untitled conversation is archived, or when the project is forgotten.
   */
  #pending = new Map<string, PendingConversation>()
  /** Serializes moves, deletes and renames per conversation, so that a rename never writes to a file being moved. */
  #files = new KeyedQueue()

  constructor(
    images: ConversationImageStore,
    resolveProfileId: (runtime: AccountRuntimeId, profileId: string) => string,
    onListChange: (projectId: string) => void = () => {},
  ) {
    this.#cache = new ConversationCache(images)
    this.#resolveProfileId = resolveProfileId
    this.#onListChange = onListChange
  }

  /** Newest first. */
  async list(project: ProjectRecord): Promise<ConversationSummary[]> {
    // The files must be read before the pending map, because the ids found here decide which
    // pending entries are out of date.
    const infos = await this.#infos(project, sessionDirectory(project))
    const listed = infos.map((info) => summaryOf(project, info))
    // A conversation with a file would otherwise be listed twice, and open() would go on handing
    // out the old session from memory.
    for (const { id } of listed) this.#pending.delete(conversationKey(project.id, id))
    const pending = [...this.#pending.values()]
      .map(({ stored }) => stored.summary)
      .filter(({ projectId }) => projectId === project.id)
    return [...listed, ...pending].sort(byLatest)
  }

  /**
   * Pending conversations can't appear here, because only files are ever moved to the archive
   * folder.
   */
  async archived(project: ProjectRecord): Promise<ConversationSummary[]> {
    const infos = await this.#infos(project, archiveDirectory(project))
    return infos.map((info) => summaryOf(project, info)).sort(byLatest)
  }

  /** An archived conversation is not found. */
  async get(project: ProjectRecord, id: string): Promise<StoredConversation | undefined> {
    const key = conversationKey(project.id, id)
    const info = await this.#find(project, sessionDirectory(project), id)
    // Without a file the pending copy answers. An unknown id gives undefined here too.
    if (!info) return this.#pending.get(key)?.stored
    // The file now holds the conversation, so the next open() has to read it from there.
    this.#pending.delete(key)
    return { summary: summaryOf(project, info), sessionPath: info.path }
  }

  /** The others, archived ones included, whose files changed since a time; each with the entries of its branch. */
  async others(project: ProjectRecord, { summary }: StoredConversation, since: number) {
    // Only folders are searched, so a conversation that is still pending is left out.
    const folders = [sessionDirectory(project), archiveDirectory(project)]
    const infos = await Promise.all(folders.map((folder) => this.#infos(project, folder)))
    const found = await mapConcurrent(infos.flat(), READS_AT_ONCE, async (info) => {
      // The file can be moved or deleted between the listing and this call. That conversation is
      // then skipped and the rest are still returned.
      const file = info.id === summary.id ? undefined : await stat(info.path).catch(ifMissing(undefined))
      // A file changed exactly at the given time still counts.
      if (!file || file.mtimeMs < since) return undefined
      const conversation = { summary: summaryOf(project, info), sessionPath: info.path }
      const branch = (await this.view(project, conversation)).getBranch()
      // Opening is left to the caller, so the full session is loaded only for a conversation that
      // needs it.
      return { conversation, branch, open: () => this.open(project, conversation) }
    })
    return found.filter((each) => each !== undefined)
  }

  async create(
    project: ProjectRecord,
    { id: chosenId, model, reasoningLevel }: FirstSettings = {},
  ): Promise<StoredConversation> {
    const { SessionManager } = await import('@earendil-works/pi-coding-agent')
    // Only a chosen id is checked. The check covers listed, pending and archived conversations.
    if (chosenId) await this.#refuseTaken(project, chosenId)
    const session = withWholeWrites(
      SessionManager.create(project.workspacePath, sessionDirectory(project), { id: chosenId }),
    )
    // No file holds these first settings yet, so they exist only in this session object. That is
    // why it is kept in the pending map and open() returns the same object.
    if (model) session.appendModelChange(model.provider, model.id)
    if (reasoningLevel) session.appendThinkingLevelChange(reasoningLevel)
    const sessionPath = session.getSessionFile()
    // The path is needed from the start: store() writes to it, and a StoredConversation must name
    // it even before the file exists.
    if (!sessionPath) throw new Error('The agent framework created no persistent session')

    // Both times start out equal, which places a new conversation by its creation time in the
    // newest-first list.
    const createdAt = session.getHeader()?.timestamp ?? new Date().toISOString()
    const id = session.getSessionId()
    const summary: ConversationSummary = {
      id,
      projectId: project.id,
      title: UNTITLED_CONVERSATION,
      createdAt,
      updatedAt: createdAt,
      messageCount: 0,
    }
    const stored = { summary, sessionPath }
    this.#pending.set(conversationKey(project.id, id), { stored, session, titled: false })
    this.#onListChange(project.id)
    return stored
  }

  /** Writes a new conversation's file now, so that it survives a restart. Normally the first message creates it. */
  store(project: ProjectRecord, id: string) {
    // Does nothing for a conversation that isn't pending or whose file is already there, so
    // calling it twice does no harm.
    const session = this.#pending.get(conversationKey(project.id, id))?.session
    const path = session?.getSessionFile()
    if (!session || !path || existsSync(path)) return
    // Synchronous: an agent may be writing through this same session.
    mkdirSync(dirname(path), { recursive: true })
    try {
      writeFileSync(path, sessionText(session.getHeader(), session.getEntries()), { flag: 'wx' })
    } catch (error) {
      // A partial file left behind would make the next call return at the existsSync check above,
      // as if the conversation had been stored.
      rmSync(path, { force: true })
      throw error
    }
    // Ties the session in memory to the file just written. The pending entry itself stays until
    // the next list() or get() finds the file.
    session.setSessionFile(path)
  }

  /** Copies the conversation up to a finished answer into a new one. */
  async branch(
    project: ProjectRecord,
    stored: StoredConversation,
    { id, entryId }: BranchPoint,
  ): Promise<StoredConversation | undefined> {
    // Holds only the path to the conversation's current end, so an answer on an abandoned branch
    // is refused below. The reduced view is enough for this check.
    const entries = (await this.view(project, stored)).getBranch()
    if (!entries.some((entry) => entry.id === entryId && isFinishedAnswer(entry)))
      throw new ConversationError('Choose a completed agent response on the current conversation branch')
    if (id) await this.#refuseTaken(project, id)
    const { SessionManager } = await import('@earendil-works/pi-coding-agent')
    const { workspacePath } = project
    const folder = sessionDirectory(project)
    // The copy is made from the full session, because the view has links for images and shortened
    // tool output, which an agent must not be given.
    const original = await openSession(stored.sessionPath, folder, workspacePath)
    // In memory, because the framework chooses the id of a branch that it writes itself.
    const branch = SessionManager.inMemory(workspacePath, {}, [
      original.getHeader()!,
      ...original.getEntries(),
    ])
    // Cuts the copy in memory down to the path that ends at the chosen answer. The original
    // session is a separate object and its file isn't touched.
    branch.createBranchedSession(entryId)
    // Has to follow the cut: branch now ends at the chosen answer, while the original's own branch
    // may run on past it.
    copyTurnEnds(branch, original.getBranch())
    // Leaves room for the suffix of 9 characters: an 80-character title is cut to 71, and 71 + 9 =
    // 80 passes normalizeTitle without being shortened again. Array.from splits by code point, so
    // an emoji made of a surrogate pair isn't cut in half.
    const title = Array.from(stored.summary.title)
      .slice(0, TITLE_MAX_LENGTH - BRANCH_SUFFIX.length)
      .join('')
    branch.appendSessionInfo(normalizeTitle(title + BRANCH_SUFFIX))

    // This session supplies only the file path and the header, with the chosen id and the link to
    // its parent. The entries come from the copy in memory.
    const session = SessionManager.create(workspacePath, folder, { id, parentSession: stored.sessionPath })
    // The whole file is written here, so the branch never becomes pending and get() below reads it
    // from disk.
    await writeFileAtomic(session.getSessionFile()!, sessionText(session.getHeader(), branch.getEntries()))
    this.#onListChange(project.id)
    return this.get(project, session.getSessionId())
  }

  /** False when there is no such conversation in the list. */
  archive(project: ProjectRecord, id: string): Promise<boolean> {
    const key = conversationKey(project.id, id)
    return this.#files.run(key, async () => {
      // An untitled pending conversation gets no file and is simply dropped below.
      if (this.#pending.get(key)?.titled) this.store(project, id) // the person may want it back
      const stored = await this.get(project, id)
      if (!stored) return false
      // For a titled pending conversation, store() has made a file and get() has already removed
      // the entry, so delete returns false and the file is moved. For an untitled one get()
      // returned the pending copy, so delete returns true and there is nothing to move.
      if (!this.#pending.delete(key)) await moveSession(stored.sessionPath, archiveDirectory(project))
      this.#onListChange(project.id)
      return true
    })
  }

  unarchive(project: ProjectRecord, id: string): Promise<ConversationSummary | undefined> {
    return this.#files.run(conversationKey(project.id, id), async () => {
      // Goes by the id in the file's header, whatever the archived file is called.
      const info = await this.#scan(project, archiveDirectory(project), id)
      if (!info) return undefined
      await moveSession(info.path, sessionDirectory(project))
      this.#onListChange(project.id)
      // Looked up again, because info still carries the archive path, where the file no longer is.
      return (await this.get(project, id))?.summary
    })
  }

  /** A conversation still in the list must be archived first. */
  deleteArchived(project: ProjectRecord, id: string): Promise<boolean> {
    // Shares the queue with archive() and unarchive(), so the file can't be moved by them between
    // the lookup and the removal.
    return this.#files.run(conversationKey(project.id, id), async () => {
      const info = await this.#scan(project, archiveDirectory(project), id)
      if (info) await rm(info.path, { force: true })
      return info !== undefined
    })
  }

  rename(project: ProjectRecord, id: string, title: string): Promise<ConversationSummary | undefined> {
    const key = conversationKey(project.id, id)
    return this.#files.run(key, async () => {
      // Finds listed and pending conversations only; an archived one gives undefined and isn't
      // renamed.
      const stored = await this.get(project, id)
      if (!stored) return undefined
      const name = normalizeTitle(title)
      // Checked after the lookup, so an unknown id returns undefined even when the title is blank
      // as well.
      if (!name)
        throw withCode('title_required', new ConversationError('Conversation title must not be empty'))
      const session = await this.open(project, stored)
      session.appendSessionInfo(name)
      // A pending conversation has its summary updated in memory. For one with a file #retitle
      // returns undefined, and the new title is read back from the file.
      return this.#retitle(key, name) ?? (await this.get(project, id))?.summary
    })
  }

  /** Titles a conversation after its first message. One that has a file takes its title from there. */
  setInitialTitle(project: ProjectRecord, id: string, prompt: string): ConversationSummary | undefined {
    const key = conversationKey(project.id, id)
    const pending = this.#pending.get(key)
    const title = normalizeTitle(prompt)
    // A name given before the first message stays, since rename() has set titled. A prompt of
    // nothing but white space leaves it unset, so a later prompt can still give the title.
    if (!pending || pending.titled || !title) return undefined
    pending.session.appendSessionInfo(title)
    return this.#retitle(key, title)
  }

  /** For display and for reading settings: images are links, long tool output is cut. Never for an agent. */
  async view(project: ProjectRecord, stored: StoredConversation): Promise<ReadableSession> {
    // The file comes first, then the pending session. open() goes the other way round.
    const view = await this.#cache.read(project, stored.sessionPath)
    if (view) return view
    const pending = this.#pending.get(conversationKey(project.id, stored.summary.id))
    if (pending) return pending.session
    // With neither a file nor a pending copy, callers get an empty session, so reading settings
    // finds none and doesn't fail.
    const { SessionManager } = await import('@earendil-works/pi-coding-agent')
    return SessionManager.inMemory(project.workspacePath)
  }

  /** The session to run an agent on or to append to: a new one for every call, once the conversation has a file. */
  async open(project: ProjectRecord, stored: StoredConversation): Promise<SessionManager> {
    // While the conversation is pending, an agent may be writing through this session, and a
    // second one made from the path would lack its entries.
    const pending = this.#pending.get(conversationKey(project.id, stored.summary.id))
    if (!pending) return openSession(stored.sessionPath, sessionDirectory(project), project.workspacePath)
    forgetRefusedWrites(pending.session)
    return pending.session
  }

  async model(project: ProjectRecord, stored: StoredConversation): Promise<ModelRef | undefined> {
    return branchModel((await this.view(project, stored)).getBranch())
  }

  /**
   * Settings have no store of their own. Each change is appended to the session as an entry, and
   * the getters look it up again through view().
   */
  async setModel(project: ProjectRecord, stored: StoredConversation, model: ModelRef): Promise<void> {
    const session = await this.open(project, stored)
    session.appendModelChange(model.provider, model.id)
  }

  async reasoningLevel(
    project: ProjectRecord,
    stored: StoredConversation,
  ): Promise<AgentReasoningLevel | undefined> {
    return savedConversationReasoningLevel(await this.view(project, stored))
  }

  async setReasoningLevel(
    project: ProjectRecord,
    stored: StoredConversation,
    level: AgentReasoningLevel,
  ): Promise<void> {
    const session = await this.open(project, stored)
    session.appendThinkingLevelChange(level)
  }

  /** The effort chosen for this very model of an outside coding agent. */
  async nativeReasoningLevel(
    project: ProjectRecord,
    stored: StoredConversation,
    model: ModelRef,
  ): Promise<string | undefined> {
    const data = nativeSetting(await this.view(project, stored), NATIVE_REASONING_ENTRY, model)
    // The data of a custom entry comes from a file and has no checked type, so anything but a
    // string counts as not set.
    return typeof data?.level === 'string' ? data.level : undefined
  }

  async setNativeReasoningLevel(
    project: ProjectRecord,
    stored: StoredConversation,
    model: ModelRef,
    level: string,
  ): Promise<void> {
    const session = await this.open(project, stored)
    const { provider, id } = model
    // Provider and model id are saved with the level, because the setting is looked up per model.
    session.appendCustomEntry(NATIVE_REASONING_ENTRY, { version: 1, provider, model: id, level })
  }

  async nativeFastMode(
    project: ProjectRecord,
    stored: StoredConversation,
    model: ModelRef,
  ): Promise<boolean> {
    // A missing entry, or any value other than true, means off.
    return nativeSetting(await this.view(project, stored), NATIVE_FAST_MODE_ENTRY, model)?.enabled === true
  }

  async setNativeFastMode(
    project: ProjectRecord,
    stored: StoredConversation,
    model: ModelRef,
    enabled: boolean,
  ): Promise<void> {
    const session = await this.open(project, stored)
    const { provider, id } = model
    session.appendCustomEntry(NATIVE_FAST_MODE_ENTRY, { version: 1, provider, model: id, enabled })
  }

  async accountProfiles(
    project: ProjectRecord,
    stored: StoredConversation,
  ): Promise<Partial<Record<AccountRuntimeId, string>>> {
    return accountProfiles(await this.view(project, stored), this.#resolveProfileId)
  }

  async accountProfileId(
    project: ProjectRecord,
    stored: StoredConversation,
    runtime: AccountRuntimeId,
  ): Promise<string> {
    // A runtime without a chosen profile falls back to 'system'.
    return (await this.accountProfiles(project, stored))[runtime] ?? 'system'
  }

  async setAccountProfile(
    project: ProjectRecord,
    stored: StoredConversation,
    runtime: AccountRuntimeId,
    profileId: string,
  ): Promise<void> {
    const session = await this.open(project, stored)
    session.appendCustomEntry(ACCOUNT_PROFILE_ENTRY, { version: 1, runtime, profileId })
  }

  /** Speed, cache use and context fill of the latest answer. */
  async lastResponse(project: ProjectRecord, stored: StoredConversation): Promise<LastResponse | undefined> {
    return lastResponse((await this.view(project, stored)).getBranch())
  }

  /** Drops a project's cached state. Call it before its files are removed. */
  forget(project: ProjectRecord) {
    // Entries may be deleted from a Map while its keys are being walked, so no copy of the keys is
    // needed.
    for (const key of this.#pending.keys()) if (isKeyOfProject(key, project.id)) this.#pending.delete(key)
    this.#cache.forgetDirectory(sessionDirectory(project))
  }

  /**
   * Works on pending conversations only and returns undefined for others. The callers append the
   * name to the session first; this brings the summary in memory into line and moves its update
   * time forward.
   */
  #retitle(key: string, title: string): ConversationSummary | undefined {
    const pending = this.#pending.get(key)
    if (!pending) return undefined
    const summary = { ...pending.stored.summary, title, updatedAt: new Date().toISOString() }
    pending.stored = { ...pending.stored, summary }
    pending.titled = true
    return summary
  }

  /**
   * The archive is searched as well, because unarchiving would otherwise bring back a second
   * conversation with the same id.
   */
  async #refuseTaken(project: ProjectRecord, id: string) {
    const stored = (await this.get(project, id)) ?? (await this.#find(project, archiveDirectory(project), id))
    if (stored) throw new ConversationError('The project already has a conversation with this id')
  }

  /** The file whose name carries the id, as the framework names them; a renamed one is found by its header. */
  async #find(project: ProjectRecord, folder: string, id: string): Promise<SessionInfo | undefined> {
    // The name alone doesn't prove the id: for "b", a file ending in "_a_b.jsonl" matches too,
    // though its header may say "a_b". The header is therefore compared below, and a mismatch,
    // several matches or none lead to a scan of the whole folder.
    const named = (await sessionFiles(folder)).filter((path) => isNamedFor(path, id))
    const info = named.length === 1 ? await this.#cache.info(project, named[0]!) : undefined
    return info?.id === id ? info : this.#scan(project, folder, id)
  }

  async #scan(project: ProjectRecord, folder: string, id: string): Promise<SessionInfo | undefined> {
    return (await this.#infos(project, folder)).find((info) => info.id === id)
  }

  async #infos(project: ProjectRecord, folder: string): Promise<SessionInfo[]> {
    const paths = await sessionFiles(folder)
    const infos = await mapConcurrent(paths, READS_AT_ONCE, (path) => this.#cache.listed(project, path))
    // Files for which the cache gives no info are left out, so one of them doesn't stop the
    // listing.
    return withoutCopies(infos.filter((info) => info !== undefined))
  }
}

function sessionText(header: SessionHeader | null, entries: readonly SessionEntry[]) {
  // Each line ends with a line break, the last one included, so an entry appended later starts on
  // its own line. A header and two entries give three lines.
  return [header, ...entries].map((entry) => `${JSON.stringify(entry)}\n`).join('')
}

/** Where a project keeps its conversations. */
export function sessionDirectory(project: Pick<ProjectRecord, 'storagePath'>): string {
  return join(project.storagePath, 'session')
}

/** The title of a conversation that nobody named. */
export function defaultConversationTitle(firstMessage: string): string {
  // The framework's placeholder for a session without messages must not be shown as a title, so it
  // is treated like an empty one.
  const title = normalizeTitle(firstMessage)
  return title && title !== NO_MESSAGES ? title : UNTITLED_CONVERSATION
}

function archiveDirectory(project: ProjectRecord) {
  // Lies inside the session folder, yet its files stay out of the normal list, because
  // sessionFiles() doesn't look into subfolders.
  return join(sessionDirectory(project), 'archived')
}

async function sessionFiles(folder: string): Promise<string[]> {
  // A folder that doesn't exist yet counts as empty; other errors are passed on.
  const names = await readdir(folder).catch(ifMissing([]))
  return names.filter((name) => name.endsWith(SESSION_FILE)).map((name) => join(folder, name))
}

/** Removes duplicates from files copied by hand, preferring the file whose name contains the id. */
function withoutCopies(infos: SessionInfo[]): SessionInfo[] {
  // If no copy or more than one is named for the id, the first in folder order wins. With
  // "x_abc.jsonl" and "copy.jsonl" both holding id "abc", the first is taken because of its name.
  return [...Map.groupBy(infos, ({ id }) => id)].map(([id, copies]) => {
    const named = copies.filter(({ path }) => isNamedFor(path, id))
    return named.length === 1 ? named[0]! : copies[0]!
  })
}

function isNamedFor(path: string, id: string) {
  return path.endsWith(`_${id}${SESSION_FILE}`)
}

/** Keeps the file's name, unless a copy of the conversation has it there already. */
async function moveSession(path: string, folder: string) {
  await mkdir(folder, { recursive: true })
  const name = basename(path)
  // The random part goes in front, so the name still ends in the id and isNamedFor() goes on
  // matching it.
  await moveEntry(path, join(folder, existsSync(join(folder, name)) ? `${randomUUID()}_${name}` : name))
}

/**
 * An empty name counts as none, and the title then comes from the first message.
 */
function summaryOf(project: ProjectRecord, info: SessionInfo): ConversationSummary {
  return {
    id: info.id,
    projectId: project.id,
    title: info.name || defaultConversationTitle(info.firstMessage),
    createdAt: info.created,
    updatedAt: info.modified,
    messageCount: info.messageCount,
  }
}

function byLatest(a: ConversationSummary, b: ConversationSummary) {
  // Negative when a is the later one, which puts it first.
  return Date.parse(b.updatedAt) - Date.parse(a.updatedAt)
}

/** One line of at most 80 characters. */
function normalizeTitle(text: string): string {
  const title = text.replace(/\s+/g, ' ').trim()
  // Counts code points, where the length of the string would count many emoji twice.
  const characters = Array.from(title)
  if (characters.length <= TITLE_MAX_LENGTH) return title
  // Keeps 77 characters and adds three dots, so a text of 100 becomes 80. It can come out shorter
  // when the cut falls just after a space.
  return `${characters
    .slice(0, TITLE_MAX_LENGTH - 3)
    .join('')
    .trimEnd()}...`
}

function isFinishedAnswer(entry: ReturnType<SessionManager['getBranch']>[number]): boolean {
  if (entry.type !== 'message' || entry.message.role !== 'assistant') return false
  const { stopReason, content } = entry.message
  // An answer cut off at the length limit still counts as finished, but one that was aborted,
  // failed or stopped for a tool call doesn't. Some visible text is required too, so thinking
  // alone isn't enough.
  return (
    (stopReason === 'stop' || stopReason === 'length') &&
    content.some((block) => block.type === 'text' && block.text.trim() !== '')
  )
}
