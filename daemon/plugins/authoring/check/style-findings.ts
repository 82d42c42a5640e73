/*
 * Reads the CSS of a style sheet or page with regular expressions and warns about literal colours,
 * custom properties that nothing declares and parts that no component has. All patterns run over
 * one string, from which addresses are cut first. The names found there are compared with those of
 * the page tokens, the components and the sheet itself.
 */
import { PAGE_TOKENS } from '#shared/plugins/pages/page-theme.ts'
import { namesOf, type ComponentDeclaration } from './components.ts'
import type { PluginCheckFinding } from './index.ts'
import { isPage, withoutComments } from './page-text.ts'

const ACCENT_TOKENS = ['--brv-accent', '--brv-on-accent']
const COLOR = /#[\da-f]{3,8}\b|\b(?:rgba?|hsla?|oklch|oklab)\(/i
/**
 * An address may look like a colour: without the cut, "fill: url(#fade)" would be reported, as
 * "#fade" is four hex digits.
 */
const ADDRESS = /url\((?:"[^"]*"|'[^']*'|[^()'"]*)\)/gi
/** A selector such as "a:hover" is followed by "{". */
const DECLARATION = /(?:^|[{;])\s*([\w-]+)\s*:([^;{}]*)(?=[;}]|$)/g
/**
 * The lookbehind keeps ".card--wide:hover" from declaring a property "--wide".
 */
const OWN_PROPERTY = /(?<![\w-])(--[\w-]+)\s*:/g
const READ_PROPERTY = /var\(\s*(--[\w-]+)/g
const PART = /::part\(([^()]*)\)/g

/** Checks that a style sheet, or the styles in a page, will follow the application's themes. `text` has no comments. */
export function styleFindings(
  file: string,
  text: string,
  components: ComponentDeclaration[],
): PluginCheckFinding[] {
  const styles = (isPage(file) ? embeddedStyles(text) : text).replace(ADDRESS, '')
  const found = (pattern: RegExp) => new Set(Array.from(styles.matchAll(pattern), (match) => match[1]!))
  const own = found(OWN_PROPERTY)
  const tokens = new Set([...PAGE_TOKENS, ...ACCENT_TOKENS, ...namesOf(components, 'cssProperties'), ...own])
  const parts = namesOf(components, 'cssParts')

  const fixed = Array.from(styles.matchAll(DECLARATION), ([, property, value]) => [property!, value!.trim()])
    .filter(([property, value]) => !property!.startsWith('--') && COLOR.test(value!))
    .map(
      ([property, value]) =>
        `${property}: ${value} is a fixed colour, so it won't follow the app's themes; use a colour token`,
    )
  const unknown = [...found(READ_PROPERTY)].filter((name) => !tokens.has(name))
  // One "::part(label icon)" names two parts, so it is split at the space.
  const missing = new Set([...found(PART)].flatMap((names) => names.split(/\s+/).filter(Boolean))).difference(
    parts,
  )
  const messages = [
    ...fixed,
    ...unknown.map((name) => `${name} isn't one of the app's tokens`),
    ...Array.from(missing, (name) => `No component has a part named ${name}`),
  ]
  return messages.map((message) => ({ level: 'warning', file, message }))
}

function embeddedStyles(text: string) {
  const styles: string[] = []
  for (let start = 0; (start = text.indexOf('<style', start)) >= 0;) {
    const end = text.indexOf('</style', start)
    if (end < 0) break
    styles.push(text.slice(text.indexOf('>', start) + 1, end))
    start = end
  }
  return withoutComments('.css', styles.join('\n'))
}
