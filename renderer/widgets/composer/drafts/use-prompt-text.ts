/*
 * Connects a draft session to the prompt editor and to the history of earlier prompts. Text typed
 * by the person goes through `change`, which leaves the caret to the editor; text set by the
 * program, from a chosen suggestion or a recalled prompt, goes through `replace`, which also
 * places the caret and the focus. Both store the text together with the mentions found in it, so
 * the two don't drift apart.
 */
import { useRef, useState, useSyncExternalStore, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import type { PluginMention } from '#shared/agent/turns.ts'
import type { ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'
import { distinctMentions } from '#shared/plugins/plugin-mentions.ts'
import type { PromptEditorHandle } from '../editor/prompt-editor.tsx'
import { insertMention, presentMentions, type MentionSuggestion } from '../mentions/mention-suggestions.ts'
import type { MentionTrigger } from '../mentions/mention-trigger.ts'
import {
  createPromptHistory,
  leavePromptHistory,
  nextPromptHistory,
  previousPromptHistory,
  pushPromptHistory,
} from '../prompts/prompt-history.ts'
import type { ComposerDraftSession } from './composer-drafts.ts'

export interface EarlierPrompt {
  prompt: string
  mentions?: readonly PluginMention[]
}

/** The text of a draft: the caret, the mentions in it, and the earlier prompts that the arrow keys bring back. */
export function usePromptText(
  session: ComposerDraftSession,
  input: RefObject<PromptEditorHandle | null>,
  readEarlier: () => readonly EarlierPrompt[],
) {
  // This needs a snapshot that stays the same object between changes; the session replaces its
  // draft only when a field differs.
  const draft = useSyncExternalStore(session.subscribe, session.getSnapshot)
  const [cursor, setCursor] = useState(draft.prompt.length)
  const [earlier, setEarlier] = useState(readEarlier)
  const [history, setHistory] = useState(() => createPromptHistory(earlier.map(({ prompt }) => prompt)))
  /** The mentions of the text that was being written when history browsing began. */
  const ownMentions = useRef<readonly PluginMention[]>([])
  /** Undoing a deletion restores a mention's text; this list restores the mention itself. */
  const inserted = useRef<readonly PluginMention[]>([])

  const change = (prompt: string) => {
    // Reads the session and not `draft`, which is only as new as the last render.
    const known = distinctMentions([...session.getSnapshot().mentions, ...inserted.current])
    session.update({ prompt, mentions: presentMentions(prompt, known) })
    // An index equal to the number of entries stands for the person's own text. Below it an
    // earlier prompt is showing, and editing that one ends the browsing.
    if (history.index < history.entries.length) setHistory(leavePromptHistory(history, prompt))
  }

  const replace = (prompt: string, mentions: readonly PluginMention[] = [], caret = prompt.length) => {
    inserted.current = distinctMentions([...inserted.current, ...mentions])
    // The editor writes a new value in a layout effect. Without the synchronous render,
    // `focus(caret)` below would count the offset in the old text.
    flushSync(() => {
      session.update({ prompt, mentions: presentMentions(prompt, mentions) })
      setCursor(caret)
    })
    input.current?.focus(caret)
  }

  const mention = (
    suggestion: MentionSuggestion,
    query: Pick<MentionTrigger, 'start' | 'end'>,
    plugins: readonly ComposerPlugin[],
  ) => {
    const { prompt, mentions } = session.getSnapshot()
    const { value, cursor: caret, plugin } = insertMention(prompt, query, suggestion, plugins)
    // A suggestion that yields no plugin changes only the text and keeps the mentions as they are.
    replace(value, plugin ? distinctMentions([...mentions, plugin]) : mentions, caret)
  }

  const recall = (step: 'previous' | 'next') => {
    const { prompt, mentions } = session.getSnapshot()
    // Saved only on the step away from the own text. On later steps the draft already holds the
    // mentions of a recalled prompt.
    if (step === 'previous' && history.index === history.entries.length) ownMentions.current = mentions
    const recalled = step === 'previous' ? previousPromptHistory(history, prompt) : nextPromptHistory(history)
    if (!recalled) return
    setHistory(recalled.history)
    const isOwn = recalled.history.index === recalled.history.entries.length
    // The history knows only texts, so the mentions are looked up by text. If the same prompt was
    // sent twice, the newer one supplies them; without a match the list is empty.
    const entry = earlier.findLast((each) => each.prompt.trim() === recalled.prompt)
    replace(recalled.prompt, isOwn ? ownMentions.current : entry?.mentions)
  }

  /** A sent prompt is the newest of the earlier ones. */
  const remember = (sent: EarlierPrompt) => {
    // Both lists must grow together, or a recalled prompt would come back without its mentions.
    setEarlier((prompts) => [...prompts, sent])
    setHistory((before) => pushPromptHistory(before, sent.prompt))
  }

  return { draft, cursor, setCursor, change, replace, mention, recall, remember }
}
