import type { SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import {
  CHECKPOINT_ENTRY,
  CHECKPOINT_UNDONE_ENTRY,
  parseStoredCheckpointUndone,
  parseStoredTurnEnd,
  TURN_END_ENTRY,
  undoTime,
} from '../history/checkpoint-extension.ts'
import { NATIVE_FAST_MODE_ENTRY, NATIVE_REASONING_ENTRY } from './conversations/session-settings.ts'

/**
 * Copies the end entries of the surviving turns from an abandoned branch to the new one. A turn's end is appended after
 * later messages, so it would be lost with them. Undo entries are copied only when the workspace is unchanged
 * (`undone`), and so is what is known of a message that an edit replaces: the new one's turn covers its changes.
 */
export function carryTurnEnds(file: SessionManager, left: readonly SessionEntry[], undone = false) {
  carrySettings(file, left)
  copyTurnEnds(file, left, undone)
}

/** Does the same for a new conversation, which has settings of its own. */
export function copyTurnEnds(file: SessionManager, left: readonly SessionEntry[], undone = true) {
  const { staying, replaced, ended } = turnsOf(file.getBranch())
  // After a restore, its files are as they were before it.
  if (undone && replaced) staying.add(replaced)
  for (const entry of entriesGone(file, left)) {
    const end = customData(entry, TURN_END_ENTRY, parseStoredTurnEnd)
    if (!end || !staying.has(end.checkpoint) || ended.has(end.checkpoint)) continue
    file.appendCustomEntry(TURN_END_ENTRY, end)
    ended.add(end.checkpoint)
  }
  if (!undone) return

  const undos = entriesGone(file, left)
    .flatMap((entry) => {
      const undo = customData(entry, CHECKPOINT_UNDONE_ENTRY, parseStoredCheckpointUndone)
      return undo ? [{ ...undo, made: undoTime(entry) }] : []
    })
    .filter(({ checkpoint }) => staying.has(checkpoint) && ended.has(checkpoint))
  // The last of each turn, in their order: a later undo may have been made on top of an earlier one.
  for (const [at, undo] of undos.entries())
    if (undos.findLastIndex(({ checkpoint }) => checkpoint === undo.checkpoint) === at)
      file.appendCustomEntry(CHECKPOINT_UNDONE_ENTRY, undo)
}

/** Model, reasoning and fast mode belong to the conversation as a whole: going back doesn't undo them. */
export function carrySettings(file: SessionManager, left: readonly SessionEntry[]) {
  const gone = entriesGone(file, left)
  const model = gone.findLast((entry) => entry.type === 'model_change')
  const current = file.buildSessionContext().model
  if (model && (current?.provider !== model.provider || current.modelId !== model.modelId))
    file.appendModelChange(model.provider, model.modelId)

  const thinking = gone.findLast((entry) => entry.type === 'thinking_level_change')
  if (thinking) file.appendThinkingLevelChange(thinking.thinkingLevel)

  for (const type of [NATIVE_REASONING_ENTRY, NATIVE_FAST_MODE_ENTRY]) {
    const choice = gone.findLast((entry) => entry.type === 'custom' && entry.customType === type)
    if (choice?.type === 'custom') file.appendCustomEntry(type, choice.data)
  }
}

/**
 * The checkpoints of the turns on a branch, and which of those turns have an end there. The branch ends with the checkpoint
 * of a message that an edit has `replaced`.
 */
function turnsOf(branch: readonly SessionEntry[]) {
  const staying = new Set<string>()
  const ended = new Set<string>()
  let checkpoint: string | undefined
  for (const entry of branch) {
    if (entry.type === 'custom' && entry.customType === CHECKPOINT_ENTRY) checkpoint = entry.id
    if (entry.type === 'message' && entry.message.role === 'user') {
      if (checkpoint) staying.add(checkpoint)
      checkpoint = undefined
    }
    const end = customData(entry, TURN_END_ENTRY, parseStoredTurnEnd)
    if (end) ended.add(end.checkpoint)
  }
  return { staying, replaced: checkpoint, ended }
}

function entriesGone(file: SessionManager, left: readonly SessionEntry[]) {
  const current = new Set(file.getBranch().map(({ id }) => id))
  return left.filter(({ id }) => !current.has(id))
}

function customData<T>(entry: SessionEntry, type: string, parse: (data: unknown) => T | undefined) {
  return entry.type === 'custom' && entry.customType === type ? parse(entry.data) : undefined
}
