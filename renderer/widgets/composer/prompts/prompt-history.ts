import type { PluginMention } from '#shared/agent/turns.ts'
import { isRecord } from '#shared/core/record.ts'
import { readStored, writeStored } from '../../../local-storage.ts'

/** Earlier prompts, the oldest first. While the person isn't browsing, `index` is past the newest. */
export interface PromptHistory {
  entries: readonly string[]
  index: number
  /** What was written when browsing began. */
  draft: string
}

export function createPromptHistory(prompts: readonly string[]): PromptHistory {
  return prompts.reduce(pushPromptHistory, { entries: [], index: 0, draft: '' })
}

export function pushPromptHistory({ entries }: PromptHistory, prompt: string): PromptHistory {
  const text = prompt.trim()
  const next = !text || text === entries.at(-1) ? entries : [...entries, text]
  return { entries: next, index: next.length, draft: '' }
}

interface Recalled {
  history: PromptHistory
  prompt: string
}

export function previousPromptHistory(history: PromptHistory, currentText: string): Recalled | undefined {
  const { entries, index } = history
  if (index === 0) return undefined
  const draft = index === entries.length ? currentText : history.draft
  return { history: { entries, index: index - 1, draft }, prompt: entries[index - 1]! }
}

export function nextPromptHistory(history: PromptHistory): Recalled | undefined {
  const { entries, draft } = history
  if (history.index === entries.length) return undefined
  const index = history.index + 1
  return { history: { ...history, index }, prompt: entries[index] ?? draft }
}

/** An edited entry becomes the draft, which browsing returns to. */
export function leavePromptHistory(history: PromptHistory, editedText: string): PromptHistory {
  return { ...history, index: history.entries.length, draft: editedText }
}

/** The arrow keys walk the history from the very start and the very end of the text. */
export function historyDirection(
  key: string,
  selectionStart: number,
  selectionEnd: number,
  textLength: number,
): 'previous' | 'next' | undefined {
  if (selectionStart !== selectionEnd) return undefined
  if (key === 'ArrowUp' && selectionStart === 0) return 'previous'
  if (key === 'ArrowDown' && selectionStart === textLength) return 'next'
  return undefined
}

/** A prompt that began a project from Home. */
interface HomePrompt {
  prompt: string
  mentions: PluginMention[]
}

const HOME_HISTORY_KEY = 'brivalto.home-prompt-history'
const HOME_HISTORY_MAX = 50

export function readPromptHistory(): HomePrompt[] {
  try {
    const stored: unknown = JSON.parse(readStored(HOME_HISTORY_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isHomePrompt) : []
  } catch {
    return [] // not JSON: the next prompt replaces it
  }
}

export function rememberPrompt({ prompt, mentions }: HomePrompt) {
  const text = prompt.trim()
  if (!text) return
  const others = readPromptHistory().filter((entry) => entry.prompt !== text)
  const entries = [...others, { prompt: text, mentions }].slice(-HOME_HISTORY_MAX)
  writeStored(HOME_HISTORY_KEY, JSON.stringify(entries))
}

function isHomePrompt(entry: unknown): entry is HomePrompt {
  return isRecord(entry) && typeof entry.prompt === 'string' && Array.isArray(entry.mentions)
}
