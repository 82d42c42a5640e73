import { forwardSearch } from '../forward-search.ts'

// Reads pages without parsing them: scripts hold markup in strings, which no HTML parser sees. Packages may hold
// megabytes that only look like markup, so every search goes forward once.

export interface Tag {
  name: string
  /** By lowercase name; empty for an attribute without a value. */
  attributes: Map<string, string>
}

const LOADER = String.raw`(?:\.{1,2}/)*/?_brivalto/ui/(\d+)/`
const LOADER_ADDRESS = new RegExp(`^${LOADER}`)
const LOADER_STRING = new RegExp(String.raw`(['"\x60])(?:\$\{[^}'"\x60]*\})?${LOADER}[^\s'"\x60]*\1`, 'g')

const ATTRIBUTE_NAME = /[A-Za-z_:@][\w:.-]*/y
/** Ends after "=" when a quoted value or an interpolation comes next. */
const VALUE = /\s*=\s*(?:((?!\$\{)[^\s"'>]+)|(?=["']|\$\{))/y

/** The majors of the page components that a file loads. Mentioning one isn't loading it. */
export function majorsIn(file: string, text: string): string[] {
  const majors = isPage(file)
    ? scriptsIn(text).map((attributes) => loadedMajor(attributes.get('src') ?? ''))
    : Array.from(text.matchAll(LOADER_STRING), (match) => match[2])
  return [...new Set(majors)].filter((major) => major !== undefined)
}

/** The major that a script's address loads, if it is one of the components'. */
export function loadedMajor(src: string): string | undefined {
  return LOADER_ADDRESS.exec(src)?.[1]
}

export function isPage(file: string): boolean {
  return file.endsWith('.html')
}

/** A "//" comment after code stays, since a string may hold one. */
export function withoutComments(file: string, text: string): string {
  const lines = text.replaceAll('\r\n', '\n')
  if (isPage(file)) return withoutBlocks(lines, '<!--', '-->')
  const code = withoutBlocks(lines, '/*', '*/')
  return file.endsWith('.css') ? code : code.replace(/^[^\S\n]*\/\/.*/gm, '')
}

function withoutBlocks(text: string, open: string, close: string): string {
  const kept: string[] = []
  let from = 0
  for (let start; (start = text.indexOf(open, from)) >= 0;) {
    const end = text.indexOf(close, start + open.length)
    if (end < 0) break
    kept.push(text.slice(from, start))
    from = end + close.length
  }
  return [...kept, text.slice(from)].join('')
}

/** The attributes of each script element. */
export function scriptsIn(text: string): Map<string, string>[] {
  const scripts: Map<string, string>[] = []
  withoutElements(withoutElements(text, 'style|textarea|title'), 'script', (attributes) => {
    scripts.push(attributes)
  })
  return scripts
}

/** The page without the elements that hold only text. */
export function markupOf(text: string): string {
  return withoutElements(text, 'script|style|textarea|title')
}

function withoutElements(text: string, names: string, found?: (script: Tag['attributes']) => void): string {
  const opening = new RegExp(String.raw`<(${names})(?=[\s/>])`, 'gi')
  const readTag = tagReader(text)
  const kept: string[] = []
  let from = 0
  for (let match; (match = opening.exec(text));) {
    kept.push(text.slice(from, match.index))
    const { attributes, end } = readTag(opening.lastIndex)
    found?.(attributes)
    const closing = new RegExp(`</${match[1]}[^>]*>?`, 'gi')
    closing.lastIndex = end
    from = closing.test(text) ? closing.lastIndex : text.length
    opening.lastIndex = from
  }
  return [...kept, text.slice(from)].join('')
}

/** The opening tags of the elements whose names match. */
export function tagsIn(text: string, names = 'brv-[a-z0-9-]+'): Tag[] {
  const opening = new RegExp(`<(${names})`, 'g')
  const readTag = tagReader(text)
  const tags: Tag[] = []
  for (let match; (match = opening.exec(text));) {
    const { attributes, end } = readTag(opening.lastIndex)
    tags.push({ name: match[1]!, attributes })
    opening.lastIndex = end
  }
  return tags
}

/** Reads a text's tags in their order. In a script, a value may be an interpolation, or hold some. */
function tagReader(text: string) {
  const find = forwardSearch(text)

  /** Where a quoted value or an interpolation ends; -1 when it doesn't, or when neither begins here. */
  function endOfValue(start: number): number {
    if (text.startsWith('${', start)) return find('}', start)
    const quote = text[start]!
    if (quote !== '"' && quote !== "'") return -1
    for (let from = start + 1; ;) {
      const end = find(quote, from)
      const interpolation = find('${', from)
      const after = interpolation >= 0 && interpolation < end ? find('}', interpolation) : -1
      if (after < 0) return end
      from = after + 1
    }
  }

  function valueFrom(start: number): { value: string; end: number } {
    const [written = '', bare] = matchAt(VALUE, text, start) ?? []
    const from = start + written.length
    if (written === '' || bare !== undefined) return { value: bare ?? '', end: from }
    const end = endOfValue(from)
    if (end < 0) return { value: '', end: from + 1 }
    return { value: text.slice(from, end + 1).replace(/^["']|["']$/g, ''), end: end + 1 }
  }

  return (start: number) => {
    const attributes: Tag['attributes'] = new Map()
    let at = start
    while (at < text.length && text[at] !== '>') {
      const name = matchAt(ATTRIBUTE_NAME, text, at)?.[0]
      if (name === undefined) {
        at = Math.max(at, endOfValue(at)) + 1 // also past an interpolation that stands for attributes
        continue
      }
      const { value, end } = valueFrom(at + name.length)
      if (!attributes.has(name.toLowerCase())) attributes.set(name.toLowerCase(), value)
      at = end
    }
    return { attributes, end: at + 1 }
  }
}

/** `pattern` is sticky. */
function matchAt(pattern: RegExp, text: string, position: number) {
  pattern.lastIndex = position
  return pattern.exec(text)
}
