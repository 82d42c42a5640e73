import type { SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import type { TurnRevision } from '#shared/agent/api.ts'
import type { PromptReference } from '#shared/agent/turns.ts'
import { hasPluginMentionToken } from '#shared/plugins/plugin-mentions.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { parents } from '../../core/files/slash-path.ts'
import {
  attemptsAt,
  CHECKPOINT_ENTRY,
  CHECKPOINT_RESTORED_ENTRY,
  CHECKPOINT_UNDONE_ENTRY,
  parseStoredCheckpoint,
  turnRange,
  type StoredCheckpointUndone,
} from '../../history/checkpoint-extension.ts'
import type { OtherTurn, UndoFiles, UndoneFiles } from '../../history/checkpoint-routes/services.ts'
import { inOrder, laterTurns, otherStates, undoState, withoutLostTurns } from '../../history/undone-turns.ts'
import { carryTurnEnds } from '../branch-carry.ts'
import { conversationKey } from '../conversation-key.ts'
import type { StoredConversation } from '../conversations/index.ts'
import { lastUserPrompt } from '../conversations/last-user-prompt.ts'
import type { TurnMessage } from './active-turn.ts'
import type { AgentSession } from './agent-session.ts'
import type { LiveState } from './live-state.ts'
import type { MessageQueue } from './message-queue.ts'
import type { AgentManagerOptions } from './options.ts'
import { AgentRefusal, CLOSING, PUTTING_BACK } from './refusal.ts'
import type { SessionPool } from './session-pool.ts'
import type { NewMessage, SentMessage, TurnRunner } from './turn-runner.ts'

/** No checkpoint with this id lies on the conversation's branch. */
export class CheckpointNotFoundError extends Error {
  readonly statusCode = 404
  constructor() {
    super('Checkpoint not found')
  }
}

/**
 * Restores the whole workspace to a commit. Calls `rewind` before committing the restore, and rolls back if that fails.
 */
type RestoreFiles = (commit: string, rewind: (before: string) => Promise<void>) => Promise<void>

type UndoDirection = 'undo' | 'reapply'

/** A conversation with the entry that a restore or an undo appended to it. */
interface Rewound {
  conversation: StoredConversation
  entry: string
}

interface RewindParts {
  state: LiveState
  sessions: SessionPool
  queue: MessageQueue
  runner: TurnRunner
  options: AgentManagerOptions
}

/** Rewinds conversations: edits the last message, restores a checkpoint, undoes a turn's file changes. */
export class Rewind {
  readonly #parts: RewindParts

  constructor(parts: RewindParts) {
    this.#parts = parts
  }

  /** Runs the last message again with another text, in place of the old one. */
  async reviseLast(
    project: ProjectRecord,
    conversation: StoredConversation,
    revision: TurnRevision,
    validate: (reference: PromptReference) => Promise<PromptReference>,
  ): Promise<SentMessage> {
    const { state, sessions, runner, options } = this.#parts
    const { turnId, prompt, mode } = revision
    const key = conversationKey(project.id, conversation.summary.id)
    if (!prompt.trim()) throw new AgentRefusal('Prompt must not be empty')
    await state.turnClosed(key)
    this.#assertEditable(project.id, key)

    state.revisions.add(key)
    let hasMoved = false
    try {
      const latest = state.lastMessages.get(key)
      const { entryId, unsent } = latest?.turnId === turnId ? latest : { entryId: turnId }
      const start = (message: NewMessage, edit?: { left: SessionEntry[] }) => {
        const started = runner.start(project, conversation, { ...message, mode }, edit)
        void started.kept?.then(
          () => unsent && options.waitingMessages.forget(turnId),
          () => {}, // the run reports it, and the former text stays
        )
        return started
      }
      if (unsent && !entryId) return start(await revised(unsent, prompt, validate))

      const { session } = await sessions.get(project, conversation)
      const left = session.sessionManager.getBranch()
      const last = lastUserPrompt(left)
      if (!last || last.id !== entryId) throw new AgentRefusal('Only the last message can be edited')
      const message = await revised(unsent ?? last, prompt, validate)
      if (!session.navigateTree) throw new AgentRefusal('The current agent session cannot edit messages')

      hasMoved = true
      const { cancelled } = await session.navigateTree(last.id, { summarize: false })
      if (cancelled) throw new AgentRefusal('Message edit was cancelled')
      return start(message, { left })
    } catch (error) {
      // The file is unchanged but the session's leaf has moved, so the session must not be reused.
      if (hasMoved && !state.turns.has(key)) void sessions.release(key)
      throw error
    } finally {
      state.revisions.delete(key)
      sessions.flush(project.id)
    }
  }

  /** Puts files and conversation back to how they were right before a message. */
  async restoreCheckpoint(
    project: ProjectRecord,
    conversation: StoredConversation,
    checkpointId: string,
    restoreFiles: RestoreFiles,
  ): Promise<void> {
    const { queue, sessions, options } = this.#parts
    const key = conversationKey(project.id, conversation.summary.id)
    await this.#assertFree(project.id, 'Wait for the agent to finish before restoring')
    if (queue.has(key)) throw new AgentRefusal('Remove queued messages before restoring')

    await this.#puttingBack(project.id, key, async () => {
      const { session } = await sessions.get(project, conversation)
      if (!session.navigateTree)
        throw new AgentRefusal('The current agent session cannot restore checkpoints')
      const branch = session.sessionManager.getBranch()
      const target = findCheckpoint(branch, checkpointId)
      await restoreFiles(target.commit, async (undo) => {
        try {
          await moveBefore(session, branch, target)
          const { sessionManager: file } = session
          // Moving the leaf changes only memory; appending an entry persists the new position.
          file.appendCustomEntry(CHECKPOINT_RESTORED_ENTRY, { version: 1, checkpoint: checkpointId, undo })
          carryTurnEnds(file, branch)
        } catch (error) {
          void sessions.release(key)
          throw selectLeaf(session.sessionManager, branch, error)
        }
      })
      options.onLimitChange(project.id, conversation.summary.id, false)
    })
  }

  /** Takes back the file changes of one turn, or puts them back again; the conversation stays as it is. */
  async undoCheckpoint(
    project: ProjectRecord,
    conversation: StoredConversation,
    checkpointId: string,
    undo: UndoFiles,
    direction: UndoDirection = 'undo',
  ): Promise<UndoneFiles & { reapply: Record<string, string>; others: OtherTurn[] }> {
    const { sessions, options } = this.#parts
    const conversationId = conversation.summary.id
    await this.#assertFree(project.id, 'Wait for the agent to finish before undoing')
    options.onLimitChange(project.id, conversationId, false)

    return this.#puttingBack(project.id, conversationKey(project.id, conversationId), async () => {
      const file = await this.#file(project, conversation)
      const branch = file.getBranch()
      const range = turnRange(branch, checkpointId)
      if (!range) throw new CheckpointNotFoundError()
      const undoneHere = undoState(branch, checkpointId)
      if (direction === 'reapply' && !undoneHere)
        throw new AgentRefusal('There are no undone changes to reapply')

      const reapplied = direction === 'reapply' ? undoneHere : undefined
      const [first] = attemptsAt(branch, checkpointId)
      const began = Date.parse(branch.find(({ id }) => id === first)!.timestamp)
      const rest = await options.otherConversations(project, conversation, began)
      const all = [{ conversation, branch }, ...rest]
      const branches = all.map((each) => each.branch)
      const later = laterTurns(branches, checkpointId, reapplied)
      /** Of this turn and of others. */
      let states: StoredCheckpointUndone[] = []
      const undone = reapplied ? withoutLostTurns(branches, reapplied) : undoneHere
      // Earlier releases and a crash tell only one branch of an undo, whose record alone leads back to that work.
      const lastUndone = reapplied ?? undoState(inOrder(branches), checkpointId)
      const result = await undo({ range, undone, later }, (files) => {
        // An undo that met only conflicts can be asked for again.
        if (files.changed.length === 0 && files.conflicts.length > 0) return
        const { previous, kept, snapshots } = files
        const reapply = reapplyTargets(files, lastUndone, direction)
        const left = { ...lastUndone?.left, ...(snapshots && { [snapshots.source]: snapshots.left }) }
        const by = lastUndone?.by
        states = [
          { version: 1, checkpoint: checkpointId, previous, kept, reapply, left, by },
          ...otherStates(branches, checkpointId, files, reapplied),
        ]
        for (const state of statesOn(branch, states)) file.appendCustomEntry(CHECKPOINT_UNDONE_ENTRY, state)
      })
      for (const other of rest) {
        const theirStates = statesOn(other.branch, states)
        if (theirStates.length === 0) continue
        // No agent has to start for this. One that is loaded would be released after the undo anyway.
        await sessions.release(conversationKey(project.id, other.conversation.summary.id))
        const theirs = await other.open()
        for (const state of theirStates) theirs.appendCustomEntry(CHECKPOINT_UNDONE_ENTRY, state)
      }
      return {
        ...result,
        reapply: reapplyTargets(result, lastUndone, direction),
        others: all.flatMap((each) =>
          statesOn(each.branch, states)
            .filter(({ checkpoint }) => each.branch !== branch || checkpoint !== checkpointId)
            .map(({ checkpoint, kept, reapply = {} }) => ({
              conversationId: each.conversation.summary.id,
              checkpointId: checkpoint,
              kept,
              undone: Object.keys(reapply).length > 0,
            })),
        ),
      }
    })
  }

  /** Also without an agent that can start: its provider may be deleted, or its program moved. */
  async #file(project: ProjectRecord, conversation: StoredConversation): Promise<SessionManager> {
    const { sessions, options } = this.#parts
    try {
      return (await sessions.get(project, conversation)).session.sessionManager
    } catch (error) {
      const file = await options.openFile(project, conversation)
      if (!file) throw error
      return file
    }
  }

  /** Rolls back an interrupted restore or undo: the files, and its record in the conversation if it was `rewound`. */
  async restoreUnfinished(
    project: ProjectRecord,
    restoreFiles: (complete?: () => Promise<void>) => Promise<void>,
    rewound?: Rewound,
  ): Promise<void> {
    await this.#assertFree(project.id, 'Wait for the agent to finish before restoring')
    const key = rewound && conversationKey(project.id, rewound.conversation.summary.id)
    await this.#puttingBack(project.id, key, () =>
      restoreFiles(rewound && (() => this.#undoRewind(project, rewound))),
    )
  }

  async #undoRewind(project: ProjectRecord, { conversation, entry }: Rewound) {
    const { sessions, options } = this.#parts
    await sessions.release(conversationKey(project.id, conversation.summary.id))
    const file = await options.openFile(project, conversation)
    const entries = file?.getEntries() ?? []
    const end = entries[entries.findIndex(({ id }) => id === entry) - 1]
    if (!file || !end) return
    file.branch(end.id)
    // Moving the leaf changes only memory; appending an entry persists the new position.
    file.appendCustomEntry(CHECKPOINT_RESTORED_ENTRY, { version: 1, takenBack: entry })
  }

  #assertEditable(projectId: string, key: string) {
    const { state, queue } = this.#parts
    if (state.closing) throw new AgentRefusal(CLOSING)
    if (state.puttingBack.has(projectId)) throw new AgentRefusal(PUTTING_BACK, 'workspace_busy')
    if (state.isProjectBusy(projectId))
      throw new AgentRefusal('Wait for the project agent to finish', 'agent_busy')
    if (queue.has(key)) throw new AgentRefusal('Remove queued messages before editing a message')
  }

  async #assertFree(projectId: string, refusal: string) {
    const { state } = this.#parts
    await state.turnsClosed(projectId)
    if (state.closing) throw new AgentRefusal(CLOSING)
    if (state.puttingBack.has(projectId)) throw new AgentRefusal(PUTTING_BACK, 'workspace_busy')
    if (state.isProjectBusy(projectId)) throw new AgentRefusal(refusal, 'agent_busy')
  }

  /** Blocks the project's turns while its files change. */
  async #puttingBack<T>(projectId: string, key: string | undefined, operation: () => Promise<T>): Promise<T> {
    const { state, sessions } = this.#parts
    state.puttingBack.add(projectId)
    if (key) state.revisions.add(key)
    try {
      return await operation()
    } finally {
      state.puttingBack.delete(projectId)
      if (key) state.revisions.delete(key)
      sessions.flush(projectId)
    }
  }
}

/** The message with another text. What it refers to may be gone by now. */
async function revised(
  message: Omit<TurnMessage, 'prompt' | 'uploads'> & Partial<TurnMessage>,
  prompt: string,
  validate: (reference: PromptReference) => Promise<PromptReference>,
) {
  const { images, attachments, uploads, attachmentContext } = message
  const references = await Promise.all(message.references.map(validate))
  const mentions = message.mentions.filter((mention) => hasPluginMentionToken(prompt, mention))
  return { prompt, references, mentions, images, attachments, uploads, attachmentContext }
}

interface CheckpointTarget {
  id: string
  commit: string
  /** The user message that the checkpoint was taken for. */
  message: string
}

function findCheckpoint(branch: readonly SessionEntry[], checkpointId: string): CheckpointTarget {
  const index = branch.findIndex(({ id }) => id === checkpointId)
  const entry = branch[index]
  const stored =
    entry?.type === 'custom' && entry.customType === CHECKPOINT_ENTRY
      ? parseStoredCheckpoint(entry.data)
      : undefined
  const message = branch
    .slice(index + 1)
    .find((later) => later.type === 'message' && later.message.role === 'user')
  if (!stored || !message) throw new CheckpointNotFoundError()
  return { id: checkpointId, commit: stored.commit, message: message.id }
}

/** Moves the leaf to just before the message. `navigateTree` does nothing when its target is the current leaf. */
async function moveBefore(session: AgentSession, branch: readonly SessionEntry[], target: CheckpointTarget) {
  const destination = branch.at(-1)?.id === target.message ? target.id : target.message
  const moved = await session.navigateTree?.(destination, { summarize: false })
  if (moved?.cancelled) throw new AgentRefusal('Restore was cancelled')
}

/** Moves the leaf back after a failed rewind. Returns the error to throw. */
function selectLeaf(file: SessionManager, branch: readonly SessionEntry[], failure: unknown): unknown {
  const leaf = branch.at(-1)
  try {
    if (leaf) file.branch(leaf.id)
    return failure
  } catch (error) {
    return new AggregateError([failure, error], 'Could not restore the conversation after a failed rewind')
  }
}

/** A turn is in several conversations when one of them was branched. */
function statesOn(branch: readonly SessionEntry[], states: StoredCheckpointUndone[]) {
  return states.filter(({ checkpoint }) => branch.some(({ id }) => id === checkpoint))
}

function reapplyTargets(
  { changed, previous, reapply, snapshots }: UndoneFiles,
  lastUndone: StoredCheckpointUndone | undefined,
  direction: UndoDirection,
): Record<string, string> {
  if (direction === 'reapply') {
    const targets = { ...(reapply ?? lastUndone?.reapply) }
    if (!reapply) for (const path of changed) delete targets[path]
    return targets
  }
  const targets = { ...lastUndone?.reapply, ...reapply }
  const source = snapshots?.source ?? previous
  // A file and what lies below it never come from different snapshots.
  const paths = new Set(changed)
  const above = new Set(changed.flatMap(parents))
  for (const target of Object.keys(targets))
    if (above.has(target) || parents(target).some((folder) => paths.has(folder))) targets[target] = source
  for (const path of changed) targets[path] = source
  return targets
}
