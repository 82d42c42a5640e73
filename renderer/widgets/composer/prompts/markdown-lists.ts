interface PromptLine {
  text: string
  /** Only of lines that are items of a list, outside code blocks. */
  list?: { indent: string; marker: string; spacing: string; task: string; content: string }
}

const LIST_ITEM = /^(\s*)([-+*]|\d{1,9}[.)])([ \t]+)(\[[ xX]\][ \t]+)?(.*)$/
const FENCE = /^\s*(`{3,}|~{3,})/

export function parsePromptLines(text: string): PromptLine[] {
  let fence: string | undefined
  return text.split('\n').map((line) => {
    const [, marks] = FENCE.exec(line) ?? []
    if (fence) {
      const closes = marks?.[0] === fence[0] && marks!.length >= fence.length && line.trim() === marks
      if (closes) fence = undefined
      return { text: line }
    }
    if (marks) {
      fence = marks
      return { text: line }
    }
    const [item, indent = '', marker = '', spacing = '', task = '', content = ''] = LIST_ITEM.exec(line) ?? []
    return item === undefined
      ? { text: line }
      : { text: line, list: { indent, marker, spacing, task, content } }
  })
}

interface ListKey {
  key: string
  shiftKey: boolean
}

interface Edited {
  text: string
  cursor: number
}

/** The edit that a key makes to the list item at the selection, or `undefined` for its default behaviour. */
export function continueMarkdownList(
  text: string,
  start: number,
  end: number,
  { key, shiftKey }: ListKey,
): Edited | undefined {
  const isNewLine = key === 'Enter' && shiftKey
  if (!isNewLine && key !== 'Backspace' && key !== 'Tab') return undefined

  const lineStart = text.slice(0, start).lastIndexOf('\n') + 1
  const lineBreak = text.indexOf('\n', start)
  const lineEnd = lineBreak < 0 ? text.length : lineBreak
  const list = end <= lineEnd ? parsePromptLines(text.slice(0, lineEnd)).at(-1)?.list : undefined
  if (!list) return undefined

  const { indent, marker, spacing, task, content } = list
  const contentStart = lineEnd - content.length
  const replace = (from: number, to: number, by: string): Edited => ({
    text: text.slice(0, from) + by + text.slice(to),
    cursor: from + by.length,
  })
  if (isNewLine) {
    if (!content.trim()) return replace(lineStart, lineEnd, '')
    if (start < contentStart) return undefined
    return replace(start, end, `\n${indent}${nextMarker(marker)}${spacing}${task && '[ ] '}`)
  }
  if (start !== end) return undefined
  if (key === 'Backspace') {
    return start === contentStart ? replace(lineStart + indent.length, contentStart, '') : undefined
  }
  if (!shiftKey) return { text: replace(lineStart, lineStart, '  ').text, cursor: start + 2 }
  const removed = indent.startsWith('\t') ? 1 : Math.min(indent.length, 2)
  return {
    text: replace(lineStart, lineStart + removed, '').text,
    cursor: Math.max(start - removed, lineStart),
  }
}

function nextMarker(marker: string) {
  return marker.replace(/\d+/, (number) => String(Number(number) + 1))
}
