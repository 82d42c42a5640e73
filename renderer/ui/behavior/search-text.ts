/**
 * One spelling of a text, to search in it or to compare it. The Finder writes the "é" of a file's name as two characters, a
 * keyboard as one.
 */
export function searchText(text: string): string {
  return text.normalize('NFC').toLowerCase()
}
