const NEEDS_QUOTES = /[\s"'$`&;()<>|*?[\]{}#~!\\]/
const WINDOWS_NEEDS_QUOTES = /[\s"'$`&;()<>|{}#@]/

/** A word for the POSIX shell that means exactly itself. */
export function shellQuote(word: string): string {
  return `'${word.replaceAll("'", "'\\''")}'`
}

/** A word of a command line that a person pastes into their terminal, quoted only where the shell would change it. */
export function quoteCommandWord(word: string, isWindows = false): string {
  if (!(isWindows ? WINDOWS_NEEDS_QUOTES : NEEDS_QUOTES).test(word)) return word
  // PowerShell fills in variables between double quotes, too.
  if (isWindows) return `"${word.replaceAll('"', '\\"').replace(/[$`]/g, '`$&')}"`
  // Double quotes read better, but these characters keep their meaning inside them.
  return /[$`\\!]/.test(word) ? shellQuote(word) : `"${word.replaceAll('"', '\\"')}"`
}
