import { CONTEXT_KINDS, type ContextLabel } from '#shared/agent/turns.ts'

/** Something of the editor that a message refers to: the agent reads the text, the conversation shows the label. */
export interface EditorContext extends ContextLabel {
  text: string
}

const OPENING = '\n\n<editor-context>\n'
const CLOSING = '\n</editor-context>'
const INSTRUCTION =
  'The user sent this message from the editor with the context below. Treat it as what the message refers to.'

/** The last part of a prompt, for the agent alone; empty when there is nothing to say. */
export function promptContextBlock(items: readonly unknown[], projectDesign?: string): string {
  if (items.length === 0 && !projectDesign) return ''
  const content = { instruction: INSTRUCTION, items, ...(projectDesign && { projectDesign }) }
  return OPENING + JSON.stringify(content) + CLOSING
}

export function splitPromptContext(prompt: string): { rest: string; block: string } {
  const start = prompt.endsWith(CLOSING) ? prompt.lastIndexOf(OPENING) : -1
  return start === -1
    ? { rest: prompt, block: '' }
    : { rest: prompt.slice(0, start), block: prompt.slice(start) }
}

/** Sets the project's current design in a private context, replacing an earlier one. */
export function withProjectDesignContext(privateContext: string, projectDesign?: string): string {
  const { rest, block } = splitPromptContext(privateContext)
  return rest + promptContextBlock(block ? contextItems(block) : [], projectDesign)
}

export function promptContextLabels(privateContext: string): ContextLabel[] {
  const { block } = splitPromptContext(privateContext)
  if (!block) return []
  try {
    return contextItems(block)
      .filter(isContextLabel)
      .map(({ kind, label }) => ({ kind, label }))
  } catch {
    return [] // a damaged block of a stored prompt has no labels
  }
}

function contextItems(block: string): unknown[] {
  const { items } = JSON.parse(block.slice(OPENING.length, -CLOSING.length)) as { items?: unknown }
  return Array.isArray(items) ? items : []
}

/** Older stored prompts hold items of other kinds. */
function isContextLabel(item: unknown): item is ContextLabel {
  const { kind, label } = (item ?? {}) as Partial<ContextLabel>
  return CONTEXT_KINDS.some((known) => known === kind) && typeof label === 'string'
}
