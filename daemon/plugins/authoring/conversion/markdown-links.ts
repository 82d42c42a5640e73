import { forwardSearch } from '../forward-search.ts'

// Anyone may have written the Markdown, so every search here reads megabytes of brackets or backticks about once.

/** Where a link's destination stands in the text. */
export interface LinkDestination {
  start: number
  end: number
}

const DEFINITION = /^ {0,3}\[[^\]\r\n]*\]:[ \t]*(?:\r?\n[ \t]*)?(?:<([^>\r\n]*)>|([^\s<>]+))/dgm
const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/gm
/** Only from the start of a run of backticks. */
const CODE_SPAN = /(?<!`)`+[^`\r\n]+`+/g
const BLANK = /\s*/y

/** The destinations of the inline links, then of the reference definitions, without those in code. */
export function linkDestinations(text: string): LinkDestination[] {
  const code = [fencedBlocks(text), Array.from(text.matchAll(CODE_SPAN), span)]
  const inCode = () => {
    const tests = code.map(insideOne)
    return (position: number) => tests.some((isInside) => isInside(position))
  }
  const [inlineInCode, definitionInCode] = [inCode(), inCode()]
  const definitions = Array.from(text.matchAll(DEFINITION), (match) => {
    const [start, end] = match.indices![match[1] === undefined ? 2 : 1]!
    return { at: match.index, start, end }
  })
  return [
    ...inlineLinks(text).filter(({ at }) => !inlineInCode(at)),
    ...definitions.filter(({ at }) => !definitionInCode(at)),
  ]
}

function inlineLinks(text: string) {
  const links: (LinkDestination & { at: number })[] = []
  const find = forwardSearch(text)
  const afterBlank = (position: number) => {
    BLANK.lastIndex = position
    BLANK.test(text)
    return BLANK.lastIndex
  }
  for (let at = text.indexOf(']('); at >= 0; at = text.indexOf('](', at + 2)) {
    const first = afterBlank(at + 2)
    const isAngled = text[first] === '<'
    const start = isAngled ? first + 1 : first
    const end = isAngled ? find('>', start) : bareEnd(text, start)
    if (end < 0) continue
    const lineEnd = find('\n', start)
    if (isAngled && lineEnd >= 0 && lineEnd < end) continue

    const afterDestination = isAngled ? end + 1 : end
    let next = afterBlank(afterDestination)
    const closing = { '"': '"', "'": "'", '(': ')' }[text[next] ?? '']
    if (closing && next > afterDestination) {
      const titleEnd = find(closing, next + 1)
      if (titleEnd < 0) continue
      next = afterBlank(titleEnd + 1)
    }
    if (text[next] === ')') links.push({ at, start, end })
  }
  return links
}

/** Parentheses may stand in a bare destination when they are escaped, or in pairs of one level. */
function bareEnd(text: string, start: number): number {
  let isNested = false
  let at = start
  for (; at < text.length && !/[\s<>]/.test(text[at]!); at++) {
    const character = text[at]!
    if (character === '\\' && /[()]/.test(text[at + 1] ?? '')) at++
    else if (character === '(') {
      if (isNested) return -1
      isNested = true
    } else if (character === ')') {
      if (!isNested) break
      isNested = false
    }
  }
  return isNested || at === start ? -1 : at
}

function fencedBlocks(text: string): LinkDestination[] {
  const blocks: LinkDestination[] = []
  let open: { start: number; fence: string } | undefined
  for (const match of text.matchAll(FENCE)) {
    const [line, fence = '', rest = ''] = match
    if (!open) open = { start: match.index, fence }
    else if (fence[0] === open.fence[0] && fence.length >= open.fence.length && rest.trim() === '') {
      blocks.push({ start: open.start, end: match.index + line.length })
      open = undefined
    }
  }
  return open ? [...blocks, { start: open.start, end: text.length }] : blocks
}

function span({ index, 0: { length } }: RegExpExecArray): LinkDestination {
  return { start: index, end: index + length }
}

/** Whether a position lies in one of the sorted ranges, for ever later positions. */
function insideOne(ranges: LinkDestination[]) {
  let next = 0
  return (position: number) => {
    while (next < ranges.length && ranges[next]!.end <= position) next++
    return next < ranges.length && ranges[next]!.start <= position
  }
}
