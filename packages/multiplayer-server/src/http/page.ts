/*
 * Builds HTML pages from tagged templates and sends them under a strict content security policy.
 * `html` keeps the literal parts of a template and passes each inserted value through `toText`,
 * which escapes it unless it is already `Markup`. Fragments can therefore be nested without being
 * escaped twice, and `sendPage` wraps the finished body in a document with the shared style.
 */
import { randomBytes } from 'node:crypto'
import type { Response } from 'express'

/** Markup that is safe as it stands. Only `html` makes it, so a plain string is always escaped. */
class Markup {
  readonly text: string
  constructor(text: string) {
    this.text = text
  }
}

/**
 * A list has to hold `Markup`, so callers map plain values through `html` first.
 */
type Part = Markup | Markup[] | string | number

export function html(strings: TemplateStringsArray, ...parts: Part[]): Markup {
  // The processed strings are passed as `raw`, so escapes in a template are resolved: `\\S` in the
  // source reaches the page as `\S`.
  return new Markup(String.raw({ raw: strings }, ...parts.map(toText)))
}

interface Page {
  language: string
  title: string
  body: Markup
  /** Our own code, never built from a request. It reads what it needs from the markup. */
  script?: string
}

export function sendPage(response: Response, { language, title, body, script }: Page) {
  // Fresh for every response. The header and both tags must carry the same value, or the browser
  // ignores the style and the script.
  const nonce = randomBytes(16).toString('base64')
  // `default-src` doesn't cover `base-uri`, hence its own entry. It doesn't cover form targets
  // either, so the sign-in form can still post.
  const policy = `default-src 'none'; base-uri 'none'; img-src data:; style-src 'nonce-${nonce}'; script-src 'nonce-${nonce}'`
  const head = html`<meta charset="utf-8" /><meta name="viewport" content="width=device-width" />
    <link rel="icon" href="data:," /><title>${title}</title>`
  response.set('content-security-policy', policy).type('html')
  // The language and the script go in unescaped. Browsers don't decode character references inside
  // a script, so escaping would break it.
  response.send(
    `<!doctype html><html lang="${language}"><head>${head.text}<style nonce="${nonce}">${STYLE}</style></head>` +
      `<body>${body.text}${script ? `<script nonce="${nonce}">${script}</script>` : ''}</body></html>`,
  )
}

function toText(part: Part): string {
  if (Array.isArray(part)) return part.map(toText).join('')
  if (part instanceof Markup) return part.text
  // One pass, so the ampersands it adds aren't escaped again: `<b>` becomes `&#60;b&#62;`. Quotes
  // are covered too, which lets a value stand in a quoted attribute.
  return String(part).replaceAll(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)
}

/**
 * Fixed table columns with wrapping anywhere keep a long key or save inside its cell.
 */
const STYLE = `
:root { color-scheme: light dark; --text: light-dark(#1d1c1a, #ecebe8); --quiet: light-dark(#66635d, #a3a09a);
  --line: light-dark(#dcd9d3, #3a3936); --ground: light-dark(#faf9f7, #191918) }
* { box-sizing: border-box }
body { margin: 0; background: var(--ground); color: var(--text); font: 15px/1.5 system-ui, sans-serif }
main { max-width: 56rem; margin: 0 auto; padding: 2rem 1.5rem }
main.narrow { max-width: 24rem; min-height: 100vh; display: grid; align-content: center; padding-block: 1rem }
h1 { margin: 0 0 .25rem; font-size: 1.4rem }
h2 { margin: 2rem 0 .5rem; font-size: 1.1rem }
h3 { margin: 1rem 0 0; font-size: 1rem }
p { margin: 0 0 1rem; color: var(--quiet) }
label { display: grid; gap: .25rem; font-weight: 600 }
input, button { padding: .55rem .9rem; border: 1px solid var(--line); border-radius: .5rem; background: none; color: inherit; font: inherit }
input { width: 100%; font-weight: 400 }
button { margin: 1rem .25rem 0 0; font-weight: 600; cursor: pointer }
button.primary { border-color: var(--text); background: var(--text); color: var(--ground) }
table { width: 100%; border-collapse: collapse; table-layout: fixed }
th, td { padding: .4rem 1rem .4rem 0; border-bottom: 1px solid var(--line); text-align: start; vertical-align: top; overflow-wrap: anywhere }
th { color: var(--quiet); font-weight: 500 }
code { font-size: .85rem }`
