import { isRecord } from '#shared/core/record.ts'

/** Hides a provider's key in what its vendor sends back. Without a key, everything passes unchanged. */
export class KeyMask {
  #forms: string[]

  constructor(key: string | undefined) {
    this.#forms = key ? echoedForms(key) : []
  }

  text(text: string): string {
    return this.#forms.reduce((clean, form) => clean.replaceAll(form, '[key]'), text)
  }

  /** JSON is written anew first, since its escape sequences can spell the key in many ways. */
  body(body: string): string {
    return this.#forms.length === 0 ? body : this.text(isJson(body) ? withPlainStrings(body) : body)
  }

  json(value: Record<string, unknown>): Record<string, unknown> {
    const masked: unknown = JSON.parse(this.body(JSON.stringify(value)))
    return isRecord(masked) ? masked : {}
  }
}

function echoedForms(key: string) {
  const inJson = JSON.stringify(key).slice(1, -1)
  const inForm = new URLSearchParams({ key }).toString().slice('key='.length)
  return [...new Set([key, encodeURIComponent(key), inForm, inJson, inJson.replaceAll('/', '\\/')])]
}

function isJson(text: string) {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

/** Compact JSON without needless escapes. Numbers stay as they were written: parsing them would round a long task id. */
function withPlainStrings(json: string): string {
  const parts: string[] = []
  for (let at = 0; ;) {
    const start = json.indexOf('"', at)
    parts.push(json.slice(at, start < 0 ? undefined : start).replace(/\s+/g, ''))
    if (start < 0) return parts.join('')
    at = stringEnd(json, start)
    const string = json.slice(start, at)
    parts.push(string.includes('\\') ? JSON.stringify(JSON.parse(string)) : string)
  }
}

/** The position after the closing quote, which isn't escaped. */
function stringEnd(json: string, start: number): number {
  for (let quote = json.indexOf('"', start + 1); ; quote = json.indexOf('"', quote + 1)) {
    let slashes = 0
    while (json[quote - 1 - slashes] === '\\') slashes++
    if (slashes % 2 === 0) return quote + 1
  }
}
