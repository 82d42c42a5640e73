/*
 * Turns a draft into the JSON text kept in storage and back again. Writing picks the fields by
 * name, so files, uploads and the focus request never reach the text, and a draft with nothing to
 * keep becomes `undefined`. Reading trusts nothing but the version number and the type of each
 * field: a bad prompt, mention list or planning flag rejects the whole draft, while a bad optional
 * field is only dropped. Messages that were being sent pass through the same content check as the
 * draft around them.
 */
import type { PluginMention } from '#shared/agent/turns.ts'
import { isRecord } from '#shared/core/record.ts'
import { skillCommandText } from '../mentions/skill-command.ts'
import type { ComposerDraft, DesignReference, SendingMessage } from './composer-draft.ts'

/**
 * `key` and `length` aren't used here; the draft store needs them to list the keys of a project.
 */
export type DraftStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem' | 'key' | 'length'>

/** The part of a draft that survives a reload. Attachments don't: the browser can't reopen their files. */
type StoredDraft = Omit<ComposerDraft, 'attachments' | 'uploaded' | 'focusRequestId'>
type StoredContent = Omit<StoredDraft, 'sending'>

/** `undefined` for a draft that isn't worth keeping. */
export function serializeComposerDraft(draft: ComposerDraft): string | undefined {
  const { prompt, selectedPlugin, extraPlugins, planning, sending } = draft
  const { reference, designReference, skillRequest } = draft
  // Mentions alone don't count as content. The prompt isn't trimmed, so a draft of spaces is kept.
  const isEmpty =
    !prompt &&
    !selectedPlugin &&
    !extraPlugins?.length &&
    !reference &&
    !designReference &&
    !skillRequest &&
    !planning &&
    sending.length === 0
  // The store takes `undefined` as the order to remove the entry, so an emptied draft leaves
  // nothing behind.
  if (isEmpty) return undefined
  return JSON.stringify({
    version: 1,
    ...storedContent(draft),
    ...(sending.length > 0 && {
      sending: sending.map((message) => ({
        ...storedContent(message),
        text: message.text,
        sentAt: message.sentAt,
      })),
    }),
  })
}

/**
 * Serves both the draft and each message in `sending`. Fields that are `undefined` vanish in
 * `JSON.stringify` and read back as `undefined`.
 */
function storedContent(content: StoredContent): StoredContent {
  const { prompt, mentions, selectedPlugin, extraPlugins, planning } = content
  const { reference, designReference, skillRequest } = content
  return {
    prompt,
    mentions,
    selectedPlugin,
    extraPlugins,
    reference: reference && { text: reference.text },
    designReference,
    skillRequest,
    planning,
  }
}

/** `undefined` when there is no draft, or none that can be read. */
export function readComposerDraft(
  storage: DraftStorage | undefined,
  storageKey: string | undefined,
): StoredDraft | undefined {
  // Covers storage that throws on access as well as text that isn't JSON; both read as no draft.
  try {
    const text = storageKey && storage?.getItem(storageKey)
    return text ? checkDraft(JSON.parse(text)) : undefined
  } catch {
    return undefined
  }
}

function checkDraft(stored: unknown): StoredDraft | undefined {
  if (!isRecord(stored) || stored.version !== 1) return undefined
  const content = checkContent(stored)
  // `flatMap` lets `checkSending` return an empty list for a broken message, which drops that one
  // and keeps the others.
  const sending = Array.isArray(stored.sending) ? stored.sending.flatMap(checkSending) : []
  return content && { ...content, sending }
}

function checkContent(stored: Record<string, unknown>): StoredContent | undefined {
  const { prompt, mentions, planning, selectedSkill, selectedPlugin, extraPlugins, skillRequest } = stored
  if (typeof prompt !== 'string' || !Array.isArray(mentions) || typeof planning !== 'boolean')
    return undefined
  // `selectedSkill` is folded into the prompt and not returned, so the next save writes the draft
  // without it.
  return {
    // Drafts of an earlier version kept a chosen skill apart from the text.
    prompt: typeof selectedSkill === 'string' ? skillCommandText(selectedSkill, prompt) : prompt,
    mentions: mentions.filter(isMention),
    selectedPlugin: isMention(selectedPlugin) ? selectedPlugin : undefined,
    extraPlugins: Array.isArray(extraPlugins) ? extraPlugins.filter(isMention) : undefined,
    planning,
    reference: checkReference(stored.reference),
    designReference: checkDesignReference(stored.designReference),
    skillRequest: skillRequest === 'conversation' || skillRequest === 'style' ? skillRequest : undefined,
  }
}

function checkSending(stored: unknown): SendingMessage[] {
  const content = isRecord(stored) ? checkContent(stored) : undefined
  if (!content || !isRecord(stored)) return []
  const { text, sentAt } = stored
  if (typeof text !== 'string' || typeof sentAt !== 'number') return []
  // A message found in storage was still under way when the page went, so its outcome is unknown
  // and it comes back as interrupted. Its files can't be restored, hence the empty list.
  return [{ ...content, attachments: [], text, sentAt, interrupted: true }]
}

function isMention(value: unknown): value is PluginMention {
  return (
    isRecord(value) &&
    typeof value.name === 'string' &&
    typeof value.displayName === 'string' &&
    typeof value.marketplaceId === 'string'
  )
}

function checkReference(value: unknown) {
  return isRecord(value) && typeof value.text === 'string' ? { text: value.text } : undefined
}

function checkDesignReference(value: unknown): DesignReference | undefined {
  if (!isRecord(value) || !Array.isArray(value.references) || !isRecord(value.context)) return undefined
  const { references } = value
  const { kind, label, text } = value.context
  if (kind !== 'design-document' || typeof label !== 'string' || typeof text !== 'string') return undefined
  const isFile = (entry: unknown) =>
    isRecord(entry) && entry.type === 'workspace-file' && typeof entry.path === 'string'
  // One entry that isn't a workspace file rejects the whole reference. The context is rebuilt from
  // the three checked fields, so extra ones are left behind.
  return references.every(isFile) ? { references, context: { kind, label, text } } : undefined
}
