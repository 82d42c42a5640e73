const THINKING_OPEN = /^<think(?:ing)?>/

/** Some models write their thinking into the answer itself. Removes it from the beginning of a finished text. */
export function normalizeAssistantText(text: string): string {
  const { visible, pending } = scanAssistantText(text)
  // An unclosed block may be an answer that was cut off: nothing the person should see is dropped.
  return pending ? text : visible
}

/** Returns the same object when there is nothing to remove. */
export function normalizeAssistantMessage<
  Block extends { type: string },
  Message extends { content: Block[] },
>(message: Message): Message {
  const content = message.content.map((block) => {
    if (!isTextBlock(block)) return block
    const text = normalizeAssistantText(block.text)
    return text === block.text ? block : { ...block, text }
  })
  return content.some((block, index) => block !== message.content[index]) ? { ...message, content } : message
}

function isTextBlock<Block extends { type: string }>(block: Block): block is Block & { text: string } {
  return block.type === 'text'
}

/** Strips leading thinking from a streamed text block, delta by delta. */
export class AssistantTextStreamNormalizer {
  #raw = ''
  #visible = ''
  /** The answer itself has begun, so all that follows is visible too. */
  #begun = false

  /** What is shown now. When it doesn't extend what was shown before, it replaces that. */
  get text(): string {
    return this.#visible
  }

  /** Takes the next piece; returns the text to append to what is shown. */
  push(piece: string): string {
    this.#raw += piece
    if (this.#begun) {
      this.#visible += piece
      return piece
    }
    const { visible, pending } = scanAssistantText(this.#raw)
    this.#begun = !pending && visible.trim() !== ''
    return this.#show(visible)
  }

  /** Takes the block's final text; returns the text to append to what is shown. */
  finish(text = this.#raw): string {
    this.#raw = text
    return this.#show(normalizeAssistantText(text))
  }

  #show(visible: string): string {
    const added = visible.startsWith(this.#visible) ? visible.slice(this.#visible.length) : ''
    this.#visible = visible
    return added
  }
}

/** `pending`: the text may still turn out to begin with thinking, or ends inside it. */
function scanAssistantText(text: string): { visible: string; pending: boolean } {
  let rest = text
  let removed = false
  for (;;) {
    const trimmed = rest.trimStart()
    const [open] = THINKING_OPEN.exec(trimmed) ?? []
    if (!open) {
      if (trimmed !== '' && '<thinking>'.startsWith(trimmed)) return { visible: '', pending: true }
      return { visible: rest, pending: trimmed === '' && rest !== '' && !removed }
    }
    const close = open.replace('<', '</')
    const end = trimmed.indexOf(close)
    if (end === -1) return { visible: '', pending: true }
    rest = trimmed.slice(end + close.length)
    removed = true
  }
}
