/** As much of the key as a search looks for before it compares the rest. */
const HEAD_LENGTH = 8

/**
 * Hides a provider's key in what its vendor sends back, however the answer spells it. Nothing else changes: parsing the
 * answer for this would round a long task id, and hold up the service.
 */
export class KeyMask {
  #forms: string[]

  constructor(key: string | undefined) {
    this.#forms = key ? echoedForms(key) : []
  }

  text(text: string): string {
    return this.#forms.reduce(withoutForm, text)
  }
}

function echoedForms(key: string) {
  const inForm = new URLSearchParams({ key }).toString().slice('key='.length)
  return [...new Set([key, encodeURIComponent(key), inForm])]
}

function withoutForm(text: string, form: string): string {
  const characters = form.split('')
  const head = characters.slice(0, HEAD_LENGTH).map(spellings).join('')
  const parts: string[] = []
  let done = 0
  for (const { index } of text.matchAll(new RegExp(`(?=${head})`, 'gi'))) {
    const end = index < done ? undefined : endOf(characters, text, index)
    if (end === undefined) continue
    parts.push(text.slice(done, index))
    done = end
  }
  return [...parts, text.slice(done)].join('[key]')
}

/** In JSON, a character may also stand there as an escape sequence. */
function spellings(character: string) {
  const code = character.charCodeAt(0).toString(16).padStart(4, '0')
  return `(?:\\\\?${RegExp.escape(character)}|\\\\u${code})`
}

/** Where these characters end that begin at `at`, or `undefined` when others stand there. */
function endOf(characters: string[], text: string, at: number): number | undefined {
  let end = at
  for (const character of characters) {
    const [first, second] = [text[end], text[end + 1]]
    const code = second === 'u' ? Number.parseInt(text.slice(end + 2, end + 6), 16) : undefined
    if (first === '\\' && code === character.charCodeAt(0)) end += 6
    else if (first === '\\' && second === character) end += 2
    else if (first === character) end += 1
    else return undefined
  }
  return end
}
