/*
 * Checks the colours of themes and drops the tokens that aren't in `THEME_TOKENS`. `themeFindings`
 * reports wrong values of known tokens, while `keepKnownColors` returns a reduced manifest with a
 * note for everything it left out. The notes go into one array, which `keepKnownTokens` also
 * fills.
 */
import { THEME_TOKENS } from '../../theme-tokens.ts'
import type { ManifestTheme } from '../contributions-schema.ts'
import type { Finding, ManifestIssue } from '../index.ts'
import { IGNORED } from '../known-fields.ts'
import type { PluginManifest } from '../schema.ts'

const APPEARANCES = ['dark', 'light'] as const
/** No letters inside the parentheses: so no units, keywords, `url()` or `var()`. */
const COLOR =
  /^(?:#(?:[0-9a-fA-F]{3,4}|[0-9a-fA-F]{6}|[0-9a-fA-F]{8})|(?:rgba?|hsla?|oklch|oklab)\([\d.,%\s/+-]+\))$/

export function* themeFindings(theme: ManifestTheme): Generator<Finding> {
  if (!theme.dark && !theme.light) yield ['', 'a theme needs dark or light values']
  for (const appearance of APPEARANCES) {
    for (const [token, value] of Object.entries(theme[appearance] ?? {})) {
      // Unknown tokens are passed over here, as `keepKnownTokens` deals with them. Blanks around a
      // value are allowed: ` #abc ` passes, `red` doesn't.
      if (THEME_TOKENS.includes(token) && !COLOR.test(value.trim()))
        yield [`/${appearance}/${token}`, 'must be a colour']
    }
  }
}

/** The manifest without the tokens that this version doesn't know, and without the themes that set no other. */
export function keepKnownColors(manifest: PluginManifest): {
  manifest: PluginManifest
  notes: ManifestIssue[]
} {
  const notes: ManifestIssue[] = []
  if (!manifest.contributes?.themes) return { manifest, notes }
  const themes = manifest.contributes.themes
    .map((theme, index) => keepKnownTokens(theme, `/contributes/themes/${index}`, notes))
    .filter(({ dark, light }, index) => {
      // A theme with neither appearance is kept, so that `themeFindings` can still report it. One
      // whose appearances are all empty is dropped. The index still matches the original list,
      // because `map` removes nothing.
      if ((!dark && !light) || Object.keys({ ...dark, ...light }).length > 0) return true
      notes.push({
        path: `/contributes/themes/${index}`,
        message: "sets no colour this version of Brivalto knows, so it's ignored",
      })
      return false
    })
  // Copies are made at each changed level, so the manifest passed in stays as it was.
  return { manifest: { ...manifest, contributes: { ...manifest.contributes, themes } }, notes }
}

function keepKnownTokens(theme: ManifestTheme, path: string, notes: ManifestIssue[]) {
  // The copy is shallow, but enough: whole appearances are replaced on it, never changed in place.
  const kept = { ...theme }
  for (const appearance of APPEARANCES) {
    if (!theme[appearance]) continue
    const colors = Object.entries(theme[appearance]).filter(([token]) => {
      if (THEME_TOKENS.includes(token)) return true
      notes.push({ path: `${path}/${appearance}/${token}`, message: `${token} ${IGNORED}` })
      return false
    })
    // An appearance that lost all its tokens becomes an empty object, not undefined. The filter in
    // `keepKnownColors` relies on that to tell it from one left out.
    kept[appearance] = Object.fromEntries(colors)
  }
  return kept
}
