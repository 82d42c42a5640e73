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
/** Matches nothing after "=" when a quoted value or an interpolation comes next. */
const BARE_VALUE = /\s*=\s*(?:((?!\$\{)[^\s"'>]+)|(?=["']|\$\{))/y

/** The majors of the page components that a file loads. Mentioning one isn't loading it. */
export function majorsIn(file: string, text: string): string[] {
  const majors = isPage(file)
    ? scriptsIn(text).map((attributes) => LOADER_ADDRESS.exec(attributes.get('src') ?? '')?.[1])
    : Array.from(text.matchAll(LOADER_STRING), (match) => match[2])
  return [...new Set(majors)].filter((major) => major !== undefined)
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

/** The attributes of a tag whose text begins after its name. */
export function attributesOf(text: string): Tag['attributes'] {
  return tagReader(text)(0).attributes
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

  return (start: number) => {
    const attributes: Tag['attributes'] = new Map()
    let at = start
    while (at < text.length && text[at] !== '>') {
      ATTRIBUTE_NAME.lastIndex = at
      const name = ATTRIBUTE_NAME.exec(text)?.[0]
      at += name?.length ?? 0
      BARE_VALUE.lastIndex = at
      const value = name && BARE_VALUE.exec(text)
      if (value) at = BARE_VALUE.lastIndex
      const end = value && value[1] !== undefined ? -1 : endOfValue(at)
      const quoted = value && end >= 0 ? text.slice(at, end + 1).replace(/^["']|["']$/g, '') : ''
      const key = name?.toLowerCase()
      if (key !== undefined && !attributes.has(key)) attributes.set(key, (value && value[1]) || quoted)
      if (end >= 0) at = end + 1
      else if (name === undefined) at++
    }
    return { attributes, end: at + 1 }
  }
}
